import type { LanEndpoint, RemoteAccessStatus } from '@velmor/shared/actions/halden';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { NetworkReadiness } from './network-readiness.ts';
import { PermanentRefusal, type Registration, type RegistryClient } from './registry-client.ts';
import { RelayClient } from './relay-client.ts';

export interface RemoteAccessConfig {
  mobileProxyPort: number;
  mobileToken: string;
  workspaceName: string;
  directory: string;
  lanEndpoints: LanEndpoint[];
}

export interface RemoteAccessNeeds {
  registry: Pick<RegistryClient, 'register' | 'heartbeat' | 'unregister' | 'revoke' | 'getDevices'>;
  registryOrigin: string;
  network: Pick<NetworkReadiness, 'waitForNetwork'>;
  desktop: { name(): string; fingerprint(): Promise<string> };
  log: Logger;
}

const MAX_RECONNECTS = 5;
const FIRST_RECONNECT_MS = 3000;
const RECOVERY_PROBE_MS = 60_000;
const HEARTBEAT_INTERVAL_MS = 30_000;
/** The relay no longer accepts the address that the registry returned. */
const CREDENTIAL_VOID = 1008;
/** Messages that do not explain the failure. `CloudApi` and `RegistryClient` use them when they have no better one. */
const VAGUE_MESSAGES = ['未知错误', 'Register failed'];

/**
 * Keeps one shared workspace reachable through the cloud: registers it, holds the relay connection, and reconnects
 * after a loss. Every connection has a number (`sessionId`), so that events of an earlier one are ignored.
 */
export class RemoteAccess {
  /** "refused": the registry wants no further attempt from this sharing. Only a closed one is over for good. */
  private sharing: 'wanted' | 'refused' | 'closed' = 'wanted';
  private status: RemoteAccessStatus['status'] = 'idle';
  private lastError: string | null = null;
  private registration: Registration | null = null;
  private wasRegistered = false;
  private registering: Promise<Registration> | null = null;
  private registrationCleanupPromise: Promise<void> | null = null;
  private connectionAttemptPromise: Promise<void> | null = null;
  private relayClient: RelayClient | null = null;
  private sessionId = 0;
  private heartbeatTimer: NodeJS.Timeout | undefined;
  private heartbeatPromise: Promise<void> | null = null;
  private reconnectTimer: NodeJS.Timeout | undefined;
  private reconnectAttempts = 0;
  private readonly connectedMobiles = new Set<string>();
  private connectedDeviceList: unknown[] = [];
  private deviceRefreshInFlight = false;

  constructor(
    private readonly workspaceId: string,
    private readonly config: RemoteAccessConfig,
    private readonly needs: RemoteAccessNeeds,
  ) {}

  /** Makes the first attempt. Never rejects: after a failure it keeps trying. */
  async open(): Promise<void> {
    try {
      await this.runConnectionAttempt();
    } catch (error) {
      const message = messageOf(error);
      this.warn('Initial connection failed for', message);
      this.retryAfter(
        error,
        VAGUE_MESSAGES.includes(message) ? '网络不可达：无法连接Velmor远程服务（请检查网络/DNS）' : message,
      );
    }
  }

  /** Closes the connection at once. Resolves when the registry was informed or could not be reached. */
  async close(): Promise<void> {
    this.sharing = 'closed';
    clearTimeout(this.reconnectTimer);
    this.invalidateSession();
    // Wait for a registration in progress, which would otherwise remain.
    await this.registering?.catch(() => {});
    await this.registrationCleanupPromise;
    // Skip this without a registration of our own: another computer may share a workspace with the same id, and the
    // registry would end its sharing.
    if (!this.wasRegistered) return;
    await this.withdraw();
  }

  getStatus(): RemoteAccessStatus {
    if (this.status === 'connected' && this.connectedDeviceList.length === 0) void this.refreshDeviceList();
    const { status, connectedMobiles, connectedDeviceList, lastError } = this;
    return { enabled: !this.isClosed, status, connectedDevices: connectedMobiles.size, connectedDeviceList, lastError };
  }

