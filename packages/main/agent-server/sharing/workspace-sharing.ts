import { setTimeout as sleep } from 'node:timers/promises';
import type { MobileProxyInfo, RemoteAccessStatus, WorkspaceProxyState } from '@velmor/shared/actions/halden';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { AppSettings } from '../../core/storage/app-settings.ts';
import type { GlobalSSE } from '../events/global-sse.ts';
import type { HaldenService } from '../service/halden-service.ts';
import type { ServerAccess } from '../service/server-request.ts';
import type { LifecycleListener } from '../service/service-bus.ts';
import { listWorkspaces, type WorkspaceBasics } from '../service/workspace-connections.ts';
import type { MobileProxyConnection } from './agent-forwarder.ts';
import { MobileProxy, type MobileProxyNeeds } from './mobile-proxy.ts';
import type { RemoteAccessManager } from './remote-access-manager.ts';
import { SharingSupervisor } from './sharing-supervisor.ts';

export interface WorkspaceSharingNeeds {
  service: Pick<HaldenService, 'getServiceInfo' | 'listWorkspaceBasics' | 'refreshWorkspaceConnections'>;
  remoteAccess: Pick<
    RemoteAccessManager,
    'enable' | 'disable' | 'disableAll' | 'getStatus' | 'revokeAll' | 'ensureConnected'
  >;
  proxy: MobileProxyNeeds;
  globalSse: Pick<GlobalSSE, 'ensureConnected'>;
  workspaces: () => Pick<WorkspaceState, 'getWorkspace'>;
  settings: Pick<AppSettings, 'loadSharingWorkspaceIds' | 'addSharingWorkspaceId' | 'removeSharingWorkspaceId'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  /** The phone number of the user who is signed in now. */
  currentPhone(): string | null;
  log: Logger;
}

const RESTORE_TRIES = 3;
const RESTORE_PAUSE_MS = 1000;

/**
 * Shares workspaces with phones. Sharing has two halves: a proxy on the local network, and remote access, which makes
 * the same proxy reachable through the cloud. It ends with the agent server; the workspaces whose remote access was
 * switched on are shared again with the next one, under new ports and tokens.
 */
export class WorkspaceSharing implements LifecycleListener {
  private readonly proxies = new Map<string, MobileProxy>();
  /** The last operation on each workspace. They run one after another, so the last one decides. */
  private readonly turns = new Map<string, Promise<unknown>>();
  /** Workspaces that the user no longer shares, but which could not be removed from the stored list. */
  private readonly unstoredStops = new Set<string>();
  private readonly supervisor: SharingSupervisor;

  constructor(private readonly needs: WorkspaceSharingNeeds) {
    this.supervisor = new SharingSupervisor((reason) => this.healthCheckSharingWorkspaces(reason), needs.log);
  }

  onStart(): void {
    this.supervisor.start();
  }

  /** Phones stay connected. Until the new process runs, they get the answer that the agent server is not running. */
  onReplacing(): void {
    for (const proxy of this.proxies.values()) proxy.updateConnection(null);
  }

  onReplaced(): void {
    const server = this.requireServer();
    for (const workspace of this.needs.service.listWorkspaceBasics()) {
      this.proxies.get(workspace.id)?.updateConnection(connectionTo(server, workspace));
    }
  }

  onStop(): Promise<void> {
    this.supervisor.stop();
    return this.closeAccess();
  }

  /**
   * Disconnects all phones at once, also when the agent server goes on because only the session with the cloud has
   * ended. Resolves when the cloud has been informed. What was shared is shared again after the next login.
   */
  closeAccess(): Promise<void> {
    for (const proxy of this.proxies.values()) proxy.stop();
    this.proxies.clear();
    return this.needs.remoteAccess.disableAll();
  }

  /** Returns the running proxy if there is one. */
  enableMobileProxy(workspaceId: string): Promise<MobileProxyInfo> {
    return this.inTurn(workspaceId, () => this.startProxy(workspaceId));
  }

  /** Ends remote access too. The workspace is still shared again with the next agent server. */
  async disableMobileProxy(workspaceId: string): Promise<void> {
    const stop = () => {
      void this.needs.remoteAccess.disable(workspaceId);
      this.proxies.get(workspaceId)?.stop();
      this.proxies.delete(workspaceId);
    };
    stop();
    await this.inTurn(workspaceId, stop);
  }

  getMobileProxyInfo(workspaceId: string): MobileProxyInfo | null {
    return this.proxies.get(workspaceId)?.getInfo() ?? null;
  }

  /** Null when the workspace has no proxy. */
  async regenerateMobileToken(workspaceId: string): Promise<string | null> {
    const token = await this.inTurn(workspaceId, () => this.proxies.get(workspaceId)?.regenerateToken() ?? null);
    if (token) this.informCloud(workspaceId, () => this.registerAgain(workspaceId));
    return token;
  }

  async getWorkspacesWithProxyState(): Promise<WorkspaceProxyState[]> {
    const { service } = this.needs;
    await service.refreshWorkspaceConnections();
    return service
      .listWorkspaceBasics()
      .map(({ id, name }) => ({ workspaceId: id, name, proxyInfo: this.getMobileProxyInfo(id) }));
  }

