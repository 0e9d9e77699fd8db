import { isAbsolute, relative, resolve, sep } from 'node:path';

/**
 * The way from a folder to a path inside it, "" for the folder itself; null when the path lies outside.
 * Links are not followed.
 */
export function pathInside(folder: string, path: string): string | null {
  const way = relative(folder, resolve(folder, path));
  return way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way) ? null : way;
}
