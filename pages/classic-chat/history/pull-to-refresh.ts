import { type RefObject, useEffect, useEffectEvent, useState } from 'react';

/** Pulling at least this many pixels and letting go refreshes the list. */
export const PULL_RELEASE_DISTANCE = 64;
const PULL_MAX_DISTANCE = 88;
/** A wheel cannot be let go of, so a pause of this length counts as that. */
const WHEEL_RELEASE_MS = 140;

/** How far a list is pulled down beyond its top, by touch or wheel. The list follows half of the movement. */
export function usePullToRefresh(listRef: RefObject<HTMLElement | null>, enabled: boolean, onRefresh: () => void) {
  const [pullDistance, setPullDistance] = useState(0);
  const refresh = useEffectEvent(onRefresh);

  useEffect(() => {
    const list = listRef.current;
    if (!list || !enabled) return;
    let startY: number | undefined;
    let distance = 0;
    let wheelTimer: ReturnType<typeof setTimeout> | undefined;

    const pullTo = (wanted: number) => {
      distance = Math.min(PULL_MAX_DISTANCE, wanted);
      setPullDistance(distance);
    };
    const reset = () => {
      clearTimeout(wheelTimer);
      startY = undefined;
      pullTo(0);
    };
    const release = () => {
      if (distance >= PULL_RELEASE_DISTANCE) refresh();
      reset();
    };
    const onTouchStart = ({ touches }: TouchEvent) => {
      reset();
      if (list.scrollTop <= 0) startY = touches[0]?.clientY;
    };
    const onTouchMove = (event: TouchEvent) => {
      if (startY === undefined || list.scrollTop > 0) return;
      const moved = (event.touches[0]?.clientY ?? startY) - startY;
      if (moved <= 0) return reset();
      event.preventDefault();
      pullTo(moved / 2);
    };
    const onWheel = (event: WheelEvent) => {
      if (list.scrollTop > 0) return;
      if (event.deltaY >= 0) return reset();
      event.preventDefault();
      pullTo(distance - event.deltaY / 2);
      clearTimeout(wheelTimer);
      wheelTimer = setTimeout(release, WHEEL_RELEASE_MS);
    };

    // React's own listeners for these events are passive, so they cannot prevent the list from scrolling.
    const listening = new AbortController();
    const options = { passive: false, signal: listening.signal };
    list.addEventListener('touchstart', onTouchStart, options);
    list.addEventListener('touchmove', onTouchMove, options);
    list.addEventListener('touchend', release, options);
    list.addEventListener('touchcancel', reset, options);
    list.addEventListener('wheel', onWheel, options);
    return () => {
      listening.abort();
      reset();
    };
  }, [listRef, enabled]);

  return pullDistance;
}
