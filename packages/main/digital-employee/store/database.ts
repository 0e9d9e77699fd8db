import { chmodSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { EmployeeDatabase } from './connection.ts';
import { migrate } from './migrations.ts';

/** Opens the file, which is created when it is missing, and brings it to the current schema. */
export function openEmployeeDatabase(file: string): EmployeeDatabase {
  mkdirSync(dirname(file), { recursive: true });
  const database = new EmployeeDatabase(file);
  try {
    // Other users of the machine must not read tasks and their logs.
    chmodSync(file, 0o600);
    database.exec('PRAGMA foreign_keys = ON; PRAGMA journal_mode = WAL; PRAGMA busy_timeout = 5000');
    migrate(database);
    return database;
  } catch (error) {
    database.close();
    throw error;
  }
}
