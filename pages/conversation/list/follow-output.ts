import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { scrollIntoListView, USER_INPUTS } from './scroll-into-view.ts';

const AT_BOTTOM_PX = 80;

/**
 * Scrolls to the end whenever a trigger changes, unless the user has scrolled away from it.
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
    const measure = () => container.scrollHeight - container.scrollTop - container.clientHeight < AT_BOTTOM_PX;
    let heldPosition: number | undefined;
    const holdEnd = () => {
      container.scrollTop = container.scrollHeight;
      heldPosition = container.scrollTop;
    };
    const onScroll = () => {
      // The scroll event of our own scrolling comes a frame later, when the content may have grown again.
      if (container.scrollTop === heldPosition) return;
      heldPosition = undefined;
      state.follows = measure();
      setIsAtBottom(state.follows);
    };
    const release = () => {
      state.holdsEnd = false;
    };
    // Growing content does not end the following, but it shows the button to the end.
    const observer = new ResizeObserver(() => {
      if (state.holdsEnd && state.follows) holdEnd();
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
      if (state.follows) scrollToBottom();
    }
    state.mounted = true;
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller says what may scroll
  }, triggers);

  return { containerRef, endRef, scrollToBottom, isAtBottom };
}
