import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { i18n } from './translation.ts';

/** What Node.js and SQLite say, often at the end of a longer message. */
const CAUSES = [
  [/ENOSPC: |EDQUOT: |database or disk is full/, 'common.diskFull'],
  [/database is locked/, 'common.dataInUse'],
  [/database disk image is malformed/, 'common.dataDamaged'],
] as const;

/** The system names the file, except when it refuses to start a program. */
const NO_ACCESS = /(?:EACCES|EPERM): [^']*'([^']+)'/;

/** The text for a failure whose own message is the system's: English, and naming no way out. */
export function knownCause(message: string): string | undefined {
  const path = NO_ACCESS.exec(message)?.[1];
  if (path) return i18n.t('common.noAccess', { path });
  const cause = CAUSES.find(([pattern]) => pattern.test(message));
  return cause && i18n.t(cause[1]);
}

/** The text of a failure for the user. The host gives a reason when the catalogues have a sentence for it. */
export function failureText(message: string, reason?: RefusalReason): string {
  if (reason) return i18n.t(`refusals.${reason.key}`, reason.values);
  return knownCause(message) ?? message;
}
