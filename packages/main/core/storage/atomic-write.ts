import { randomUUID } from 'node:crypto';
import { chmodSync, closeSync, fsyncSync, openSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder } from '@velmor/shared/make-folder';
import { mustWriteInPlace, writeInPlace } from '@velmor/shared/write-in-place';

/**
 * Puts new content in a file's place, whole or not at all: whoever reads the file, also after a crash or a power cut,
 * finds the old content or the new. When this returns, the new content is on the disk.
 */
export function replaceFile(path: string, content: string | Uint8Array, mode = 0o644, temporary = `${path}.tmp`): void {
  makeFolder(dirname(path));
  // A file that a crash left behind may have other rights, or be a link to somewhere else.
  rmSync(temporary, { force: true });
  try {
    const file = openSync(temporary, 'wx', mode);
    try {
      writeFileSync(file, content);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  syncFolder(dirname(path));
}

/**
 * Like `replaceFile`, for files that others may use too: one that exists keeps its owner, its group and its mode.
 * The given mode is for a new file.
 */
export function rewriteFile(
  path: string,
  content: string | Uint8Array,
  modeOfNew = 0o644,
  // Without the file's name, which may be as long as the system allows.
  temporary = join(dirname(path), `.${randomUUID()}.tmp`),
): void {
  const present = statSync(path, { throwIfNoEntry: false });
  if (present && mustWriteInPlace(path)) {
    writeInPlace(path, content);
    return;
  }
  replaceFile(path, content, present?.isFile() ? present.mode : modeOfNew, temporary);
  // The umask may have taken bits from the mode. Some drives refuse even to set the mode that a file has.
  if (present?.isFile() && statSync(path).mode !== present.mode) chmodSync(path, present.mode);
}

/** The new name is on the disk only after its folder is. Windows has no such call and needs none. */
function syncFolder(folder: string): void {
  if (process.platform === 'win32') return;
  const handle = openSync(folder, 'r');
  try {
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}
