import type { ActionResult } from '@velmor/shared/action-message';
import { messageOf } from '../base/error-message.ts';

/** Thrown for a request that is refused. The message is for the page, and is not logged. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code = 400,
  ) {
    super(message);
  }
}

export function success<Data>(data: Data | null): ActionResult<Data> {
  return { code: 0, data, msg: 'success' };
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
    if (error instanceof Refusal) return { code: error.code, data: null, msg: error.message };
    onFailure(error);
    return { code: 500, data: null, msg: messageOf(error) || fallback };
  }
}
