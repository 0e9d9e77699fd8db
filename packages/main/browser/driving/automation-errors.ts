/*
 * Defines the error that browser automation throws, with a code, advice on retrying and a
 * suggested next step, and turns any thrown value into a plain payload. The table of codes
 * supplies both the type of valid codes and the default for `retryable`, which a single error can
 * override. The small factories below keep code and wording the same wherever a failure is raised.
 */
import { messageOf } from '../../core/base/error-message.ts';

/** Every code, and whether a retry makes sense unless the creator of the error says otherwise. */
const RETRYABLE = {
  UNAUTHORIZED: false,
  INVALID_REQUEST: false,
  CANCELLED: false,
  UNSUPPORTED: false,
  INTERNAL_ERROR: false,
  RUNTIME_NOT_FOUND: false,
  TAB_NOT_FOUND: false,
  TAB_NOT_READY: true,
  TAB_BUSY: true,
  TAB_CLOSED: false,
  LEASE_EXPIRED: false,
  USER_ACTIVE: true,
  STALE_REF: true,
  QUEUE_FULL: true,
  TIMEOUT: true,
  RENDERER_GONE: true,
  NAVIGATION_FAILED: false,
};

/**
 * Derived from the table's keys, so a new code can't be added without deciding whether it is
 * retryable.
 */
export type BrowserErrorCode = keyof typeof RETRYABLE;

export type SuggestedAction =
  | 'open_browser_panel'
  | 'close_an_unused_tab'
  | 'open_new_tab'
  | 'list_tabs_then_claim_or_open'
  | 'retry_open_with_explicit_presentation'
  | 'use_jpeg'
  | 'claim_tab'
  | 'retry_operation'
  | 'retry_after_user_is_idle'
  | 'take_snapshot';

/** The form in which a failure leaves the host. */
export interface BrowserErrorPayload {
  code: BrowserErrorCode;
  message: string;
  retryable: boolean;
  /**
   * In milliseconds. Left out of the payload when undefined, while 0 is kept.
   */
  retryAfterMs?: number;
  suggestedAction?: SuggestedAction;
}

/**
 * Code and message are the constructor's own arguments; `cause` goes to `Error` and does not enter
 * the payload.
 */
type ErrorOptions = Partial<Omit<BrowserErrorPayload, 'code' | 'message'>> & { cause?: unknown };

/** The one failure of browser automation. Clients decide by its code what to do next. */
export class BrowserAutomationError extends Error {
  override readonly name = 'BrowserAutomationError';
  readonly retryable: boolean;
  readonly retryAfterMs?: number;
  readonly suggestedAction?: SuggestedAction;

  constructor(
    readonly code: BrowserErrorCode,
    message: string,
    options: ErrorOptions = {},
  ) {
    super(message, options);
    // `??` lets an explicit `false` win too. `TAB_BUSY` without options gives true, and
    // `TAB_CLOSED` with `retryable: true` gives true despite its table entry.
    this.retryable = options.retryable ?? RETRYABLE[code];
    this.retryAfterMs = options.retryAfterMs;
    this.suggestedAction = options.suggestedAction;
  }
}

/**
 * Other errors become `INTERNAL_ERROR`, which is not retryable. `||` rather than `??` also
 * replaces an empty message with the general text.
 */
export function toBrowserErrorPayload(thrown: unknown): BrowserErrorPayload {
  const { code, message, retryable, retryAfterMs, suggestedAction } =
    thrown instanceof BrowserAutomationError
      ? thrown
      : new BrowserAutomationError('INTERNAL_ERROR', messageOf(thrown) || 'Unknown browser automation error');
  return {
    code,
    message,
    retryable,
    ...(retryAfterMs !== undefined && { retryAfterMs }),
    ...(suggestedAction && { suggestedAction }),
  };
}

export function invalidRequest(message: string): BrowserAutomationError {
  return new BrowserAutomationError('INVALID_REQUEST', message);
}

export function cancelledError(): BrowserAutomationError {
  return new BrowserAutomationError('CANCELLED', 'Browser operation was cancelled');
}

/**
 * Shares the code `TIMEOUT` with commands that took too long, so it counts as retryable, unlike
 * `cancelledError`.
 */
export function abortedError(label: string): BrowserAutomationError {
  return new BrowserAutomationError('TIMEOUT', `${label} was aborted`);
}

export function tabClosedError(tabId: string): BrowserAutomationError {
  return new BrowserAutomationError('TAB_CLOSED', `Browser tab ${tabId} was closed`);
}

export function runtimeReleasedError(runtimeId: string): BrowserAutomationError {
  return new BrowserAutomationError('RUNTIME_NOT_FOUND', `Browser runtime ${runtimeId} was released`);
}

/** The failure of a load, for the agent: an address that is a download is no fault of the page. */
export function loadFailure(error: unknown, url: string): unknown {
  // Recognised by its name, not its class. Other failures pass through unchanged, including values
  // that are not errors.
  const isDownload = error instanceof Error && error.name === 'DownloadError';
  return isDownload ? new BrowserAutomationError('UNSUPPORTED', `Downloads are refused: ${url}`) : error;
}

/**
 * Not retryable, since repeating the call with the same handle would fail again; the client needs
 * a new lease, as the suggested action tells it.
 */
export function leaseExpiredError(message: string): BrowserAutomationError {
  return new BrowserAutomationError('LEASE_EXPIRED', message, { suggestedAction: 'claim_tab' });
}
