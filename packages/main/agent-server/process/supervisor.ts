import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { sendSignal } from './process-queries.ts';
import { waitUntilHealthy } from './server-health.ts';
import { attachLogParsers, exitCodeText } from './server-output.ts';
import {
  killProcess,
  prepareBinary,
  releaseService,
  type SidecarCommand,
  type SidecarProcess,
  spawnService,
} from './sidecar-process.ts';
import type { SidecarRegistry } from './sidecar-registry.ts';

export interface ServerOptions {
  serverBin: string;
  zarnBin: string;
  workspace: string;
  port: number;
  token: string;
  hostToken: string;
  env: Environment;
}

interface HeldServer {
  process: SidecarProcess;
  options: ServerOptions;
  /** Resolves when the process has reported that it listens on its port. */
  listening: Promise<void>;
  /** Fires when the process has ended, is no longer wanted or did not become healthy in time. */
  over: AbortController;
  stopping: boolean;
  /** What the process has written to its standard error: why it could not start. */
  complaint: string;
}

export const EXITED_EARLY = 'Process exited unexpectedly before server was ready';
export const PORT_TAKEN = 'The port was taken before the server could listen on it';
export const STOPPED_EARLY = 'Halden service was stopped before it was ready';

const SIDECAR_NAME = 'halden-server';
const LONGEST_COMPLAINT = 500;
/** A process that the server has left may hold its output open. */
const LAST_WORDS_LIMIT_MS = 500;

/**
 * Owns the one process of the agent server. Starts, restarts and stops run one after another, so there are never two
 * processes. A stop does not wait long, because it cancels every start before it.
 */
export class Supervisor {
  private server: HeldServer | null = null;
  private turns: Promise<unknown> = Promise.resolve();
  private stopsAsked = 0;
  private crashListener: () => void = () => {};
  private setAsideListener: (file: string) => void = () => {};

  constructor(
    private readonly registry: Pick<SidecarRegistry, 'registerSidecar' | 'clearSidecar'>,
    private readonly log: Logger,
  ) {}

  /** True from the spawn on, so also before the server is healthy. */
  get isRunning(): boolean {
    return this.server !== null;
  }

  get pid(): number | null {
    return this.server?.process.pid ?? null;
  }

  /** Sets the listener for a server that ends without being stopped. The supervisor does not start a new one itself. */
  onCrash(listener: () => void): void {
    this.crashListener = listener;
  }

  /** Sets the listener for a damaged database that the server has set aside, called with its new path. */
  onDatabaseSetAside(listener: (file: string) => void): void {
    this.setAsideListener = listener;
  }

  /** Resolves when the new server is healthy. One that never becomes healthy keeps running until the next stop. */
  startAll(options: ServerOptions): Promise<void> {
    void this.stopAll();
    return this.inTurn((calledOff) => this.startServer(options, calledOff));
  }

  /** Replaces the process by one on the same port. False when none runs. */
  restartZarn(change: Omit<ServerOptions, 'serverBin' | 'port'>): Promise<boolean> {
    return this.inTurn(async (calledOff) => {
      const options = this.server?.options;
      if (!options) return false;
      await this.stopServer();
      await this.startServer({ ...options, ...change }, calledOff);
      return true;
    });
  }

  /** Never rejects. */
  stopAll(): Promise<void> {
    this.stopsAsked += 1;
    this.server?.over.abort(new Error(STOPPED_EARLY));
    return this.inTurn(() => this.stopServer());
  }

  /** Resolves when no start or stop is in progress or waiting. */
  async settled(): Promise<void> {
    for (let awaited: Promise<unknown> | undefined; awaited !== this.turns; ) {
      awaited = this.turns;
      await awaited;
    }
  }

  private inTurn<Result>(task: (calledOff: () => boolean) => Promise<Result>): Promise<Result> {
    const { stopsAsked } = this;
    const result = this.turns.then(() => task(() => this.stopsAsked !== stopsAsked));
    // The caller handles the failure; the next task only waits for the end.
    this.turns = result.catch(() => {});
    return result;
  }

  private async startServer(options: ServerOptions, calledOff: () => boolean): Promise<void> {
    const { serverBin, workspace, port } = options;
    if (calledOff()) throw new Error(STOPPED_EARLY);
    if (!existsSync(serverBin)) throw new Error(`halden-server binary not found: ${serverBin}`);
    prepareBinary(serverBin, this.log);
    this.log.info(`[Supervisor] Starting halden-server on port ${port}, workspace=${workspace}`);

    const server = this.hold(await spawnService('server', commandOf(options), this.log), options);
    if (calledOff()) throw new Error(STOPPED_EARLY);
    releaseService(server.process);
    await waitUntilHealthy(`http://127.0.0.1:${port}`, server.listening, server.over);
    this.log.info('[Supervisor] halden-server is healthy');
  }

