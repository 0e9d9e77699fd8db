import { resolve } from 'node:path';
import type { ServiceConnectionInfo, ServiceInfo } from '@velmor/shared/actions/halden';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { PresetUpgrader, PresetUpgraderNeeds } from '../../agent-config/presets/preset-upgrader.ts';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import type { ConfigInjector } from '../../agent-config/writer/config-injector.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import { STOPPED_EARLY } from '../process/supervisor.ts';
import { hasActiveSessions } from './active-sessions.ts';
import type { ReloadOptions, ServerLauncher, StartRequest } from './server-launcher.ts';
import { isConfigInvalid, requestServer, route, type ServerAccess } from './server-request.ts';
import { type LifecycleListener, ServiceBus } from './service-bus.ts';
import { type WorkspaceBasics, WorkspaceConnections } from './workspace-connections.ts';
import type { WorkspaceDiagnosis } from './workspace-diagnosis.ts';

const RELOAD_LIMIT_MS = 30_000;
const BUSY = '有任务正在执行或等待处理，请结束任务后再切换项目';

export interface ConfigurationParts {
  injector: ConfigInjector;
  createPresetUpgrader(reloadWorkspace: PresetUpgraderNeeds['reloadWorkspace']): PresetUpgrader;
}

type PostStartHook = (info: ServiceInfo) => unknown;

/**
 * Owns the agent server: all other parts of the host reach the server through it.
 *
 * The service is stopped, starting, running or replacing its process. `launch` leads from every state to starting, and
 * from there to running; a second start joins the one in progress. `replaceProcess` takes a running server to a new
 * process and back to running. `halt` leads from every state to stopped, and `giveUp` does so when a process has ended
 * by itself.
 */
export class HaldenService {
  private readonly bus: ServiceBus;
  private readonly connections = new WorkspaceConnections();
  /**
   * Set while the server runs, and already for the last steps of its start. It is one object from start to stop, and
   * changes in place, because others keep it.
   */
  private info: ServiceInfo | null = null;
  private lastRequest: StartRequest | null = null;
  /** Aborted when the running or starting server is no longer wanted. */
  private wanted = new AbortController();
  /** Set exactly while a start is in progress. */
  private starting: Promise<ServiceInfo> | null = null;
  /** Set while a replacement of the process is in progress or waits for its turn. */
  private replacing: Promise<boolean> | null = null;
  private activating: Promise<ServiceInfo> | null = null;
  private readyCondition: () => Promise<void> = async () => {};
  private postStartHook: PostStartHook = () => {};
  private restartWhenIdle: () => Promise<unknown> = () => this.restartZarnForEnvRefresh();
  private presetUpgrader: PresetUpgrader | null = null;
  private pagesKnowServer = false;
  private shutDown = false;

  constructor(
    private readonly launcher: ServerLauncher,
    private readonly diagnosis: Pick<WorkspaceDiagnosis, 'validateAndAutoFix'>,
    private readonly parts: ConfigurationParts,
    private readonly pages: Pick<PageAddressing, 'broadcastToWindows'>,
    private readonly log: Logger,
  ) {
    this.bus = new ServiceBus(log);
    launcher.onCrash(() => {
      // A start or replacement notices the end of its process itself.
      if (!this.starting && !this.replacing) this.giveUp();
    });
  }

  getServiceInfo(): ServiceInfo | null {
    return this.info;
  }

  /** Also true while the server is starting. */
  isRunning(): boolean {
    return this.info !== null || this.starting !== null;
  }

  isStarting(): boolean {
    return this.starting !== null;
  }

  /** The workspace that the server was last asked to start on. */
  get lastWorkspacePath(): string | null {
    return this.lastRequest?.path ?? null;
  }

  /** A listener that is added while a server runs gets `onStart` at once. */
  addLifecycleListener(listener: LifecycleListener): void {
    this.bus.addListener(listener, this.info);
  }

  /** @public */
  removeLifecycleListener(listener: LifecycleListener): void {
    this.bus.removeListener(listener);
  }

  /**
   * Sets the function that is called after every start of a server. It replaces the previous one. No start waits for
   * it.
   */
  setPostStartHook(hook: PostStartHook): void {
    this.postStartHook = hook;
  }

  /** Sets what a new server process waits for before it counts as ready. It runs after the listeners. */
  setReadyCondition(condition: () => Promise<void>): void {
    this.readyCondition = condition;
  }

  /** Sets how the server is restarted after a repair, which must not end the runs of other workspaces. */
  setIdleRestart(restart: () => Promise<unknown>): void {
    this.restartWhenIdle = restart;
  }

  /** @public */
  getConfigInjector(): ConfigInjector {
    return this.parts.injector;
  }

