import { opendirSync, statSync } from 'node:fs';
import { fieldsOf } from '@velmor/shared/is-record';

/** False also for what cannot be examined, such as a folder on a network drive that has lost its server. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/**
 * Whether a workspace's folder is out of reach for now: renamed, or on a drive that is not mounted. Such a drive may
 * leave an empty folder, which a workspace never has, because it contains at least our own files.
 */
export function isAway(folder: string): boolean {
  try {
    const entries = opendirSync(folder);
    try {
      return entries.readSync() === null;
    } finally {
      entries.closeSync();
    }
  } catch (error) {
    // A folder that may not be read is there.
    return fieldsOf(error).code !== 'EACCES';
  }
}

/** Call it before something is written into a workspace: a folder made anew would be in the way of the one that comes back. */
export function requireWorkspaceFolder(folder: string): void {
  if (isAway(folder)) throw new Error(`项目文件夹不存在：${folder}`);
}
