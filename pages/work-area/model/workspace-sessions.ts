import type { PinnedSession } from '@velmor/shared/actions/workspace';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { isAbortError } from '../../shell/agent-server/api-error.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { isDefaultNamedWorkspace } from '../../shell/base/folder-keys.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { unpinSession } from '../../shell/host/workspace-host-client.ts';
import { listSections } from './list-sections.ts';
import { reuseIfSame } from './reuse-list.ts';
import {
  buildSessionList,
  reuseUnchangedSessions,
  type SessionItem,
  sessionsOfWorkspace,
} from './session-list-builder.ts';
import { fetchBoundSessionIds, fetchSessions } from './session-list-requests.ts';
import {
  PREVIEW_SESSION_COUNT,
  type RefreshOptions,
  type SessionListPhase,
  type SessionSummary,
  type WorkspaceSessionGroup,
} from './session-summary.ts';
import { type Workspace, workspaceFolder } from './workspace.ts';

const AUTO_REFRESH_DELAY_MS = 500;
const MIN_PAUSE_BETWEEN_CHANGES_MS = 1000;
const FIRST_BACKOFF_MS = 5000;
const MAX_BACKOFF_MS = 60_000;

interface SessionListInputs {
  workspaces: Workspace[];
  client: AgentServerClient | null;
  selectedWsId: string;
}

interface SessionLists {
  workspaceGroups: WorkspaceSessionGroup[];
  phaseByWorkspaceId: Record<string, SessionListPhase>;
}

/** The state of one workspace's list. It exists while the workspace is listed and there is a client. */
interface ListEntry {
  group: WorkspaceSessionGroup;
  /** The number of the latest refresh. Only that one may change the group. */
  seq: number;
  latestRequest?: AbortController;
  backoff?: { count: number; nextRetryAt: number };
  /** Set from a reported change until the pause after its refresh. Further changes then share the next refresh. */
  following?: { changedAgain: boolean };
}

/** The session lists of all workspaces. A list is loaded on request, and published when it has changed. */
export class WorkspaceSessions {
  private inputs: SessionListInputs = { workspaces: [], client: null, selectedWsId: '' };
  private readonly entries = new Map<string, ListEntry>();
  private phases: SessionLists['phaseByWorkspaceId'] = {};
  private published: SessionLists = { workspaceGroups: [], phaseByWorkspaceId: this.phases };
  /** The workspace that the user has chosen, until its list is requested. */
  private chosenId = '';
  private readonly autoRefreshTimers = new Set<ReturnType<typeof setTimeout>>();

  constructor(private readonly onChange: (lists: SessionLists) => void) {}

  /** Adapts to the service's state. Without a client, all lists are dropped and running requests are aborted. */
  update(inputs: SessionListInputs): void {
    const previous = this.inputs;
    this.inputs = inputs;
    const { workspaces, client, selectedWsId } = inputs;
    if (!client) this.cancelAutoRefreshes();
    const listedIds = new Set(client ? workspaces.map(({ id }) => id) : []);
    for (const id of this.entries.keys()) if (!listedIds.has(id)) this.drop(id);

    const changed = client ? workspaces.filter((workspace) => this.adopt(workspace)) : [];
    this.scheduleAutoRefresh(changed);
    if (selectedWsId && selectedWsId !== previous.selectedWsId) {
      this.chosenId = selectedWsId;
      for (const id of Object.keys(this.phases)) this.setPhase(id, 'preview');
    }
    if (previous.client && client !== previous.client) this.reloadFromNewServer();
    this.publish();
  }

  /** Resolves to whether a list was stored. Never rejects. */
  readonly refresh = async (id: string, options: RefreshOptions = {}): Promise<boolean> => {
    const workspaceId = id.trim();
    const entry = this.entries.get(workspaceId);
    const { client } = this.inputs;
    if (!entry || !client) return false;
    if (entry.backoff && Date.now() < entry.backoff.nextRetryAt) {
      rendererLogger.info('[SidebarSessions] refresh skipped during backoff', {
        workspaceId,
        retryAt: entry.backoff.nextRetryAt,
      });
      return false;
    }

    const chosen = this.chosenId === workspaceId;
    if (chosen) this.chosenId = '';
    const seq = ++entry.seq;
    entry.latestRequest = new AbortController();
    const { signal } = entry.latestRequest;
    const startedAt = performance.now();
    const facts = () => ({ workspaceId, seq, elapsedMs: Math.round(performance.now() - startedAt) });
    rendererLogger.info('[SidebarSessions] refresh start', { workspaceId, seq });
    this.changeGroup(entry, { status: 'loading', error: null });

    try {
      const folder = workspaceFolder(entry.group.workspace);
      const includeSessionIds = await fetchBoundSessionIds(workspaceId, folder);
      if (seq !== entry.seq) return false;
      const items = await fetchSessions(client, { workspaceId, folder, includeSessionIds, signal, chosen });
      if (seq !== entry.seq) {
        rendererLogger.info('[SidebarSessions] refresh stale before processing', { ...facts(), currentSeq: entry.seq });
        return false;
      }
      this.store(entry, sessionsOfWorkspace(items, entry.group.workspace, includeSessionIds), options);
      rendererLogger.info('[SidebarSessions] refresh success', { ...facts(), itemCount: items.length });
      return true;
    } catch (failure) {
      const error = messageOf(failure) || String(failure);
      if (seq !== entry.seq) {
        rendererLogger.info('[SidebarSessions] refresh stale in catch', { ...facts(), currentSeq: entry.seq, error });
      } else if (isAbortError(failure)) {
        rendererLogger.info('[SidebarSessions] refresh aborted', facts());
        this.changeGroup(entry, { status: 'idle' });
      } else {
        rendererLogger.warn('[SidebarSessions] refresh failed', { ...facts(), error });
        this.backOff(workspaceId, entry);
        this.changeGroup(entry, { status: 'error', error });
      }
      return false;
    }
  };