  private hold(child: SidecarProcess, options: ServerOptions): HeldServer {
    const listening = new Promise<void>((onListening) => {
      attachLogParsers(child, this.log, { onListening, onSetAside: (file) => this.setAsideListener(file) });
    });
    const server = { process: child, options, listening, over: new AbortController(), stopping: false, complaint: '' };
    this.server = server;
    child.stderr?.setEncoding('utf8').on('data', (text) => {
      if (server.complaint.length < LONGEST_COMPLAINT) server.complaint += text;
    });
    child.on('exit', (code, signal) => this.handleExit(server, code, signal));
    child.on('error', (error) => this.log.error('[Supervisor] server process error:', error));
    this.registry.registerSidecar(SIDECAR_NAME, {
      pid: child.pid,
      pgid: process.platform === 'win32' ? null : child.pid,
      binary: options.serverBin,
      meta: { workspace: options.workspace, port: options.port },
    });
    return server;
  }

  private async stopServer(): Promise<void> {
    const { server } = this;
    if (!server) return;
    server.stopping = true;
    await killProcess(server.process, SIDECAR_NAME, this.log);
    this.forgetServer();
  }

  private handleExit(server: HeldServer, code: number | null, signal: NodeJS.Signals | null): void {
    const codeText = exitCodeText(code);
    this.log.info(`[Supervisor] server exited: code=${codeText}, signal=${signal}`);
    void this.failStart(server);
    // A stop cleans up itself. This event may also come after the stop has given up, when the record belongs to the
    // next process.
    if (server.stopping) return;

    // Kill the group now: without the record, nobody would find the children that the server has left.
    if (process.platform !== 'win32') sendSignal(-server.process.pid, 'SIGKILL');
    this.forgetServer();
    // The log line always says "attempt 1", because the next server starts at a new request.
    if (code !== 0) {
      this.log.warn(`[Supervisor] server crash attempt 1/5: server exited with code=${codeText} signal=${signal}`);
    }
    this.crashListener();
  }

  /** Fails a start that still waits for this process, with the process's own words. */
  private async failStart(server: HeldServer): Promise<void> {
    const { stderr } = server.process;
    // The last words may arrive after the event of the exit.
    if (stderr && !stderr.readableEnded) {
      await once(stderr, 'end', { signal: AbortSignal.timeout(LAST_WORDS_LIMIT_MS) }).catch(() => {});
    }
    const complaint = server.complaint.trim();
    const reason = complaint ? `${EXITED_EARLY}: ${complaint}` : EXITED_EARLY;
    server.over.abort(new Error(complaint.includes('EADDRINUSE') ? PORT_TAKEN : reason));
  }

  private forgetServer(): void {
    this.server = null;
    this.registry.clearSidecar(SIDECAR_NAME);
  }
}

function commandOf({ serverBin, zarnBin, workspace, port, token, hostToken, env }: ServerOptions): SidecarCommand {
  // These three would connect the server to an agent program that another process runs.
  const { HALDEN_ZARN_BASE_URL, HALDEN_ZARN_USERNAME, HALDEN_ZARN_PASSWORD, ...base } = env;
  return {
    binary: serverBin,
    // Not the workspace: its folder may be away, and the server would keep its drive busy.
    cwd: env.HOME || dirname(serverBin),
    args: [
      ...['--host', '127.0.0.1', '--port', String(port), '--workspace', workspace],
      ...['--approval', 'auto', '--approval-timeout', '30000'],
      ...['--zarn-directory', workspace, '--log-format', 'json'],
    ],
    env: {
      ...base,
      HALDEN_TOKEN: token,
      HALDEN_HOST_TOKEN: hostToken,
      HALDEN_MANAGE_ZARN: '1',
      HALDEN_ZARN_BIN: zarnBin,
      HALDEN_MANAGED_ZARN_CWD: workspace,
      HALDEN_EXTENSIONS_PLUGIN_DIR: join(dirname(serverBin), 'halden-plugins'),
      HALDEN_ZARN_DIRECTORY: workspace,
      HALDEN_APPROVAL_MODE: 'auto',
    },
  };
}
