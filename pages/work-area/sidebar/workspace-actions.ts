import type { CronJob } from '@velmor/shared/actions/cron';
import { i18n } from '../../shell/base/translation.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { forgetWorkspace, renameWorkspaceEntry } from '../../shell/host/workspace-host-client.ts';
import type { HaldenStore } from '../../shell/state/halden-context.ts';
import type { ActivityStore } from '../model/activity-store.ts';
import { createProject } from '../model/project-creation.ts';
import type { Workspace, WorkspaceConnectionState } from '../model/workspace.ts';
import { isPresetWorkspace } from '../model/workspace-labels.ts';
import { reportFailure } from './report-failure.ts';
import type { SidebarNavigation } from './sidebar-navigation.ts';

const RENAME_LOG_LINES = {
  dialog: {
    hostFailed: '[WorkSidebar] Failed to sync rename to velmorPC state:',
    failed: '[WorkSidebar] Rename workspace failed:',
  },
  inline: {
    hostFailed: '[WorkSidebar] Failed to sync inline rename to velmorPC state:',
    failed: '[WorkSidebar] Inline rename workspace failed:',
  },
};

/** The sidebar's operations on workspaces. Only `create` rejects, for its dialog; other failures are logged and shown. */
export class WorkspaceActions {
  constructor(
    private readonly halden: HaldenStore,
    private readonly activity: ActivityStore,
    private readonly navigation: SidebarNavigation,
  ) {}

  /** The workspace, unless it no longer exists or belongs to a preset, which can be neither renamed nor removed. */
  editable(workspaceId: string): Workspace | undefined {
    const workspace = this.find(workspaceId);
    return workspace && !isPresetWorkspace(workspace) ? workspace : undefined;
  }

  async create(name: string, folder: string | null): Promise<void> {
    const { client, loadWorkspaces, setSelectedSessionId } = this.halden.getState();
    if (!client) throw new Error(i18n.t('halden.serviceStartFailed'));
    try {
      const workspaceId = await createProject(client, name, folder);
      await loadWorkspaces();
      setSelectedSessionId(null);
      await this.navigation.selectAndLoad(workspaceId);
    } catch (error) {
      rendererLogger.error('[WorkSidebar] Failed to create workspace:', error);
      throw error;
    }
  }

  /** `onRenamed` is called as soon as the name is stored, before the list follows. */
  async rename(workspaceId: string, name: string, from: 'dialog' | 'inline', onRenamed?: () => void): Promise<void> {
    const { client, loadWorkspaces } = this.halden.getState();
    if (!client || !this.editable(workspaceId)) return;
    const { hostFailed, failed } = RENAME_LOG_LINES[from];
    try {
      await client.updateWorkspaceDisplayName(workspaceId, name);
      await renameWorkspaceEntry(workspaceId, name).catch((error) => rendererLogger.warn(hostFailed, error));
      onRenamed?.();
      await loadWorkspaces();
    } catch (error) {
      reportFailure(failed, error);
    }
  }

  /** Whether a task of the workspace runs or waits for the user. */
  isAtWork(workspaceId: string): boolean {
    const record = this.activity.getState().activities.get(this.find(workspaceId)?.path ?? '');
    return record !== undefined && record.runningSessionIds.length + record.pendingApprovalSessionIds.length > 0;
  }

  /**
   * The workspace's folder if it is no longer there. Its sessions belong to this path: once the workspace is removed, only a
   * folder at the same place leads to them.
   */
  async missingFolder(workspaceId: string): Promise<string | null> {
    const { path, workspaceType } = this.find(workspaceId) ?? {};
    if (!path || workspaceType === 'remote') return null;
    const { data } = await callHost('fileOps:exists', { filePath: path }, SILENT);
    return data === false ? path : null;
  }

  /** How many scheduled jobs would still run. None when the host does not tell, as for a missing folder. */
  async countActiveJobs(workspaceId: string): Promise<number> {
    const { data } = await callHost('cron:listJobs', { workspaceId }, SILENT);
    const isActive = ({ enabled, validUntil = Number.POSITIVE_INFINITY }: CronJob) =>
      enabled && validUntil > Date.now();
    return data?.items.filter(isActive).length ?? 0;
  }

  /**
   * Removes the workspace from the lists of the host and the agent server, which ends its running tasks. Its folder and
   * its sessions stay.
   */
  async remove(workspaceId: string): Promise<void> {
    const { client, workspaces, loadWorkspaces } = this.halden.getState();
    const workspace = this.editable(workspaceId);
    if (!client || !workspace) return;
    try {
      await client.deleteWorkspace(workspaceId);
      const successor = workspaces.find(({ id }) => id !== workspaceId);
      // Select another workspace before the reload, which would otherwise briefly choose one itself. The user may have
      // changed the selection meanwhile.
      if (this.halden.getState().selectedWsId === workspaceId && successor) this.navigation.select(successor.id);
      await loadWorkspaces();
      // Only now, because the views ask the host about this workspace until the list no longer has it.
      if (workspace.path) {
        await forgetWorkspace(workspace.path).catch((error) =>
          rendererLogger.warn('[WorkSidebar] The host kept its record of a removed workspace:', error),
        );
      }
    } catch (error) {
      reportFailure('[WorkSidebar] Failed to forget workspace:', error);
    }
  }

  async testConnection(workspaceId: string): Promise<boolean> {
    const { client, setConnectionStateById } = this.halden.getState();
    if (!client) return false;
    const show = (state: WorkspaceConnectionState) =>
      setConnectionStateById((states) => ({ ...states, [workspaceId]: state }));
    show({ status: 'connecting' });
    try {
      // This request reaches a remote workspace's own server. The health route would only test the local one.
      await client.listSessions(workspaceId, { limit: 1 });
      show({ status: 'connected', checkedAt: Date.now() });
      return true;
    } catch {
      show({ status: 'error', message: i18n.t('halden.connection.failed') });
      return false;
    }
  }

  reveal(workspaceId: string): void {
    const path = this.find(workspaceId)?.path;
    if (path) void callHost('revealInFinder', { path });
  }

  private find(workspaceId: string): Workspace | undefined {
    return this.halden.getState().workspaces.find(({ id }) => id === workspaceId);
  }
}
