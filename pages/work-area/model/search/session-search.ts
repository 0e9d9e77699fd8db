/*
 * Searches session titles across workspaces and prepares the hits for display. Two workers take
 * workspaces from one queue, and a timer merges their results into occasional progress reports. A
 * local workspace is first asked through the server's paged search route; without that route, or
 * for another kind of workspace, the session list and the bound sessions are read instead. Both
 * ways end in the same filter. An abort stops the workers and silences the reports, while another
 * failure of a workspace is only counted and logged.
 */
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { searchForm } from '@velmor/shared/search-form';
import { digitalEmployeeClient } from '../../../digital-employee/model/digital-employee-client.ts';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { isRootUserSession, sessionUpdatedAt } from '../../../shell/agent-server/session-rules.ts';
import { rendererLogger } from '../../../shell/host/page-logger.ts';
import { sessionsOfWorkspace } from '../session-list-builder.ts';
import { type Workspace, workspaceFolder } from '../workspace.ts';

export type SearchClient = Pick<AgentServerClient, 'searchNativeSessions' | 'listSessions'>;

export interface SessionSearchHit {
  workspaceId: string;
  sessionId: string;
  title: string;
  updatedAt: number;
}

export interface SearchProgress {
  /** Newest first, in whichever order the workspaces answer. */
  hits: SessionSearchHit[];
  pending: number;
  failed: number;
}

const WORKERS = 2;
/** Reports are limited, because sorting and rendering after every workspace would delay the next requests. */
const REPORT_INTERVAL_MS = 250;
const NO_NATIVE_SEARCH_STATUSES = [404, 405];

/** Searches the workspaces in their order. Reports from time to time and at the end, but never after an abort. */
export async function searchAllWorkspaces(
  client: SearchClient,
  workspaces: Workspace[],
  query: string,
  signal: AbortSignal,
  onProgress: (progress: SearchProgress) => void,
): Promise<void> {
  const found: SessionSearchHit[][] = [];
  let failed = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const report = () => {
    clearTimeout(timer);
    timer = undefined;
    // An answered workspace adds one array to the found ones even when it has no hits, so the
    // length counts answers. With 5 workspaces, 2 answered and 1 failed, 2 are pending.
    const pending = workspaces.length - found.length - failed;
    if (!signal.aborted) onProgress({ hits: found.flat().sort(newestFirst), pending, failed });
  };

  // Both workers advance this one iterator, so each entry is taken once. Looping over the array
  // itself would make each worker search all of them.
  const queue = workspaces.values();
  const work = async () => {
    for (const workspace of queue) {
      try {
        found.push(await searchWorkspaceSessions(client, workspace, query, signal));
      } catch (error) {
        if (signal.aborted) return;
        failed += 1;
        rendererLogger.warn('[SessionSearch] workspace search failed:', workspace.id, error);
      }
      // Starts a timer only if none is running: answers at 0, 100 and 240 ms share the report at
      // 250 ms. Restarting it could postpone the report for as long as answers keep coming.
      timer ??= setTimeout(report, REPORT_INTERVAL_MS);
    }
  };
  await Promise.all(Array.from({ length: WORKERS }, work));
  // Also cancels a running timer, which would otherwise report after the promise has resolved.
  report();
}

/** The user's own sessions in one workspace whose title contains the query. */
export async function searchWorkspaceSessions(
  client: SearchClient,
  workspace: Workspace,
  query: string,
  signal: AbortSignal,
): Promise<SessionSearchHit[]> {
  const search = query.trim();
  if (!search) return [];
  // Null from the native search leads to the session list, but an empty array is truthy and stands
  // as the answer.
  const sessions =
    (workspace.workspaceType === 'local' && (await searchNatively(client, workspace.id, search, signal))) ||
    (await searchSessionList(client, workspace, search, signal));

  const wanted = searchForm(search);
  // A session that comes twice, for example on two pages, gives one hit: the later data in the
  // earlier position.
  const hits = new Map<string, SessionSearchHit>();
  for (const session of sessions) {
    const title = session.title?.trim() ?? '';
    if (!session.id || !searchForm(title).includes(wanted)) continue;
    if (!(isRootUserSession(session) || session.continued) || fieldsOf(session.time).archived) continue;
    const updatedAt = sessionUpdatedAt(session);
    hits.set(session.id, { workspaceId: workspace.id, sessionId: session.id, title, updatedAt });
  }
  return [...hits.values()];
}

/** Which scheduled runs of this name the user has gone on with. None when the server does not tell. */
export async function continuedRunIds(client: SearchClient, workspaceId: string, name: string): Promise<string[]> {
  const sessions = (await searchNatively(client, workspaceId, name, new AbortController().signal)) ?? [];
  return sessions.filter(({ continued }) => continued).map(({ id }) => id);
}

/** The groups are in the order of their first hits. Hits of a workspace that is not in the list are left out. */
export function groupHits(hits: SessionSearchHit[], workspaces: Workspace[]) {
  const groupById = new Map(workspaces.map((workspace) => [workspace.id, { workspace, hits: [] as typeof hits }]));
  for (const hit of hits) groupById.get(hit.workspaceId)?.hits.push(hit);
  // Hits from b, a, b give the group b with two hits, then a with one.
  return [...new Set(hits.map(({ workspaceId }) => workspaceId))].flatMap((id) => groupById.get(id) ?? []);
}

/** Null when the server does not have this route. */
async function searchNatively(client: SearchClient, workspaceId: string, search: string, signal: AbortSignal) {
  const sessions: AgentSession[] = [];
  const seenCursors = new Set<string>();
  let cursor: string | undefined;
  try {
    do {
      signal.throwIfAborted();
      const page = await client.searchNativeSessions(workspaceId, search, cursor, signal);
      if (!Array.isArray(page?.data)) throw new Error('Invalid session search response');
      sessions.push(...page.data);
      cursor = page.cursor?.next;
      // A cursor seen before would repeat the same pages forever, so the search fails instead.
      if (cursor && seenCursors.has(cursor)) throw new Error('Session search cursor did not advance');
      if (cursor) seenCursors.add(cursor);
    } while (cursor);
    return sessions;
  } catch (error) {
    // On a later page this also drops the sessions collected so far.
    if (error instanceof ApiError && NO_NATIVE_SEARCH_STATUSES.includes(error.status)) return null;
    throw error;
  }
}

async function searchSessionList(client: SearchClient, workspace: Workspace, search: string, signal: AbortSignal) {
  signal.throwIfAborted();
  const bindings = await digitalEmployeeClient.listSessionBindings(workspace.id, workspaceFolder(workspace));
  // The request for the bindings does not get the signal, so an abort during it is noticed only
  // here.
  signal.throwIfAborted();
  if (bindings.code !== 0) throw new Error('Session bindings unavailable');
  const { sessionIds } = fieldsOf(bindings.data);
  const includeSessionIds: string[] = Array.isArray(sessionIds) ? sessionIds : [];
  const { items } = await client.listSessions(workspace.id, { roots: true, search, includeSessionIds, signal });
  return sessionsOfWorkspace(items, workspace, includeSessionIds);
}

function newestFirst(a: SessionSearchHit, b: SessionSearchHit): number {
  // Equal times fall through to the ids, so that the order does not depend on which workspace
  // answered first.
  return (
    b.updatedAt - a.updatedAt || a.workspaceId.localeCompare(b.workspaceId) || a.sessionId.localeCompare(b.sessionId)
  );
}
