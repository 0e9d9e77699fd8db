import { existsSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/**
 * The path of an existing file or folder whose name differs from the given one only in its Unicode form; else the given
 * path. Files from a Mac often have "ö" as two characters, where users and models write one. Both names look the same.
 */
export function existingPathOf(path: string): string {
  // A path without such characters looks the same in every form.
  if (path.normalize('NFD') === path.normalize() || existsSync(path) || dirname(path) === path) return path;
  const [folder, name] = [existingPathOf(dirname(path)), basename(path)];
  const alike = namesIn(folder).filter((each) => each.normalize() === name.normalize());
  return join(folder, alike.includes(name) ? name : (alike[0] ?? name));
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