  /** Created at its first use, because it reloads workspaces through this service. */
  getPresetUpgrader(): PresetUpgrader {
    this.presetUpgrader ??= this.parts.createPresetUpgrader((id) => this.reloadWorkspaceEngineIfActive(id));
    return this.presetUpgrader;
  }

  /** A copy of the last environment built for the server. It holds secrets and must not be logged. */
  getOrchestratorEnv(): Environment | null {
    return this.launcher.getOrchestratorEnv();
  }

  findWorkspaceIdByPath(path: string): string | null {
    return this.connections.findWorkspaceIdByPath(path);
  }

  getWorkspaceDirectory(id: string): string | undefined {
    return this.connections.getWorkspaceDirectory(id);
  }

  /** Ask it before something is written into a workspace. Call `waitForReady` before, if the server may be starting. */
  isAway(folder: string): boolean {
    return this.connections.isAway(folder);
  }

  /** The workspaces that the server has listed so far; `ensureWorkspacesFresh` updates them. */
  listWorkspaceBasics(): WorkspaceBasics[] {
    return this.connections.list();
  }

  async ensureWorkspacesFresh(): Promise<void> {
    if (this.isRunning()) await this.refreshWorkspaceConnections();
  }

  /** Waits for a start or replacement in progress, then returns the running server or null. */
  async waitForReady(): Promise<ServiceInfo | null> {
    while (this.starting ?? this.replacing) await (this.starting ?? this.replacing);
    return this.info;
  }

  /** Does nothing: the server starts the agent program itself. */
  async prewarmZarn(): Promise<void> {}

  /**
   * Starts the server on a workspace, or switches the running one to it. Joins a start in progress, whatever its
   * workspace.
   */
  async start(folder: string, port?: number): Promise<ServiceInfo> {
    const request = { path: resolve(folder), port };
    while (this.replacing !== null) await this.replacing;
    if (this.starting !== null) return this.starting;
    if (!this.info) return this.launch(request);
    return request.path === this.lastWorkspacePath ? this.info : this.switchTo(request);
  }

  /** Starts a new process with new tokens, possibly on another port. Null when the server was never started. */
  async restart(): Promise<ServiceInfo | null> {
    if (!this.lastRequest) return null;
    this.log.info(`[HaldenService] Restarting: ${this.lastRequest.path}`);
    return this.launch(this.lastRequest);
  }

  stop(): Promise<void> {
    this.pagesKnowServer = false;
    return this.halt();
  }

  /**
   * Stops the server and refuses later starts, because a page or timer may still ask for one while the program quits.
   */
  stopForGood(): Promise<void> {
    this.shutDown = true;
    return this.stop();
  }

  /** Replaces the process so that the server gets the current keys. False when none runs. Never rejects. */
  async restartZarnForEnvRefresh(): Promise<boolean> {
    const path = this.lastWorkspacePath;
    return path !== null && this.reloadEngineForWorkspacePath(path, { envRefresh: true });
  }

  /**
   * Replaces the process by one with the same port and active workspace. False when none runs. Never rejects.
   * @param path The workspace that caused it, for the log.
   */
  reloadEngineForWorkspacePath(path: string, options: ReloadOptions = {}): Promise<boolean> {
    // A start or replacement in progress may have read the old settings, so this one runs after it.
    const before = Promise.allSettled([this.replacing, this.starting]);
    const replacing = before
      .then(() => this.replaceProcess(path, options))
      .finally(() => {
        if (this.replacing === replacing) this.replacing = null;
      });
    this.replacing = replacing;
    return replacing;
  }

  /** Makes the server reload a workspace's configuration. Runs in progress keep the old one. */
  async reloadWorkspaceEngine(workspaceId?: string): Promise<true> {
    const info = this.requireRunning();
    const id = workspaceId ?? info.workspaceId;
    this.log.info(`[HaldenService] Reloading workspace engine: ${id}`);
    const request = { method: 'POST', signal: AbortSignal.timeout(RELOAD_LIMIT_MS) } as const;
    const response = await requestServer(info, route`/workspace/${id}/engine/reload`, request);
    if (!response.ok) throw new Error(`Failed to reload workspace engine: HTTP ${response.status} ${response.text}`);
    this.log.info(`[HaldenService] Workspace engine reloaded: ${id}`);
    return true;
  }

  /** After a preset upgrade: reloads the workspace when it is the active one, else activates it. */
  async reloadWorkspaceEngineIfActive(id: string): Promise<boolean> {
    const info = await this.waitForReady();
    if (!info) return true;
    if (id === info.workspaceId) return this.reloadWorkspaceEngine(id);
    this.log.info(
      `[HaldenService] Upgrade target ${id} is not active (active=${info.workspaceId}); activating to load new preset resources`,
    );
    await this.activateWorkspace(id);
    return true;
  }