  enableRemoteAccess(workspaceId: string): Promise<RemoteAccessStatus> {
    return this.inTurn(workspaceId, () => this.openRemoteAccess(workspaceId));
  }

  /**
   * Does not wait for the cloud: the user's phones are disconnected at once. Rejects when the choice cannot be stored.
   * Then it still holds until the program ends, and the health check tries to store it again.
   */
  async disableRemoteAccess(workspaceId: string): Promise<void> {
    const close = () => {
      void this.needs.remoteAccess.disable(workspaceId);
      return this.forgetShared(workspaceId);
    };
    // Runs twice: now, to cancel a switch-on in progress, and after it, to undo what it has still done.
    close();
    if (!(await this.inTurn(workspaceId, close))) {
      const message = 'sharing has stopped, but this could not be stored';
      throw new Refusal(message, 500, { key: 'sharingStopNotStored' });
    }
  }

  getRemoteAccessStatus(workspaceId: string): RemoteAccessStatus {
    return this.needs.remoteAccess.getStatus(workspaceId);
  }

  /** Disconnects all phones, on the local network and through the cloud. They need the new token to reconnect. */
  async revokeRemoteSessions(workspaceId: string): Promise<void> {
    await this.inTurn(workspaceId, () => {
      const proxy = this.proxies.get(workspaceId);
      if (!proxy) throw new Error('移动端遥控未启用');
      proxy.regenerateToken();
    });
    const { remoteAccess, log } = this.needs;
    this.informCloud(workspaceId, async () => {
      if (!remoteAccess.getStatus(workspaceId).enabled) return;
      await remoteAccess
        .revokeAll(workspaceId)
        .catch((error) => log.warn(`[HaldenService] Revoke failed for ${workspaceId}:`, error));
      await this.registerAgain(workspaceId);
    });
  }

  /** Shares the workspaces again after a start of the agent server. */
  async restoreSharingWorkspaces(): Promise<void> {
    const { service, pages, currentPhone, log } = this.needs;
    const ids = this.sharedIds();
    // The next login restarts the server, and that restores the sharing.
    if (ids.length === 0 || !currentPhone()) return;
    log.info(`[HaldenService] Restoring sharing for ${ids.length} workspaces: ${ids.join(', ')}`);
    await service.refreshWorkspaceConnections();
    await Promise.all(ids.map((id) => this.restore(id)));
    pages.broadcastToWindows('haldenSharingRestored', {});
  }

  /** Restores the sharing that has stopped, and ends that of workspaces that no longer exist. */
  async healthCheckSharingWorkspaces(reason: string): Promise<void> {
    const { service, globalSse, currentPhone, log } = this.needs;
    try {
      globalSse.ensureConnected();
    } catch (error) {
      log.warn('[HaldenService] GlobalSSE ensureConnected failed:', error);
    }
    for (const id of this.unstoredStops) this.forgetShared(id);
    const ids = new Set([...this.sharedIds(), ...this.proxies.keys()]);
    const server = service.getServiceInfo();
    if (ids.size === 0 || !server || !currentPhone()) return;
    // Without a list from the server, no workspace counts as removed.
    const listed = await listWorkspaces(server).catch(() => []);
    for (const id of ids) {
      try {
        if (listed.length > 0 && !listed.some((workspace) => workspace.id === id)) {
          log.warn(`[HaldenService] Orphan sharing workspace ${id} removed`);
          // First, because the other one fails when the disk is full.
          await this.disableMobileProxy(id);
          await this.disableRemoteAccess(id);
        } else if (this.getRemoteAccessStatus(id).enabled) {
          await this.needs.remoteAccess.ensureConnected(id);
        } else await this.shareAgain(id);
      } catch (error) {
        log.warn(`[HaldenService] health-check (${reason}) ${id} failed:`, error);
      }
    }
  }

  /** @public */
  kickSharingHealthCheck(reason: string): Promise<void> {
    return this.supervisor.kick(reason);
  }

  private async restore(workspaceId: string): Promise<void> {
    const { service, log } = this.needs;
    const server = service.getServiceInfo();
    for (let attempt = 1; attempt <= RESTORE_TRIES; attempt++) {
      // The start of the next server restores it.
      if (service.getServiceInfo()?.token !== server?.token) return;
      log.info(`[HaldenService] Restoring sharing for ${workspaceId} (${attempt}/${RESTORE_TRIES})`);
      try {
        await this.shareAgain(workspaceId);
        return;
      } catch (error) {
        log.warn(`[HaldenService] Failed to restore sharing for ${workspaceId}:`, error);
        if (attempt < RESTORE_TRIES) await sleep(RESTORE_PAUSE_MS * attempt);
      }
    }
  }

  /** The phones of one account must not reach what another one has shared. */
  private sharedIds(): string[] {
    const { settings, currentPhone } = this.needs;
    return settings.loadSharingWorkspaceIds(currentPhone()).filter((id) => !this.unstoredStops.has(id));
  }

