/*
 * Recognises permission modes and picks the stricter of two by their position in `MODES`, so its
 * order matters.
 */
import type { PermissionMode } from '@velmor/shared/actions/workspace';

/** From the most permissive to the strictest. */
const MODES: readonly PermissionMode[] = ['allow', 'smart', 'ask', 'deny'];

export function isPermissionMode(value: unknown): value is PermissionMode {
  return MODES.some((mode) => mode === value);
}

/**
 * With `smart` at 1 and `deny` at 3, `deny` wins.
 */
export function stricterMode(one: PermissionMode, other: PermissionMode): PermissionMode {
  return MODES.indexOf(one) > MODES.indexOf(other) ? one : other;
}
