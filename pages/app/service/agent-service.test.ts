/*
 * Drives `AgentService` with a fake host, a fake `fetch` and a fake clock, and checks the store
 * that the views read. `signIn` sets these up, starts the service and lets its first loads finish.
 * After that a test changes `world`, which holds the server's lists, plays a host message with
 * `push`, or moves the clock with `pass`. `state` is called anew for each check, since an earlier
 * result does not show later changes.
 */
import { NEWER_SESSION_STORE } from '@velmor/shared/database-faults';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isServerUnavailable } from '../../shell/agent-server/api-error.ts';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { untypedHub } from '../../shell/host/event-hub.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { AgentService } from './agent-service.ts';

const INFO = { baseUrl: 'http://server', token: 'first', hostToken: 'host' };
const workspace = (id: string, more = {}) => ({ id, name: id, path: `/${id}`, workspaceType: 'local', ...more });
/**
 * Even with 0 ms this runs the timers that are due and lets pending promises settle, which is why
 * many tests call it without an argument.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/**
 * Waits for the listeners and then for the work they have set off, so a test can check the state
 * right after it.
 */
async function push(name: string, params: object = {}) {
  await untypedHub.emit(name, params);
  await pass();
}

/** A signed-in page, with a host and a server whose lists the test may change. */
async function signIn({
  ensureStarted = (): unknown => success(INFO),
  ids = ['a', 'b', 'c'],
  pending = [] as object[],
} = {}) {
  // Must come before the service is created, so that the timers it sets are fake ones.
  vi.useFakeTimers();
  const host = installTestHost({ 'halden:ensureStarted': ensureStarted });
  // `listed` and `bootstrap` answer two different requests and are changed separately, so a test
  // can let them disagree.
  const world = {
    listed: ids.map((id) => workspace(id)),
    bootstrap: { workspaces: ids.map((id) => workspace(id)), selectedId: 'b' },
    sessionReads: [] as string[],
    /** What the host was told about the selection. */
    selections: [] as unknown[],
  };
  // Chooses the answer by the address and notes which workspace's sessions were read. An address
  // that is not treated here gets an empty list, so a request the test does not care about does
  // not fail.
  const bodyOf = (url: string) => {
    const [, readWorkspace] = /workspace\/(\w+)\/sessions/.exec(url) ?? [];
    if (readWorkspace) world.sessionReads.push(readWorkspace);
    if (url.endsWith('/bootstrap')) return world.bootstrap;
    if (url.endsWith('/workspaces')) return { items: world.listed };
    return { items: url.includes('pending-permissions') ? pending : [] };
  };
  // Not a real response, whose body is read over timers that the test holds still.
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    // The selection is reported by a `fetch` to an app address, not by a host call, so `host.got`
    // would not show it.
    if (url === 'app://workspace/select') world.selections.push(JSON.parse(String(init?.body)));
    const text = JSON.stringify(bodyOf(url));
    return { ok: true, text: async () => text, json: async () => JSON.parse(text) };
  });

  const service = new AgentService();
  const stop = service.listen();
  onTestFinished(() => {
    stop();
    vi.useRealTimers();
  });
  service.follow({ signedIn: true, inWorkMode: true });
  await pass();
  const state = service.store.getState;
  return {
    host,
    world,
    service,
    state,
    // The ids in their order as one string, such as "abc".
    order: () =>
      state()
        .workspaces.map(({ id }) => id)
        .join(''),
  };
}

test('one start per sign-in loads the selection and its sessions, and later loads do not change it', async () => {
  const { host, service, state } = await signIn();
  expect(state()).toMatchObject({ status: 'ready', selectedWsId: 'b', initialSessionsLoaded: true });
  // Leaving work mode and coming back is not a new sign-in, so the count of starts below must stay
  // at 1.
  service.follow({ signedIn: true, inWorkMode: false });
  service.follow({ signedIn: true, inWorkMode: true });
  await pass(1000);
  const before = state();
  await push('haldenServiceUpdated', INFO);
  await pass(10_000);
  expect(host.got('halden:ensureStarted')).toHaveLength(1);
  // Compares by identity, not by content. A load that replaced a list with an equal copy would
  // fail here, as it would make the views that read it draw again.
  for (const key of Object.keys(before) as (keyof typeof before)[]) expect(state()[key], key).toBe(before[key]);
});

