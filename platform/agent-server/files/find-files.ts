import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { searchForm } from '@velmor/shared/search-form';

const SKIPPED_FOLDERS = new Set(['.git', 'node_modules']);

/** The user is typing and waits for the answer, so the search of a huge folder stops at this number. */
const MAX_VISITED_ENTRIES = 50_000;

interface FileQuery {
  /** Text in the path, in any letter case. */
  text: string;
  withFolders: boolean;
  limit: number;
}

/** The paths below a folder, the nearest first. Folders end with "/". Links are not followed. */
export async function findFiles(root: string, { text, withFolders, limit }: FileQuery): Promise<string[]> {
  const wanted = searchForm(text);
  const found: string[] = [];
  const folders = [''];
  let visited = 0;
  for (const folder of folders) {
    if (found.length >= limit || visited >= MAX_VISITED_ENTRIES) break;
    // A folder that cannot be read has nothing to offer.
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
    visited += entries.length;
    for (const entry of entries.filter(({ name }) => !SKIPPED_FOLDERS.has(name))) {
      const path = `${folder}${entry.name}${entry.isDirectory() ? '/' : ''}`;
      if (entry.isDirectory()) folders.push(path);
      if ((withFolders || !entry.isDirectory()) && searchForm(path).includes(wanted)) found.push(path);
    }
  }
  return found.slice(0, limit);
}
