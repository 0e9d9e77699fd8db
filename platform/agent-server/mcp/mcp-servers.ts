import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { MCP_INPUT_SERVERS, mcpServerOf } from '@velmor/shared/mcp-variables';
import { realPathOf } from '@velmor/shared/real-path';
import type { ConfigurationSource, McpEntry, WorkFolder } from '../configuration/configuration-contract.ts';
import { CredentialStore } from '../credentials/credential-store.ts';
import type { AgentFolders, Variables } from '../environment/server-environment.ts';
import type { ServerLog } from '../log/server-log.ts';
import type { ChildProcesses } from '../processes/child-processes.ts';
import { Refusal, shuttingDown } from '../refusal.ts';
import { atMost, unlessAborted } from '../waiting.ts';
import { AccessTokens } from './access-tokens.ts';
import { EntryVariables } from './entry-variables.ts';
import { type Connector, FolderServers, PATIENCE_MS } from './folder-servers.ts';
import { McpConnection, StaleConnection } from './mcp-connection.ts';
import type { McpCaller, McpResult, McpServerState, McpServers, McpTool } from './mcp-contract.ts';
import { StartQueue } from './start-queue.ts';
import { isAsShown, TrustedEntries } from './trusted-entries.ts';

const IDLE_MS = 10 * 60_000;
/** The limit for a sync, and for the first tool of a server. */
const WAIT_MS = 30_000;
const TOOL_POLL_MS = 500;
/** The user's "connect" must be answered within a minute. The attempt may take longer. */
const ANSWER_MS = 55_000;

interface Needs {
  folders: AgentFolders;
  variables: Variables;
  configuration: ConfigurationSource;
  children: ChildProcesses;
  log: ServerLog;
  /** How many local servers may start at the same time. Half of them usually wait for a disk or a network. */
  startsAtOnce?: number;
}

/** The configuration of a folder at this moment. */
interface FolderInUse {
  servers: FolderServers;
  entries: readonly McpEntry[];
  connector: Connector;
}

export function createMcpServers(needs: Needs): McpServers {
  return new ServersOfAllFolders(needs);
}

class ServersOfAllFolders implements McpServers {
  private readonly folders = new Map<string, { servers: FolderServers; idleTimer: NodeJS.Timeout }>();
  /** How many runs are under way in each folder. */
  private readonly runs = new Map<string, number>();
  /** Servers that are no longer needed and have not ended yet. */
  private readonly leaving = new Set<Promise<void>>();
  private readonly trusted: TrustedEntries;
  private readonly tokens: AccessTokens;
  private readonly starts: StartQueue;
  /** The server that each typed credential is for. */
  private readonly inputServers: Record<string, string>;
  private stopped = false;

  constructor(private readonly needs: Needs) {
    // The host has written it.
    this.inputServers = JSON.parse(needs.variables[MCP_INPUT_SERVERS] ?? '{}');
    this.trusted = new TrustedEntries(join(needs.folders.server, 'trusted-mcp'));
    this.tokens = new AccessTokens(new CredentialStore(needs.variables), needs.log);
    this.starts = new StartQueue(needs.startsAtOnce ?? 2 * availableParallelism());
  }

  keepForRun(folder: WorkFolder): () => void {
    const key = keyOf(folder);
    const count = (change: 1 | -1) => this.runs.set(key, (this.runs.get(key) ?? 0) + change);
    count(1);
    return () => {
      count(-1);
      if (this.runs.get(key) === 0) this.runs.delete(key);
      this.folders.get(key)?.idleTimer.refresh();
    };
  }

  async tools(folder: WorkFolder, signal: AbortSignal, isPatient = false): Promise<McpTool[]> {
    const { servers, entries } = await unlessAborted(signal, async () => {
      const inUse = await this.visit(folder);
      await inUse.servers.started(isPatient);
      return inUse;
    });
    // Providers refuse a name that comes twice. The first keeps it, and global entries come first.
    const byId = new Map<string, McpTool>();
    for (const tool of entries.flatMap(({ name }) => servers.get(name)?.tools ?? [])) {
      if (!byId.has(tool.id)) byId.set(tool.id, tool);
    }
    return [...byId.values()];
  }

