import { chmodSync, existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { DATABASE_FILE_ENDINGS, isDatabaseDamaged } from '@velmor/shared/database-faults';
import { EmployeeDatabase } from './connection.ts';
import { migrate } from './migrations.ts';

/**
 * Opens the file, which is created when it is missing, and brings it to the current schema. A damaged one is set aside,
 * because no later start could open it either.
 * @param onSetAside Called with the new path of a damaged file.
 */
export function openEmployeeDatabase(file: string, onSetAside?: (copy: string) => void): EmployeeDatabase {
  mkdirSync(dirname(file), { recursive: true });
  try {
    return open(file);
  } catch (error) {
    if (!isDatabaseDamaged(error)) throw error;
    setAside(file, onSetAside);
    return open(file);
  }
}

/** Renames a damaged database, which must be closed. */
export function setAside(file: string, onSetAside?: (copy: string) => void): void {
  const copy = `${file}.unreadable-${Date.now()}.bak`;
  for (const ending of DATABASE_FILE_ENDINGS) {
    if (existsSync(file + ending)) renameSync(file + ending, copy + ending);
  }
  onSetAside?.(copy);
}

function open(file: string): EmployeeDatabase {
  const database = new EmployeeDatabase(file);
  try {
    // Other users of the machine must not read tasks and their logs.
    chmodSync(file, 0o600);
    database.exec('PRAGMA busy_timeout = 5000; PRAGMA foreign_keys = ON; PRAGMA journal_mode = WAL');
    migrate(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
