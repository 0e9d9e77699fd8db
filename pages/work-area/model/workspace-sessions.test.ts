/*
 * Tests how WorkspaceSessions reads, orders, keeps and retries session lists, with a fake clock, a
 * test host and a mocked client. setUp builds these anew for a test, which then sets the answers
 * of the mocks and calls the lists. Shown results are taken from the first group of the last
 * reported change, which belongs to the project p. The clock starts at 0 and moves only when a
 * test advances it, so the expected times are exact.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { ApiError } from '../../shell/agent-server/api-error.ts';
import { installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import type { Workspace } from './workspace.ts';
import { WorkspaceSessions } from './workspace-sessions.ts';

const project: Workspace = { id: 'p', name: 'project', path: 'c:/work/proj', workspaceType: 'local' };
const other: Workspace = { id: 'o', name: 'other', path: '/other', workspaceType: 'local' };
const tasks: Workspace = { id: 't', name: 'defaultTask', path: '/defaultTask', workspaceType: 'local' };
const session = (id: string, updated = 0, more = {}) => ({
  id,
  title: id,
  directory: project.path,
  time: { updated },
  ...more,
});

function setUp(handlers = {}) {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const host = installTestHost(handlers);
  // Unless a test sets another answer, a listing succeeds with no sessions, and a single session
  // is not found.
  const listSessions = vi.fn(async (..._: unknown[]): Promise<unknown> => ({ items: [] }));
  const getSession = vi.fn(async (..._: unknown[]): Promise<unknown> => ({ item: null }));
  // Each call makes a new object over the same mocks, so the lists see another client while the
  // call counts go on.
  const newClient = () => ({ listSessions, getSession }) as unknown as AgentServerClient;
  const onChange = vi.fn();
  const lists = new WorkspaceSessions(onChange);
  const inputs = { workspaces: [project, other], client: newClient(), selectedWsId: '' };
  lists.update(inputs);
  const group = () => onChange.mock.lastCall?.[0].workspaceGroups[0];
  const ids = () => group().sessions.map(({ id }: { id: string }) => id);
  return { host, listSessions, getSession, newClient, lists, inputs, group, ids };
}

test('a list shows pins, then its sessions by age, then scheduled runs, and drops pins without a session', async () => {
  const { host, listSessions, lists, ids } = setUp({
    'digitalEmployee:listSessionBindings': () => success({ sessionIds: ['bound', ' '] }),
  });
  const elsewhere = { directory: '/elsewhere' };
  // The grandchild comes before its ancestors, yet all three must be found: windows by its folder,
  // which is only written differently from the project's, child through windows, and grandchild
  // through child. Only foreign has no link to the workspace.
  listSessions.mockResolvedValue({
    items: [
      session('grandchild', 1, { ...elsewhere, parentID: 'child' }),
      session('run', 9, { source: 'cron' }),
      session('windows', 5, { directory: 'C:\\Work\\Proj\\' }),
      session('child', 1, { ...elsewhere, parentID: 'windows' }),
      session('foreign', 8, elsewhere),
      session('bound', 6, elsewhere),
      session('fork', 4, { ...elsewhere, isFork: true }),
      session('pinned', 7),
    ],
  });
  const pin = (sessionId: string, pinnedAt: number) => ({ sessionId, pinnedAt, title: '', timeUpdated: 0 });

  expect(await lists.refresh(' p ', { pinnedOverride: [pin('pinned', 1), pin('gone', 2)] })).toBe(true);
  // The later pin is first. The others follow by time, with child and grandchild tied at 1 and
  // ordered by id. The run is last although its time, 9, is the highest.
  expect(ids()).toEqual(['gone', 'pinned', 'bound', 'windows', 'fork', 'child', 'grandchild', 'run']);
  expect(listSessions).toHaveBeenCalledWith(
    'p',
    expect.objectContaining({ roots: false, includeSessionIds: ['bound'] }),
  );
  // The pin without a session is still in the list above, but the host is asked to remove it.
  expect(host.got('halden:unpinSession')).toEqual([{ workspaceId: 'p', sessionId: 'gone' }]);
});

test('a refresh keeps the objects of what has not changed', async () => {
  const { listSessions, lists, group } = setUp();
  const refreshed = async (...items: object[]) => {
    listSessions.mockResolvedValue({ items });
    await lists.refresh('p');
    return group().sessions;
  };
  const first = await refreshed(session('a', 2), session('b', 1));
  expect(await refreshed(session('a', 2), session('b', 1))).toBe(first);
  // b is now newer and comes first, so it is compared with the second entry of the old list. Only
  // its time has changed, so only its object is new.
  const [b, a] = await refreshed(session('a', 2), session('b', 3));
  expect([a === first[0], b === first[1]]).toEqual([true, false]);
});

test('an outdated answer, or one that arrives without a client, changes nothing', async () => {
  const { listSessions, lists, inputs, group, ids } = setUp();
  const slowRefresh = async (meanwhile: () => unknown) => {
    const late = lateAnswer();
    listSessions.mockImplementationOnce(late.handler);
    const slow = lists.refresh('p');
    // Lets the slow read take the late answer before the other action starts; otherwise that
    // action's own read could take it.
    await vi.advanceTimersByTimeAsync(0);
    await meanwhile();
    late.give({ items: [session('old')] });
    return slow;
  };
  listSessions.mockResolvedValue({ items: [session('new')] });
  expect(await slowRefresh(() => lists.refresh('p'))).toBe(false);
  expect(ids()).toEqual(['new']);
  expect(await slowRefresh(() => lists.update({ ...inputs, client: null }))).toBe(false);
  expect(group()).toMatchObject({ status: 'idle', sessions: [] });
});

test('changes that follow closely on one another share one reading, and one comes after the last', async () => {
  const { listSessions, lists } = setUp();
  const readAt: number[] = [];
  listSessions.mockImplementation(async () => {
    readAt.push(Date.now());
    await new Promise((answer) => setTimeout(answer, 300));
    return { items: [] };
  });
  for (let change = 0; change < 50; change += 1) {
    void lists.refreshAfterChange('p');
    await vi.advanceTimersByTimeAsync(50);
  }
  await vi.advanceTimersByTimeAsync(10_000);
  // Each reading takes 300 ms and is followed by a pause of 1000 ms, which gives 1300 and 2600.
  // The last one starts after the final change at 2450 ms, so it includes that change.
  expect(readAt).toEqual([0, 1300, 2600]);
  void lists.refreshAfterChange('p');
  await vi.advanceTimersByTimeAsync(0);
  expect(readAt).toHaveLength(4);
});

test('a run reads only its own session, whose entry is updated or added', async () => {
  const { listSessions, getSession, lists, ids } = setUp();
  const pin = { sessionId: 'pinned', pinnedAt: 1, title: '', timeUpdated: 0 };
  listSessions.mockResolvedValue({ items: [session('pinned', 9), session('new', 5), session('old', 1)] });
  await lists.refresh('p', { pinnedOverride: [pin] });
  const afterRunOf = async (item: { id: string } | null) => {
    getSession.mockResolvedValueOnce({ item });
    await lists.refreshSession('p', item?.id ?? 'gone');
    return ids();
  };
  expect(await afterRunOf(session('old', 6))).toEqual(['pinned', 'old', 'new']);
  expect(await afterRunOf(session('added', 7))).toEqual(['pinned', 'added', 'old', 'new']);
  // Both entries came from getSession; the one listing is the refresh at the start.
  expect(listSessions).toHaveBeenCalledTimes(1);
  listSessions.mockResolvedValue({ items: [session('new', 5)] });
  // When the session is not found, the whole list is read again, and entries that it lacks
  // disappear, even the pinned one.
  expect(await afterRunOf(null)).toEqual(['new']);
});

test('after a failure the list stays and the pauses grow; a new server is asked at once', async () => {
  const { listSessions, newClient, lists, inputs, group, ids } = setUp();
  listSessions.mockResolvedValueOnce({ items: [session('kept')] });
  await lists.refresh('p');
  const askedAt: number[] = [];
  listSessions.mockImplementation(() => {
    askedAt.push(Date.now() / 1000);
    return Promise.reject(new Error('Request timed out.'));
  });
  // A refresh is tried every second, but during a pause it sends no request.
  for (let second = 0; second < 200; second++) {
    await lists.refresh('p');
    vi.advanceTimersByTime(1000);
  }
  // The gaps are 5, 10, 20, 40, 60 and 60 seconds: they double up to a limit of one minute.
  expect(askedAt).toEqual([0, 5, 15, 35, 75, 135, 195]);
  expect(group()).toMatchObject({ status: 'error', error: 'Request timed out.', sessions: [{ id: 'kept' }] });

  listSessions.mockClear().mockResolvedValue({ items: [session('fresh')] });
  lists.update({ ...inputs, client: newClient() });
  // The clock stands at 200 s, and by the old pauses the next request would have to wait until 255
  // s.
  await vi.advanceTimersByTimeAsync(0);
  expect(ids()).toEqual(['fresh']);
  expect(listSessions).toHaveBeenCalledTimes(1);
});

test('the selected workspace is retried automatically after a failure', async () => {
  const { listSessions, lists, inputs, group } = setUp();
  lists.update({ ...inputs, selectedWsId: 'p' });
  // One failure is for p and one for o; the third read gets the default empty list.
  listSessions.mockRejectedValueOnce(new Error('Down')).mockRejectedValueOnce(new Error('Down'));
  await Promise.all([lists.refresh('p'), lists.refresh('o')]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(listSessions.mock.calls.map(([id]) => id)).toEqual(['p', 'o', 'p']);
  expect(group().status).toBe('ready');
});

test.each([
  [500, true, 'ready'],
  [500, false, 'error'],
  [404, true, 'error'],
])('a read refused with %i, where the repair answers %s, ends %s', async (status, wasFixed, end) => {
  const { listSessions, lists, group } = setUp({ 'halden:diagnoseWorkspace': () => success({ wasFixed }) });
  // Only the first read fails, so the status ends as ready just when a second read follows. With
  // 404 none does, although the repair would answer true.
  listSessions.mockRejectedValueOnce(new ApiError(status, 'failed', 'No'));
  await lists.refresh('p');
  expect(group().status).toBe(end);
});

test('only the first repair after the choice of a workspace counts as asked for by the user', async () => {
  const { host, listSessions, lists, inputs } = setUp({
    'halden:diagnoseWorkspace': () => success({ wasFixed: false }),
  });
  listSessions.mockRejectedValue(new ApiError(502, 'engine_config_invalid', 'No'));
  lists.update({ ...inputs, selectedWsId: 'p' });
  await lists.refresh('p');
  // Goes past the first pause of 5 s, so that one automatic retry fails as well and asks for a
  // repair.
  await vi.advanceTimersByTimeAsync(6000);
  expect(host.got('halden:diagnoseWorkspace')).toEqual([
    { workspacePath: project.path, asked: true },
    { workspacePath: project.path, asked: false },
  ]);
});

test('only the selected and the default workspace load automatically, even when the user chooses quickly', async () => {
  const { listSessions, lists, inputs } = setUp();
  const moved = { ...inputs, workspaces: [{ ...project, path: '/moved' }, { ...other, path: '/moved-too' }, tasks] };
  lists.update({ ...moved, selectedWsId: 'p' });
  lists.update({ ...moved, selectedWsId: 'o' });
  // Leaves time for delayed reads, so that a late one would also show up in the calls.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(listSessions.mock.calls.map(([id]) => id)).toEqual(['p', 't']);
});

test('five top-level sessions are shown until the list is expanded, and again in another workspace', async () => {
  const { listSessions, lists, inputs, group } = setUp();
  // The run and the session below a do not count as top-level, so this list has exactly five.
  const items = [
    ...[...'abcde'].map((id) => session(id)),
    session('run', 0, { source: 'cron' }),
    session('sub', 0, { parentID: 'a' }),
  ];
  // The fork's original is deleted.
  const fork = session('f', 0, { parentID: 'gone', isFork: true });
  // From the second read on, the fork is there as well. Its parent is not in the list, so it
  // counts as the sixth top-level session.
  listSessions.mockResolvedValueOnce({ items }).mockResolvedValue({ items: [...items, fork] });
  const hasMore = [];
  for (const step of [
    () => lists.refresh('p'),
    () => lists.refresh('p'),
    () => lists.expandToFull('p'),
    () => lists.update({ ...inputs, selectedWsId: 'o' }),
  ]) {
    await step();
    hasMore.push(group().hasMore);
  }
  // The last value shows that choosing another workspace shortens the expanded list again.
  expect(hasMore).toEqual([false, true, false, true]);
});
