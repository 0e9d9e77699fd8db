import { chmodSync, existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type StatementSyncInstance } from '@photostructure/sqlite';
import { DATABASE_FILE_ENDINGS, isDatabaseDamaged } from '@velmor/shared/database-faults';

type Value = string | number | null;
export type Row = Record<string, Value>;

/** A prepared statement that may be run any number of times. */
export interface Statement {
  run(...values: Value[]): void;
  get(...values: Value[]): Row | undefined;
  all(...values: Value[]): Row[];
}

/**
 * An SQLite file. Every call to the library stands here, so that another library could take its place. Calls are
 * synchronous: a write is on its way to the disk when the call returns, and a killed process no longer takes it back.
 */
export class Database {
  private readonly connection: InstanceType<typeof DatabaseSync>;
  private readonly statements = new Map<string, Statement>();
  private inTransaction = false;

  /** `pragmas` run before anything else, for example "journal_mode = WAL". */
  constructor(path: string, pragmas: string[]) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    this.connection = new DatabaseSync(path);
    try {
      // Other users of the machine must not read conversations and tokens.
      chmodSync(path, 0o600);
      for (const pragma of pragmas) this.connection.exec(`PRAGMA ${pragma}`);
    } catch (error) {
      this.close();
      throw error;
    }
  }

  /** Throws when the table is damaged, which opening the file does not notice. Reads the whole table. */
  checkTable(name: string): void {
    const [result] = Object.values(this.prepare(`PRAGMA quick_check(${name})`).get() ?? {});
    if (result !== 'ok') throw new Error(`database disk image is malformed: ${result}`);
  }

  execute(sql: string): void {
    this.connection.exec(sql);
  }

  /** Prepares each text once, so pass constant texts only. */
  prepare(sql: string): Statement {
    const known = this.statements.get(sql);
    if (known) return known;
    const statement: StatementSyncInstance = this.connection.prepare(sql);
    const prepared: Statement = {
      run: (...values) => void statement.run(...values),
      get: (...values) => statement.get(...values),
      all: (...values) => statement.all(...values),
    };
    this.statements.set(sql, prepared);
    return prepared;
  }

  /** All of it or nothing. Inside another transaction the work simply belongs to that one. */
  transaction<Result>(work: () => Result): Result {
    if (this.inTransaction) return work();
    this.connection.exec('BEGIN IMMEDIATE');
    this.inTransaction = true;
    try {
      const result = work();
      this.connection.exec('COMMIT');
      return result;
    } catch (error) {
      // A full disk may have rolled back already.
      if (this.connection.isTransaction) this.connection.exec('ROLLBACK');
      throw error;
    } finally {
      this.inTransaction = false;
    }
  }

  close(): void {
    this.connection.close();
  }
}

/**
 * Opens a database, and begins a new one when the file is damaged. The old one is kept beside it, for whoever can still
 * rescue its content. Only for the starting server: of two processes, one could set aside the new file of the other.
 */
export function openOrBeginAnew<Opened>(
  path: string,
  open: () => Opened,
  log: { databaseSetAside(copy: string): void },
): Opened {
  try {
    return open();
  } catch (error) {
    if (!isDatabaseDamaged(error)) throw error;
    const copy = `${path}.unreadable-${Date.now()}.bak`;
    for (const ending of DATABASE_FILE_ENDINGS) {
      if (existsSync(path + ending)) renameSync(path + ending, copy + ending);
    }
    log.databaseSetAside(copy);
    return open();
  }
}
