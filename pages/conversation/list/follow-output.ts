import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { scrollIntoListView, USER_INPUTS } from '../model/scroll-into-view.ts';
import { ReaderPlace } from './reader-place.ts';

const AT_BOTTOM_PX = 80;

/**
 * Scrolls to the end whenever a trigger changes, unless the user has scrolled away from it or reads a long answer from
 * its beginning.
 *
 * @param opensAtRest Nothing is streaming when the list mounts. The end then stays in view while formulas, diagrams and
 * pictures take their final size, until a trigger changes or the user acts.
 */
export function useFollowOutput(triggers: readonly unknown[], opensAtRest: boolean) {
  const containerRef = useRef<HTMLDivElement>(null);
  const endRef = useRef<HTMLDivElement>(null);
  const [isAtBottom, setIsAtBottom] = useState(true);
  const state = useRef({ mounted: false, follows: true, holdsEnd: opensAtRest }).current;

  const scrollToBottom = useCallback((smooth = true) => {
    // "nearest" does not scroll while the end is visible, as it is below a prompt at the top.
    if (endRef.current) scrollIntoListView(endRef.current, 'nearest', smooth ? 'smooth' : 'instant');
  }, []);

  useLayoutEffect(() => {
    const container = containerRef.current;
    const column = endRef.current?.parentElement;
    if (!container || !column) return;
    const place = new ReaderPlace(container);
    const measure = () => container.scrollHeight - container.scrollTop - container.clientHeight < AT_BOTTOM_PX;
    let heldPosition: number | undefined;
    const holdEnd = () => {
      container.scrollTop = container.scrollHeight;
      heldPosition = container.scrollTop;
    };
    const onScroll = () => {
      // The scroll event of our own scrolling comes a frame later, when the content may have grown again.
      if (container.scrollTop === heldPosition || place.isRestored || place.isResized) return;
      heldPosition = undefined;
      place.remember();
      state.follows = measure();
      setIsAtBottom(state.follows);
    };
    const release = () => {
      state.holdsEnd = false;
    };
    // Growing content does not end the following, but it shows the button to the end.
    const observer = new ResizeObserver(() => {
      if (state.holdsEnd && state.follows) {
        holdEnd();
        place.remember();
      } else {
        if (state.follows && !measure() && isReadFromBeginning(container)) state.follows = false;
        place.restore();
      }
      setIsAtBottom(measure());
    });

    holdEnd();
    observer.observe(container);
    observer.observe(column);
    const listeners = new AbortController();
    const options = { passive: true, signal: listeners.signal };
    container.addEventListener('scroll', onScroll, options);
    for (const type of USER_INPUTS) container.addEventListener(type, release, options);
    return () => {
      observer.disconnect();
      listeners.abort();
    };
  }, [state]);

  useLayoutEffect(() => {
    if (state.mounted) {
      state.holdsEnd = false;
      // A scroll that has nothing to do would still go on for some frames, and reach an answer that grows meanwhile.
      const container = containerRef.current;
      if (!container || !state.follows || isInView(endRef.current, container)) return;
      if (isReadFromBeginning(container)) state.follows = false;
      else scrollToBottom();
    }
    state.mounted = true;
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller says what may scroll
  }, triggers);

  return { containerRef, endRef, scrollToBottom, isAtBottom };
}

function isInView(end: Element | null, list: Element): boolean {
  return !end || end.getBoundingClientRect().bottom <= list.getBoundingClientRect().bottom + 1;
}

/**
 * Whether the list still stands about where the last prompt was put when it was sent, and a text that begins in the
 * window has outgrown it. Steps that have outgrown it are not read line by line, so the list goes on following them.
 */
function isReadFromBeginning(list: Element): boolean {
  const { top, bottom } = list.getBoundingClientRect();
  const prompt = lastInList(list, '[data-prompt]')?.getBoundingClientRect();
  if (!prompt || prompt.top < top - AT_BOTTOM_PX) return false;
  const text = lastInList(list, '.markdown-view')?.getBoundingClientRect();
  return text !== undefined && text.top < bottom && text.bottom > bottom + AT_BOTTOM_PX;
}

/** Searches from the end, because a search through a long session takes milliseconds. */
function lastInList(list: Element, selector: string): Element | undefined {
  let found: Element | undefined;
  for (let part = list.firstElementChild?.lastElementChild; part && !found; part = part.previousElementSibling) {
    found = [...part.querySelectorAll(selector)].at(-1);
  }
  return found;
}
