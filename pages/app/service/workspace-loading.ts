import type { ListedWorkspace } from '@velmor/shared/actions/workspace';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { fetchWorkspaceBootstrap, selectWorkspace } from '../../shell/host/workspace-host-client.ts';
import type { Workspace } from '../../work-area/model/workspace.ts';
import { hideStarterDefaultTask, keepWorkspaceOrder, mergeHostRecords } from '../../work-area/model/workspace-merge.ts';
import { pickSelectedWorkspace } from '../../work-area/model/workspace-selection.ts';
import type { ServiceStore } from './service-store.ts';

/** The host registers further workspaces with a server after it has announced it. */
const RELOAD_DELAYS_MS = [2000, 5000];

/** Loads the list of workspaces and keeps the selection valid. */
export class WorkspaceLoader {
  private userLocked = false;
  private persistedSelectedId = '';
  private activeLoad: AbortController | undefined;
  private reloadTimers: number[] = [];

  constructor(private readonly store: ServiceStore) {}

  /** The host remembers the choice for the next start of the page. */
  readonly select = (id: string): void => {
    this.userLocked = true;
    this.store.setState({ selectedWsId: id });
    selectWorkspace(id).catch((error) => rendererLogger.warn('[WorkSidebar] workspaceSelect failed:', error));
  };

  /** Resolves to true when a list was published. A new load aborts the running one. */
  readonly load = async (): Promise<boolean> => {
    const { client } = this.store.getState();
    if (!client) return false;
    this.activeLoad?.abort();
    this.activeLoad = new AbortController();
    const { signal } = this.activeLoad;
    try {
      const [reply, host] = await Promise.all([client.listWorkspaces({ signal }), readHostState()]);
      if (signal.aborted) return false;
      this.persistedSelectedId ||= host.selectedId.trim();
      const items = reply.items ?? reply.workspaces ?? [];
      const shown = hideStarterDefaultTask(items, host.workspaces);
      if (items.length > 0 && shown.length === 0) return false;
      this.publish(keepWorkspaceOrder(this.store.getState().workspaces, mergeHostRecords(shown, host.workspaces)));
      return true;
    } catch (error) {
      if (!signal.aborted) rendererLogger.error('[HaldenContext] Failed to load workspaces:', error);
      return false;
    }
  };

  rememberHostSelection(selectedId: string): void {
    this.persistedSelectedId = selectedId.trim() || this.persistedSelectedId;
  }

  /** Loads now, and again after each of the delays. */
  startReloads(): void {
    this.stopReloads();
    void this.load();
    this.reloadTimers = RELOAD_DELAYS_MS.map((delay) => window.setTimeout(this.load, delay));
  }

  stopReloads(): void {
    for (const timer of this.reloadTimers) window.clearTimeout(timer);
    this.activeLoad?.abort();
  }

  reset(): void {
    this.stopReloads();
    this.userLocked = false;
    this.persistedSelectedId = '';
  }

  /** Like `reset`, for a user who will go on where they were: the next list keeps the selection. */
  pause(): void {
    this.stopReloads();
    this.userLocked = this.store.getState().selectedWsId !== '';
  }

  showNone(): void {
    this.userLocked = false;
    this.store.setState({ workspaces: [], selectedWsId: '', selectedSessionId: null, status: 'no-workspace' });
  }

  private publish(workspaces: Workspace[]): void {
    if (workspaces.length === 0) {
      this.showNone();
      return;
    }
    const { status, selectedWsId: currentId } = this.store.getState();
    const { userLocked, persistedSelectedId: persistedId } = this;
    const to = pickSelectedWorkspace({ workspaces, userLocked, currentId, persistedId });
    if (to !== currentId) {
      const facts = { from: currentId || null, to, persisted: persistedId || null, userLocked };
      rendererLogger.info('[HaldenContext] restore selected workspace', facts);
    }
    this.store.setState({
      workspaces,
      status: status === 'no-workspace' ? 'ready' : status,
      ...(to !== currentId && { selectedWsId: to, selectedSessionId: null }),
    });
  }
}

/** Without the host's records, the server's items are shown unchanged. */
async function readHostState(): Promise<{ workspaces: ListedWorkspace[]; selectedId: string }> {
  try {
    return await fetchWorkspaceBootstrap();
  } catch (error) {
    rendererLogger.warn('[HaldenContext] Failed to load local workspace state:', error);
    return { workspaces: [], selectedId: '' };
  }
}
