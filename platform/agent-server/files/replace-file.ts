import { randomBytes } from 'node:crypto';
import { chmodSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder } from '@velmor/shared/make-folder';
import { mustWriteInPlace, writeInPlace } from '@velmor/shared/write-in-place';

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

/**
 * Like `replaceFile`, for the files of a project, where others may work too: one that exists keeps its owner, its group
 * and its mode.
 */
export function rewriteFile(path: string, content: string, modeOfNew = 0o666): void {
  const present = statSync(path, { throwIfNoEntry: false });
  if (!present) replaceFile(path, content, modeOfNew);
  else if (mustWriteInPlace(path)) writeInPlace(path, content);
  else {
    replaceFile(path, content);
    chmodSync(path, present.mode);
  }
}
