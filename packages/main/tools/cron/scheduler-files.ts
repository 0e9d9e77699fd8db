import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { agentPath, isTaken } from '../../agent-config/files/agent-folder.ts';
import { rewriteFile } from '../../core/storage/atomic-write.ts';

const EXTENSION = '.json';
/** Ignores all files, but no folder: the agent's search for file names does not enter an ignored one. */
const GITIGNORE = '*\n!*/\n';

/** A path below ".zarn/scheduler". Throws at a symbolic link, which a cloned folder could point anywhere. */
export function schedulerPath(directory: string, ...segments: string[]): string {
  return agentPath(directory, 'scheduler', ...segments);
}

/** The names of a folder's JSON files, without the extension. Links and other special files are left out. */
export function jsonStems(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(EXTENSION))
    .map(({ name }) => name.slice(0, -EXTENSION.length));
}

export function writeSchedulerFile(directory: string, segments: string[], record: object): void {
  // Writing creates missing folders, but must not restore a workspace that the user has deleted.
  if (!existsSync(directory)) throw new Error(`工作区不存在: ${directory}`);
  // Otherwise "git clean" deletes the jobs, and "git add ." commits them.
  const ignoreFile = join(schedulerPath(directory), '.gitignore');
  if (!isTaken(ignoreFile)) rewriteFile(ignoreFile, GITIGNORE);
  rewriteFile(schedulerPath(directory, ...segments), JSON.stringify(record, null, 2));
}

/** Drops the named fields whose value has another type, so that no file or page can hand the views an object as text. */
export function withFieldTypes(record: object, types: Record<string, string>): Record<string, unknown> {
  const fits = ([field, value]: [string, unknown]) =>
    value !== null && value !== undefined && (!Object.hasOwn(types, field) || typeof value === types[field]);
  return Object.fromEntries(Object.entries(record).filter(fits));
}
