import type { RemoteAccessStatus } from '@velmor/shared/actions/halden';
import type { NetworkReadiness } from './network-readiness.ts';
import { RemoteAccess, type RemoteAccessConfig, type RemoteAccessNeeds } from './remote-access.ts';
import type { SessionIdleWatcher } from './session-idle-watcher.ts';

export interface RemoteAccessManagerNeeds extends RemoteAccessNeeds {
  network: Pick<NetworkReadiness, 'waitForNetwork' | 'forget'>;
  watcher: Pick<SessionIdleWatcher, 'start' | 'stop'>;
  sessionToken(): string | null;
}

const OFF: RemoteAccessStatus = {
  enabled: false,
  status: 'idle',
  connectedDevices: 0,
  connectedDeviceList: [],
  lastError: null,
};

/** The workspaces that phones can reach through the cloud. */
export class RemoteAccessManager {
  private readonly open = new Map<string, RemoteAccess>();
  private readonly closing = new Map<string, Promise<unknown>>();

  constructor(private readonly needs: RemoteAccessManagerNeeds) {}

  /** Replaces the workspace's previous connection, and returns the status of the new one. */
  async enable(workspaceId: string, config: RemoteAccessConfig): Promise<RemoteAccessStatus> {
    if (!this.needs.sessionToken()) throw new Error('用户未登录，无法启用远程访问');
    // Wait for the previous connection: its last call to the registry would undo the new registration.
    while (this.open.has(workspaceId) || this.closing.has(workspaceId)) await this.disable(workspaceId);
    const access = new RemoteAccess(workspaceId, config, this.needs);
    this.open.set(workspaceId, access);
    await access.open();
    if (this.open.get(workspaceId) === access) this.needs.watcher.start(workspaceId);
    return this.getStatus(workspaceId);
  }

  /** Closes the connection at once. Resolves when the registry has been informed. Never rejects. */
  async disable(workspaceId: string): Promise<void> {
    const access = this.open.get(workspaceId);
    if (access) {
      this.open.delete(workspaceId);
      this.needs.watcher.stop(workspaceId);
      const closed = Promise.all([this.closing.get(workspaceId), access.close()]).finally(() => {
        if (this.closing.get(workspaceId) === closed) this.closing.delete(workspaceId);
      });
      this.closing.set(workspaceId, closed);
    }
    await this.closing.get(workspaceId);
  }

  async disableAll(): Promise<void> {
    const all = new Set([...this.open.keys(), ...this.closing.keys()]);
    await Promise.all([...all].map((workspaceId) => this.disable(workspaceId)));
  }

  getStatus(workspaceId: string): RemoteAccessStatus {
    return this.open.get(workspaceId)?.getStatus() ?? OFF;
  }

  /** Ends the phones' sessions with the cloud. */
  revokeAll(workspaceId: string): Promise<void> {
    return this.needs.registry.revoke(workspaceId);
  }

  async ensureConnected(workspaceId: string): Promise<void> {
    await this.open.get(workspaceId)?.ensureConnected();
  }

  async forceReconnectAll(): Promise<void> {
    this.needs.network.forget();
    await Promise.all([...this.open.values()].map((access) => access.forceReconnect()));
  }
}