  /** @param force Also replaces a working connection. It is kept if no new one can be made. */
  async ensureConnected(force = false): Promise<void> {
    if (this.isClosed || (this.status === 'connected' && !force)) return;
    if (this.connectionAttemptPromise !== null) {
      await this.connectionAttemptPromise.catch(() => {});
      return;
    }
    if (this.sharing === 'refused') return;
    clearTimeout(this.reconnectTimer);
    this.reconnectAttempts = 0;
    try {
      await this.runConnectionAttempt();
    } catch (error) {
      this.warn('ensureConnected failed for', error);
      if (force && this.relayClient?.isConnected && !(error instanceof PermanentRefusal)) {
        this.lastError = messageOf(error);
        this.status = 'connected';
        this.scheduleRecoveryProbe();
      } else this.retryAfter(error);
    }
  }

  /** Reconnects after a change of the network, when the connection may be dead without having been closed. */
  async forceReconnect(): Promise<void> {
    if (this.sharing !== 'wanted') return;
    clearTimeout(this.reconnectTimer);
    this.reconnectAttempts = 0;
    if (this.connectionAttemptPromise !== null) {
      this.invalidateSession();
      await this.connectionAttemptPromise.catch(() => {});
    }
    await this.ensureConnected(true);
  }

  private get isClosed(): boolean {
    return this.sharing === 'closed';
  }

  private runConnectionAttempt(): Promise<void> {
    this.connectionAttemptPromise ??= this.connect().finally(() => {
      this.connectionAttemptPromise = null;
    });
    return this.connectionAttemptPromise;
  }

  private async connect(): Promise<void> {
    await this.registrationCleanupPromise;
    if (this.isClosed) return;
    await this.needs.network.waitForNetwork(this.needs.registryOrigin);
    if (this.isClosed) return;
    const registration = this.registration ?? (await this.doRegister());
    if (registration && !this.isClosed) await this.connectRelay(registration.relayWsUrl);
  }

  private async doRegister(): Promise<Registration | undefined> {
    const { registry, desktop } = this.needs;
    const { workspaceName, directory, lanEndpoints, mobileToken } = this.config;
    this.status = 'registering';
    const desktopFingerprint = await desktop.fingerprint();
    if (this.isClosed) return undefined;
    this.registering = registry.register({
      workspaceId: this.workspaceId,
      name: workspaceName,
      directory,
      lanEndpoints,
      mobileToken,
      desktopFingerprint,
      desktopName: desktop.name(),
    });
    this.registration = await this.registering;
    this.wasRegistered = true;
    return this.registration;
  }

  private async connectRelay(relayWsUrl: string): Promise<void> {
    if (relayWsUrl) await this.needs.network.waitForNetwork(relayWsUrl);
    if (this.isClosed) return;
    clearTimeout(this.reconnectTimer);
    const session = this.invalidateSession();
    this.status = 'connecting';
    const client = new RelayClient(this.needs.log);
    this.relayClient = client;
    client.on('connected', () => {
      this.status = 'connected';
      this.lastError = null;
      this.reconnectAttempts = 0;
      this.forgetDevices();
      void this.refreshDeviceList();
    });
    client.on('disconnected', ({ code, reason }) => this.relayClosed(code, reason));
    client.on('mobile-connected', ({ deviceId }) => {
      this.connectedMobiles.add(deviceId);
      void this.refreshDeviceList();
    });
    client.on('mobile-disconnected', ({ deviceId }) => {
      this.connectedMobiles.delete(deviceId);
      void this.refreshDeviceList();
    });
    await client.start({
      relayWsUrl,
      mobileProxyUrl: `http://127.0.0.1:${this.config.mobileProxyPort}`,
      workspaceId: this.workspaceId,
      connectionGeneration: session,
    });
    if (this.isCurrentSession(session)) this.startHeartbeat(session);
  }

  /** Drops the current connection and ignores its client. Returns the number of the next connection. */
  private invalidateSession(): number {
    this.relayClient?.stop();
    this.relayClient = null;
    clearInterval(this.heartbeatTimer);
    this.sessionId += 1;
    return this.sessionId;
  }

  private isCurrentSession(session: number): boolean {
    return !this.isClosed && this.sessionId === session;
  }

  private relayClosed(code: number, reason: string): void {
    if (code === CREDENTIAL_VOID) {
      this.lastError = reason || '远程中继 Token 已失效，准备重新注册';
      if (this.registration) {
        this.warn('Relay token expired for', reason);
        this.registrationCleanupPromise = this.withdraw(' stale registration').finally(() => {
          this.registrationCleanupPromise = null;
        });
      }
      this.registration = null;
    }
    this.forgetDevices();
    this.invalidateSession();
    this.scheduleReconnect();
  }

