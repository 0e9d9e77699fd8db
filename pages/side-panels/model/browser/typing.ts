/** Longer than most pauses between two sentences or fields. */
const MAX_PAUSE_MS = 15_000;

/** Further than the mouse slips during a click. */
const MIN_DRAG_PX = 10;

/** When the user last typed into each page's view and each field of the panel, or dragged something in the view. */
const typedAt = new WeakMap<Element, number>();
/** The views whose document has a text of the user. */
const withText = new WeakSet<Element>();
let pressedAt = { x: 0, y: 0 };

/** Call this for each key that the user presses in a page's view or in a field of the panel. */
export function noteKey(place: Element, { key, ctrlKey, metaKey }: KeyboardEvent): void {
  // Space also scrolls a page. An input method names no key.
  const entersText = key === 'Process' || key === 'Unidentified' || ([...key].length === 1 && key !== ' ');
  if (!entersText || ctrlKey || metaKey) return;
  typedAt.set(place, performance.now());
  if (place.matches('page-view')) withText.add(place);
}

/**
 * Call this for each press and movement of the mouse in a page's view. The next press of somebody who draws or selects
 * text is meant for the same page, as is the first letter after a press in a text field.
 */
export function noteMouse(view: Element, event: PointerEvent): void {
  const { type, buttons, clientX, clientY } = event;
  if (type === 'pointerdown') {
    pressedAt = { x: clientX, y: clientY };
    const [pressed] = event.composedPath();
    if (pressed instanceof HTMLElement && pressed.style.cursor === 'text') typedAt.set(view, performance.now());
  } else if (buttons !== 0 && Math.hypot(clientX - pressedAt.x, clientY - pressedAt.y) >= MIN_DRAG_PX) {
    typedAt.set(view, performance.now());
  }
}

/** Call this when the view has another document. It may be the next step of a sign-in, and the user goes on typing. */
export function noteNextDocument(view: Element): void {
  withText.delete(view);
}

/**
 * Whether the user is in the middle of something that another page in front would interrupt: a text or work with the mouse
 * in the shown page, a text in its address, or a board. A board counts as long as it has the keyboard.
 */
export function isPanelInUse(): boolean {
  const place = document.activeElement;
  if (!place) return false;
  if (place.closest('[data-board-status]')) return true;
  const last = typedAt.get(place) ?? Number.NEGATIVE_INFINITY;
  return withText.has(place) || performance.now() - last < MAX_PAUSE_MS;
}
