import { type RefObject, useLayoutEffect, useRef } from 'react';
import { ReaderPlace } from '../../conversation/list/reader-place.ts';

/** Up to this distance from its end, a list counts as scrolled to the end. */
const AT_END_PX = 20;

/**
 * Keeps the end of a growing list in view until the user scrolls away from it, and after that what the user reads. A
 * change of `jumpOn` always scrolls to the end.
 */
export function useFollowEnd(list: RefObject<HTMLElement | null>, jumpOn: unknown): void {
  const follows = useRef(true);

  useLayoutEffect(() => {
    const scroller = list.current;
    const column = scroller?.firstElementChild;
    if (!scroller || !column) return;
    const place = new ReaderPlace(scroller);
    let ownPosition = -1;
    const keepPlace = () => {
      if (!follows.current) {
        place.restore();
        return;
      }
      scroller.scrollTop = scroller.scrollHeight;
      ownPosition = scroller.scrollTop;
    };
    const onScroll = () => {
      // The scroll event of our own scrolling comes a frame later, when the text may have grown again.
      if (scroller.scrollTop === ownPosition || place.isRestored) return;
      ownPosition = -1;
      place.remember();
      follows.current = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < AT_END_PX;
    };
    const growth = new ResizeObserver(keepPlace);
    growth.observe(column);
    growth.observe(scroller);
    scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      growth.disconnect();
      scroller.removeEventListener('scroll', onScroll);
    };
  }, [list]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the caller says what brings the list to its end.
  useLayoutEffect(() => {
    follows.current = true;
    if (list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [list, jumpOn]);
}
