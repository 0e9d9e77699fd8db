import { isDeepStrictEqual } from 'node:util';
import type { McpEntry } from '../configuration/configuration-contract.ts';
import { atMost } from '../waiting.ts';
import type { McpConnection } from './mcp-connection.ts';
import type { McpServerState } from './mcp-contract.ts';

/** How long a run or a list waits for a server that is starting. The pages give a list ten seconds. */
const PATIENCE_MS = 8000;
/** A server that has failed before must not delay every prompt. */
const SECOND_PATIENCE_MS = 1000;
const RETRY_AFTER_MS = 30_000;

/** Opens a connection, which begins once the given promise has resolved. */
export type Connector = (entry: McpEntry, predecessorEnded?: Promise<void>) => McpConnection;

interface Place {
  connection: McpConnection;
  /** Resolves when the attempt has ended, or when waiting for it is no longer useful. */
  waited: Promise<void>;
}

/** The connections of one folder, at most one for each name. */
export class FolderServers {
  private readonly places = new Map<string, Place>();

  constructor(readonly workspace: string) {}

  get(name: string): McpConnection | undefined {
    return this.places.get(name)?.connection;
  }

  get connections(): McpConnection[] {
    return [...this.places.values()].map(({ connection }) => connection);
  }

  /** Connects and disconnects servers according to the entries. Returns promises for the end of the removed ones. */
  follow(entries: readonly McpEntry[], connector: Connector): Promise<void>[] {
    const unwanted = this.connections.filter(({ entry }) => !entries.some(({ name }) => name === entry.name));
    for (const { entry } of unwanted) this.places.delete(entry.name);
    for (const entry of entries) {
      const connection = this.get(entry.name);
      if (!connection || !isDeepStrictEqual(connection.entry, entry) || connection.state.is === 'lost') {
        this.connect(entry, connector);
      } else if ('since' in connection.state && Date.now() - connection.state.since > RETRY_AFTER_MS) {
        this.connect(entry, connector, SECOND_PATIENCE_MS);
      }
    }
    return unwanted.map((connection) => connection.close());
  }

  /** Connects anew, in the place of whatever had that name. */
  connect(entry: McpEntry, connector: Connector, patienceMs = PATIENCE_MS): McpConnection {
    const connection = connector(entry, this.get(entry.name)?.close());
    this.places.set(entry.name, { connection, waited: atMost(patienceMs, connection.settled) });
    return connection;
  }

  /** Waits for the servers that are starting, but not for a slow one. */
  async started(): Promise<void> {
    await Promise.all([...this.places.values()].map(({ waited }) => waited));
  }

  stateOf(entry: McpEntry): McpServerState {
    if (entry.config.enabled === false) return { ...entry, status: 'disabled' };
    const state = this.get(entry.name)?.state;
    if (!state) {
      const statusError = 'This entry came with the folder. Look at what it starts, then connect it once to allow it.';
      return { ...entry, status: 'disconnected', statusCode: 'needs_consent', statusError };
    }
    if (!('error' in state)) return { ...entry, status: state.is === 'connected' ? 'connected' : 'disconnected' };
    return { ...entry, status: state.is === 'needs_auth' ? 'needs_auth' : 'failed', statusError: state.error };
  }

  close(): Promise<void>[] {
    return this.connections.map((connection) => connection.close());
  }
}
