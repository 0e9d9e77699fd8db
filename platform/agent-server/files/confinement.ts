import { isAbsolute, relative, resolve, sep } from 'node:path';
import { isFolder } from '@velmor/shared/away-folder';
import { realPathOf } from '@velmor/shared/real-path';
import { folderMissing, Refusal } from '../refusal.ts';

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
  return wayInside(realPathOf(workspace), real) === undefined ? undefined : real;
}

/** The way from a folder to a path in it; undefined for a path outside. Links are not looked at. */
export function wayInside(folder: string, path: string): string | undefined {
  const way = relative(folder, path);
  return way.split(sep)[0] === '..' || isAbsolute(way) ? undefined : way || '.';
}

/**
 * For whatever would create files: made anew, a folder that is only renamed or on a drive that is away would be in the
 * way of the real one.
 * @throws Refusal `folder_missing`
 */
export function requireFolder(folder: string): void {
  if (!isFolder(folder)) throw folderMissing(folder);
}