test("the order and the user's choice stay while they are listed", async () => {
  const { world, state, order } = await signIn();
  state().setSelectedWsId('c');
  expect(world.selections, 'for the next start').toEqual([{ workspaceId: 'c' }]);
  state().setSelectedSessionId('s');
  // The page shows a, b, c and the server now lists d, c, b. Workspaces already shown keep their
  // order, a disappears and the new d goes to the end, which gives "bcd". The name and the mark as
  // new come from the bootstrap answer.
  world.listed = ['d', 'c', 'b'].map((id) => workspace(id));
  world.bootstrap.workspaces = [workspace('b', { displayName: 'Named', isNew: true })];
  await pass(2000);
  expect(order()).toBe('bcd');
  expect(state()).toMatchObject({ selectedWsId: 'c', selectedSessionId: 's' });
  expect(state().workspaces[0]).toMatchObject({ displayName: 'Named', isNew: true });

  // With c gone its selection cannot stay: b takes its place, and the open session, which belonged
  // to c, is closed.
  world.listed = [workspace('d'), workspace('b')];
  await state().loadWorkspaces();
  expect(state()).toMatchObject({ selectedWsId: 'b', selectedSessionId: null });
  world.listed = [];
  await state().loadWorkspaces();
  expect(state()).toMatchObject({ status: 'no-workspace', selectedWsId: '' });
  // After an empty list there is no earlier choice to keep. The workspace with the id "default" is
  // then selected, although d is listed before it.
  world.listed = [workspace('d'), workspace('default')];
  await state().loadWorkspaces();
  expect(state()).toMatchObject({ status: 'ready', selectedWsId: 'default' });
});

test("a list that holds only the server's own default workspace is not published", async () => {
  const { world, state, order } = await signIn({ ids: ['defaultTask'] });
  world.listed = [workspace('own', { preset: 'starter', path: 'C:\\Velmor-Workspaces.dev\\defaultTask\\' })];
  // The result false tells the caller that the list was not taken over, and the workspace from the
  // bootstrap answer stays in place. The path in this entry uses backslashes and ends with one,
  // and must be recognised all the same.
  expect(await state().loadWorkspaces()).toBe(false);
  expect(order()).toBe('defaultTask');
});

// The workspaces are known before any server runs, so an empty list ends the start before the host
// is asked.
test('without a workspace no server is asked for', async () => {
  const { host, state } = await signIn({ ids: [] });
  expect(state()).toMatchObject({ status: 'no-workspace', client: null });
  expect(host.got('halden:ensureStarted')).toEqual([]);
});

// An empty reason gets a general text, and an unknown one is shown as it is. For a permission
// error the path is taken out of the message and put into the text. The reason goes into the state
// and not into a toast, so it stays until the next try.
test.each([
  ['', '启动 Work 服务失败'],
  ['No port', 'No port'],
  [`Process exited: EACCES: permission denied, scandir '/data/a'`, '没有权限访问 /data/a，请修改它的权限后重试'],
  ['Process exited: database is locked', '其他程序正在使用 Velmor 的数据文件，请稍后重试'],
  [`Process exited: ${NEWER_SESSION_STORE}`, expect.stringContaining('请更新 Velmor 后重试')],
])('a start that is refused with %j says so until the user tries again', async (reason, errorMsg) => {
  const { state } = await signIn({ ensureStarted: () => failure(reason) });
  expect(state()).toMatchObject({ status: 'error', errorMsg });
  expect(toasts()).toEqual([]);
});

test('a refused start waits for the user; a lost server is asked for again', async () => {
  // The refusal is used up by the first start, and later calls get the successful answer.
  const ensureStarted = vi.fn((): unknown => success(INFO)).mockReturnValueOnce(failure('No port'));
  const { state } = await signIn({ ensureStarted });
  await push('haldenServiceLost');
  // Long enough for the whole series of retries, so a repeated start would have changed the state
  // by now.
  await pass(60_000);
  expect(state()).toMatchObject({ status: 'error', errorMsg: 'No port' });
  await state().startService();
  await pass();

  const late = lateAnswer();
  ensureStarted.mockImplementationOnce(late.handler);
  await push('haldenServiceLost');
  // While the lost server is replaced, the old client and the selection stay in the store. Only
  // the status shows that something is under way.
  expect(state()).toMatchObject({ status: 'loading', client: { token: 'first' }, selectedWsId: 'b' });
  late.give(success({ ...INFO, token: 'second' }));
  await pass();
  expect(state()).toMatchObject({ status: 'ready', client: { token: 'second' }, selectedWsId: 'b' });
});

