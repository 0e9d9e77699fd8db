import { resolve } from 'node:path';
import type { ServiceConnectionInfo, ServiceInfo } from '@velmor/shared/actions/halden';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import { STOPPED_EARLY } from '../process/supervisor.ts';
import type { ServerLauncher, StartRequest } from './server-launcher.ts';
import { requestServer, route, type ServerAccess } from './server-request.ts';
import { type LifecycleListener, ServiceBus } from './service-bus.ts';
import { WorkspaceConnections } from './workspace-connections.ts';

const RELOAD_LIMIT_MS = 30_000;

/**
 * The host's owner of the agent server: everybody else reaches the server through it. A start that is under way is
 * joined by the next start, and called off by a stop or a restart.
 */
export class HaldenService {
  private readonly bus: ServiceBus;
  private readonly connections = new WorkspaceConnections();
  private info: ServiceInfo | null = null;
  private lastRequest: StartRequest | null = null;
  /** Fires when the server that runs or starts now is no longer wanted. */
  private wanted = new AbortController();
  private starting: Promise<ServiceInfo> | null = null;
  private activating: Promise<ServiceInfo> | null = null;
  private replacing: Promise<boolean> | null = null;
  private pagesKnowServer = false;
  private shutDown = false;

  constructor(
    private readonly launcher: ServerLauncher,
    private readonly pages: Pick<PageAddressing, 'broadcastToWindows'>,
    private readonly log: Logger,
  ) {
    this.bus = new ServiceBus(log);
    launcher.onCrash(() => {
      // A start or a replacement sees the end of its process itself.
      if (!this.starting && !this.replacing) this.giveUp();
    });
  }

  getServiceInfo(): ServiceInfo | null {
    return this.info;
  }

  /** Also while it is only on its way. */
  isRunning(): boolean {
    return this.info !== null || this.starting !== null;
  }

  /** The workspace that the server was last asked to start on. */
  get lastWorkspacePath(): string | null {
    return this.lastRequest?.path ?? null;
  }

  addLifecycleListener(listener: LifecycleListener): void {
    this.bus.add(listener);
  }

  /** The server that runs, once nothing more is about to happen to it. Null when there is none and none on its way. */
  async waitForReady(): Promise<ServiceInfo | null> {
    while (this.starting ?? this.replacing) await (this.starting ?? this.replacing);
    return this.info;
  }

  /** Starts the server on a workspace, or switches the running one to it. A start under way is joined whatever its path. */
  async start(folder: string, port?: number): Promise<ServiceInfo> {
    const request = { path: resolve(folder), port };
    while (this.replacing !== null) await this.replacing;
    if (this.starting !== null) return this.starting;
    if (!this.info) return this.launch(request);
    return request.path === this.lastWorkspacePath ? this.info : this.switchTo(request);
  }

  /** A new process with new tokens, maybe on another port. Null when no start was ever asked for. */
  async restart(): Promise<ServiceInfo | null> {
    if (!this.lastRequest) return null;
    this.log.info(`[HaldenService] Restarting: ${this.lastRequest.path}`);
    return this.launch(this.lastRequest);
  }

  stop(): Promise<void> {
    this.pagesKnowServer = false;
    return this.halt();
  }

  /** For the quit: a page or a timer that asks for a server during the clean-up gets none. */
  stopForGood(): Promise<void> {
    this.shutDown = true;
    return this.stop();
  }

  /** Gives the server the keys of this moment, by a new process at the same address. False when none runs; never fails. */
  restartZarnForEnvRefresh(): Promise<boolean> {
    // Whatever is under way has read the keys already, so this one comes after it.
    const before = Promise.allSettled([this.replacing, this.starting]);
    const replacing = before
      .then(() => this.replaceProcess())
      .finally(() => {
        if (this.replacing === replacing) this.replacing = null;
      });
    this.replacing = replacing;
    return replacing;
  }