  /**
   * Checks a workspace's configuration and repairs it. Returns whether a repair was made. The server uses the repaired
   * file at once, and is replaced when it is idle.
   * @param asked The user waits for the result, so a question that was refused before is repeated.
   */
  validateAndAutoFixWorkspace(path: string, asked = false): Promise<boolean> {
    return this.diagnosis.validateAndAutoFix(path, () => this.restartWhenIdle(), asked);
  }

  /** For a request that the server has refused with `engine_config_invalid`, and that no page can repeat. */
  async repairConfigurationOf(workspaceId: string, asked = false): Promise<boolean> {
    return this.validateAndAutoFixWorkspace(await this.folderOf(workspaceId), asked);
  }

  /** Has a workspace's configuration repaired if the server refuses to work with it. Never rejects. */
  async repairIfRefused(workspaceId: string): Promise<void> {
    if (!this.info) return;
    const path = `${route`/workspace/${workspaceId}/sessions`}?limit=1`;
    const reply = await requestServer(this.info, path).catch(() => null);
    if (reply && isConfigInvalid(reply)) await this.repairConfigurationOf(workspaceId);
  }

  /** Runs once at a time: a call during another one gets its result, whatever workspace it names. */
  activateWorkspace(id: string): Promise<ServiceInfo> {
    this.activating ??= this.activate(id).finally(() => {
      this.activating = null;
    });
    return this.activating;
  }

  async postPermissionReply(
    workspaceId: string,
    sessionId: string,
    requestId: string,
    response: PermissionResponse,
  ): Promise<void> {
    if (!this.info) throw new Error('HaldenService not started');
    const path = route`/w/${workspaceId}/zarn/session/${sessionId}/permissions/${requestId}`;
    const reply = await requestServer(this.info, path, { body: { response } });
    if (!reply.ok) throw new Error(`permissionReply HTTP ${reply.status}: ${reply.text}`);
  }

  /** Reads the workspaces that were registered since the start. Never rejects. */
  async refreshWorkspaceConnections(): Promise<void> {
    try {
      if (this.info) await this.connections.refresh(this.info);
    } catch (error) {
      this.log.warn('[HaldenService] refreshWorkspaceConnections failed:', error);
    }
  }

  private launch(request: StartRequest): Promise<ServiceInfo> {
    if (this.shutDown) return Promise.reject(new Error(STOPPED_EARLY));
    // The launcher waits for this stop.
    void this.halt();
    this.lastRequest = request;
    const { signal } = this.wanted;
    const starting = this.bringUp(request, signal).catch((error: unknown) => {
      // When a restart cancelled this start, its callers get the result of the restart.
      if (signal.aborted && this.starting) return this.starting;
      if (!signal.aborted) this.giveUp();
      throw error;
    });
    this.starting = starting;
    return starting;
  }

  private async bringUp(request: StartRequest, signal: AbortSignal): Promise<ServiceInfo> {
    const server = await this.launcher.launch(request, signal);
    const workspaceId = await this.loadWorkspaces(server);
    signal.throwIfAborted();
    const info: ServiceInfo = { ...server, running: true, ...activeWorkspace(server, workspaceId) };
    this.info = info;
    this.bus.emitStart(info);
    await this.readyCondition();
    signal.throwIfAborted();
    this.launcher.assertAlive();
    this.starting = null;
    this.broadcastServiceUpdate(info);
    void this.runPostStartHook(info);
    this.log.info(`[HaldenService] Service ready at ${info.baseUrl}`);
    return info;
  }

  private async runPostStartHook(info: ServiceInfo): Promise<void> {
    try {
      await this.postStartHook(info);
    } catch (error) {
      this.log.warn('[HaldenService] postStartHook failed:', error);
    }
  }

  private async loadWorkspaces(server: ServerAccess): Promise<string> {
    try {
      return await this.connections.load(server);
    } catch (error) {
      this.log.warn('[HaldenService] Could not fetch workspace ID:', error);
      return '';
    }
  }

