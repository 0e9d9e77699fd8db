import { realpathSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { Refusal } from '../refusal.ts';

/**
 * The wanted folder, absolute and with its links kept, when it really is the workspace folder or lies inside it.
 * @throws Refusal `directory_outside_workspace`, `invalid_request`
 */
export function folderInside(workspace: string, wanted: string): string {
  const folder = resolve(workspace, wanted);
  if (folder === workspace) return folder;
  if (!realPathInside(workspace, folder)) {
    throw new Refusal('directory_outside_workspace', 'The folder lies outside the workspace');
  }
  if (!isFolder(folder)) throw new Refusal('invalid_request', `The folder does not exist: ${folder}`);
  return folder;
}

/** Where a path leads when all links are followed; undefined when that is outside the workspace. */
export function realPathInside(workspace: string, path: string): string | undefined {
  const real = realPathOf(resolve(workspace, path));
  const way = relative(realPathOf(workspace), real);
  return way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way) ? undefined : real;
}

export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** A missing path is judged by the part of it that exists, so a refusal does not tell what exists outside. */
export function realPathOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return dirname(path) === path ? path : join(realPathOf(dirname(path)), basename(path));
  }
}
