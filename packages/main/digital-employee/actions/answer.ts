import type { ActionResult } from '@velmor/shared/action-message';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import { hostLogger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { Refusal, resultOf } from '../../core/channel/action-results.ts';

/**
 * Runs an operation and turns its outcome into the answer of an action: the result becomes `data`, the message of an
 * error becomes `msg`, which the user reads.
 * @param failureCode The code for every error but a `Refusal`, which has its own.
 */
export async function answer<Data>(
  failureCode: 400 | 500,
  run: () => Data | Promise<Data>,
): Promise<ActionResult<Data>> {
  const result = await resultOf(run, '', logUnexpected);
  // The page asks the user itself.
  if (result.code === NEEDS_CONSENT) return { ...result, noError: true };
  return result.code === 500 ? { ...result, code: failureCode } : result;
}

/** The rules of this subsystem refuse with a plain `Error`. Every other kind of error shows a fault. */
function logUnexpected(error: unknown): void {
  const isRefusal = error instanceof Error && error.name === 'Error' && !('code' in error);
  if (!isRefusal) hostLogger.error('[DigitalEmployee] An action failed:', error);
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
