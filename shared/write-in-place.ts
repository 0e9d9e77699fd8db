import { randomUUID } from 'node:crypto';
import {
  closeSync,
  constants,
  fsyncSync,
  ftruncateSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { mayAccess } from './may-access.ts';

/** In the mode of a folder: its new files get the folder's group. */
const GROUP_OF_FOLDER = 0o2000;
const FORMER_CONTENT = '.before-change-';

/**
 * Whether a change must go into the file itself. A new file in its place would belong to this user and the usual group,
 * which can lock out a colleague who shares the folder. A file that this user may not write can only be replaced. Links
 * are not followed, and hard links count for nothing: package managers link a project's files to those of all others.
 */
export function mustWriteInPlace(path: string): boolean {
  const folder = dirname(path);
  const [file, { mode, gid }] = [lstatSync(path), statSync(folder)];
  if (!file.isFile() || !mayAccess(path, constants.W_OK)) return false;
  // Windows has neither.
  const [user, group] = [process.geteuid?.() ?? file.uid, process.getegid?.() ?? file.gid];
  const wouldKeepOwners = file.uid === user && file.gid === (mode & GROUP_OF_FOLDER ? gid : group);
  return !wouldKeepOwners || !mayAccess(folder, constants.W_OK);
}

/**
 * Gives a file new content where it cannot be replaced. When that fails, as on a full disk, the file gets its former
 * content back. Meanwhile this is also in a file ".before-change-…", which only a crash leaves behind: in the same folder,
 * or in the temporary one where that is write-protected.
 */
export function writeInPlace(path: string, content: string | Uint8Array): void {
  // Neither creates the file nor empties it.
  const file = openSync(path, 'r+');
  try {
    const former = readFileSync(path);
    const folder = mayAccess(dirname(path), constants.W_OK) ? dirname(path) : tmpdir();
    const copy = join(folder, `${FORMER_CONTENT}${randomUUID()}`);
    let isUnharmed = true;
    try {
      writeFileSync(copy, former, { flag: 'wx', mode: 0o600, flush: true });
      isUnharmed = false;
      overwrite(file, Buffer.from(content));
      isUnharmed = true;
    } finally {
      // Needs no more room than the file has had.
      if (!isUnharmed) overwrite(file, former);
      rmSync(copy, { force: true });
    }
  } finally {
    closeSync(file);
  }
}

/** The files with former content that crashes have left behind for files of this folder. */
export function formerContents(folder: string): string[] {
  const places = [folder, tmpdir()].filter((place) => mayAccess(place, constants.R_OK));
  return places.flatMap((place) =>
    readdirSync(place)
      .filter((name) => name.startsWith(FORMER_CONTENT))
      .map((name) => join(place, name)),
  );
}

function overwrite(file: number, content: Uint8Array): void {
  let written = 0;
  while (written < content.length) written += writeSync(file, content, written, content.length - written, written);
  ftruncateSync(file, content.length);
  fsyncSync(file);
}
