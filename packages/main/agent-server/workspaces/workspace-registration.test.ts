/*
 * Tests the background matching of the host's workspace list with the list of an agent server,
 * with `fetch` stubbed so that no server process is needed. `setUp` pairs a real workspace state
 * in a test folder with a map that plays the server's list: the registration's POST and DELETE
 * requests change the map, and later listings show the result. The tests do not await the
 * registration. They wait with `until` for a log text, a listed name or a follow-up, and compare
 * only then. The registration's real pauses apply, so each test lasts at least its head start of
 * 1.5 seconds.
 */
import { readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { isAway } from '@velmor/shared/away-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
import { until } from '../../../../shared/testing/until.ts';
import { testLog, writeFiles } from '../../agent-config/testing/test-host.ts';
import { openWorkspaceState, WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { WorkspaceRegistration } from './workspace-registration.ts';

const SERVER = { baseUrl: 'http://server', token: 't', hostToken: 'h' };

/** The real list of the host, and a server that begins with the folders in `known`. */
function setUp(known: string[] = [], home = testFolder()) {
  const log = testLog();
  const state = openWorkspaceState(join(home, 'data'), home, log);
  // The keys must be the ids that the host derives from a path, since the registration finds a
  // server's workspace in the host's list by id.
  const served = new Map(known.map((name) => [WorkspaceState.generateId(join(home, name)), join(home, name)]));
  vi.stubGlobal('fetch', async (url: string, { method, body }: RequestInit) => {
    // The id is the last segment of the DELETE route.
    if (method === 'DELETE') served.delete(url.split('/').at(-1) ?? '');
    if (method === 'POST') {
      const { folderPath } = JSON.parse(String(body));
      served.set(WorkspaceState.generateId(folderPath), folderPath);
    }
    // Built after the change above, whatever the method. With the home `/tmp/x`, the path
    // `/tmp/x/a` gets the name `a`; the 1 skips the separator.
    return Response.json({ items: [...served].map(([id, path]) => ({ id, path, name: path.slice(home.length + 1) })) });
  });
  const updated: string[] = [];
  const lost: string[] = [];
  const registration = new WorkspaceRegistration({
    service: { ensureWorkspacesFresh: async () => {}, isAway },
    workspaces: () => state,
    configuration: {
      bringUpToDate: ({ name }) => void updated.push(name),
      // Folder names steer the stubs: one that ends in "open" gets the mode `allow`, and one that
      // ends in "broken" counts as under repair.
      modeWithoutRecord: (folder) => (folder.endsWith('open') ? 'allow' : 'smart'),
      settleLostRecords() {},
    },
    recovery: { isRepairing: (folder) => folder.endsWith('broken') },
    notifyListLost: (copy) => void lost.push(readFileSync(copy, 'utf8')),
    log,
  });
  // Stopping aborts the signal, which ends a pause or a wait for absent folders that would
  // otherwise outlast the test.
  onTestFinished(() => {
    registration.onStop();
    vi.unstubAllGlobals();
  });
  const start = () => void registration.registerWorkspacesAfterStart(SERVER);
  // A map keeps its insertion order, so new names appear in the order of their registration.
  const names = () => [...served.values()].map((path) => path.slice(home.length + 1));
  return { home, log, state, registration, start, names, updated, lost };
}

it('runs the follow-up steps in order after the registration, past one that fails and those that never end', async () => {
  const ran: string[] = [];
  const record =
    (step: string, result: () => Promise<unknown> = async () => {}) =>
    async () => {
      // Noted before the result is awaited, so a step that never ends or fails still shows up in
      // `ran`.
      ran.push(step);
      await result();
    };
  const forever = () => new Promise(() => {});
  vi.stubGlobal('fetch', async (_: string, { method }: RequestInit) => {
    if (method === 'POST') ran.push('register');
    return Response.json({});
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  // Only the preset "science" leads to the upgrade check, and only a local workspace with a path
  // is registered.
  const workspaces = [{ id: 'ws_a', name: 'A', path: '/', workspaceType: 'local', preset: 'science' }];
  const log = testLog();
  const registration = new WorkspaceRegistration({
    service: { ensureWorkspacesFresh: record('refresh'), isAway },
    workspaces: () => ({
      bootstrap: () => ({ workspaces }) as never,
      getWorkspace: () => workspaces[0] as never,
      takeUp() {},
      takeLostList: () => null,
    }),
    configuration: { bringUpToDate() {}, modeWithoutRecord: () => 'smart', settleLostRecords() {} },
    recovery: { isRepairing: () => false },
    notifyListLost() {},
    log,
  });
  registration.addEarlyStep(record('early', forever));
  registration.addFollowUps({
    startScheduler: record('scheduler'),
    restoreSharingWorkspaces: record('sharing', forever),
  });
  // A second call adds to the first instead of replacing it. The scheduler is handed over first
  // but must still run last.
  registration.addFollowUps({
    injectPresets: record('presets', () => Promise.reject(new Error('disk full'))),
    checkAndPrompt: record('upgrade', forever),
  });

  void registration.registerWorkspacesAfterStart(SERVER);
  await until('the scheduler', () => ran.includes('scheduler'));
  // `upgrade` and `sharing` never settle, yet stand before the steps that follow them: each is
  // called at once and only its result is not awaited.
  expect(ran).toEqual(['early', 'register', 'presets', 'upgrade', 'refresh', 'sharing', 'scheduler']);
  expect(log.text).toContain('Preset injection loop failed');
});

it('gives a workspace that only the server knows its record back, unless the user has removed it', async () => {
  const { home, log, state, registration, start, names } = setUp(['open', 'lost', 'removed']);
  const { selectedId } = state.createWorkspace(join(home, 'new'), 'new');
  const { id } = state.createWorkspace(join(home, 'removed'), 'removed').workspace;
  // Without this mark the id would look like a lost record, and the workspace would be taken up
  // again instead of deleted from the server.
  registration.forget(id);
  state.forget(id);

  start();
  await until('the registration', () => log.text.includes('Workspace registration complete'));
  const modes = state.listWorkspaces().map(({ name, permissionMode }) => [name, permissionMode]);
  expect(modes).toEqual([
    ['new', 'allow'],
    ['open', 'allow'],
    ['lost', 'smart'],
  ]);
  // Sorted because the map lists `open` and `lost` before `new`. Taking up the lost records must
  // not move the selection either.
  expect([names().sort(), state.bootstrap().selectedId]).toEqual([['lost', 'new', 'open'], selectedId]);
});

it('leaves a configuration as it is while the user is asked how to repair it', async () => {
  const { home, log, state, start, names, updated } = setUp();
  for (const name of ['broken', 'sound']) state.createWorkspace(join(home, name), name);
  start();
  await until('the registration', () => log.text.includes('Workspace registration complete'));
  // `broken` is still registered; only the update of its configuration is skipped.
  expect([names(), updated]).toEqual([['broken', 'sound'], ['sound']]);
});

it('does not register a workspace that the user removes while others are registered', async () => {
  const { home, log, state, registration, start, names, updated } = setUp();
  for (const name of ['a', 'b', 'c']) state.createWorkspace(join(home, name), name);
  start();
  // A pause follows each registration, so `c` is still two pauses away when `a` appears.
  await until('the first one', () => names().includes('a'));
  const removed = WorkspaceState.generateId(join(home, 'c'));
  registration.forget(removed);
  state.forget(removed);
  await until('the registration', () => log.text.includes('Workspace registration complete'));
  expect([names(), updated]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ]);
});

it.each([
  { known: ['a'], told: [] },
  { known: [], told: ['{ "half'] },
])('a damaged list is restored from the server, which knows $known, or the user is told', async ({ known, told }) => {
  const damaged = writeFiles(testFolder(), { 'data/config/velmor-workspaces.json': '{ "half' });
  const { log, state, start, lost } = setUp(known, damaged);
  start();
  await until('the registration', () => log.text.includes('Workspace registration complete'));
  // If the server returns `a`, the list counts as replaced and nobody is told. If it returns
  // nothing, the kept copy with the damaged text is reported.
  expect([state.listWorkspaces().map(({ name }) => name), lost]).toEqual([known, told]);
});

it('does for a folder that comes back later what the start could not', async () => {
  const { home, log, state, registration, start, names, updated } = setUp();
  for (const name of ['a', 'b']) state.createWorkspace(join(home, name), name);
  // Renaming makes the folder vanish while the record of `b` stays in the list.
  renameSync(join(home, 'b'), join(home, 'elsewhere'));
  let schedulerStarts = 0;
  registration.addFollowUps({ startScheduler: async () => (schedulerStarts += 1) });
  start();
  await until('the scheduler', () => schedulerStarts === 1);
  expect([names(), updated]).toEqual([['a'], ['a']]);
  expect(log.text).toContain(`The folder of b is away: ${join(home, 'b')}`);

  renameSync(join(home, 'elsewhere'), join(home, 'b'));
  // The folders are checked every 5 seconds, so this can take that long. The follow-ups run again
  // after `b` is registered, which makes the second start a sign that both are done.
  await until('the scheduler again', () => schedulerStarts === 2);
  expect([names(), updated]).toEqual([
    ['a', 'b'],
    ['a', 'b'],
  ]);
});
