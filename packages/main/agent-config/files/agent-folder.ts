import { existsSync, lstatSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { makeFolder } from '@velmor/shared/make-folder';

export const AGENT_FOLDER = '.zarn';

/**
 * The path of a file in a workspace's agent folder, whose folders it creates. Gives null when any of them, or the file
 * itself, is a symbolic link: a cloned project could lead our writing to any file of the user. Throws when the workspace
 * is not there: made anew, its folder would be in the way of the one that comes back.
 */
export function agentFile(workspace: string, ...segments: string[]): string | null {
  if (!existsSync(workspace)) throw new Error(`项目文件夹不存在：${workspace}`);
  if (firstLink(workspace, segments)) return null;
  const path = join(workspace, AGENT_FOLDER, ...segments);
  makeFolder(dirname(path));
  return path;
}

/** A path in a workspace's agent folder that is safe to read and to write. Creates nothing, and throws at a link. */
export function agentPath(workspace: string, ...segments: string[]): string {
  const link = firstLink(workspace, segments);
  if (link) throw new Error(`${link} is a symbolic link, which the agent's configuration never follows`);
  return join(workspace, AGENT_FOLDER, ...segments);
}

/** Returns a path that is directly in a workspace's agent folder. Throws when a part of it is a link. */
export function refuseAgentLink(path: string): string {
  const folder = dirname(path);
  return basename(folder) === AGENT_FOLDER ? agentPath(dirname(folder), basename(path)) : path;
}

/** Unlike `existsSync`, this also finds a link whose target does not exist. */
export function isTaken(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
}

function firstLink(workspace: string, segments: string[]): string | null {
  let path = workspace;
  for (const name of [AGENT_FOLDER, ...segments]) {
    path = join(path, name);
    const found = lstatSync(path, { throwIfNoEntry: false });
    if (!found) return null;
    if (found.isSymbolicLink()) return path;
  }
  return null;
}
