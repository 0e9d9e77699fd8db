import { isDeepStrictEqual } from 'node:util';
import type { McpEntry } from '../configuration/configuration-contract.ts';
import { atMost } from '../waiting.ts';
import type { McpConnection } from './mcp-connection.ts';
import type { McpServerState } from './mcp-contract.ts';
import type { StartQueue } from './start-queue.ts';

/** How long a run waits for a server that is starting, from its turn on. */
export const PATIENCE_MS = 8000;
/** The same for a run without a user who waits for the answer, or who could ask again when a tool was missing. */
const LONG_PATIENCE_MS = 68_000;
/** A server that has failed before must not delay every prompt. */
const SECOND_PATIENCE_MS = 1000;
const RETRY_AFTER_MS = 30_000;

/** Opens a connection, which begins once both promises have resolved. */
export type Connector = (entry: McpEntry, predecessorEnded?: Promise<void>, turn?: Promise<void>) => McpConnection;

interface Place {
  connection: McpConnection;
  /** Its turn to start has not come yet. */
  isQueued: boolean;
  /** Resolves when the attempt has ended, or when waiting for it is no longer useful. */
  waited: Promise<void>;
  /** The same for a run without a user who waits. */
  waitedLong: Promise<void>;
  /**
   * For a new or changed entry, or a new sign-in, until a sync has taken notice: resolves when it is connected or has
   * failed.
   */
  change?: Promise<void>;
}

/** The connections of one folder, at most one for each name. */
export class FolderServers {
  private readonly places = new Map<string, Place>();
  private isNew = true;
  /** Whether a changed or removed server has stayed because it is answering a call. `follow` is due after that call. */
  isBehind = false;

  constructor(
    readonly workspace: string,
    private readonly starts: StartQueue,
  ) {}

  get(name: string): McpConnection | undefined {
    return this.places.get(name)?.connection;
  }

  isQueued(name: string): boolean {
    return this.places.get(name)?.isQueued ?? false;
  }

  get connections(): McpConnection[] {
    return [...this.places.values()].map(({ connection }) => connection);
  }

  /** Connects and disconnects servers according to the entries. Returns promises for the end of the removed ones. */
  follow(entries: readonly McpEntry[], connector: Connector): Promise<void>[] {
    const outdated = this.connections.filter(({ entry }) => !entries.some((each) => isDeepStrictEqual(each, entry)));
    const answering = outdated.filter(({ state, runningCalls }) => state.is === 'connected' && runningCalls > 0);
    this.isBehind = answering.length > 0;
    const unwanted = outdated.filter(
      (connection) => !answering.includes(connection) && !entries.some(({ name }) => name === connection.entry.name),
    );
    for (const { entry } of unwanted) this.places.delete(entry.name);
    for (const entry of entries) {
      const connection = this.get(entry.name);
      if (connection && answering.includes(connection)) continue;
      if (!connection || !isDeepStrictEqual(connection.entry, entry) || connection.isSignedInAgain) {
        const place = this.enqueue(entry, connector);
        // In a folder that was not in use, everything is new: one server that hangs would hold up the others.
        place.change = this.isNew ? place.waited : place.connection.settled;
      } else if (connection.state.is === 'lost') {
        this.enqueue(entry, connector);
      } else if ('since' in connection.state && Date.now() - connection.state.since > RETRY_AFTER_MS) {
        this.enqueue(entry, connector, true);
      }
    }
    this.isNew = false;
    return unwanted.map((connection) => connection.close());
  }

  /** Waits for the entries that have changed since the last call, and not for any other server. */
  async changesMade(): Promise<void> {
    const changes = [...this.places.values()].map((place) => {
      const { change } = place;
      place.change = undefined;
      return change;
    });
    await Promise.all(changes);
  }

  /** Connects anew and at once, in the place of whatever had that name. */
  connect(entry: McpEntry, connector: Connector): McpConnection {
    const connection = connector(entry, this.get(entry.name)?.makeWay());
    const waited = atMost(PATIENCE_MS, connection.settled);
    const waitedLong = atMost(LONG_PATIENCE_MS, connection.settled);
    this.places.set(entry.name, { connection, isQueued: false, waited, waitedLong });
    return connection;
  }

  /**
   * Waits for the servers that are starting, but not for a slow one. Both limits count from the server's turn on, so
   * that one which never starts delays only the runs of that time.
   */
  async started(isPatient = false): Promise<void> {
    const places = [...this.places.values()];
    await Promise.all(places.map(({ waited }) => waited));
    // It is known only when the server has had its turn.
    if (isPatient) await Promise.all(places.map(({ waitedLong }) => waitedLong));
  }

  stateOf(entry: McpEntry, isAllowed: boolean): McpServerState {
    if (entry.config.enabled === false) return { ...entry, status: 'disabled' };
    const connection = this.get(entry.name);
    if (!connection || !isAllowed) {
      const statusError = 'This entry came with the folder. Look at what it starts, then connect it once to allow it.';
      return { ...entry, status: 'disconnected', statusCode: 'needs_consent', statusError };
    }
    // After the user has allowed an entry, the server that it replaces may still be answering a call.
    const state = connection.entry.source === entry.source ? connection.state : ({ is: 'connecting' } as const);
    if (state.is === 'connected') return { ...entry, status: 'connected' };
    if (state.is === 'connecting' && entry.config.type === 'local') {
      return { ...entry, status: 'disconnected', statusCode: 'starting', statusError: connection.lastWords() };
    }
    if (!('error' in state)) return { ...entry, status: 'disconnected' };
    return { ...entry, status: state.is === 'needs_auth' ? 'needs_auth' : 'failed', statusError: state.error };
  }

  close(): Promise<void>[] {
    return this.connections.map((connection) => connection.close());
  }

  /** Connects when the turn of a local server has come. A remote one costs this machine nothing. */
  private enqueue(entry: McpEntry, connector: Connector, isRetry = false): Place {
    const predecessorEnded = this.get(entry.name)?.makeWay();
    let begin = () => {};
    const turn = new Promise<void>((resolve) => {
      begin = resolve;
    });
    const connection = connector(entry, predecessorEnded, turn);
    const place: Place = { connection, isQueued: true, waited: Promise.resolve(), waitedLong: Promise.resolve() };
    const start = () => {
      place.isQueued = false;
      begin();
      if (!isRetry) place.waitedLong = atMost(LONG_PATIENCE_MS, connection.settled);
      return atMost(isRetry ? SECOND_PATIENCE_MS : PATIENCE_MS, connection.settled);
    };
    place.waited = entry.config.type === 'local' ? this.starts.inTurn(start) : start();
    this.places.set(entry.name, place);
    return place;
  }
}
