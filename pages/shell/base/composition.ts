import type { KeyboardEvent } from 'react';

/** The key code of every key press that an input method handles. */
const INPUT_METHOD_KEY_CODE = 229;

/** Whether a key belongs to an input method, as the Enter that accepts a Chinese word does. */
export function isComposing({ nativeEvent }: Pick<KeyboardEvent, 'nativeEvent'>): boolean {
  return nativeEvent.isComposing || nativeEvent.keyCode === INPUT_METHOD_KEY_CODE;
}