test('while the server is replaced, requests wait for the next one, and go on with its tokens', async () => {
  const { state } = await signIn();
  // Taken once, before the first replacement, and used in both rounds: code that holds an older
  // client must still reach the current server with the current token.
  const { client } = state();
  const send = vi.spyOn(globalThis, 'fetch');
  for (const token of ['second', 'third']) {
    await push('haldenServiceReplacing');
    // Forgets earlier requests, so that the first recorded call below is the one that waited.
    send.mockClear();
    const waiting = client?.listWorkspaces();
    await pass();
    expect(send).not.toHaveBeenCalled();
    await push('haldenServiceUpdated', { ...INFO, token });
    await waiting;
    expect(state().client).toMatchObject({ token });
    const headers = expect.objectContaining({ Authorization: `Bearer ${token}` });
    expect(send.mock.calls[0]).toEqual(['http://server/workspaces', expect.objectContaining({ headers })]);
  }
});

test.each([
  ['the next one has another address', 'haldenServiceUpdated', { ...INFO, baseUrl: 'http://other', token: 'second' }],
  ['the user signs out', 'auth:loggedOut', {}],
])('requests that wait for a server fail when %s', async (_, message, params) => {
  const { state } = await signIn();
  await push('haldenServiceReplacing');
  // Turns the rejection into true or false. If the request succeeded, the result would be the list
  // and the check would fail. The handler is attached at once, so the rejection is never left
  // unhandled.
  const waiting = state().client?.listWorkspaces().catch(isServerUnavailable);
  await push(message, params);
  expect(await waiting).toBe(true);
});

// The session ends while the first start is still open. Its answer and the two pushes arrive
// afterwards and must leave the state idle, without a client or a question.
test('after a sign-out neither a late answer nor a push changes anything, and the next sign-in starts again', async () => {
  const late = lateAnswer();
  const { service, state } = await signIn({ ensureStarted: late.handler });
  await push('auth:sessionExpired');
  late.give(success(INFO));
  await push('haldenServiceUpdated', INFO);
  await push('workspacePendingQuestionChanged', { sessionID: 's', question: { id: 'q' } });
  expect(state()).toMatchObject({ status: 'idle', client: null });
  expect(state().questionBySessionId).toEqual({});

  service.follow({ signedIn: true, inWorkMode: true });
  await pass();
  expect(state().status).toBe('ready');
  await push('auth:loggedOut');
  expect(state()).toMatchObject({ client: null, workspaces: [], workspaceGroups: [], initialSessionsLoaded: false });
});

// An expired session removes the client but keeps the list, the selection and the open session, so
// the same user goes on where they were. Another user's sign-in and an explicit sign-out clear all
// of it, and the next start selects b, as the bootstrap answer says.
test('the list and the open session stay for the same user, but not after a sign-out or for another user', async () => {
  const { service, state, order } = await signIn();
  const selection = () => [state().selectedWsId, state().selectedSessionId];
  const open = () => {
    state().setSelectedWsId('c');
    state().setSelectedSessionId('s');
  };
  // Goes through a signed-out phase first, because the service starts again on the change from
  // signed out to signed in.
  const signInAgain = async () => {
    service.follow({ signedIn: false, inWorkMode: true });
    service.follow({ signedIn: true, inWorkMode: true });
    await pass(10_000);
    expect(state()).toMatchObject({ status: 'ready', initialSessionsLoaded: true });
  };

  open();
  await push('auth:sessionExpired');
  // Hidden forms of the workspace are closed as soon as it is missing.
  expect([...selection(), order(), state().client]).toEqual(['c', 's', 'abc', null]);
  await signInAgain();
  expect(selection()).toEqual(['c', 's']);

  await push('auth:sessionExpired');
  await push('otherUserSignedIn');
  expect([...selection(), order()]).toEqual(['', null, '']);
  await signInAgain();
  expect(selection()).toEqual(['b', null]);

  open();
  await push('auth:loggedOut');
  await signInAgain();
  expect(selection()).toEqual(['b', null]);
});

