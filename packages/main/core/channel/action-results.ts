import type { ActionResult } from '@velmor/shared/action-message';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { messageOf } from '../base/error-message.ts';

/**
 * Thrown for a request that is refused. The message is for the page, and is not logged. With a reason, the page shows
 * the sentence that its catalogue has for it.
 */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code = 400,
    readonly reason?: RefusalReason,
  ) {
    super(message);
  }
}

export function success<Data>(data: Data | null): ActionResult<Data> {
  return { code: 0, data, msg: 'success' };
}

/** The answer for a refused request. */
export function refused<Data = never>(refusal: Refusal, data: Data | null = null): ActionResult<Data> {
  const { code, message, reason } = refusal;
  return { code, data, msg: message, ...(reason && { reason }) };
}

/**
 * The answer of an operation: what it gives is the data, what it throws the message.
 * @param fallback The words for a failure that brings none of its own.
 */
export async function resultOf<Data>(
  run: () => Data | Promise<Data>,
  fallback: string,
  onFailure: (error: unknown) => void,
): Promise<ActionResult<Data>> {
  try {
    return success((await run()) ?? null);
  } catch (error) {
    if (error instanceof Refusal) return refused(error);
    onFailure(error);
    return { code: 500, data: null, msg: messageOf(error) || fallback };
  }
}