  /** Returns whether this is stored. Until the user shares the workspace again, it holds in any case. */
  private forgetShared(workspaceId: string): boolean {
    this.unstoredStops.add(workspaceId);
    try {
      this.needs.settings.removeSharingWorkspaceId(workspaceId);
      this.unstoredStops.delete(workspaceId);
      return true;
    } catch (error) {
      this.needs.log.warn(`[HaldenService] The end of the sharing of ${workspaceId} was not stored:`, error);
      return false;
    }
  }

  private shareAgain(workspaceId: string): Promise<void> {
    const { log } = this.needs;
    return this.inTurn(workspaceId, async () => {
      // The user may have switched it off meanwhile, or on again, and a restart would disconnect the phones.
      const isWanted = this.sharedIds().includes(workspaceId);
      if (!isWanted || this.getRemoteAccessStatus(workspaceId).enabled) return;
      await this.startProxy(workspaceId);
      log.info(`[HaldenService] MobileProxy restored for ${workspaceId}`);
      await this.openRemoteAccess(workspaceId);
      log.info(`[HaldenService] RemoteAccess restored for ${workspaceId}`);
    });
  }

  private async startProxy(workspaceId: string): Promise<MobileProxyInfo> {
    const { service, proxy: proxyNeeds, currentPhone } = this.needs;
    const running = this.getMobileProxyInfo(workspaceId);
    if (running) return running;
    const server = this.requireServer();
    const find = () => service.listWorkspaceBasics().find(({ id }) => id === workspaceId);
    if (!find()) await service.refreshWorkspaceConnections();
    const workspace = find();
    if (!workspace) throw new Error(`Workspace "${workspaceId}" not found or Zarn info unavailable.`);

    const connection = connectionTo(server, workspace);
    const proxy = new MobileProxy(workspaceId, proxyNeeds);
    await proxy.start({ connection, workspaceName: workspace.name });
    const info = proxy.getInfo();
    const hasStopped = service.getServiceInfo()?.token !== connection.clientToken;
    if (!info || hasStopped || !currentPhone()) {
      // The server has stopped meanwhile, or the session has ended, and the sharing with it.
      proxy.stop();
      throw new Error(hasStopped ? 'Halden service is not running' : '用户未登录，无法共享工作区');
    }
    this.proxies.set(workspaceId, proxy);
    return info;
  }

  private async openRemoteAccess(workspaceId: string): Promise<RemoteAccessStatus> {
    const { remoteAccess, settings, workspaces, service, currentPhone } = this.needs;
    const account = currentPhone();
    const proxy = this.proxies.get(workspaceId);
    const info = proxy?.getInfo();
    if (!info) throw new Error('请先启用移动端遥控');
    const status = await remoteAccess.enable(workspaceId, {
      mobileProxyPort: info.port,
      mobileToken: info.mobileToken,
      workspaceName: workspaces().getWorkspace(workspaceId)?.displayName || info.workspaceName,
      directory: service.listWorkspaceBasics().find(({ id }) => id === workspaceId)?.directory ?? '',
      lanEndpoints: info.endpoints,
    });
    // The agent server has stopped meanwhile.
    if (this.proxies.get(workspaceId) !== proxy) void remoteAccess.disable(workspaceId);
    else if (status.enabled && account) {
      try {
        settings.addSharingWorkspaceId(workspaceId, account);
      } catch (error) {
        // The user is told that the workspace is not shared.
        void remoteAccess.disable(workspaceId);
        throw error;
      }
      this.unstoredStops.delete(workspaceId);
    }
    return status;
  }

  /** Nobody waits for it: the old token is refused already, and a cloud that hangs takes a minute to fail. */
  private informCloud(workspaceId: string, inform: () => Promise<void>): void {
    this.inTurn(workspaceId, inform).catch((error) =>
      this.needs.log.warn(`[HaldenService] The new token of ${workspaceId} was not registered:`, error),
    );
  }

  /** Registers a new token, because the registry gives it to the phones. */
  private async registerAgain(workspaceId: string): Promise<void> {
    if (this.getRemoteAccessStatus(workspaceId).enabled) await this.openRemoteAccess(workspaceId);
  }

  private requireServer() {
    const server = this.needs.service.getServiceInfo();
    if (!server) throw new Error('Halden service is not running');
    return server;
  }

  private inTurn<Result>(workspaceId: string, run: () => Result | Promise<Result>): Promise<Result> {
    const before = this.turns.get(workspaceId) ?? Promise.resolve();
    const turn = before.then(run, run);
    this.turns.set(workspaceId, turn);
    const forget = () => {
      if (this.turns.get(workspaceId) === turn) this.turns.delete(workspaceId);
    };
    turn.then(forget, forget);
    return turn;
  }
}

function connectionTo({ baseUrl, token }: ServerAccess, { id, directory }: WorkspaceBasics): MobileProxyConnection {
  return { serverBaseUrl: baseUrl, clientToken: token, workspaceId: id, directory };
}