// The first directory is `\C\` once the escapes are read. It must match the path `/c` despite its
// other slashes, its capital letter and the slash at its end. A directory that matches no
// workspace refreshes all three.
test.each([
  ['\\C\\', 'c'],
  ['/unknown', 'abc'],
])('a change in %s refreshes %s', async (directory, refreshed) => {
  const { world } = await signIn();
  // Drops the read made by the start, so that only those caused by the push are compared.
  world.sessionReads.length = 0;
  await push('workspaceSessionsListChanged', { directory });
  expect(world.sessionReads.join('')).toBe(refreshed);
});

test('the start reads the list of the selected workspace once', async () => {
  const { world } = await signIn();
  await pass(5000);
  expect(world.sessionReads).toEqual(['b']);
});

test("a root session shows the first of its sub-agents' permissions, then what the host pushes", async () => {
  // The permission belongs to the session "sub" but is shown in "root", so the store files it
  // under "root". Of two that wait for the same root, the first is kept.
  const entry = (id: string) => ({ sessionID: 'sub', displaySessionID: 'root', permission: { id } });
  const { state } = await signIn({ pending: [entry('first'), entry('second')] });
  const seeded = state().permissionBySessionId;
  expect(seeded).toEqual({ root: { id: 'first' } });
  await push('workspacePendingPermissionChanged', { sessionID: 'root', permission: { id: 'first' } });
  await push('workspacePendingPermissionChanged', { sessionID: 'other', permission: null });
  // A permission with the same id, and a null for a session that has none, change nothing. The
  // store must then keep the very same object, which `toBe` checks.
  expect(state().permissionBySessionId).toBe(seeded);
  await push('workspacePendingPermissionChanged', { sessionID: 'root', permission: { id: 'second' } });
  expect(state().permissionBySessionId).toEqual({ root: { id: 'second' } });
});

// After "upgrade" the request stays in the state, so that the result has a place to appear.
// "later" clears both the request and the result. The host is told of each answer, hence two
// calls. The push leaves out `toUpdate`, which becomes an empty list.
test('a preset upgrade stays open for its result only after "upgrade"', async () => {
  const { host, state } = await signIn();
  await push('haldenPresetUpgradeAsk', { requestId: 'r', toAdd: ['a'] });
  state().resolvePresetUpgrade('r', 'upgrade');
  await push('haldenPresetUpgradeResult', { requestId: 'r', workspaceId: 'a', status: 'failed' });
  expect(state()).toMatchObject({ presetUpgradeRequest: { toUpdate: [] }, presetUpgradeResult: { status: 'failed' } });
  state().resolvePresetUpgrade('r', 'later');
  expect(state()).toMatchObject({ presetUpgradeRequest: null, presetUpgradeResult: null });
  expect(host.got('halden:presetUpgradeResolve')).toHaveLength(2);
});

test('an automatic repair that removed nothing shows no notice, but the MCP page is informed', async () => {
  const { service } = await signIn();
  const heard = vi.fn();
  onTestFinished(onWindowEvent('halden:mcp-pending-changed', heard));
  await push('haldenConfigAutoFixed', { removedMcps: [] });
  // The event is counted before the second push, so the single call belongs to the repair that
  // removed nothing.
  expect([service.prompts.getState().autoFixedInfo, heard.mock.calls.length]).toEqual([null, 1]);
  // This file lies in a `.zarn` folder and is reported as a workspace's own configuration. The
  // removed entry arrives with a `path` and is stored with a `name`.
  await push('haldenConfigAutoFixed', { filePath: 'C:\\a\\.zarn\\zarn.jsonc', removedOthers: [{ path: 'x.y' }] });
  expect(service.prompts.getState().autoFixedInfo).toMatchObject({
    isWorkspace: true,
    removedOthers: [{ name: 'x.y' }],
  });
});

// Removed fields are listed by their paths, joined with commas. An empty list gets a general text
// instead of a sentence that breaks off, and a recovery by retry gets the short form.
test.each([
  [{ kind: 'surgical', detail: [{ path: 'mcp.a' }, { path: 'b' }] }, '配置已恢复：已移除无效字段：mcp.a, b'],
  [{ kind: 'surgical', detail: [] }, '配置已恢复：已修复无效字段'],
  [{ kind: 'retry' }, '配置已恢复'],
])('the recovery %j is reported as %s', async (action, text) => {
  await signIn();
  await push('haldenConfigRecovered', { action });
  expect(toasts()).toEqual([text]);
});
