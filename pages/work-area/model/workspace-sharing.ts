import { createStore, type StoreApi } from 'zustand/vanilla';
import { type CallOptions, callHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';

export interface SharingState {
  /** A workspace that was not asked about yet counts as not shared. */
  isWorkspaceShared: Readonly<Record<string, boolean>>;
  /** The workspaces whose switch is under way. */
  busyIds: readonly string[];
  /** Asks about one workspace after the other. Aborted, it asks no further and drops what still comes. */
  probeAll(workspaceIds: readonly string[], signal?: AbortSignal): Promise<void>;
  /** The same after the host has restored sharing. Leaves a trace in the page's console. */
  refreshRestored(workspaceIds: readonly string[]): Promise<void>;
  toggleWorkspaceSharing(workspaceId: string, on: boolean): Promise<void>;
}

export type SharingStore = StoreApi<SharingState>;

/** What the sidebar knows about the sharing of its workspaces. */
export function createSharingStore(): SharingStore {
  return createStore<SharingState>((set, get) => {
    const put = (workspaceId: string, shared: boolean) => {
      const { isWorkspaceShared } = get();
      if ((isWorkspaceShared[workspaceId] ?? false) === shared) return;
      set({ isWorkspaceShared: { ...isWorkspaceShared, [workspaceId]: shared } });
    };
    const probeWorkspaceSharing = async (workspaceId: string, signal?: AbortSignal) => {
      const shared = await askWhetherShared(workspaceId);
      if (!signal?.aborted) put(workspaceId, shared);
    };

    return {
      isWorkspaceShared: {},
      busyIds: [],

      async probeAll(workspaceIds, signal) {
        for (const workspaceId of workspaceIds) {
          if (signal?.aborted) return;
          await probeWorkspaceSharing(workspaceId, signal);
        }
      },

      async refreshRestored(workspaceIds) {
        console.info('[Sharing] received sharing-restored event, refreshing');
        for (const id of workspaceIds) {
          const [proxy, remote] = await askBothHalves(id);
          const shared = proxy && remote;
          const halves = ['proxyRunning:', proxy, 'remoteEnabled:', remote];
          console.info('[Sharing] restore-refresh wsId:', id, ...halves, 'isSharing:', shared);
          put(id, shared);
        }
      },

      async toggleWorkspaceSharing(workspaceId, on) {
        if (get().busyIds.includes(workspaceId)) return;
        set({ busyIds: [...get().busyIds, workspaceId] });
        try {
          if (on) {
            if (await startSharing(workspaceId)) put(workspaceId, true);
          } else {
            await stopSharing(workspaceId);
            // The host may have refused, and the phones would still have access.
            await probeWorkspaceSharing(workspaceId);
          }
        } catch (error) {
          rendererLogger.error('[Sharing] toggle error:', error);
        } finally {
          set({ busyIds: get().busyIds.filter((id) => id !== workspaceId) });
        }
      },
    };
  });
}

/** A workspace counts as shared while phones reach it both on the local network and through the cloud. */
export async function askWhetherShared(workspaceId: string, options?: CallOptions): Promise<boolean> {
  const halves = await askBothHalves(workspaceId, options);
  return halves.every(Boolean);
}

/** A half without an answer counts as off. */
function askBothHalves(workspaceId: string, options?: CallOptions): Promise<[proxy: boolean, remoteAccess: boolean]> {
  return Promise.all([
    callHost('halden:getMobileProxyInfo', { workspaceId }, options).then(
      ({ data }) => data?.running === true,
      () => false,
    ),
    callHost('halden:getRemoteAccessStatus', { workspaceId }, options).then(
      ({ data }) => data?.enabled === true,
      () => false,
    ),
  ]);
}

/** A failure does not keep the second half from being switched off. The host's refusal shows as a toast. */
export async function stopSharing(workspaceId: string): Promise<void> {
  for (const action of ['halden:disableRemoteAccess', 'halden:disableMobileProxy'] as const) {
    await callHost(action, { workspaceId }).catch((error) => rendererLogger.warn(`[Sharing] ${action}:`, error));
  }
}

async function startSharing(workspaceId: string): Promise<boolean> {
  const proxy = await callHost('halden:enableMobileProxy', { workspaceId });
  if (proxy.code !== 0) {
    rendererLogger.error('[Sharing] enable proxy failed:', proxy.msg);
    return false;
  }
  const remoteAccess = await callHost('halden:enableRemoteAccess', { workspaceId });
  if (remoteAccess.code !== 0) rendererLogger.error('[Sharing] enable remote failed:', remoteAccess.msg);
  return remoteAccess.code === 0;
}
