import type { Dirent, Stats } from 'node:fs';
import { opendir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CatalogEntry } from '@velmor/shared/actions/local-file';
import { searchForm } from '@velmor/shared/search-form';

const MAX_DEPTH = 20;
const MAX_RESULTS = 50;
const MAX_ENTRIES = 20_000;
/** What a folder counts towards that limit at most. A huge one must not keep its neighbours from being searched. */
const MAX_ENTRIES_PER_FOLDER = 4000;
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
    if (examined >= MAX_ENTRIES) break;
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch((): Dirent[] => []);
    examined += Math.min(entries.length, MAX_ENTRIES_PER_FOLDER);
    const files = entries.filter((entry) => entry.isFile() && searchForm(folder + entry.name).includes(wanted));
    found.push(...sortedNames(files).map((name) => folder + name));
    if (found.length >= MAX_RESULTS) return found.slice(0, MAX_RESULTS);
    const subfolders = sortedNames(entries.filter((entry) => entry.isDirectory()));
    folders.push(...subfolders.slice(0, MAX_FOLDERS - folders.length).map((name) => `${folder}${name}/`));
  }
  return found;
}

/** Without the ignored ones. Of a huge folder, only some: to sort them all would take longer than the rest of the search. */
function sortedNames(entries: Dirent[]): string[] {
  const names = entries.map(({ name }) => name).filter((name) => !isIgnored(name));
  return names.slice(0, MAX_ENTRIES).sort((a, b) => a.localeCompare(b));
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
