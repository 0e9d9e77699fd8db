import type { ActionResult } from '@velmor/shared/action-message';
import { messageOf } from '../../core/base/error-message.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { Refusal, success } from '../../core/channel/action-results.ts';

/**
 * Runs an operation and turns its outcome into the answer of an action: the result becomes `data`, the message of an
 * error becomes `msg`, which the user reads.
 * @param failureCode The code for every error but a `Refusal`, which has its own.
 */
export async function answer<Data>(
  failureCode: 400 | 500,
  run: () => Data | Promise<Data>,
): Promise<ActionResult<Data>> {
  try {
    return success(await run());
  } catch (error) {
    return { code: error instanceof Refusal ? error.code : failureCode, data: null, msg: messageOf(error) };
  }
}

/** These parameters without the blanks around them. All of them must be given. */
export function requireTexts<Values extends unknown[]>(
  message: string,
  ...values: Values
): { [Index in keyof Values]: string } {
  const texts = values.map(trimmedText);
  if (texts.includes('')) throw new Refusal(message);
  return texts as { [Index in keyof Values]: string };
}
