import type { SessionSummary } from './session-summary.ts';

export type SessionRowStatus = 'running' | 'unread' | 'idle';

export interface SessionTree {
  childrenByParent: Map<string, SessionSummary[]>;
  /** Root first. */
  ancestorIdsBySessionId: Map<string, string[]>;
  descendantCountBySessionId: Map<string, number>;
  /** The sessions that are running or unread. */
  activeIds: Set<string>;
}

export interface SessionTreeRow {
  session: SessionSummary;
  depth: number;
}

/** Sessions whose parents form a cycle have no root, so they appear only in `childrenByParent`. */
export function buildSessionTree(
  sessions: SessionSummary[],
  statusById: Record<string, SessionRowStatus | undefined> = {},
): SessionTree {
  const tree: SessionTree = {
    childrenByParent: new Map(),
    ancestorIdsBySessionId: new Map(),
    descendantCountBySessionId: new Map(),
    activeIds: new Set(),
  };
  const ids = new Set(sessions.map(({ id }) => id));
  for (const session of sessions) {
    const parentId = parentIdOf(session);
    if (!ids.has(parentId)) continue;
    const siblings = tree.childrenByParent.get(parentId);
    if (siblings) siblings.push(session);
    else tree.childrenByParent.set(parentId, [session]);
  }

  const visit = ({ id }: SessionSummary, ancestorIds: string[]): number => {
    tree.ancestorIdsBySessionId.set(id, ancestorIds);
    if ((statusById[id] ?? 'idle') !== 'idle') tree.activeIds.add(id);
    let count = 0;
    for (const child of tree.childrenByParent.get(id) ?? []) count += 1 + visit(child, [...ancestorIds, id]);
    tree.descendantCountBySessionId.set(id, count);
    return count;
  };
  for (const root of rootsOf(sessions)) visit(root, []);
  return tree;
}

/** The visible rows: at most `rootLimit` roots, and the children of every session in one of the two sets. */
export function flattenSessionTree(
  sessions: SessionSummary[],
  rootLimit: number,
  tree: SessionTree,
  expandedIds: ReadonlySet<string>,
  autoExpandedIds: ReadonlySet<string>,
): SessionTreeRow[] {
  const rows: SessionTreeRow[] = [];
  const visited = new Set<string>();
  const visit = (session: SessionSummary, depth: number) => {
    if (visited.has(session.id)) return;
    visited.add(session.id);
    rows.push({ session, depth });
    if (!expandedIds.has(session.id) && !autoExpandedIds.has(session.id)) return;
    for (const child of tree.childrenByParent.get(session.id) ?? []) visit(child, depth + 1);
  };
  for (const root of rootsOf(sessions).slice(0, rootLimit)) visit(root, 0);
  return rows;
}

/** The forks at any depth below a session. The user works in them as in any other session. */
export function forksBelow(sessionId: string, tree: SessionTree): SessionSummary[] {
  const children = tree.childrenByParent.get(sessionId) ?? [];
  return children.flatMap((child) => [...(child.isFork ? [child] : []), ...forksBelow(child.id, tree)]);
}

/** A session whose parent is not in the list counts as a root. */
function rootsOf(sessions: SessionSummary[]): SessionSummary[] {
  const ids = new Set(sessions.map(({ id }) => id));
  return sessions.filter((session) => !ids.has(parentIdOf(session)));
}

const parentIdOf = (session: SessionSummary) => session.parentID?.trim() ?? '';