  /**
   * Refreshes a list after a change that was reported: at once, or together with the changes that follow closely on one
   * another.
   */
  readonly refreshAfterChange = async (workspaceId: string): Promise<void> => {
    const entry = this.entries.get(workspaceId);
    if (!entry) return;
    if (entry.following) {
      entry.following.changedAgain = true;
      return;
    }
    const following = { changedAgain: false };
    entry.following = following;
    // This clock stands still while the computer sleeps.
    const startedAt = performance.now();
    await this.refresh(workspaceId);
    // Reading a long list keeps the server and the page busy, and whoever deletes many sessions waits for both.
    const pauseMs = Math.max(MIN_PAUSE_BETWEEN_CHANGES_MS, 2 * (performance.now() - startedAt));
    this.after(pauseMs, async () => {
      entry.following = undefined;
      if (following.changedAgain) await this.refreshAfterChange(workspaceId);
    });
  };

  /** Updates one entry, or adds it. A prompt changes no other session, and a list may hold thousands. */
  readonly refreshSession = async (workspaceId: string, sessionId: string): Promise<void> => {
    const entry = this.entries.get(workspaceId);
    const { client } = this.inputs;
    if (!entry || !client) return;
    const { seq } = entry;
    const item = await client.getSession(workspaceId, sessionId).then(
      (answer) => answer.item,
      () => null,
    );
    // A refresh that began meanwhile reads this session too.
    if (seq !== entry.seq) return;
    const { workspace, sessions, status } = entry.group;
    const others = sessions.filter(({ id }) => id !== sessionId);
    const isMember = (session: SessionItem) =>
      others.length < sessions.length || sessionsOfWorkspace([session], workspace, []).length > 0;
    if (!item || !isMember(item) || status === 'idle' || status === 'error')
      return this.refreshAfterChange(workspaceId);
    this.changeGroup(entry, {
      sessions: reuseUnchangedSessions(sessions, buildSessionList([...others, item], pinsIn(sessions))),
    });
  };

  readonly expandToFull = async (workspaceId: string): Promise<void> => {
    this.setPhase(workspaceId.trim(), 'full');
    this.publish();
  };

  readonly collapseToPreview = (workspaceId: string): void => {
    this.setPhase(workspaceId.trim(), 'preview');
    this.publish();
  };

  /**
   * Repeats a request that hangs after the machine slept or the network changed. Call it when the page becomes visible or
   * the network returns.
   */
  readonly restartStuckRefresh = (): void => {
    const entry = this.entries.get(this.inputs.selectedWsId);
    if (document.visibilityState !== 'visible' || entry?.group.status !== 'loading') return;
    entry.latestRequest?.abort();
    void this.refresh(this.inputs.selectedWsId);
  };

  /** Returns whether the workspace is new, or its sessions now come from another folder or server. */
  private adopt(workspace: Workspace): boolean {
    const entry = this.entries.get(workspace.id);
    if (!entry) {
      this.entries.set(workspace.id, { group: emptyGroup(workspace), seq: 0 });
      return true;
    }
    const previous = entry.group.workspace;
    if (previous === workspace) return false;
    entry.group = { ...entry.group, workspace };
    return fingerprintOf(previous) !== fingerprintOf(workspace);
  }

  private drop(workspaceId: string): void {
    const entry = this.entries.get(workspaceId);
    if (!entry) return;
    entry.seq++;
    entry.latestRequest?.abort();
    this.entries.delete(workspaceId);
    const { [workspaceId]: dropped, ...phases } = this.phases;
    if (dropped) this.phases = phases;
  }

  /**
   * Reloads all lists from a new server: the old one's failures do not matter any more, and its last changes may not
   * have been reported.
   */
  private reloadFromNewServer(): void {
    for (const entry of this.entries.values()) entry.backoff = undefined;
    for (const [id, entry] of this.entries) if (entry.group.status !== 'idle') void this.refresh(id);
  }

