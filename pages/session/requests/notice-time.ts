import { type RefObject, useLayoutEffect } from 'react';

/** Users need longer than this to notice a new control, to read it and to press it. */
const NOTICE_MS = 500;

/**
 * For controls that come up where the user may be about to press something else. They let the mouse through for a moment
 * whenever `shown` changes, so that no press reaches them that was meant for what was there before. Keys are not held up.
 */
export function useNoticeTime(controls: RefObject<HTMLElement | null>, shown: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of what is shown starts the time again.
  useLayoutEffect(() => {
    // The document of the tests has no animations.
    const holding = controls.current?.animate?.({ pointerEvents: ['none', 'none'] }, NOTICE_MS);
    return () => holding?.cancel();
  }, [controls, shown]);
}
