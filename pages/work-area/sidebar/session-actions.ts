/*
 * Carries out what the user asks of a session: renaming, deleting, forking, pinning, and clearing
 * the runs of a job. The operations that need the agent server return at once when the store has
 * no client. After a change on the server, the local selection is corrected and the list is
 * refreshed. Changes that touch pins go through one shared path, which hands the new pins to the
 * refresh, because the store's own copy of them is still the old one at that time.
 */
import type { ListedWorkspace, PinnedSession } from '@velmor/shared/actions/workspace';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { i18n } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { unsentTextIds } from '../../shell/host/unsent-texts.ts';
import { patchPinnedSnapshot, pinSession, unpinSession } from '../../shell/host/workspace-host-client.ts';
import { toast } from '../../shell/kit/toast.ts';
import type { HaldenStore } from '../../shell/state/halden-context.ts';
import type { ActivityStore } from '../model/activity-store.ts';
import { forkSession } from '../model/fork-session.ts';
import { continuedRunIds } from '../model/search/session-search.ts';
import type { SessionSummary } from '../model/session-summary.ts';
import { MAX_PINNED_SESSIONS } from '../rows/row-actions.ts';
import { reportFailure } from './report-failure.ts';
import type { SidebarNavigation } from './sidebar-navigation.ts';

/** The session for which a dialog was opened. The selection may change while the dialog is open. */
export interface SessionTarget {
  workspaceId: string;
  sessionId: string;
}

const PIN_LIMIT_CODE = 409;
/** A job may have thousands of runs. Each request for this many takes a fraction of a second. */
const RUNS_PER_REQUEST = 100;

/** The sidebar's operations on sessions. None of them rejects; a failure is logged and shown. */
export class SessionActions {
  constructor(
    private readonly halden: HaldenStore,
    private readonly activity: ActivityStore,
    private readonly navigation: SidebarNavigation,
  ) {}

  /**
   * Looks only in the sessions that the store has loaded, so the title is undefined for one that
   * is not in its workspace's list.
   */
  titleOf({ workspaceId, sessionId }: SessionTarget): string | undefined {
    const group = this.halden.getState().workspaceGroups.find(({ workspace }) => workspace.id === workspaceId);
    return group?.sessions.find(({ id }) => id === sessionId)?.title;
  }

  isRunning(sessionId: string): boolean {
    return this.activity.getState().sessionStatusById.get(sessionId) === 'running';
  }

  /** `onRenamed` is called as soon as the server has the title, before the list follows. */
  async rename(target: SessionTarget, title: string, onRenamed: () => void): Promise<void> {
    const { workspaceId, sessionId } = target;
    const { client, refreshWorkspaceSessions } = this.halden.getState();
    if (!client) return;
    try {
      await client.renameZarnSession(workspaceId, sessionId, title);
      onRenamed();
      const pins = await this.renamePin(client, target, title);
      // A pinned session needs the changed pin passed along, or the refresh would work from the
      // old title in the store. Without a pin, refreshing the list is enough.
      await (pins ? this.showPins(workspaceId, pins) : refreshWorkspaceSessions(workspaceId));
    } catch (error) {
      // A refusal by the server lands here before `onRenamed` was called, so the caller's dialog
      // stays open with the typed text.
      reportFailure('[WorkSidebar] Rename session failed:', error);
    }
  }

  async delete({ workspaceId, sessionId }: SessionTarget, onDeleted: () => void): Promise<void> {
    const { client } = this.halden.getState();
    if (!client) return;
    try {
      await client.deleteSession(workspaceId, sessionId);
      onDeleted();
      this.deselect(sessionId);
      // The store's pins are filtered by hand, since its workspaces have not been loaded again
      // since the deletion.
      const pins = this.pinsOf(workspaceId).filter((pin) => pin.sessionId !== sessionId);
      await this.showPins(workspaceId, pins);
    } catch (error) {
      reportFailure('[WorkSidebar] Delete session failed:', error);
    }
  }

  async fork(target: SessionTarget): Promise<void> {
    const { workspaceId, sessionId } = target;
    const { client, refreshWorkspaceSessions, setSelectedSessionId } = this.halden.getState();
    if (!client) return;
    if (this.isRunning(sessionId)) {
      rendererLogger.warn('[WorkSidebar] Refusing to fork a busy session', { workspaceId, sessionId });
      return;
    }
    try {
      const forkId = await forkSession(client, target);
      await refreshWorkspaceSessions(workspaceId);
      // The order matters: selecting another workspace sets the selected session to null, which
      // would undo the selection of the fork if it came second.
      this.navigation.select(workspaceId);
      setSelectedSessionId(forkId);
    } catch (error) {
      reportFailure('[WorkSidebar] Fork session failed:', error);
    }
  }

