import { randomUUID } from 'node:crypto';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { getHaldenServerBinPath, getZarnBinPath } from '../../agent-config/programs/sidecar-binaries.ts';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import type { CheckTarget } from '../../agent-config/repair/config-check.ts';
import type { ConfigRecovery } from '../../agent-config/repair/config-recovery.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { Installation } from '../../core/base/resource-folders.ts';
import { findFreePort } from '../process/free-port.ts';
import { ProcessSpawnError } from '../process/process-spawn-error.ts';
import { EXITED_EARLY, PORT_TAKEN, type ServerOptions, type Supervisor } from '../process/supervisor.ts';
import { migrateLegacyDataFolders } from './legacy-data-folders.ts';
import type { ServerEnvironment } from './server-environment.ts';
import type { WorkspaceConfiguration } from './workspace-configuration.ts';

/** It has no permission mode, because every start reads the mode from the workspace's record. */
export interface StartRequest {
  path: string;
  /** Used without checking that it is free. */
  port?: number;
}

export interface ReloadOptions {
  /** Builds the environment again and rewrites the configuration, which refers to its variables. */
  envRefresh?: boolean;
}

type ReplacedProcess = Pick<ServiceInfo, 'token' | 'hostToken' | 'pid'>;
type PreparedProcess = Pick<ServerOptions, 'zarnBin' | 'workspace' | 'env'>;
type LaunchedServer = ReplacedProcess & Pick<ServiceInfo, 'baseUrl' | 'port'>;

export interface LauncherNeeds {
  supervisor: Supervisor;
  environment: Pick<ServerEnvironment, 'buildBaseEnv'>;
  configuration: Pick<WorkspaceConfiguration, 'writeAll'>;
  recovery: Pick<ConfigRecovery, 'autoFixAndContinue'>;
  installation: Installation;
  userDataFolder: string;
  log: Logger;
}

/** Prepares what a server process needs (programs, environment, configuration, port, tokens) and starts it. */
export class ServerLauncher {
  private lastEnv: Environment | null = null;

  constructor(private readonly needs: LauncherNeeds) {}

  /** A copy of the last environment that was built for the server. */
  getOrchestratorEnv(): Environment | null {
    return this.lastEnv && { ...this.lastEnv };
  }

  /** Resolves when the server is healthy. `signal` fires when it is no longer wanted. */
  async launch(request: StartRequest, signal: AbortSignal): Promise<LaunchedServer> {
    const { supervisor, installation, userDataFolder, log } = this.needs;
    migrateLegacyDataFolders(userDataFolder, log);
    const prepared = await this.prepare(request.path);
    const serverBin = getHaldenServerBinPath(installation);
    if (!serverBin) throw new Error('halden-server binary not found');
    // The previous server still uses its port.
    await supervisor.settled();

    const tokens = newTokens();
    let port = request.port ?? (await findFreePort());
    while (!(await this.startOrRepair({ ...prepared, ...tokens, serverBin, port }, signal))) {
      if (request.port !== undefined) throw new Error(`Port ${port} is in use`);
      port = await findFreePort(port + 1);
    }
    return { ...tokens, port, baseUrl: `http://127.0.0.1:${port}`, pid: supervisor.pid };
  }

  prepareReplacement(workspace: string, { envRefresh }: ReloadOptions): Promise<PreparedProcess> | PreparedProcess {
    const env = envRefresh ? null : this.lastEnv;
    if (env) return { zarnBin: this.requireZarnBin(), workspace, env };
    return this.prepare(workspace, 'failed to sync model config before env refresh');
  }

  /**
   * Starts a new process on the port of the running one. It gets new tokens: while no server listens, another user's
   * program can take the port and read the old ones.
   */
  async replace(prepared: PreparedProcess): Promise<ReplacedProcess> {
    const { supervisor } = this.needs;
    const tokens = newTokens();
    if (!(await supervisor.restartZarn({ ...prepared, ...tokens }))) throw new Error('Halden service is not running');
    return { ...tokens, pid: supervisor.pid };
  }

  /** The parameters for checking a workspace's configuration. Null without the agent program. */
  async checkTarget(workspace: string): Promise<CheckTarget | null> {
    const zarnBin = getZarnBinPath(this.needs.installation);
    if (!zarnBin) return null;
    return { zarnBin, workspace, env: this.lastEnv ?? (await this.needs.environment.buildBaseEnv()) };
  }

  hasAgentProgram(): boolean {
    return getZarnBinPath(this.needs.installation) !== null;
  }

  assertAlive(): void {
    if (!this.needs.supervisor.isRunning) throw new Error(EXITED_EARLY);
  }

  onCrash(listener: () => void): void {
    this.needs.supervisor.onCrash(listener);
  }

  stop(): Promise<void> {
    return this.needs.supervisor.stopAll();
  }

  /** If the configuration cannot be written, the server starts with the existing one. */
  private async prepare(workspace: string, failure = 'config injection failed') {
    const { environment, configuration, log } = this.needs;
    const zarnBin = this.requireZarnBin();
    const env = await environment.buildBaseEnv();
    this.lastEnv = env;
    if (!configuration.writeAll(workspace)) log.warn(`[HaldenService] ${failure}: ${workspace}`);
    return { zarnBin, workspace, env };
  }

  private requireZarnBin(): string {
    const zarnBin = getZarnBinPath(this.needs.installation);
    if (!zarnBin) throw new Error('zarn binary not found');
    return zarnBin;
  }

  /** Checks the configuration only after a failed start, so that a normal start does not wait for it. */
  private async startOrRepair(options: ServerOptions, signal: AbortSignal): Promise<boolean> {
    const { recovery, log } = this.needs;
    try {
      return await this.startOnPort(options, signal);
    } catch (error) {
      signal.throwIfAborted();
      if (error instanceof ProcessSpawnError) {
        log.error('[HaldenService] sidecar spawn failed, skip config recovery:', error);
        throw error;
      }
      log.warn(`[HaldenService] startAll failed, attempting interactive config recovery: ${messageOf(error)}`);
      if (!(await recovery.autoFixAndContinue(options, { signal }))) throw error;
      log.info('[HaldenService] config recovered, retrying startAll');
      return this.startOnPort(options, signal);
    }
  }

  /** False when the port is taken: another user's copy of the program may have found it free at the same time. */
  private async startOnPort(options: ServerOptions, signal: AbortSignal): Promise<boolean> {
    const { supervisor, log } = this.needs;
    signal.throwIfAborted();
    log.info(`[HaldenService] Starting: workspace=${options.workspace}, port=${options.port}`);
    try {
      await supervisor.startAll(options);
      return true;
    } catch (error) {
      signal.throwIfAborted();
      if (messageOf(error) === PORT_TAKEN) return false;
      throw error;
    }
  }
}

function newTokens() {
  return { token: randomUUID(), hostToken: randomUUID() };
}