  async call(
    folder: WorkFolder,
    tool: McpTool,
    input: Record<string, unknown>,
    signal: AbortSignal,
    caller?: McpCaller,
  ): Promise<McpResult> {
    const attempt = async () => {
      const connection = await unlessAborted(signal, () => this.connected(folder, tool.server));
      return connection.call(tool.name, input, signal, caller).finally(() => this.afterCall(folder));
    };
    return attempt().catch((error) => (error instanceof StaleConnection ? attempt() : Promise.reject(error)));
  }

  async states(folder: WorkFolder): Promise<McpServerState[]> {
    const { servers, entries } = await this.visitAndWait(folder);
    return entries.map((entry) => servers.stateOf(entry, this.trusted.has(folder.workspace, entry)));
  }

  async sync(folder: WorkFolder): Promise<void> {
    const { servers, connector } = await this.visit(folder);
    // Also without a new sign-in: the server may let the present one in by now.
    const signedIn = servers.connections
      .filter(({ state }) => state.is === 'needs_auth')
      .map(({ entry }) => servers.connect(entry, connector).settled);
    await atMost(WAIT_MS, Promise.all([servers.changesMade(), ...signedIn, ...this.leaving]));
  }

  async connect(folder: WorkFolder, name: string, shown?: Record<string, unknown>): Promise<boolean> {
    const { servers, entries, connector } = await this.visit(folder);
    const entry = entries.find((candidate) => candidate.name === name);
    if (!entry) throw new Refusal('mcp_not_found', `There is no MCP server named ${name}`);
    if (entry.config.enabled === false) throw new Refusal('mcp_disabled', `The MCP server ${name} is switched off`);
    if (shown && !isAsShown(entry, shown)) {
      throw new Refusal(
        'mcp_changed',
        `The entry of the MCP server ${name} has changed. Look at it, then connect again`,
      );
    }
    this.trusted.add(folder.workspace, entry);
    // Anew, for the sake of a new token or a new version, unless that would cut something off.
    const present = servers.get(name);
    const atWork =
      (present?.state.is === 'connecting' && !servers.isQueued(name) && present.entry.source === entry.source) ||
      (present?.state.is === 'connected' && present.runningCalls > 0);
    // The user's own server may still answer under the name of an entry that has just been allowed.
    if (atWork) await this.visit(folder);
    const connection = atWork ? present : servers.connect(entry, connector);
    await atMost(ANSWER_MS, connection.settled);
    return connection.state.is === 'connected' && connection.entry.source === entry.source;
  }

  /**
   * In the workspace's worktrees too: it follows a sign-out. The closed connection keeps its place, so none follows
   * before the next sign-in.
   */
  async disconnect(folder: WorkFolder, name: string): Promise<void> {
    const affected = [...this.folders.values()].filter(({ servers }) => servers.workspace === folder.workspace);
    await Promise.all(affected.map(({ servers }) => servers.get(name)?.close()));
  }

  async waitForTools(folder: WorkFolder, name: string): Promise<boolean> {
    const deadline = Date.now() + WAIT_MS;
    for (;;) {
      const connection = await this.connected(folder, name, deadline);
      if (connection.tools.length > 0) return true;
      if (Date.now() >= deadline) return false;
      // Not every server announces the tools that it finds after its start.
      await atMost(deadline - Date.now(), Promise.all([delay(TOOL_POLL_MS), connection.refreshTools()]));
    }
  }

  async toolIds(folder: WorkFolder, name: string): Promise<string[]> {
    const { servers } = await this.visitAndWait(folder);
    return servers.get(name)?.tools.map(({ id }) => id) ?? [];
  }

  async closeWorkspace(workspace: string): Promise<void> {
    for (const [key, { servers }] of this.folders) if (servers.workspace === workspace) this.leave(key);
    await Promise.all(this.leaving);
  }

  async stop(): Promise<void> {
    this.stopped = true;
    for (const key of this.folders.keys()) this.leave(key);
    await Promise.all(this.leaving);
  }

