/** Longer than most pauses between two sentences or fields. */
const MAX_PAUSE_MS = 15_000;

/** When the user last typed into each page's view, and into the address field. */
const typedAt = new WeakMap<Element, number>();

/** Call this for each key that the user presses in a page's view or in the address field. */
export function noteKey(place: Element, { key, ctrlKey, metaKey }: KeyboardEvent): void {
  // Space also scrolls a page. An input method names no key.
  const entersText = key === 'Process' || key === 'Unidentified' || ([...key].length === 1 && key !== ' ');
  if (entersText && !ctrlKey && !metaKey) typedAt.set(place, performance.now());
}

/** Call this when the view has another document. */
export function forgetTyping(view: Element): void {
  typedAt.delete(view);
}

/** Whether the user is in the middle of a text in the shown page, or of an address for it. */
export function isTypingInPage(): boolean {
  const last = document.activeElement && typedAt.get(document.activeElement);
  return typeof last === 'number' && performance.now() - last < MAX_PAUSE_MS;
}
