import { type RefObject, useLayoutEffect } from 'react';

/** Users need longer than this to notice a new control, to read it and to press it. */
const PRESS_NOTICE_MS = 500;
/** Users who type look at their text, and notice a request later. */
export const KEY_NOTICE_MS = 1000;

/**
 * For controls that come up where the user may be about to press something else. They let the mouse through for a moment
 * whenever `shown` changes, so that no press reaches them that was meant for what was there before.
 */
export function useNoticeTime(controls: RefObject<HTMLElement | null>, shown: unknown): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of what is shown starts the time again.
  useLayoutEffect(() => {
    // The document of the tests has no animations.
    const holding = controls.current?.animate?.({ pointerEvents: ['none', 'none'] }, PRESS_NOTICE_MS);
    return () => holding?.cancel();
  }, [controls, shown]);
}

let keysChangedAt = Number.NEGATIVE_INFINITY;

/**
 * The same for Enter and Escape. Call it when a request or its next sub-question has come up, and when the last request
 * has gone: these keys then belong to something else than a moment before.
 */
export function startKeyNotice(): void {
  keysChangedAt = performance.now();
}

/** Call it when the user has done something that they only do after they have read the request. */
export function endKeyNotice(): void {
  keysChangedAt = Number.NEGATIVE_INFINITY;
}

/** Whether Enter and Escape may still be meant for what was there before. They then neither answer nor stop anything. */
export function isKeyNotice(): boolean {
  return performance.now() - keysChangedAt < KEY_NOTICE_MS;
}
