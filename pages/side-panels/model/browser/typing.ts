/** Marks the view of a page into which the user has typed. */
const TYPED = 'data-typed';

/** Call this for each key that the user presses in a page's view. */
export function noteKey(view: Element, { key, ctrlKey, metaKey }: KeyboardEvent): void {
  // Space also scrolls a page. An input method names no key.
  const entersText = key === 'Process' || key === 'Unidentified' || ([...key].length === 1 && key !== ' ');
  if (entersText && !ctrlKey && !metaKey) view.setAttribute(TYPED, '');
}

/** Call this when the view has another document. */
export function forgetTyping(view: Element): void {
  view.removeAttribute(TYPED);
}

/** Whether the user's next letters go into a page that already has some. */
export function isTypingInPage(): boolean {
  return document.activeElement?.hasAttribute(TYPED) ?? false;
}
