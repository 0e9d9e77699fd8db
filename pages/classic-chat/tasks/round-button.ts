/** The button that sends or stops, at the end of a field. */
export const ROUND_BUTTON =
  'grid size-8 shrink-0 place-items-center rounded-full bg-accent-solid text-white transition-colors enabled:hover:bg-accent-solid-hover disabled:bg-surface-3 disabled:text-off';
