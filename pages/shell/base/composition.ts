import { type KeyboardEvent, useCallback, useEffect, useRef } from 'react';

/** The key code of every key press that an input method handles. */
const INPUT_METHOD_KEY_CODE = 229;

/** Whether a key belongs to an input method, as the Enter that accepts a Chinese word does. */
export function isComposing({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean {
  return nativeEvent.isComposing || nativeEvent.keyCode === INPUT_METHOD_KEY_CODE;
}

/** Returns a function that resolves when no input method composes a word in this window. It never changes. */
export function useCompositionEnd(): () => Promise<void> {
  const composition = useRef(Promise.resolve());
  useEffect(() => {
    let end = () => {};
    const listening = new AbortController();
    const begin = () => {
      composition.current = new Promise((resolve) => {
        end = resolve;
      });
    };
    document.addEventListener('compositionstart', begin, listening);
    // A field that is removed fires no "compositionend", but it loses the focus.
    for (const name of ['compositionend', 'focusout']) document.addEventListener(name, () => end(), listening);
    return () => listening.abort();
  }, []);
  return useCallback(() => composition.current, []);
}
