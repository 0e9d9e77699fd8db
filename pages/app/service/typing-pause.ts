import { useEffect, useRef, useState } from 'react';

/** Longer than most pauses between two words. */
const PAUSE_MS = 2000;

/**
 * For dialogs that open without an action of the user: true once they are wanted and no key has been pressed for a
 * moment. A dialog that opens while the user types takes the rest of the text, and a blank presses its button.
 */
export function useTypingPause(wanted: boolean): boolean {
  const lastKey = useRef(Number.NEGATIVE_INFINITY);
  const [paused, setPaused] = useState(false);
  useEffect(() => {
    const hear = () => {
      lastKey.current = performance.now();
    };
    window.addEventListener('keydown', hear, true);
    return () => window.removeEventListener('keydown', hear, true);
  }, []);
  useEffect(() => {
    if (!wanted) return;
    let timer: ReturnType<typeof setTimeout>;
    const check = () => {
      const rest = lastKey.current + PAUSE_MS - performance.now();
      if (rest > 0) timer = setTimeout(check, rest);
      else setPaused(true);
    };
    check();
    return () => {
      clearTimeout(timer);
      setPaused(false);
    };
  }, [wanted]);
  return wanted && paused;
}