  /** Has the server read a workspace's configuration again. Runs go on with what they began with. */
  async reloadWorkspaceEngine(workspaceId?: string): Promise<void> {
    const info = this.requireRunning();
    const id = workspaceId ?? info.workspaceId;
    this.log.info(`[HaldenService] Reloading workspace engine: ${id}`);
    const request = { method: 'POST', signal: AbortSignal.timeout(RELOAD_LIMIT_MS) } as const;
    const response = await requestServer(info, route`/workspace/${id}/engine/reload`, request);
    if (!response.ok) throw new Error(`Failed to reload workspace engine: HTTP ${response.status} ${response.text}`);
    this.log.info(`[HaldenService] Workspace engine reloaded: ${id}`);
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

  /** Learns of workspaces that were registered since the start. Never fails. */
  async refreshWorkspaceConnections(): Promise<void> {
    try {
      if (this.info) await this.connections.refresh(this.info);
    } catch (error) {
      this.log.warn('[HaldenService] refreshWorkspaceConnections failed:', error);
    }
  }

  private launch(request: StartRequest): Promise<ServiceInfo> {
    if (this.shutDown) return Promise.reject(new Error(STOPPED_EARLY));
    // The launcher takes its turn after this stop.
    void this.halt();
    this.lastRequest = request;
    const { signal } = this.wanted;
    const starting = this.bringUp(request, signal).catch((error: unknown) => {
      // Who waits for a start that a restart has called off wants a server, and the next one serves as well.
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
    await this.bus.emitStart(info);
    signal.throwIfAborted();
    this.launcher.assertAlive();
    this.starting = null;
    this.broadcastServiceUpdate(info);
    this.log.info(`[HaldenService] Service ready at ${info.baseUrl}`);
    return info;
  }

  private async loadWorkspaces(server: ServerAccess): Promise<string> {
    try {
      return await this.connections.load(server);
    } catch (error) {
      this.log.warn('[HaldenService] Could not fetch workspace ID:', error);
      return '';
    }
  }

  private async replaceProcess(): Promise<boolean> {
    const request = this.lastRequest;
    if (!request) return false;
    // One that has begun while we waited has read the new keys.
    if (this.starting !== null) return succeeds(this.starting);
    if (!this.info) return false;
    const { signal } = this.wanted;
    try {
      const pid = await this.launcher.replace(request.path, signal);
      signal.throwIfAborted();
      this.info = { ...this.requireRunning(), pid };
      await this.bus.emitReplaced();
      signal.throwIfAborted();
      this.launcher.assertAlive();
      this.log.info(`[HaldenService] zarn restarted for env refresh (triggered by ${request.path})`);
      return true;
    } catch (error) {
      if (signal.aborted) return this.starting !== null && succeeds(this.starting);
      this.log.warn(`[HaldenService] restartZarn for ${request.path} failed:`, error);
      // The port, for one, was free for a moment and may be somebody else's now.
      const restart = this.launch(request);
      restart.catch((failure) => this.log.error('[HaldenService] restart after a failed env refresh failed:', failure));
      return succeeds(restart);
    }
  }

  private async switchTo(request: StartRequest): Promise<ServiceInfo> {
    this.log.info(`[HaldenService] Workspace switched: ${this.lastWorkspacePath} → ${request.path}`);
    const { signal } = this.wanted;
    if (!this.connections.findWorkspaceIdByPath(request.path)) await this.refreshWorkspaceConnections();
    const id = this.connections.findWorkspaceIdByPath(request.path);
    try {
      if (id) return await this.activateWorkspace(id, request);
      this.log.info('[HaldenService] Workspace not found, falling back to restart');
    } catch (error) {
      this.log.warn(`[HaldenService] activate failed, falling back to restart: ${error}`);
    }
    // A sign-out that came in between must not be undone.
    if (signal.aborted && !this.starting && !this.info) throw new Error(STOPPED_EARLY);
    return this.starting ?? this.launch(request);
  }

  /** One at a time: a call during another gets that one's result, whatever workspace it names. */
  private activateWorkspace(id: string, request: StartRequest): Promise<ServiceInfo> {
    this.activating ??= this.activate(id, request).finally(() => {
      this.activating = null;
    });
    return this.activating;
  }

  private async activate(id: string, request: StartRequest): Promise<ServiceInfo> {
    const server = this.requireRunning();
    const { signal } = this.wanted;
    this.log.info(`[HaldenService] Activating workspace: ${id}`);
    const response = await requestServer(server, route`/workspaces/${id}/activate`, { method: 'POST' });
    if (!response.ok) throw new Error(`Failed to activate workspace ${id}: HTTP ${response.status} ${response.text}`);
    await this.refreshWorkspaceConnections();
    signal.throwIfAborted();
    this.lastRequest = request;
    this.info = { ...this.requireRunning(), ...activeWorkspace(server, id) };
    this.broadcastServiceUpdate(this.info);
    return this.info;
  }

  private halt(): Promise<void> {
    this.wanted.abort(new Error(STOPPED_EARLY));
    this.wanted = new AbortController();
    this.starting = null;
    if (this.info) this.bus.emitStop();
    this.info = null;
    return this.launcher.stop();
  }

  /** The server is gone although it was wanted. The host starts no other by itself: the pages ask for one. */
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

export function connectionOf({ running, pid, ...connection }: ServiceInfo): ServiceConnectionInfo {
  return connection;
}

function activeWorkspace({ baseUrl }: ServerAccess, workspaceId: string) {
  return { workspaceId, workspaceUrl: workspaceId ? baseUrl + route`/w/${workspaceId}` : baseUrl };
}

/** The failure of a start belongs to those who asked for it. */
function succeeds(start: Promise<unknown>): Promise<boolean> {
  return start.then(
    () => true,
    () => false,
  );
}