  /**
   * An existing connection is used unchanged: a run keeps the servers that it started with, even if the files change.
   */
  private async connected(folder: WorkFolder, name: string, deadline = Date.now() + WAIT_MS): Promise<McpConnection> {
    const present = this.folders.get(keyOf(folder))?.servers.get(name);
    const connection = present?.state.is === 'connected' ? present : (await this.visit(folder)).servers.get(name);
    if (connection) await atMost(deadline - Date.now(), connection.settled);
    if (connection?.state.is === 'connected') return connection;
    const reason = connection && 'error' in connection.state ? `: ${connection.state.error}` : '';
    const problem =
      connection?.state.is === 'needs_auth' ? 'has to be authorized again by the user' : 'is not connected';
    throw new Refusal('mcp_tools_not_ready', `The MCP server ${name} ${problem}${reason}`);
  }

  private afterCall(folder: WorkFolder): void {
    const inUse = this.folders.get(keyOf(folder));
    inUse?.idleTimer.refresh();
    // A broken configuration is reported to whoever reads it next.
    if (inUse?.servers.isBehind) this.visit(folder).catch(() => undefined);
  }

  /** For the pages, which give a list ten seconds, whether or not every server has had its turn to start. */
  private async visitAndWait(folder: WorkFolder): Promise<FolderInUse> {
    const inUse = await this.visit(folder);
    await atMost(PATIENCE_MS, inUse.servers.started());
    return inUse;
  }

  /** Reads the folder's configuration and begins to connect what may be connected on its own. */
  private async visit(folder: WorkFolder): Promise<FolderInUse> {
    const { configuration, children, log } = this.needs;
    const { mcp: entries, replacedMcp, providerKeyNames, globalMcpInputs } = await configuration.load(folder);
    if (this.stopped) throw shuttingDown();
    const connector: Connector = (entry, ...conditions) => {
      // The names of typed credentials can be guessed, and a cloned folder must not get those of the user's own servers.
      const withheld = entry.source === 'config.global' ? [] : [...globalMcpInputs, ...this.inputsForOthers(entry)];
      const variables = new EntryVariables(entry, this.needs.variables, [...providerKeyNames, ...withheld]);
      const needs = { folder: folder.run, variables, children, tokens: this.tokens, log };
      return new McpConnection(entry, needs, ...conditions);
    };
    const servers = this.serversOf(folder);
    // What came with a folder takes the place of the user's own server only when the user has allowed it.
    const inForce = entries.flatMap((entry) =>
      entry.config.enabled === false || this.trusted.has(folder.workspace, entry)
        ? entry
        : replacedMcp.filter(({ name }) => name === entry.name),
    );
    const wanted = inForce.filter(({ config }) => config.enabled !== false);
    this.seeOff(servers.follow(wanted, connector));
    return { servers, entries, connector };
  }

  /** A copied folder still refers to what was typed for the original, but may name another server. */
  private inputsForOthers({ config }: McpEntry): string[] {
    const own = mcpServerOf(config);
    const others = Object.entries(this.inputServers).filter(([, server]) => server !== own);
    return [MCP_INPUT_SERVERS, ...others.map(([name]) => name)];
  }

  private serversOf(folder: WorkFolder): FolderServers {
    const key = keyOf(folder);
    const known = this.folders.get(key);
    known?.idleTimer.refresh();
    if (known) return known.servers;
    const servers = new FolderServers(folder.workspace, this.starts);
    const idleTimer = setTimeout(() => {
      const isInUse = this.runs.has(key) || servers.connections.some(({ runningCalls }) => runningCalls > 0);
      if (isInUse) idleTimer.refresh();
      else this.leave(key);
    }, IDLE_MS);
    this.folders.set(key, { servers, idleTimer });
    return servers;
  }

  private leave(key: string): void {
    const known = this.folders.get(key);
    if (!known) return;
    this.folders.delete(key);
    clearTimeout(known.idleTimer);
    this.seeOff(known.servers.close());
  }

  private seeOff(ends: Promise<void>[]): void {
    for (const end of ends) {
      const noted = end.finally(() => this.leaving.delete(noted));
      this.leaving.add(noted);
    }
  }
}

/** One folder under two spellings is one folder. */
function keyOf({ workspace, run }: WorkFolder): string {
  return `${workspace}\0${realPathOf(run)}`;
}
