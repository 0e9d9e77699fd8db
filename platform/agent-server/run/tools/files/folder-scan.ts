import { existsSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { SessionEventProperties } from '@velmor/shared/agent-server/event';
import type { RunScope } from '../../run-scope.ts';
import type { ToolCall } from '../tool-call.ts';

/** Every command waits for two scans, so a large folder is seen only as far as this, the nearest files first. */
const MAX_ENTRIES = 2000;
const MAX_CHANGES = 200;
const SKIPPED = new Set(['.git', 'node_modules']);

const FOLDER_STAMP = 'folder';

interface FolderScan {
  /** A text by path that changes with the file. Folders can only appear and disappear. */
  stamps: Map<string, string>;
  /** The folders of which every entry was seen. */
  seen: Set<string>;
}

/** For tools that do not say which files they change: compares the run's folder before and after, also on a failure. */
export async function reportingFileChanges<Result>(
  scope: RunScope,
  call: ToolCall,
  work: () => Promise<Result>,
): Promise<Result> {
  const before = await scanFolder(scope.folder.run);
  try {
    return await work();
  } finally {
    for (const change of changesBetween(before, await scanFolder(scope.folder.run))) {
      call.publishAfterwards('file.watcher.updated', change);
    }
  }
}

/** Links are not followed. */
async function scanFolder(root: string): Promise<FolderScan> {
  const scan: FolderScan = { stamps: new Map(), seen: new Set() };
  const folders = [root];
  for (const folder of folders) {
    // Ignore folders that cannot be read or are removed meanwhile.
    const names = await readdir(folder).catch(() => []);
    if (scan.stamps.size + names.length > MAX_ENTRIES) continue;
    const paths = names.filter((name) => !SKIPPED.has(name)).map((name) => join(folder, name));
    const found = await Promise.all(
      paths.map(async (path) => ({ path, stats: await lstat(path).catch(() => undefined) })),
    );
    for (const { path, stats } of found) {
      if (stats?.isDirectory()) folders.push(path);
      if (stats) scan.stamps.set(path, stats.isDirectory() ? FOLDER_STAMP : `${stats.size} ${stats.mtimeMs}`);
    }
    scan.seen.add(folder);
    if (scan.seen.size + scan.stamps.size > MAX_ENTRIES) break;
  }
  return scan;
}

function changesBetween(before: FolderScan, after: FolderScan): SessionEventProperties['file.watcher.updated'][] {
  const changes: ReturnType<typeof changesBetween> = [];
  const added = new Set<string>();
  for (const [file, stamp] of after.stamps) {
    const known = before.stamps.get(file);
    const folder = join(file, '..');
    // A file that the first scan did not reach may have been there all along.
    if (known === undefined && (before.seen.has(folder) || added.has(folder))) {
      added.add(file);
      if (stamp !== FOLDER_STAMP) changes.push({ file, event: 'add' });
    } else if (known !== undefined && known !== stamp) changes.push({ file, event: 'change' });
  }
  for (const file of before.stamps.keys()) {
    if (!after.stamps.has(file) && !existsSync(file)) changes.push({ file, event: 'unlink' });
  }
  return changes.slice(0, MAX_CHANGES);
}
