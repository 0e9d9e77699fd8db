import { readdirSync, readFileSync, statSync } from 'node:fs';
import { fieldsOf } from '@velmor/shared/is-record';
import { realPathInside } from '../files/confinement.ts';

const MAX_FILE_BYTES = 8 * 1024 * 1024;
const MAX_CACHED_FILES = 2000;
/** File times move in steps: a second write of equal size within one step would look like no change. */
const SETTLED_AFTER_MS = 50;

/** What `parse` made of each file, kept until the file changes. The least recently used entry is evicted first. */
export class FileCache<Value> {
  private readonly known = new Map<string, { stamp: string; value: Value }>();

  constructor(private readonly parse: (text: string, path: string) => Value) {}

  /** Nothing for a missing file. @throws when it cannot be read, and what `parse` throws */
  read(path: string): Value | undefined {
    const known = this.known.get(path);
    this.known.delete(path);
    const stats = statsOfText(path);
    if (!stats) return undefined;
    const stamp = `${stats.ino} ${stats.size} ${stats.mtimeMs} ${stats.ctimeMs}`;
    const settled = Math.abs(Date.now() - stats.ctimeMs) > SETTLED_AFTER_MS;
    const value = known?.stamp === stamp ? known.value : this.parse(readFileSync(path, 'utf8'), path);
    if (settled) this.known.set(path, { stamp, value });
    for (const oldest of this.known.keys()) {
      if (this.known.size <= MAX_CACHED_FILES) break;
      this.known.delete(oldest);
    }
    return value;
  }

  /** For files that a run can do without: nothing when it is missing, unreadable, or by its real path not in `folder`. */
  readInside(folder: string | undefined, path: string): Value | undefined {
    try {
      return folder === undefined || realPathInside(folder, path) ? this.read(path) : undefined;
    } catch {
      return undefined;
    }
  }

  clear(): void {
    this.known.clear();
  }
}

/** Nothing for a missing file. @throws when it is no plain file of a sensible size */
export function readText(path: string): string | undefined {
  return statsOfText(path) && readFileSync(path, 'utf8');
}

/** The names in a folder in a fixed order, without hidden ones; none when it cannot be read. */
export function visibleNames(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((name) => !name.startsWith('.'))
      .sort();
  } catch {
    return [];
  }
}

/**
 * Nothing when a file has taken the place of a folder above the path. The conversations of such a workspace must stay
 * readable.
 */
export function unlessInFile<Stats>(read: () => Stats): Stats | undefined {
  try {
    return read();
  } catch (error) {
    if (fieldsOf(error).code === 'ENOTDIR') return undefined;
    throw error;
  }
}

function statsOfText(path: string) {
  const stats = unlessInFile(() => statSync(path, { throwIfNoEntry: false }));
  // Reading a pipe or a device would never end.
  if (stats && !stats.isFile()) throw new Error('it is not a plain file');
  if (stats && stats.size > MAX_FILE_BYTES) throw new Error('it is too large');
  return stats;
}
