import { createStore, type StoreApi } from 'zustand/vanilla';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { type CallOptions, callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';

export interface SharingState {
  /** A workspace that has not been checked yet counts as not shared. */
  isWorkspaceShared: Readonly<Record<string, boolean>>;
  /** The workspaces that are being switched on or off. */
  busyIds: readonly string[];
  /** Checks the workspaces one after another. An abort stops this and drops a late answer. */
  probeAll(workspaceIds: readonly string[], signal?: AbortSignal): Promise<void>;
  /** Checks the workspaces again after the host has restored sharing, and logs that in the page's console. */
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
            // Check again: if the host has refused, the phones still have access.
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

/** A workspace counts as shared while phones can reach it both on the local network and through the cloud. */
export async function askWhetherShared(workspaceId: string, options?: CallOptions): Promise<boolean> {
  const halves = await askBothHalves(workspaceId, options);
  return halves.every(Boolean);
}

/** Asks for both ways of access. One without an answer counts as off. */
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

/** Long enough to read what the user has to do, so that the workspace is not shared again later. */
const REFUSAL_VISIBLE_MS = 10_000;

/** Switches off both ways of access, even if the first one fails. A refusal of the host shows a toast. */
export async function stopSharing(workspaceId: string): Promise<void> {
  for (const action of ['halden:disableRemoteAccess', 'halden:disableMobileProxy'] as const) {
    try {
      const { code, msg } = await callHost(action, { workspaceId }, SILENT);
      if (code !== 0) showHudToast(msg, REFUSAL_VISIBLE_MS);
    } catch (error) {
      rendererLogger.warn(`[Sharing] ${action}:`, error);
    }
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
