import { fieldsOf } from '@velmor/shared/is-record';
import { failureText } from '../base/failure-text.ts';

export const TIMED_OUT = 'Request timed out.';

/** The agent server answered with a status outside 2xx. `status` and `code` identify the failure. */
export class ApiError extends Error {
  override readonly name = 'ApiError';

  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
    readonly details?: unknown,
  ) {
    super(message);
  }

  /** `body` is the response's parsed JSON, or null when it has none. */
  static fromResponse(response: Response, body: unknown, fallbackCode = 'request_failed'): ApiError {
    const { code, message, details } = fieldsOf(body);
    return new ApiError(
      response.status,
      typeof code === 'string' ? code : fallbackCode,
      typeof message === 'string' ? failureText(message) : response.statusText,
      details,
    );
  }
}

/** Whether the caller's own signal ended the request. A timeout is not an abort. */
export function isAbortError(error: unknown): boolean {
  return fieldsOf(error).name === 'AbortError';
}

/** Whether the agent server gave no answer, or answered that it cannot serve at the moment. */
export function isServerUnavailable(error: unknown): boolean {
  if (error instanceof ApiError) return error.status === 503;
  return error instanceof Error && [TIMED_OUT, 'Failed to fetch'].includes(error.message);
}
