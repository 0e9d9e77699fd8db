import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import {
  isScrollingIntoView,
  onScrollInput,
  scrollIntoListView,
  stopScrollingIntoView,
} from '../model/scroll-into-view.ts';
import { completeEndKey } from './end-key.ts';
import { ReaderPlace } from './reader-place.ts';

const AT_BOTTOM_PX = 80;

/**
 * Scrolls to the end whenever a trigger changes, unless the user has scrolled away from it or reads a long answer from
 * its beginning. A text that begins in the lower half moves up while it grows, but never past the middle.
 *
 * @param opensAtRest Nothing is streaming when the list mounts. The end then stays in view while formulas, diagrams and
 * pictures take their final size, until a trigger changes or the user acts.
 */
export function useFollowOutput(triggers: readonly unknown[], opensAtRest: boolean) {
  const containerRef = useRef<HTMLDivElement>(null);
  const endRef = useRef<HTMLDivElement>(null);
  const [isAtBottom, setIsAtBottom] = useState(true);
  const state = useRef({ mounted: false, follows: true, holdsEnd: opensAtRest, followsText: true }).current;

  const scrollToBottom = useCallback((smooth = true) => {
    // "nearest" does not scroll while the end is visible, as it is below a prompt at the top.
    if (endRef.current) scrollIntoListView(endRef.current, 'nearest', smooth ? 'smooth' : 'instant');
  }, []);

  useLayoutEffect(() => {
    const container = containerRef.current;
    const column = endRef.current?.parentElement;
    if (!container || !column) return;
    const place = new ReaderPlace(container);
    const measure = () => distanceToEnd(container) < AT_BOTTOM_PX;
    let heldPosition: number | undefined;
    const holdEnd = () => {
      container.scrollTop = container.scrollHeight;
      heldPosition = container.scrollTop;
    };
    const onScroll = () => {
      // The scroll event of our own scrolling comes a frame later, when the content may have grown again.
      if (container.scrollTop === heldPosition || place.isRestored || place.isResized || place.isCutShort) return;
      // Not the user but the browser has moved the list, because the content above has another height. The observer
      // follows next.
      if (state.followsText && state.follows && place.hasNewContent && !isScrollingIntoView(container)) return;
      heldPosition = undefined;
      place.remember();
      state.follows = measure();
      setIsAtBottom(state.follows);
    };
    const release = () => {
      state.holdsEnd = false;
      state.followsText = false;
    };
    const followText = () => {
      const distance = Math.min(distanceToEnd(container), distanceToMiddle(container));
      if (distance < 1 || isScrollingIntoView(container)) return;
      container.scrollTop += distance;
      heldPosition = container.scrollTop;
      place.remember();
    };
    // Growing content does not end the following, but it shows the button to the end.
    const observer = new ResizeObserver(() => {
      if (state.holdsEnd && state.follows) {
        holdEnd();
        place.remember();
      } else {
        place.restore();
        if (state.follows && state.followsText) followText();
        if (state.follows && !measure() && isReadFromBeginning(container)) state.follows = false;
      }
      setIsAtBottom(measure());
    });

    holdEnd();
    observer.observe(container);
    observer.observe(column);
    const listeners = new AbortController();
    const { signal } = listeners;
    container.addEventListener('scroll', onScroll, { passive: true, signal });
    onScrollInput(container, release, signal);
    completeEndKey(container, scrollToBottom, signal);
    return () => {
      observer.disconnect();
      listeners.abort();
    };
  }, [state, scrollToBottom]);

  useLayoutEffect(() => {
    if (state.mounted) {
      state.holdsEnd = false;
      state.followsText = true;
      const container = containerRef.current;
      if (!container || !state.follows || isInView(endRef.current, container)) return;
      const distance = Math.min(distanceToEnd(container), distanceToMiddle(container));
      if (isReadFromBeginning(container)) state.follows = false;
      // Not smoothly: until such a scroll ends, it would also follow an answer that grows meanwhile, past its beginning.
      else if (distance > 0) {
        stopScrollingIntoView(container);
        container.scrollTop += distance;
      } else scrollToBottom();
    }
    state.mounted = true;
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller says what may scroll
  }, triggers);

  return { containerRef, endRef, scrollToBottom, isAtBottom };
}

function distanceToEnd(list: Element): number {
  return list.scrollHeight - list.scrollTop - list.clientHeight;
}

/** How far the last text can move up until it begins in the middle. */
function distanceToMiddle(list: Element): number {
  const { top, bottom } = list.getBoundingClientRect();
  const text = lastInList(list, '.markdown-view')?.getBoundingClientRect();
  return text ? Math.max(0, (text.top - (top + bottom) / 2) / list.currentCSSZoom) : 0;
}

function isInView(end: Element | null, list: Element): boolean {
  return !end || end.getBoundingClientRect().bottom <= list.getBoundingClientRect().bottom + 1;
}

/**
 * Whether a text that has outgrown the window begins in its upper half. Steps that have outgrown it are not read line by
 * line, so the list goes on following them.
 */
function isReadFromBeginning(list: Element): boolean {
  const { top, bottom } = list.getBoundingClientRect();
  const text = lastInList(list, '.markdown-view')?.getBoundingClientRect();
  if (!text || text.bottom < bottom + AT_BOTTOM_PX) return false;
  return text.top >= top && text.top <= (top + bottom) / 2 + 1;
}

/** Searches from the end, because a search through a long session takes milliseconds. */
function lastInList(list: Element, selector: string): Element | undefined {
  let found: Element | undefined;
  for (let part = list.firstElementChild?.lastElementChild; part && !found; part = part.previousElementSibling) {
    found = [...part.querySelectorAll(selector)].at(-1);
  }
  return found;
}
