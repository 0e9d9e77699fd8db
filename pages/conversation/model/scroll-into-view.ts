/** A scroll counts as finished when the position has stayed the same for this many frames. */
const STILL_FRAMES = 3;

const scrollsUnderWay = new WeakMap<Element, AbortController>();

export function isScrollingIntoView(list: Element): boolean {
  return scrollsUnderWay.get(list)?.signal.aborted === false;
}

/** Call this before another way of scrolling. Otherwise the list would still be corrected to the earlier target. */
export function stopScrollingIntoView(list: Element): void {
  scrollsUnderWay.get(list)?.abort();
}

/** Calls `listener` for every input with which the user may scroll the list. */
export function onScrollInput(list: Element, listener: (event: Event) => void, signal: AbortSignal): void {
  for (const type of ['wheel', 'pointerdown']) list.addEventListener(type, listener, { passive: true, signal });
  // After a click on a text, the keys that scroll the list go to the body.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target === document.body || event.composedPath().includes(list)) listener(event);
  };
  window.addEventListener('keydown', onKeyDown, { signal });
}

/**
 * Scrolls to an element of the message list. The heights of blocks are estimates until they come into view, so the first
 * scroll may miss: it is corrected until the element stays in place, the user steps in or another scroll begins.
 */
export function scrollIntoListView(target: Element, block: ScrollLogicalPosition, behavior: ScrollBehavior): void {
  target.scrollIntoView({ block, behavior });
  const container = target.closest('[data-message-list]');
  if (!container) return;

  stopScrollingIntoView(container);
  const scroll = new AbortController();
  scrollsUnderWay.set(container, scroll);
  const { signal } = scroll;
  onScrollInput(container, () => scroll.abort(), signal);

  let [position, stillFrames] = [Number.NaN, 0];
  const check = () => {
    if (signal.aborted || !target.isConnected) return scroll.abort();
    stillFrames = container.scrollTop === position ? stillFrames + 1 : 0;
    position = container.scrollTop;
    if (stillFrames === STILL_FRAMES) {
      target.scrollIntoView({ block, behavior: 'instant' });
      if (container.scrollTop === position) return scroll.abort();
      stillFrames = 0;
    }
    requestAnimationFrame(check);
  };
  requestAnimationFrame(check);
}
