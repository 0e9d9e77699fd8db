/*
 * Holds the two error classes of the board code and ready-made failures for common cases. A
 * VboardFormatError says that a value failed the board check; readBoardFile rethrows it as a
 * BoardServiceError with the same code and message, whose payload the caller gets.
 */
import type { BoardErrorCode, BoardErrorPayload } from '@velmor/shared/actions/board';

/** A value is no board document. */
export class VboardFormatError extends Error {
  override readonly name = 'VboardFormatError';

  constructor(
    readonly code: 'INVALID_VBOARD' | 'UNSUPPORTED_SCHEMA' | 'UNSUPPORTED_ENGINE',
    message: string,
  ) {
    super(message);
  }
}

/** A failure whose code reaches the caller. */
export class BoardServiceError extends Error {
  override readonly name = 'BoardServiceError';
  readonly payload: BoardErrorPayload;

  constructor(
    code: BoardErrorCode,
    message: string,
    retry: Partial<Pick<BoardErrorPayload, 'retryable' | 'retryAfterMs' | 'expected' | 'received'>> = {},
  ) {
    super(message);
    // `retry` is spread last, so a given `retryable: true` replaces the default of false.
    this.payload = { type: 'vboard_error', code, message, retryable: false, ...retry };
  }
}

/**
 * The size in the message repeats MAX_BOARD_BYTES by hand, so the two must change together.
 */
export function boardFull(): BoardServiceError {
  const message = 'the board is full: its file may have 100 MB. Delete pictures from the board first';
  return new BoardServiceError('IMAGE_TOO_LARGE', message);
}

export function boardNotFound(path: string): BoardServiceError {
  return new BoardServiceError('BOARD_NOT_FOUND', `board not found: ${path}`);
}
