import { randomUUID } from 'node:crypto';
import { renameSync } from 'node:fs';
import { open, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { EDIT_FAILURES } from '@velmor/shared/page-editing';
import { mustWriteInPlace, writeInPlace } from '@velmor/shared/write-in-place';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { sha256 } from '../../tools/hub/digest.ts';

export interface EditSession {
  /** The path with links resolved. */
  filePath: string;
  /** The digest of the file when it was last read or written. */
  sourceHash: string;
}

/** Of the bytes: two texts in another encoding can read alike as UTF-8. */
export function sha256Hex(content: Buffer): string {
  return sha256(content);
}

export function checkUnchanged({ sourceHash }: EditSession, content: Buffer): void {
  if (sha256Hex(content) !== sourceHash) throw new Error(EDIT_FAILURES.changedOutside);
}

/** Gives the file the whole new content or none of it, and only while it is what the session knows. */
export async function replaceEditedFile(session: EditSession, content: Buffer): Promise<void> {
  const { filePath } = session;
  if (mustWriteInPlace(filePath)) {
    checkUnchanged(session, readRegularFile(filePath, Number.POSITIVE_INFINITY));
    writeInPlace(filePath, content);
    return;
  }
  const temporary = join(dirname(filePath), `.${randomUUID()}.tmp`);
  try {
    const { mode } = await stat(filePath);
    const file = await open(temporary, 'wx', mode);
    try {
      await file.writeFile(content);
      // The umask has taken bits from the mode.
      await file.chmod(mode);
      await file.sync();
    } finally {
      await file.close();
    }
    // Once more and without a pause before the rename: the agent may have written while the page was asked.
    checkUnchanged(session, readRegularFile(filePath, Number.POSITIVE_INFINITY));
    renameSync(temporary, filePath);
  } catch (error) {
    // The first failure is the one to report.
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}
