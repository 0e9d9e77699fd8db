import { DatabaseSync, type StatementSyncInstance } from '@photostructure/sqlite';

type Value = string | number | null;
export type Row = Record<string, Value>;

/** A prepared statement that may be run any number of times. */
export interface Statement {
  run(...values: Value[]): { changes: number };
  get(...values: Value[]): Row | undefined;
  all(...values: Value[]): Row[];
}

/**
 * The connection to an SQLite file. Every call to the library stands here, so that another library could take its
 * place. All calls are synchronous.
 */
export class EmployeeDatabase {
  private readonly connection: InstanceType<typeof DatabaseSync>;
  private readonly statements = new Map<string, Statement>();

  constructor(file: string) {
    this.connection = new DatabaseSync(file);
  }

  exec(sql: string): void {
    this.connection.exec(sql);
  }

  /** Caches each prepared text, so pass constant texts only. */
  prepare(sql: string): Statement {
    const known = this.statements.get(sql);
    if (known) return known;
    const statement: StatementSyncInstance = this.connection.prepare(sql);
    this.statements.set(sql, statement);
    return statement;
  }

  /** Commits all of the work or none. A nested call joins the outer transaction. */
  transaction<Result>(work: () => Result): Result {
    if (this.connection.isTransaction) return work();
    this.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      this.exec('COMMIT');
      return result;
    } catch (error) {
      // A full disk may have rolled back already.
      if (this.connection.isTransaction) this.exec('ROLLBACK');
      throw error;
    }
  }

  close(): void {
    this.connection.close();
  }
}
