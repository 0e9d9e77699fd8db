/*
 * Checks the session search for one workspace, then across several, and finally the query history.
 * A fake client stands in for the agent server and offers the two calls used here: the server's
 * own search and the plain list. What the search client answers decides which of the two supplies
 * the hits.
 */
import { expect, test, vi } from 'vitest';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { installTestHost, success } from '../../../shell/testing/test-host.ts';
import type { Workspace } from '../workspace.ts';
import { withQuery } from './search-history.ts';
import {
  type SearchClient,
  type SearchProgress,
  searchAllWorkspaces,
  searchWorkspaceSessions,
} from './session-search.ts';

const { signal } = new AbortController();
const local = (id: string): Workspace => ({ id, name: id, path: `/${id}`, workspaceType: 'local' });
const session = (id: string, fields: object = {}) => ({ id, title: 'Weekly report', directory: '/a', ...fields });
const clientWith = (
  searchNativeSessions: (ws: string, search: string, cursor?: string) => unknown,
  items: object[] = [],
) => ({ searchNativeSessions, listSessions: async () => ({ items }) }) as SearchClient;
/**
 * The query has outer spaces and capitals on purpose: it must still match `Weekly report`.
 */
const idsFound = async (client: SearchClient, workspace = local('a')) =>
  (await searchWorkspaceSessions(client, workspace, ' REPORT ', signal)).map(({ sessionId }) => sessionId);

test("loads all pages, and finds only the user's own sessions", async () => {
  // The server's answer is filtered again: children, plain scheduled runs, archived sessions and
  // titles without the query must go. A run that the user has continued counts as a session of
  // their own.
  const first = [
    session('one'),
    session('child', { parentID: 'one' }),
    session('run', { source: 'cron' }),
    session('continued', { source: 'cron', continued: true }),
    session('archived', { time: { archived: 1 } }),
    session('unrelated', { title: 'Notes' }),
  ];
  // The second page repeats `one`, which must appear once in the result.
  const client = clientWith((_ws, _search, cursor) =>
    cursor ? { data: [session('two'), session('one')] } : { data: first, cursor: { next: 'more' } },
  );
  expect(await idsFound(client)).toEqual(['one', 'continued', 'two']);
});

// The second answer returns the same cursor for each request, so without the check the paging
// would not end.
test.each([
  [{ data: null }, 'Invalid session search response'],
  [{ data: [], cursor: { next: 'same' } }, 'Session search cursor did not advance'],
])('the answer %o makes the search of the workspace fail', async (answer, message) => {
  await expect(idsFound(clientWith(() => answer))).rejects.toThrow(message);
});

test.each(['local', 'remote'] as const)(
  'a %s workspace whose server has no search is searched by its list',
  async (type) => {
    // `own` lies in the workspace's folder. The other two lie elsewhere, and just the binding list
    // can tell `bound` from `foreign`.
    const items = [session('own'), session('bound', { directory: '/b' }), session('foreign', { directory: '/b' })];
    // The 404 stands for a server without the search call and sends a local workspace to the list.
    const native = vi.fn(() => Promise.reject(new ApiError(404, 'not_found', 'Not found')));
    const workspace = { ...local('a'), workspaceType: type };
    // Without the bindings the search has to fail, as a silent result would lack `bound`.
    await expect(idsFound(clientWith(native, items), workspace)).rejects.toThrow('Session bindings unavailable');

    installTestHost({ 'digitalEmployee:listSessionBindings': () => success({ sessionIds: ['bound'] }) });
    expect(await idsFound(clientWith(native, items), workspace)).toEqual(['own', 'bound']);
    // A local workspace tries the server's search in both runs; a remote one goes straight to the
    // list.
    expect(native).toHaveBeenCalledTimes(type === 'local' ? 2 : 0);
  },
);

test('two workspaces are searched at a time, and a failure keeps the hits of the others', async () => {
  const inFlight = { now: 0, most: 0 };
  const client = clientWith(async (workspaceId) => {
    inFlight.most = Math.max(inFlight.most, ++inFlight.now);
    // Keeps the call open for a moment so that calls started together overlap and can be counted.
    await Promise.resolve();
    inFlight.now--;
    if (workspaceId === 'broken') throw new ApiError(500, 'internal', 'Broken');
    return { data: [session(`in-${workspaceId}`, { time: { updated: workspaceId === 'new' ? 2 : 1 } })] };
  });
  const reports: SearchProgress[] = [];
  await searchAllWorkspaces(client, ['b', 'broken', 'a', 'new'].map(local), 'report', signal, (each) =>
    reports.push(each),
  );

  // `new` has the later update time. `a` and `b` are equally old, and `a` comes first although `b`
  // was passed first.
  const hits = ['new', 'a', 'b'].map((workspaceId) => ({ workspaceId }));
  expect(reports.at(-1)).toMatchObject({ hits, pending: 0, failed: 1 });
  // Exactly 2 rules out both a search one by one, which would give 1, and an unlimited one, which
  // would give 4.
  expect(inFlight.most).toBe(2);
});

test('the history keeps ten queries, and one spelling of each', () => {
  expect(withQuery(['beta', 'alpha'], 'Alpha')).toEqual(['Alpha', 'beta']);
  // Eleven entries are cut to ten, so the oldest, `9`, drops out.
  expect(withQuery([...'0123456789'], 'x')).toEqual([...'x012345678']);
});
