import { type Dirent, readdirSync, type Stats, statSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CatalogEntry } from '@velmor/shared/actions/local-file';

const MAX_DEPTH = 20;
const MAX_RESULTS = 50;
const MAX_ENTRIES = 20_000;
const MAX_FOLDERS = 2000;

/** The files whose relative path contains the query, breadth-first. Links are neither listed nor entered. */
export async function searchWorkspaceFiles(root: string, query: string): Promise<string[]> {
  if (!(await stat(root)).isDirectory()) throw new Error('Workspace path is not a directory');
  const wanted = query.trim().toLowerCase();
  const found: string[] = [];
  // Relative paths with a final "/". The list grows while the loop runs.
  const folders = [''];
  let examined = 0;
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((): Dirent[] => []);
    for (const entry of entries.sort((a, b) => a.name.localeCompare(b.name))) {
      examined += 1;
      if (examined > MAX_ENTRIES) return found;
      if (isIgnored(entry.name)) continue;
      const path = folder + entry.name;
      if (entry.isDirectory() && folders.length < MAX_FOLDERS) folders.push(`${path}/`);
      if (entry.isFile() && path.toLowerCase().includes(wanted)) found.push(path);
      if (found.length === MAX_RESULTS) return found;
    }
  }
  return found;
}

/** Everything below a folder, each folder before its content. What cannot be read is left out. */
export function listDirectoryTree(root: string): CatalogEntry[] {
  return listDirectoryPaths(root).flatMap((path): CatalogEntry[] => {
    const stats = statsOf(join(root, path));
    if (!stats) return [];
    const { size, mtimeMs } = stats;
    return [{ path: path.replace(/\/$/, ''), kind: path.endsWith('/') ? 'dir' : 'file', size, mtimeMs }];
  });
}

/** The same without sizes and times. A folder's path ends in "/". */
export function listDirectoryPaths(root: string): string[] {
  const paths: string[] = [];
  const walk = (folder: string, depth: number) => {
    for (const entry of entriesOf(join(root, folder))) {
      const path = folder + entry.name + (entry.isDirectory() ? '/' : '');
      if (isIgnored(entry.name) || (entry.isSymbolicLink() && !statsOf(join(root, path)))) continue;
      paths.push(path);
      if (entry.isDirectory() && depth + 1 < MAX_DEPTH) walk(path, depth + 1);
    }
  };
  walk('', 0);
  return paths;
}

/** The leading dot covers ".git", ".zarn", ".DS_Store", ".idea" and ".vscode". */
function isIgnored(name: string): boolean {
  return name.startsWith('.') || name === 'node_modules' || name === '__pycache__';
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

function statsOf(path: string): Stats | null {
  try {
    return statSync(path);
  } catch {
    return null;
  }
}
