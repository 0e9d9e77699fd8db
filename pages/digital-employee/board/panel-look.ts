/** The collapsed sections above the list share one box. */
export const PANEL = 'text-row';
export const PANEL_TITLE = 'min-h-11 px-4 py-2 -outline-offset-2 hover:bg-hover';
export const PANEL_CONTENT = 'grid grid-cols-1 gap-3 pr-4 pb-4 pl-9.5';