  /** Only the selected and the default workspace are loaded automatically. */
  private scheduleAutoRefresh(changed: Workspace[]): void {
    const { workspaces, selectedWsId } = this.inputs;
    const candidates = new Set([selectedWsId, workspaces.find(isDefaultNamedWorkspace)?.id]);
    const due = changed.flatMap(({ id }) => {
      const entry = this.entries.get(id);
      return entry && candidates.has(id) ? { id, entry, seq: entry.seq } : [];
    });
    if (due.length === 0) return;
    this.after(AUTO_REFRESH_DELAY_MS, async () => {
      // Somebody else may have asked for the list meanwhile.
      for (const { id, entry, seq } of due) if (entry.seq === seq) await this.refresh(id);
    });
  }

  /**
   * Pauses the requests after a failure. The selected workspace is then retried automatically, because its session gets
   * no events until the list has loaded.
   */
  private backOff(workspaceId: string, entry: ListEntry): void {
    const count = entry.backoff?.count ?? 0;
    const waitMs = Math.min(FIRST_BACKOFF_MS * 2 ** count, MAX_BACKOFF_MS);
    const backoff = { count: count + 1, nextRetryAt: Date.now() + waitMs };
    entry.backoff = backoff;
    this.after(waitMs, async () => {
      // A timer may fire a moment before the clock says so.
      backoff.nextRetryAt = 0;
      if (entry.backoff === backoff && workspaceId === this.inputs.selectedWsId) await this.refresh(workspaceId);
    });
  }

  private after(delayMs: number, refresh: () => Promise<void>): void {
    const timer = setTimeout(() => {
      this.autoRefreshTimers.delete(timer);
      void refresh();
    }, delayMs);
    this.autoRefreshTimers.add(timer);
  }

  private cancelAutoRefreshes(): void {
    for (const timer of this.autoRefreshTimers) clearTimeout(timer);
    this.autoRefreshTimers.clear();
  }

  private store(entry: ListEntry, items: SessionItem[], options: RefreshOptions): void {
    const { workspace, sessions: stored } = entry.group;
    const pins = options.pinnedOverride ?? workspace.pinnedSessions ?? [];
    for (const { sessionId } of pins) {
      // If this fails, the next refresh tries again.
      if (!items.some(({ id }) => id === sessionId)) unpinSession(workspace.id, sessionId).catch(() => {});
    }
    entry.backoff = undefined;
    this.changeGroup(entry, {
      sessions: reuseUnchangedSessions(stored, buildSessionList(items, pins)),
      status: 'ready',
    });
  }

  private setPhase(workspaceId: string, phase: SessionListPhase): void {
    const entry = this.entries.get(workspaceId);
    if (!entry || (this.phases[workspaceId] ?? 'preview') === phase) return;
    this.phases = { ...this.phases, [workspaceId]: phase };
    entry.group = this.withHasMore(entry.group);
  }

  private changeGroup(entry: ListEntry, change: Partial<WorkspaceSessionGroup>): void {
    entry.group = this.withHasMore({ ...entry.group, ...change });
    this.publish();
  }

  private withHasMore(group: WorkspaceSessionGroup): WorkspaceSessionGroup {
    const full = this.phases[group.workspace.id] === 'full';
    return { ...group, hasMore: !full && listSections(group.sessions).topLevel.length > PREVIEW_SESSION_COUNT };
  }

  private publish(): void {
    const groups = this.inputs.workspaces.map((each) => this.entries.get(each.id)?.group ?? emptyGroup(each));
    const workspaceGroups = reuseIfSame(this.published.workspaceGroups, groups);
    if (workspaceGroups === this.published.workspaceGroups && this.phases === this.published.phaseByWorkspaceId) return;
    this.published = { workspaceGroups, phaseByWorkspaceId: this.phases };
    this.onChange(this.published);
  }
}

/** The pins that a list shows. The workspace's own may be older. */
function pinsIn(sessions: SessionSummary[]): PinnedSession[] {
  return sessions.flatMap(({ id: sessionId, title, time, pinned, pinnedAt = 0 }) =>
    pinned ? { sessionId, title, timeUpdated: time?.updated ?? 0, pinnedAt } : [],
  );
}

function emptyGroup(workspace: Workspace): WorkspaceSessionGroup {
  return { workspace, sessions: [], hasMore: false, status: 'idle', error: null };
}

/** A text that changes when a workspace's sessions come from another folder or server. */
function fingerprintOf(workspace: Workspace): string {
  const { workspaceType, remoteType, baseUrl, haldenToken } = workspace;
  return [
    workspaceType,
    workspaceType === 'remote' ? remoteType : '',
    workspaceFolder(workspace),
    baseUrl?.trim(),
    remoteType === 'halden' ? haldenToken?.trim() : '',
  ].join('|');
}
