import { lstatSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';

export const AGENT_FOLDER = '.zarn';

/**
 * The path of a file in a workspace's agent folder, whose folders it creates. Gives null when any of them, or the file
 * itself, is a symbolic link: a cloned project could lead our writing to any file of the user.
 */
export function agentFile(workspace: string, ...segments: string[]): string | null {
  const names = [AGENT_FOLDER, ...segments];
  const fileName = names.pop();
  let path = workspace;
  for (const name of names) {
    path = join(path, name);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (found?.isSymbolicLink()) return null;
    if (!found) mkdirSync(path);
  }
  path = join(path, fileName ?? '');
  return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? null : path;
}
