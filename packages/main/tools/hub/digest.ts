/*
 * Computes SHA-256 digests and checks untyped values for being such a digest or a whole number
 * within bounds.
 */
import { createHash } from 'node:crypto';

/** As lower-case hexadecimal digits. */
export function sha256(content: Uint8Array | string): string {
  return createHash('sha256').update(content).digest('hex');
}

/** 64 hex digits in any letter case. */
export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/i.test(value);
}

/**
 * Both bounds are included. NaN, infinities, fractions and numeric strings fail.
 */
export function isWholeNumber(value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= least && value <= most;
}
