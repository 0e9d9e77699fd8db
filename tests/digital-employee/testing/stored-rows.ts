/*
 * Reads rows straight from the employee database of a test home, past the program. Each call opens
 * the file anew and closes it, so it sees what is stored at that moment.
 */
import { join } from 'node:path';
import { EmployeeDatabase } from '../../../packages/main/digital-employee/store/connection.ts';
import type { TestHome } from '../../testing/test-home.ts';

/** The host's stored records of its digital employees, with their original names and values. */
export class StoredRows {
  constructor(private readonly home: TestHome) {}

  /** In the order in which they were inserted. */
  of(table: string, column: string, value: string): Record<string, unknown>[] {
    const file = join(this.home.userData, 'velmor-data', 'digital-employee', 'velmor.sqlite');
    const database = new EmployeeDatabase(file);
    try {
      // SQL cannot bind identifiers, so table and column must be plain names; the value is bound.
      return database.prepare(`SELECT * FROM ${table} WHERE ${column} = ? ORDER BY rowid`).all(value).map(recordOf);
    } finally {
      database.close();
    }
  }

  workItem(id: string): Record<string, unknown> {
    return this.of('work_items', 'id', id)[0] ?? {};
  }
}

/**
 * Turns `root_session_id` into `rootSessionId`, and `detail_json` into `detail` with its text
 * parsed. A null there becomes the text "null" and parses back to null.
 */
function recordOf(row: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => {
      const isJson = column.endsWith('_json');
      const field = column.replace(/_json$/, '').replaceAll(/_(\w)/g, (_match, letter: string) => letter.toUpperCase());
      return [field, isJson ? JSON.parse(String(value)) : value];
    }),
  );
}
