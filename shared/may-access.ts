import { accessSync } from 'node:fs';

/**
 * Whether this process may use a path in the given way, for example `constants.X_OK`. On Windows, that one only tests
 * that the file exists.
 */
export function mayAccess(path: string, mode: number): boolean {
  try {
    accessSync(path, mode);
    return true;
  } catch {
    return false;
  }
}
