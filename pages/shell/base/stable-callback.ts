import { useCallback, useLayoutEffect, useRef } from 'react';

/** A handler for memoised views: it keeps its identity and always runs the latest render's function. */
export function useStableCallback<Args extends unknown[], Result>(callback: (...args: Args) => Result) {
  const latest = useRef(callback);
  useLayoutEffect(() => {
    latest.current = callback;
  });
  return useCallback((...args: Args) => latest.current(...args), []);
}
