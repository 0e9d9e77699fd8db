import { closeSync, openSync, writeSync } from 'node:fs';
import { Database } from '../store/database.ts';

export const PAGE_BYTES = 4096;

/** Damages a page of a closed database. `choose` gives its number, counted from 0. */
export function overwritePage(path: string, choose: (file: Database) => number): void {
  const file = new Database(path, []);
  file.execute('PRAGMA wal_checkpoint(TRUNCATE)');
  const page = choose(file);
  file.close();
  const handle = openSync(path, 'r+');
  writeSync(handle, Buffer.alloc(PAGE_BYTES, 'x'), 0, PAGE_BYTES, page * PAGE_BYTES);
  closeSync(handle);
}