  private async withdraw(what = ''): Promise<void> {
    const { registry } = this.needs;
    await registry.revoke(this.workspaceId).catch((error) => this.warn(`Revoke${what} failed for`, error));
    await registry.unregister(this.workspaceId).catch((error) => {
      this.warn(`Unregister${what} failed for`, `${messageOf(error)} — 后端将在 90s 后自动标 offline`);
    });
  }

  private startHeartbeat(session: number): void {
    clearInterval(this.heartbeatTimer);
    this.heartbeatTimer = setInterval(() => void this.beat(session), HEARTBEAT_INTERVAL_MS);
  }

  private async beat(session: number): Promise<void> {
    if (this.heartbeatPromise !== null) return;
    this.heartbeatPromise = this.tellRegistry(session);
    await this.heartbeatPromise;
    this.heartbeatPromise = null;
    if (this.isCurrentSession(session)) await this.refreshDeviceList();
  }

  private async tellRegistry(session: number): Promise<void> {
    try {
      await this.needs.registry.heartbeat(this.workspaceId, await this.needs.desktop.fingerprint());
    } catch (error) {
      if (this.isCurrentSession(session)) this.warn('Heartbeat failed for', error);
    }
  }

  private async refreshDeviceList(): Promise<void> {
    if (this.isClosed || this.deviceRefreshInFlight) return;
    const session = this.sessionId;
    this.deviceRefreshInFlight = true;
    try {
      const devices = await this.needs.registry.getDevices(this.workspaceId);
      if (this.isCurrentSession(session)) this.connectedDeviceList = devices;
    } catch (error) {
      this.warn('Refresh device list failed for', error);
    } finally {
      this.deviceRefreshInFlight = false;
    }
  }

  private forgetDevices(): void {
    this.connectedMobiles.clear();
    this.connectedDeviceList = [];
  }

  private retryAfter(error: unknown, shown = messageOf(error)): void {
    if (this.isClosed) return;
    if (error instanceof PermanentRefusal) {
      this.markPermanentFailure(error);
      return;
    }
    this.lastError = shown;
    this.scheduleReconnect();
  }

  private scheduleReconnect(): void {
    if (this.sharing !== 'wanted') return;
    clearTimeout(this.reconnectTimer);
    this.reconnectAttempts += 1;
    if (this.reconnectAttempts > MAX_RECONNECTS) {
      this.status = 'error';
      this.lastError = `网络不可达，已重试 ${MAX_RECONNECTS} 次仍失败，停止重试`;
      this.warn(`exhausted ${MAX_RECONNECTS} reconnect attempts, giving up`, '');
      return;
    }
    const delay = FIRST_RECONNECT_MS * 2 ** (this.reconnectAttempts - 1);
    this.status = 'reconnecting';
    this.needs.log.info(
      `[RemoteAccessManager] Reconnect ${this.workspaceId} in ${delay}ms (attempt ${this.reconnectAttempts})`,
    );
    this.reconnectTimer = setTimeout(() => void this.reconnect(), delay);
  }

  private async reconnect(): Promise<void> {
    if (this.connectionAttemptPromise !== null) {
      await this.connectionAttemptPromise.catch(() => {});
      return;
    }
    try {
      await this.runConnectionAttempt();
    } catch (error) {
      this.warn('Reconnect failed for', error);
      this.retryAfter(error);
    }
  }

  private scheduleRecoveryProbe(): void {
    clearTimeout(this.reconnectTimer);
    this.reconnectTimer = setTimeout(() => void this.ensureConnected(true), RECOVERY_PROBE_MS);
  }

  /** After this, only switching remote access on again or a new agent server leads to another attempt. */
  private markPermanentFailure({ httpStatus, message }: PermanentRefusal): void {
    clearTimeout(this.reconnectTimer);
    this.sharing = 'refused';
    this.status = 'error';
    this.lastError = `远程服务不可用（HTTP ${httpStatus}），已停止重试`;
    this.warn('Permanent failure for', `${message} (HTTP ${httpStatus})`);
  }

  private warn(event: string, detail: unknown): void {
    this.needs.log.warn(`[RemoteAccessManager] ${event} ${this.workspaceId}`, messageOf(detail));
  }
}
