import { createHash, randomBytes } from 'node:crypto';
import { join, resolve } from 'node:path';
import { agentFolders, type Variables } from '../environment/server-environment.ts';
import { Database } from '../store/database.ts';

export interface NewCredential {
  integrationID: string;
  label: string;
  activate: boolean;
  value: Record<string, unknown>;
}

/** No write-ahead log: the host opens the file read-only, which needs the plain journal. Removed tokens are wiped. */
const PRAGMAS = ['busy_timeout = 5000', 'journal_mode = DELETE', 'secure_delete = ON'];

const TABLE = `
  CREATE TABLE IF NOT EXISTS credential (
    id TEXT PRIMARY KEY,
    integration_id TEXT NOT NULL,
    label TEXT NOT NULL,
    active INTEGER NOT NULL,
    value TEXT NOT NULL,
    time_created INTEGER NOT NULL,
    time_updated INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS credential_by_integration ON credential (integration_id);`;

/** The OAuth tokens of MCP servers. Three processes share the file, so it is open only for the moment of each call. */
export class CredentialStore {
  readonly path: string;

  constructor(variables: Variables) {
    const named = variables.ZARN_DB?.trim();
    this.path = named ? resolve(named) : join(agentFolders(variables).data, 'zarn.db');
  }

  /** Makes the file and its table when they are missing: the host knows a data folder in use by them. */
  create(): void {
    this.open(() => undefined);
  }

  add({ integrationID, label, activate, value }: NewCredential): string {
    const id = `cred_${randomBytes(13).toString('hex')}`;
    const now = Date.now();
    this.open((database) =>
      database.transaction(() => {
        if (activate) database.prepare('UPDATE credential SET active = 0 WHERE integration_id = ?').run(integrationID);
        database
          .prepare('INSERT INTO credential VALUES (?, ?, ?, ?, ?, ?, ?)')
          .run(id, integrationID, label, Number(activate), JSON.stringify(value), now, now);
      }),
    );
    return id;
  }

  active(integrationId: string): { id: string; value: unknown } | undefined {
    const row = this.open((database) =>
      database
        .prepare('SELECT id, value FROM credential WHERE integration_id = ? AND active = 1 ORDER BY time_updated DESC')
        .get(integrationId),
    );
    return row && { id: String(row.id), value: JSON.parse(String(row.value)) };
  }

  /** A row that was removed in the meantime stays removed. */
  update(id: string, value: Record<string, unknown>): void {
    this.open((database) =>
      database
        .prepare('UPDATE credential SET value = ?, time_updated = ? WHERE id = ?')
        .run(JSON.stringify(value), Date.now(), id),
    );
  }

  remove(integrationId: string, id: string): void {
    this.open((database) =>
      database.prepare('DELETE FROM credential WHERE integration_id = ? AND id = ?').run(integrationId, id),
    );
  }

  private open<Result>(work: (database: Database) => Result): Result {
    const database = new Database(this.path, PRAGMAS);
    try {
      database.execute(TABLE);
      return work(database);
    } finally {
      database.close();
    }
  }
}

/** The host derives the same id from an entry's name and its address as written, so the rule must not change. */
export function mcpIntegrationId(name: string, url: string): string {
  return `mcp_${createHash('sha1').update(`${name}\0${url}`).digest('hex').slice(0, 16)}`;
}
