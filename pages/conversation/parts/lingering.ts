import { useEffect, useState } from 'react';

/** The value, and after it has gone its last state for a while longer: time for a leave animation. */
export function useLingering<Value>(value: Value | undefined, durationMs: number): Value | undefined {
  const [last, setLast] = useState(value);
  if (value !== undefined && value !== last) setLast(value);

  const leaving = value === undefined && last !== undefined;
  useEffect(() => {
    if (!leaving) return;
    const timer = setTimeout(() => setLast(undefined), durationMs);
    return () => clearTimeout(timer);
  }, [leaving, durationMs]);
  return value ?? last;
}
