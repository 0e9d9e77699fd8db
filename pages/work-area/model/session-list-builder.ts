import type { PinnedSession } from '@velmor/shared/actions/workspace';
import { isCronSession, sessionUpdatedAt } from '../../shell/agent-server/session-rules.ts';
import { normalizeDirKey } from '../../shell/base/folder-keys.ts';
import { reuseIfSame } from './reuse-list.ts';
import type { SessionSummary } from './session-summary.ts';
import { type Workspace, workspaceFolder } from './workspace.ts';

/** The fields of a listed session that the lists use. */
export type SessionItem = Omit<SessionSummary, 'title' | 'pinned' | 'pinnedAt'> & { title?: string };

/**
 * The sessions in the workspace's folder, the bound ones, the user's forks, and all their descendants, in the given order.
 * A fork of a digital employee's session works in its worktree, and may have lost its parent.
 */
export function sessionsOfWorkspace<Item extends SessionItem>(
  items: Item[],
  workspace: Workspace | undefined,
  boundSessionIds: string[],
): Item[] {
  if (!workspace) return [];
  const key = normalizeDirKey(workspaceFolder(workspace));
  const bound = new Set(boundSessionIds);
  const members = new Set<string>();
  const childIds = new Map<string, string[]>();
  for (const { id, directory, parentID, isFork } of items) {
    if (isFork || bound.has(id) || (key !== '' && normalizeDirKey(directory) === key)) members.add(id);
    const parentId = parentID?.trim();
    if (parentId) childIds.set(parentId, [...(childIds.get(parentId) ?? []), id]);
  }
  // The loop over a set also visits items that are added during it.
  for (const id of members) for (const childId of childIds.get(id) ?? []) members.add(childId);
  return items.filter(({ id }) => members.has(id));
}

/** Pinned sessions, then the others with the newest first, then the scheduled runs. */
export function buildSessionList(items: SessionItem[], pins: PinnedSession[]): SessionSummary[] {
  const summaries = items
    .toSorted((a, b) => sessionUpdatedAt(b) - sessionUpdatedAt(a) || a.id.localeCompare(b.id))
    .map(summaryOf);
  const others = summaries.filter((session) => !isCronSession(session));
  return [...mergePinnedSessions(others, pins), ...summaries.filter(isCronSession)];
}

/** The newest pin comes first. */
function mergePinnedSessions(sessions: SessionSummary[], pins: PinnedSession[]): SessionSummary[] {
  const pinnedIds = new Set(pins.map(({ sessionId }) => sessionId));
  return [
    ...pins
      .toSorted((a, b) => b.pinnedAt - a.pinnedAt)
      .map(({ sessionId, title, timeUpdated, pinnedAt }) => ({
        id: sessionId,
        title,
        time: { updated: timeUpdated },
        pinned: true,
        pinnedAt,
      })),
    ...sessions.filter(({ id }) => !pinnedIds.has(id)).map((session) => ({ ...session, pinned: false })),
  ];
}

/** Unchanged entries keep their objects, so that only the changed rows render. */
export function reuseUnchangedSessions(stored: SessionSummary[], next: SessionSummary[]): SessionSummary[] {
  const storedById = new Map(stored.map((session) => [session.id, session]));
  const reused = next.map((session) => {
    const old = storedById.get(session.id);
    return old && isSameEntry(old, session) ? old : session;
  });
  return reuseIfSame(stored, reused);
}

function summaryOf({ id, title = '', slug, parentID, isFork, source, time, directory }: SessionItem): SessionSummary {
  return {
    id,
    title,
    slug,
    parentID,
    isFork,
    source,
    directory,
    time: time && { updated: time.updated, created: time.created },
  };
}

function isSameEntry(a: SessionSummary, b: SessionSummary): boolean {
  return (
    a.title === b.title &&
    (a.time?.updated ?? 0) === (b.time?.updated ?? 0) &&
    a.pinned === b.pinned &&
    (a.pinnedAt ?? 0) === (b.pinnedAt ?? 0)
  );
}
