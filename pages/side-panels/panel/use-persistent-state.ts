import { useCallback, useState } from 'react';

/** A state that the browser's storage keeps as JSON under `key`. A value there of another type counts as none. */
export function usePersistentState<Value>(key: string, initial: Value): [Value, (value: Value) => void] {
  const [value, setValue] = useState(() => storedValue(key, initial));
  const store = useCallback(
    (next: Value) => {
      setValue(next);
      try {
        localStorage.setItem(key, JSON.stringify(next));
      } catch {
        // With a full storage the value lasts until the page is closed.
      }
    },
    [key],
  );
  return [value, store];
}

function storedValue<Value>(key: string, initial: Value): Value {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? 'null');
    return typeof stored === typeof initial ? (stored as Value) : initial;
  } catch {
    return initial;
  }
}
