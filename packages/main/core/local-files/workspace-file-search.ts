import type { Dirent, Stats } from 'node:fs';
import { opendir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CatalogEntry } from '@velmor/shared/actions/local-file';
import { searchForm } from '@velmor/shared/search-form';

const MAX_DEPTH = 20;
const MAX_RESULTS = 50;
const MAX_ENTRIES = 20_000;
const MAX_FOLDERS = 2000;
/** Entries that a listing reads at a time. Between two slices, the host does its other work. */
const SLICE = 1000;

/** The files whose relative path contains the query, breadth-first. Links are neither listed nor entered. */
export async function searchWorkspaceFiles(root: string, query: string): Promise<string[]> {
  if (!(await stat(root)).isDirectory()) throw new Error('Workspace path is not a directory');
  const wanted = searchForm(query.trim());
  const found: string[] = [];
  // Relative paths with a final "/". The list grows while the loop runs.
  const folders = [''];
  let examined = 0;
  for (const folder of folders) {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((): Dirent[] => []);
    // Sorting all names of a huge folder would take longer than examining the ones that count.
    const counted = entries.slice(0, MAX_ENTRIES + 1).sort((a, b) => a.name.localeCompare(b.name));
    for (const entry of counted) {
      examined += 1;
      if (examined > MAX_ENTRIES) return found;
      if (isIgnored(entry.name)) continue;
      const path = folder + entry.name;
      if (entry.isDirectory() && folders.length < MAX_FOLDERS) folders.push(`${path}/`);
      if (entry.isFile() && searchForm(path).includes(wanted)) found.push(path);
      if (found.length === MAX_RESULTS) return found;
    }
  }
  return found;
}

/** Everything below a folder, each folder before its content. What cannot be read is left out. */
export async function listDirectoryTree(root: string): Promise<CatalogEntry[]> {
  const paths = await listDirectoryPaths(root);
  const items: CatalogEntry[] = [];
  for (let start = 0; start < paths.length; start += SLICE) {
    const slice = paths.slice(start, start + SLICE);
    const found = await Promise.all(slice.map((path) => statsOf(join(root, path))));
    for (const [index, path] of slice.entries()) {
      const stats = found[index];
      if (!stats) continue;
      const { size, mtimeMs } = stats;
      items.push({ path: path.replace(/\/$/, ''), kind: path.endsWith('/') ? 'dir' : 'file', size, mtimeMs });
    }
  }
  return items;
}

/** The same without sizes and times. The path of a folder, or of a link to one, ends in "/". Links are not entered. */
export async function listDirectoryPaths(root: string): Promise<string[]> {
  const paths: string[] = [];
  const walk = async (folder: string, depth: number) => {
    for await (const entry of entriesOf(join(root, folder))) {
      if (isIgnored(entry.name)) continue;
      const path = folder + entry.name;
      const found = entry.isSymbolicLink() ? await statsOf(join(root, path)) : entry;
      if (!found) continue;
      paths.push(found.isDirectory() ? `${path}/` : path);
      if (entry.isDirectory() && depth + 1 < MAX_DEPTH) await walk(`${path}/`, depth + 1);
    }
  };
  await walk('', 0);
  return paths;
}

/** The leading dot covers ".git", ".zarn", ".DS_Store", ".idea" and ".vscode". */
function isIgnored(name: string): boolean {
  return name.startsWith('.') || name === 'node_modules' || name === '__pycache__';
}

/** In slices, because a single folder can hold most of the files. */
async function* entriesOf(folder: string): AsyncGenerator<Dirent> {
  try {
    yield* await opendir(folder, { bufferSize: SLICE });
  } catch {
    // It cannot be read, or not to its end.
  }
}

function statsOf(path: string): Promise<Stats | null> {
  return stat(path).catch(() => null);
}
