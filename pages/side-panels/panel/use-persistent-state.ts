import { useCallback, useState } from 'react';

/** A state that is stored as JSON in the browser under `key`. A stored value of another type is ignored. */
export function usePersistentState<Value>(key: string, initial: Value): [Value, (value: Value) => void] {
  const [value, setValue] = useState(() => storedValue(key, initial));
  const store = useCallback(
    (next: Value) => {
      setValue(next);
      try {
        localStorage.setItem(key, JSON.stringify(next));
      } catch {
        // If the storage is full, the value is kept until the page closes.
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
