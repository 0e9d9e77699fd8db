/** Longer than most pauses between two sentences or fields. */
const MAX_PAUSE_MS = 15_000;

/** When the user last typed into each page's view and each field of the panel. */
const typedAt = new WeakMap<Element, number>();

/** Call this for each key that the user presses in a page's view or in a field of the panel. */
export function noteKey(place: Element, { key, ctrlKey, metaKey }: KeyboardEvent): void {
  // Space also scrolls a page. An input method names no key.
  const entersText = key === 'Process' || key === 'Unidentified' || ([...key].length === 1 && key !== ' ');
  if (entersText && !ctrlKey && !metaKey) typedAt.set(place, performance.now());
}

/** Call this when the view has another document. */
export function forgetTyping(view: Element): void {
  typedAt.delete(view);
}

/** Whether the user is in the middle of a text: in the shown page, in its address or on a board. */
export function isTypingInPanel(): boolean {
  const last = document.activeElement && typedAt.get(document.activeElement);
  return typeof last === 'number' && performance.now() - last < MAX_PAUSE_MS;
}
