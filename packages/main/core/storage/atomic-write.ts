import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { makeFolder } from '@velmor/shared/make-folder';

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
