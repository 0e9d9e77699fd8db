import { i18n } from './translation.ts';

/** How Node.js and SQLite report a full disk or a used-up quota. */
export const DISK_FULL = /ENOSPC: |EDQUOT: |database or disk is full/;

/** The text of a failure for the user. That of a full disk would be the system's own: English, and naming no way out. */
export function failureText(text: string): string {
  return DISK_FULL.test(text) ? i18n.t('common.diskFull') : text;
}
