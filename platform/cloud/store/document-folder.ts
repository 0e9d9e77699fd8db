import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';

/** The extension of a file that is being written. */
const UNFINISHED = '.part';
const SAFE_NAME = /^[\w-]{1,128}$/;

/**
 * Records of one kind: all of them in memory, each in a JSON file of its own.
 *
 * A record counts as saved once its file is complete, so the process may be killed at any moment. Records are
 * never changed in place, but replaced with `save`. Otherwise memory and disk would differ after a failed write.
 */
export class DocumentFolder<T> {
  private readonly records = new Map<string, T>();

  constructor(private readonly folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    for (const file of readdirSync(folder)) {
      if (file.endsWith(UNFINISHED)) rmSync(join(folder, file));
      else if (file.endsWith('.json')) this.records.set(file.slice(0, -'.json'.length), this.read(join(folder, file)));
    }
  }

  get(name: string): T | undefined {
    return this.records.get(name);
  }

  all(): IterableIterator<T> {
    return this.records.values();
  }

  save(name: string, record: T): T {
    const path = this.pathOf(name);
    writeWhole(path, JSON.stringify(record, null, 2));
    this.records.set(name, record);
    return record;
  }

  delete(name: string): void {
    if (!this.records.has(name)) return;
    rmSync(this.pathOf(name), { force: true });
    this.records.delete(name);
  }

  private pathOf(name: string): string {
    if (!SAFE_NAME.test(name)) throw new Error(`"${name}" cannot name a record.`);
    return join(this.folder, `${name}.json`);
  }

  private read(path: string): T {
    try {
      // Only this class writes these files, and always completely.
      return JSON.parse(readFileSync(path, 'utf8')) as T;
    } catch (cause) {
      throw new Error(`${path} cannot be read. Repair it, or delete it to go on without it.`, { cause });
    }
  }
}

/** Writes a file that is there either as before or complete, whatever happens in between. */
export function writeWhole(path: string, content: string | Uint8Array): void {
  const unfinished = path + UNFINISHED;
  const file = openSync(unfinished, 'w', 0o600);
  try {
    writeFileSync(file, content);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(unfinished, path);
}