  private async replaceProcess(trigger: string, options: ReloadOptions): Promise<boolean> {
    const request = this.lastRequest;
    if (!request) return false;
    // A start that began meanwhile already uses the new settings.
    if (this.starting !== null) return succeeds(this.starting);
    if (!this.info) return false;
    // A restart would end the running server, and no new one could start.
    if (!this.launcher.hasAgentProgram()) {
      this.log.warn(`[HaldenService] restartZarn: no zarn bin for ${trigger}`);
      return false;
    }
    const { signal } = this.wanted;
    try {
      const prepared = await this.launcher.prepareReplacement(request.path, options);
      signal.throwIfAborted();
      const info: ServiceInfo & ServerAccess = this.requireRunning();
      this.pages.broadcastToWindows('haldenServiceReplacing', {});
      this.bus.emitReplacing();
      info.renewal = this.launcher.replace(prepared).then((replaced) => {
        Object.assign(info, replaced, { renewal: undefined });
      });
      await info.renewal;
      signal.throwIfAborted();
      this.bus.emitReplaced();
      await this.readyCondition();
      signal.throwIfAborted();
      this.launcher.assertAlive();
      this.broadcastServiceUpdate(info);
      const reason = options.envRefresh ? 'env refresh' : 'config reload';
      this.log.info(`[HaldenService] zarn restarted for ${reason} (triggered by ${trigger})`);
      return true;
    } catch (error) {
      if (signal.aborted) return this.starting !== null && succeeds(this.starting);
      this.log.warn(`[HaldenService] restartZarn for ${trigger} failed:`, error);
      // Another process may have taken the port meanwhile, so fall back to a full restart.
      const restart = this.launch(request);
      restart.catch((failure) => this.log.error('[HaldenService] restart after a failed env refresh failed:', failure));
      return succeeds(restart);
    }
  }

  private async switchTo(request: StartRequest): Promise<ServiceInfo> {
    this.log.info(`[HaldenService] Workspace switched: ${this.lastWorkspacePath} → ${request.path}`);
    const { signal } = this.wanted;
    if (!this.findWorkspaceIdByPath(request.path)) await this.refreshWorkspaceConnections();
    const id = this.findWorkspaceIdByPath(request.path);
    try {
      if (id) return await this.activateWorkspace(id);
      this.log.info('[HaldenService] Workspace not found, falling back to restart');
    } catch (error) {
      this.log.warn(`[HaldenService] activate failed, falling back to restart: ${error}`);
    }
    // Do not restart the server after a sign-out that came in between.
    if (signal.aborted && !this.starting && !this.info) throw new Error(STOPPED_EARLY);
    // A server that does not answer has no runs that could go on.
    if (this.info && (await hasActiveSessions(this.info).catch(() => false))) throw new Error(BUSY);
    return this.starting ?? this.launch(request);
  }

  /** Also of a workspace that was added since the start. Empty when the server does not know it. */
  private async folderOf(id: string): Promise<string> {
    if (!this.getWorkspaceDirectory(id)) await this.ensureWorkspacesFresh();
    return this.getWorkspaceDirectory(id) ?? '';
  }

  private async activate(id: string): Promise<ServiceInfo> {
    const server = this.requireRunning();
    const { signal } = this.wanted;
    this.log.info(`[HaldenService] Activating workspace: ${id}`);
    await this.validateAndAutoFixWorkspace(await this.folderOf(id));
    signal.throwIfAborted();
    const response = await requestServer(server, route`/workspaces/${id}/activate`, { method: 'POST' });
    if (!response.ok) throw new Error(`Failed to activate workspace ${id}: HTTP ${response.status} ${response.text}`);
    await this.refreshWorkspaceConnections();
    signal.throwIfAborted();
    const path = this.getWorkspaceDirectory(id);
    if (path) this.lastRequest = { ...this.lastRequest, path };
    const info = Object.assign(this.requireRunning(), activeWorkspace(server, id));
    this.broadcastServiceUpdate(info);
    return info;
  }

  private halt(): Promise<void> {
    this.wanted.abort(new Error(STOPPED_EARLY));
    this.wanted = new AbortController();
    this.starting = null;
    if (this.info) this.bus.emitStop();
    this.info = null;
    return this.launcher.stop();
  }

  /** Handles the unexpected end of the server. The host does not restart it itself: the pages ask for a new one. */
  private giveUp(): void {
    const { pagesKnowServer } = this;
    void this.stop();
    if (pagesKnowServer) this.pages.broadcastToWindows('haldenServiceLost', {});
  }

  private broadcastServiceUpdate(info: ServiceInfo): void {
    this.pagesKnowServer = true;
    this.pages.broadcastToWindows('haldenServiceUpdated', connectionOf(info), (error) =>
      this.log.warn('[HaldenService] broadcast failed:', error),
    );
  }

  private requireRunning(): ServiceInfo {
    if (!this.info) throw new Error('Halden service is not running');
    return this.info;
  }
}

export function connectionOf(info: ServiceInfo & ServerAccess): ServiceConnectionInfo {
  const { running, pid, renewal, ...connection } = info;
  return connection;
}

function activeWorkspace({ baseUrl }: ServerAccess, workspaceId: string) {
  return { workspaceId, workspaceUrl: workspaceId ? baseUrl + route`/w/${workspaceId}` : baseUrl };
}

/** Whether the start succeeds. The caller that requested it reports the error. */
function succeeds(start: Promise<unknown>): Promise<boolean> {
  return start.then(
    () => true,
    () => false,
  );
}
