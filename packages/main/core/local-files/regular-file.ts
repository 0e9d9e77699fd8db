import { stat } from 'node:fs/promises';

/** Follows links. False for anything that cannot be examined, such as a missing file or a link loop. */
export function isRegularFile(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
}
