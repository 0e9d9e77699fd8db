import { randomBytes } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder } from '@velmor/shared/make-folder';

/**
 * Replaces a file in one step: a reader gets either the old or the new content. Without a `mode`, only the owner may read
 * it.
 */
export function replaceFile(path: string, content: string | Uint8Array, mode = 0o600): void {
  // Without the file's name, which may be as long as the system allows.
  const temporary = join(dirname(path), `.${randomBytes(6).toString('hex')}.tmp`);
  makeFolder(dirname(path));
  try {
    writeFileSync(temporary, content, { flag: 'wx', mode, flush: true });
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}