  /**
   * Keeps the runs with which the user has gone on or is about to, and those under way, and says so. Stops at the first
   * failure.
   */
  async clearScheduledRuns(workspaceId: string, jobName: string, sessionIds: string[]): Promise<void> {
    const { client, refreshWorkspaceSessions } = this.halden.getState();
    if (!client) return;
    try {
      // Joins the runs that the search reports as continued with the sessions for which unsent
      // text is stored.
      const continued = new Set([...(await continuedRunIds(client, workspaceId, jobName)), ...unsentTextIds()]);
      // The running state is read after the wait above, so a run that started in the meantime is
      // kept too.
      const running = sessionIds.filter((id) => this.isRunning(id));
      // A run that is both under way and continued counts as running only, so the two messages
      // below do not count it twice.
      const ended = sessionIds.filter((id) => !running.includes(id));
      const unused = ended.filter((id) => !continued.has(id));
      // With 250 unused runs the slices are 0 to 99, 100 to 199 and 200 to 249. If the second
      // request fails, the first 100 runs are gone and deselected, and the third request is not
      // sent.
      for (let start = 0; start < unused.length; start += RUNS_PER_REQUEST) {
        const part = unused.slice(start, start + RUNS_PER_REQUEST);
        await client.deleteSessions(workspaceId, part);
        for (const sessionId of part) this.deselect(sessionId);
      }
      const kept = ended.length - unused.length;
      if (kept > 0) toast.info(i18n.t('halden.automations.continuedRunsKept', { count: kept }));
      if (running.length > 0) toast.info(i18n.t('halden.automations.runningRunsKept', { count: running.length }));
      await refreshWorkspaceSessions(workspaceId);
    } catch (error) {
      reportFailure('[WorkSidebar] Clear cron job sessions failed:', error);
    }
  }

  async pin(workspaceId: string, row: SessionSummary): Promise<void> {
    const { client } = this.halden.getState();
    if (!client) return;
    let current: Pick<SessionSummary, 'title' | 'time'> | undefined;
    try {
      // The server's title and time take precedence over those of the row. If the answer has no
      // item, the row's values are used, and the current time if the row has none either.
      current = (await client.getSession(workspaceId, row.id)).item;
    } catch (error) {
      rendererLogger.error('[WorkspaceSessionList] pin getSession failed:', error);
      toast.error(i18n.t('session.pinFetchFailed'));
      return;
    }
    const { ok, code, msg, workspaces } = await pinSession(workspaceId, row.id, {
      title: current?.title ?? row.title,
      timeUpdated: current?.time?.updated ?? row.time?.updated ?? Date.now(),
    });
    if (ok) await this.showPins(workspaceId, pinsIn(workspaces, workspaceId));
    else if (code === PIN_LIMIT_CODE) toast.warning(i18n.t('session.pinLimitExceeded', { limit: MAX_PINNED_SESSIONS }));
    else toast.error(msg || i18n.t('session.pinFailed'));
  }

  async unpin(workspaceId: string, sessionId: string): Promise<void> {
    const { ok, msg, workspaces } = await unpinSession(workspaceId, sessionId);
    // A workspace without pins in the answer yields an empty list here, so the refresh still
    // receives an explicit value.
    if (ok) await this.showPins(workspaceId, pinsIn(workspaces, workspaceId) ?? []);
    else toast.error(msg || i18n.t('common.requestFailed'));
  }

  /** The workspace's pins with the new title; undefined when the session is not pinned. */
  private async renamePin(client: AgentServerClient, { workspaceId, sessionId }: SessionTarget, title: string) {
    const pins = this.pinsOf(workspaceId);
    const pin = pins.find((each) => each.sessionId === sessionId);
    if (!pin) return undefined;
    // Starts with the pin's old time, so the snapshot is complete even if the session can't be
    // read.
    const snapshot = { title, timeUpdated: pin.timeUpdated };
    try {
      snapshot.timeUpdated = (await client.getSession(workspaceId, sessionId)).item?.time?.updated ?? pin.timeUpdated;
    } catch (error) {
      rendererLogger.warn('[WorkSidebar] Rename getSession failed, using submitted title:', error);
    }
    // The server already has the new title at this point. A failure to update the pin's record is
    // therefore logged, and does not make the rename count as failed.
    await patchPinnedSnapshot(workspaceId, sessionId, snapshot).catch((error) =>
      rendererLogger.warn('[WorkSidebar] Failed to sync pinned session snapshot:', error),
    );
    return pins.map((each) => (each === pin ? { ...pin, ...snapshot } : each));
  }

  /** Shows the changed pins at once, before the host's records are read again. */
  private async showPins(workspaceId: string, pinnedOverride: PinnedSession[] | undefined): Promise<void> {
    const { loadWorkspaces, refreshWorkspaceSessions } = this.halden.getState();
    await Promise.all([refreshWorkspaceSessions(workspaceId, { pinnedOverride }), loadWorkspaces()]);
    // An event may have started another refresh meanwhile, which used the old pins and finished last.
    await refreshWorkspaceSessions(workspaceId, { pinnedOverride });
  }

  private pinsOf(workspaceId: string): PinnedSession[] {
    return pinsIn(this.halden.getState().workspaces, workspaceId) ?? [];
  }

  private deselect(sessionId: string): void {
    // The updater compares with the selection at the moment of the change. A session that the user
    // has chosen during the request stays selected.
    this.halden.getState().setSelectedSessionId((selected) => (selected === sessionId ? null : selected));
  }
}

function pinsIn(workspaces: Pick<ListedWorkspace, 'id' | 'pinnedSessions'>[] | undefined, workspaceId: string) {
  return workspaces?.find(({ id }) => id === workspaceId)?.pinnedSessions;
}
