import { fieldsOf } from './is-record.ts';

/** SQLITE_CORRUPT and SQLITE_NOTADB. A full disk or a locked file has another code, and its data is intact. */
const DAMAGE_CODES = [11, 26];
/** The library gives no code when a query fails, only the text. */
const DAMAGE_TEXT = /^(file is not a database|database disk image is malformed|malformed database schema)/;

/**
 * The endings of a database's files. They belong together: the log or journal of a damaged database would be played
 * back into a new one of the same name.
 */
export const DATABASE_FILE_ENDINGS = ['', '-wal', '-shm', '-journal'];

/** The attribute of the agent server's log line that names a damaged database which was set aside. */
export const SET_ASIDE_ATTRIBUTE = 'store.set_aside';

/** Why the agent server refuses to start on the sessions of a later version. */
export const NEWER_SESSION_STORE = 'The session store was written by a newer version of the agent server';

/** Whether an error of the database library means that the file itself is damaged. */
export function isDatabaseDamaged(error: unknown): boolean {
  const { errcode, message } = fieldsOf(error);
  // The lowest byte is the code, the rest its details.
  if (typeof errcode === 'number') return DAMAGE_CODES.includes(errcode & 0xff);
  return typeof message === 'string' && DAMAGE_TEXT.test(message);
}
