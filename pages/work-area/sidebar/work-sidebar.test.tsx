/*
 * Tests the sidebar as a whole, through the texts, titles and roles that a user meets.
 * `showSidebar` renders it with a hand-made store, a fake agent server client and a real activity
 * store, and returns these three, so that a test can change the state or inspect the calls.
 * `installTestHost` answers the requests to the host and has to run before the sidebar is
 * rendered. State changes from outside React are mostly wrapped in `act`, so the checks after them
 * see the new rows.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { claimUnsentTexts, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { LoginOpenProvider } from '../../shell/state/layout-state.tsx';
import { UserProvider } from '../../shell/state/user-provider.tsx';
import { failure, installTestHost, success } from '../../shell/testing/test-host.ts';
import { ActivityContext } from '../activity/activity-context.ts';
import { createActivityStore } from '../model/activity-store.ts';
import type { SessionSummary } from '../model/session-summary.ts';
import type { Workspace } from '../model/workspace.ts';
import { WorkSidebar } from './work-sidebar.tsx';

afterEach(cleanup);

const PROJECT: Workspace = { id: 'ws_a', name: 'Project', path: '/a', workspaceType: 'local' };
/**
 * Three runs with the same title and source, which the sidebar shows as one row for the job 周报.
 * Their order matters in the tests: `run-3` comes first and is the one that is open at the start.
 */
const RUNS = ['run-3', 'run-2', 'run-1'].map((id) => ({ id, title: '定时: 周报', source: 'cron' }));

/** The sidebar with a prepared list of one workspace, whose first session is open. */
function showSidebar(workspace: Workspace, sessions: SessionSummary[] = [], confirmLeave?: () => Promise<boolean>) {
  // Replaces the network for the page, so that a request made while rendering gets an empty
  // answer.
  vi.stubGlobal('fetch', async () => Response.json({}));
  const client = {
    deleteSession: vi.fn(),
    deleteSessions: vi.fn(),
    deleteWorkspace: vi.fn(),
    listSessions: vi.fn(),
    renameZarnSession: vi.fn(),
    // The answer has no `item`, so code that reads a session's title or time must fall back to
    // what it already knows.
    getSession: async () => ({}),
    // One run is reported as continued by the user. It matters in the test with 250 runs, since
    // the short list has no `run-7`.
    searchNativeSessions: async () => ({ data: [{ id: 'run-7', continued: true }] }),
  };
  const halden = createStore<HaldenValue>((set, get) => {
    // Accepts a value or an updater, like a React setter. Deselecting a deleted session depends on
    // the updater form.
    const setter = (key: keyof HaldenValue) => (next: unknown) =>
      set({ [key]: typeof next === 'function' ? next(get()[key]) : next });
    // This is a part of the real state, hence the cast. `setSelectedWsId` is absent, for example,
    // so a test must stay in the selected workspace, where `select` returns before it would call
    // the setter.
    return {
      status: 'ready',
      client,
      workspaces: [workspace],
      workspaceGroups: [{ workspace, sessions, hasMore: false, status: 'ready', error: null }],
      selectedWsId: workspace.id,
      selectedSessionId: sessions[0]?.id ?? null,
      phaseByWorkspaceId: {},
      connectionStateById: {},
      questionBySessionId: {},
      permissionBySessionId: {},
      presetUpgradeResult: null,
      setSelectedSessionId: setter('selectedSessionId'),
      setConnectionStateById: setter('connectionStateById'),
      loadWorkspaces: vi.fn(),
      refreshWorkspaceSessions: vi.fn(),
      resolvePresetUpgrade: vi.fn(),
      dismissPresetUpgrade: vi.fn(),
    } as unknown as HaldenValue;
  });
  const activity = createActivityStore();
  render(
    <KitProvider>
      <UserProvider>
        <LoginOpenProvider>
          <HaldenContext value={halden}>
            <ActivityContext value={activity}>
              <WorkSidebar
                sessionSearchOpen={false}
                onCloseSessionSearch={() => {}}
                confirmLeaveWhileRecording={confirmLeave}
              />
            </ActivityContext>
          </HaldenContext>
        </LoginOpenProvider>
      </UserProvider>
    </KitProvider>,
  );
  return { client, halden, activity };
}

/**
 * Waits for the text to appear, so it also suits dialogs that open after a request. It fails if
 * several elements have the text.
 */
const press = async (text: string) => userEvent.click(await screen.findByText(text));
const openMenu = (title: string) => userEvent.click(screen.getByTitle(title));
const menuItems = () => [...document.querySelectorAll('[role="menuitem"]')].map((item) => item.textContent);

test("deleting a scheduled run opens it before asking, says why it failed, and never deletes the user's session", async () => {
  installTestHost();
  // The first attempt to leave the open session is refused, and later ones are allowed.
  const confirmLeave = vi.fn().mockResolvedValueOnce(false).mockResolvedValue(true);
  // `mine` comes first and is therefore the open session. Asking about a run means leaving it,
  // which calls `confirmLeave`.
  const { client } = showSidebar(PROJECT, [{ id: 'mine', title: 'Mine' }, ...RUNS], confirmLeave);
  await openMenu('更多操作');
  await press('删除');
  // Leaving was refused, so the question must not appear either.
  expect(screen.queryByText('确定要删除这个会话吗？')).toBeNull();

  await openMenu('更多操作');
  await press('删除');
  // Set before the confirmation, so that the first deletion fails. The dialog must survive this,
  // because the test confirms in it a second time below.
  client.deleteSession.mockRejectedValueOnce(new Error('Disk full'));
  await press('确认');
  await screen.findByText('Disk full');
  // The deletion concerns `run-3`, the first run of the job, and not `mine`, which was open when
  // the menu was used.
  expect(client.deleteSession.mock.calls).toEqual([['ws_a', 'run-3']]);

  // A deletion that is under way can't be cancelled.
  client.deleteSession.mockReturnValueOnce(new Promise(() => {}));
  await press('确认');
  expect(screen.queryByRole('button', { name: '取消' })).toBeNull();
  await press('关闭');
});

test('a scheduled run that waits for a permission lights the row of its job, which opens it', async () => {
  installTestHost();
  const { halden, activity } = showSidebar(PROJECT, RUNS);
  // The same run is listed as running and as waiting for approval, so the row has to show both
  // signs.
  const state = { directory: '/a', runningSessionIds: ['run-2'], pendingApprovalSessionIds: ['run-2'] };
  const record = { ...state, idleUnreadSessionIds: [], failedSessionIds: [], totalEvents: 1, lastEventAt: 1 };
  const permission = { id: 'per_1', sessionID: 'run-2', metadata: {} };
  // Makes sure that the light found below comes from the change of state and was not there from
  // the start.
  expect(screen.queryByLabelText('运行中')).toBeNull();
  act(() => {
    activity.getState().applyDeltas([{ directory: '/a', changed: ['runningSessionIds'], state: record }]);
    halden.setState({ permissionBySessionId: { 'run-2': permission } });
  });
  screen.getByLabelText('运行中');
  screen.getByLabelText('等待你的答复');
  // Folding the workspace in hides the row, but not that somebody waits.
  for (const expanded of [false, true]) {
    await press('Project');
    // The first press folds the project and hides the job's row, and the second brings it back.
    // The light must be found in both cases.
    expect(screen.queryByText('周报') !== null).toBe(expanded);
    screen.getByLabelText('运行中');
  }
  await press('周报');
  // The selection moves from `run-3`, the first of the list, to the run that waits.
  await waitFor(() => expect(halden.getState().selectedSessionId).toBe('run-2'));
});

test('a session that waits for the user in the background has a dot that names the reason', () => {
  installTestHost();
  // The ids double as titles. `open` is the first and thus the selected session, and `works` gets
  // no request at all.
  const sessions = ['open', 'asks', 'wants', 'works'].map((id) => ({ id, title: id }));
  const { halden } = showSidebar(PROJECT, sessions);
  const request = (sessionID: string) => ({ id: `req_${sessionID}`, sessionID, metadata: {} });
  act(() =>
    halden.setState({
      questionBySessionId: { asks: { ...request('asks'), questions: [{ question: 'Which?', options: [] }] } },
      permissionBySessionId: { open: request('open'), wants: request('wants') },
    } as never),
  );
  // Searches beside the title for another element with a `title` that is not a button, which is
  // the dot. Without a dot the result is undefined.
  const reasonAt = (title: string) => screen.getByTitle(title).parentElement?.querySelector('[title]:not(button)');
  // `open` has a permission request too, but no dot, because the user already sees that session.
  expect(sessions.map(({ title }) => reasonAt(title)?.getAttribute('title'))).toEqual([
    undefined,
    '1 个问题待回答',
    '等待你的答复',
    undefined,
  ]);
});

test('the button of a shortened list shows the light of the sessions that it hides', async () => {
  installTestHost();
  // Six sessions are enough for the shortened list to leave out the last one, `ses_5`, which is
  // the one that runs.
  const sessions = Array.from({ length: 6 }, (_, number) => ({ id: `ses_${number}`, title: `Task ${number}` }));
  const { halden, activity } = showSidebar(PROJECT, sessions);
  const [group] = halden.getState().workspaceGroups;
  // Finds the button around each light, so the checks can tell which row is lit and also that no
  // second one is.
  const lit = () => [...document.querySelectorAll('[aria-label="运行中"]')].map((light) => light.closest('button'));
  const state = { directory: '/a', runningSessionIds: ['ses_5'], pendingApprovalSessionIds: ['ses_5'] };
  const record = { ...state, idleUnreadSessionIds: [], failedSessionIds: [], totalEvents: 1, lastEventAt: 1 };
  act(() => {
    if (group) halden.setState({ workspaceGroups: [{ ...group, hasMore: true }] });
    activity.getState().applyDeltas([{ directory: '/a', changed: ['runningSessionIds'], state: record }]);
  });
  expect(lit().map((row) => row?.textContent)).toEqual(['查看全部内容']);

  // With the phase `full` the hidden row appears. The light must move to it and leave the button.
  act(() => halden.setState({ phaseByWorkspaceId: { ws_a: 'full' } }));
  expect(lit().map((row) => row?.textContent)).toEqual(['Task 5']);
});

test('a fork that works lights the row that hides it, also that of the folded project', async () => {
  installTestHost();
  // Both children have the same parent, but only one is marked as a fork. The other is a
  // sub-agent's session, whose work must not light the row.
  const sessions = [
    { id: 'original', title: 'Original' },
    { id: 'fork', title: 'Fork', parentID: 'original', isFork: true },
    { id: 'sub', title: 'Sub-agent', parentID: 'original' },
  ];
  const { activity } = showSidebar(PROJECT, sessions);
  // A light outside a session's row gives undefined. This is how the last check recognises the
  // light of the project.
  const rowOf = (light: Element) => light.closest('[data-session-id]')?.textContent;
  const lit = () => screen.queryAllByLabelText('运行中').map(rowOf);
  const work = (...runningSessionIds: string[]) => {
    const lists = { runningSessionIds, pendingApprovalSessionIds: [], idleUnreadSessionIds: [], failedSessionIds: [] };
    const state = { directory: '/a', ...lists, totalEvents: 1, lastEventAt: 1 };
    act(() => activity.getState().applyDeltas([{ directory: '/a', changed: ['runningSessionIds'], state }]));
  };
  work('sub');
  expect(lit()).toEqual([]);
  work('fork');
  // The forks are still folded in, so the parent's row stands for the working one.
  expect(lit()).toEqual(['Original']);

  await userEvent.click(screen.getByTitle('展开子会话'));
  // Once the fork has its own row, the light is there and no longer on the parent.
  expect(lit()).toEqual(['Fork']);
  await press('Project');
  // One entry that is undefined means one light outside the session rows. An empty list would mean
  // that the light was lost.
  expect(lit()).toEqual([undefined]);
});

test("clearing a job's runs keeps the one that is under way, and says so", async () => {
  installTestHost();
  const { client, activity } = showSidebar(PROJECT, RUNS);
  const lists = { pendingApprovalSessionIds: [], idleUnreadSessionIds: [], failedSessionIds: [] };
  // `run-3` is under way, so two of the three runs are left to delete.
  const state = { directory: '/a', runningSessionIds: ['run-3'], ...lists, totalEvents: 1, lastEventAt: 1 };
  act(() => activity.getState().applyDeltas([{ directory: '/a', changed: ['runningSessionIds'], state }]));
  await openMenu('更多操作');
  await press('清空历史');
  await press('清空全部历史');
  await screen.findByText('已保留正在运行的 1 个会话');
  // Both remaining runs go in a single request, as they fit into one part.
  expect(client.deleteSessions.mock.calls).toEqual([['ws_a', ['run-2', 'run-1']]]);
});

test("clearing a job's runs keeps those with a draft or a queued prompt", async () => {
  claimUnsentTexts('Ann');
  // Clears the stored texts after the test, since a leftover draft for `run-2` would change which
  // runs a later test keeps.
  onTestFinished(() => localStorage.clear());
  // The two runs are covered by different kinds of text, a draft and a queue. Either must be
  // enough to keep a run.
  writeUnsentText('draft.run-2', ['Also compare']);
  writeUnsentText('queue.run-1', { items: [{}] });
  installTestHost();
  const { client } = showSidebar(PROJECT, RUNS);
  await openMenu('更多操作');
  await press('清空历史');
  await press('清空全部历史');
  await screen.findByText('已保留你继续过的 2 个会话');
  expect(client.deleteSessions.mock.calls).toEqual([['ws_a', ['run-3']]]);
});

test("clearing a job's many runs shows that it works, stops at the first failure and shows that too", async () => {
  installTestHost();
  // Of these 250 runs `run-7` is kept as continued, which leaves 249 to delete in parts of 100,
  // 100 and 49.
  const runs = Array.from({ length: 250 }, (_, number) => ({
    id: `run-${number}`,
    title: '定时: 周报',
    source: 'cron',
  }));
  const { client, halden } = showSidebar(PROJECT, runs);
  let answerFirst = () => {};
  // Holds the first request open until `answerFirst` is called, so that the test can look at the
  // progress in between.
  const first = new Promise<void>((resolve) => (answerFirst = resolve));
  // The first request waits, and the second fails. A third would succeed with the mock's default
  // answer, so the check of the calls would reveal it.
  client.deleteSessions.mockReturnValueOnce(first).mockRejectedValueOnce(new Error('Busy'));
  await openMenu('更多操作');
  await press('清空历史');
  screen.getByText(/all 250 execution records for "周报"/);
  await press('清空全部历史');

  // The first part has not been answered yet, so the count still includes all runs of the job.
  await screen.findByText('清空中，剩 250 条');
  answerFirst();
  await screen.findByText('Busy');
  // The progress must also end when the clearing fails.
  expect(screen.queryByText(/^清空中/)).toBeNull();
  // Two requests of 100 ids were made: `run-0` to `run-200` without `run-7`. The last 49 ids were
  // not sent.
  expect(client.deleteSessions.mock.calls.flatMap(([, ids]) => ids)).toEqual(
    // The user has gone on with one of them.
    runs
      .map(({ id }) => id)
      .filter((id) => id !== 'run-7')
      .slice(0, 200),
  );
  // `run-0` was open at the start and belonged to the first part, so it was deselected although
  // the clearing failed later.
  expect(halden.getState().selectedSessionId).toBeNull();
});

test('the connection test of a remote workspace asks its own server, and a failure offers to reconnect', async () => {
  installTestHost();
  const { client, halden } = showSidebar({ ...PROJECT, workspaceType: 'remote' });
  // Fails once. The next call returns the mock's default, which the second connection test takes
  // as a success.
  client.listSessions.mockRejectedValueOnce(new Error('Bad gateway'));
  await openMenu('工作区选项');
  await press('测试连接');
  expect(halden.getState().connectionStateById).toEqual({ ws_a: { status: 'error', message: '连接失败' } });

  await openMenu('工作区选项');
  // After the failure the menu has an entry for recovering, which the test uses next.
  expect(menuItems()).toEqual(['编辑', '恢复', '测试连接', '移除项目', '设置']);
  await press('恢复');
  expect(halden.getState().connectionStateById.ws_a?.status).toBe('connected');
});

test('a shared workspace is removed only after a question, and stops being shared first', async () => {
  const steps: string[] = [];
  // Records the order of the calls. The new length that `push` returns just serves as the answer's
  // data.
  const step = (name: string) => () => success(steps.push(name));
  installTestHost({
    'halden:getMobileProxyInfo': () => success({ running: true }),
    'halden:getRemoteAccessStatus': () => success({ enabled: true }),
    'halden:disableRemoteAccess': step('remote access'),
    'halden:disableMobileProxy': step('proxy'),
  });
  showSidebar(PROJECT).client.deleteWorkspace.mockImplementation(step('workspace'));
  await openMenu('工作区选项');
  await press('移除项目');
  await screen.findByText('确定要移除此工作区吗？');
  // The question alone must not stop the sharing or delete anything.
  expect(steps).toEqual([]);
  await press('关闭共享并移除');
  // The order is what counts here: remote access ends first, then the proxy, and the workspace is
  // deleted last.
  await waitFor(() => expect(steps).toEqual(['remote access', 'proxy', 'workspace']));
});

test('a project with jobs that would still run is removed only after a question', async () => {
  // Enabled, but valid until a time that has long passed, so this job will not run again and must
  // not be counted.
  const over = { enabled: true, validUntil: 1 };
  // One of the three jobs counts: the second has expired and the third is disabled. The question
  // must therefore speak of 1.
  let items: object[] = [{ enabled: true }, over, { enabled: false }];
  installTestHost({ 'cron:listJobs': () => success({ items }) });
  const { client } = showSidebar(PROJECT);
  await openMenu('工作区选项');
  await press('移除项目');
  await screen.findByText(/1 个已启用/);
  expect(client.deleteWorkspace).not.toHaveBeenCalled();
  await press('取消');
  // The host's handler reads `items` at every call, so the second attempt finds just the expired
  // job and removes the project without asking.
  items = [over];
  await openMenu('工作区选项');
  await press('移除项目');
  await waitFor(() => expect(client.deleteWorkspace).toHaveBeenCalled());
});

test('a project whose folder was moved is removed only after a question, since its sessions cannot be opened then', async () => {
  const host = installTestHost({ 'fileOps:exists': () => success(false) });
  const { client } = showSidebar(PROJECT);
  await openMenu('工作区选项');
  await press('移除项目');
  // The question names the folder's old path, so the user knows where to put it back.
  await screen.findByText(new RegExp(`文件夹放回 ${PROJECT.path}`));
  expect(host.got('fileOps:exists')).toEqual([{ filePath: PROJECT.path }]);
  expect(client.deleteWorkspace).not.toHaveBeenCalled();
  // This is the question's confirm button, which has the same text as the menu entry used above.
  await press('移除项目');
  await waitFor(() => expect(client.deleteWorkspace).toHaveBeenCalled());
});

test('the sharing switch shows what the host says, also after a refusal', async () => {
  // Stands for the host's side: whether it shares at present, and whether it turns down the next
  // change.
  const host = { shared: false, refuses: true };
  const change = (shared: boolean) => () => {
    if (host.refuses) return failure('稍后再试');
    host.shared = shared;
    return success();
  };
  installTestHost({
    // Gives the page a signed-in user. A visitor would get the sign-in question instead of the
    // change.
    getUserInfo: () => success({ userInfo: { phone: '13800138000' } }),
    'halden:getMobileProxyInfo': () => success({ running: host.shared }),
    'halden:getRemoteAccessStatus': () => success({ enabled: host.shared }),
    'halden:enableMobileProxy': () => success({ running: true }),
    'halden:enableRemoteAccess': change(true),
    'halden:disableRemoteAccess': change(false),
    'halden:disableMobileProxy': change(false),
  });
  showSidebar(PROJECT);
  await openMenu('工作区选项');
  const toggle = screen.getByRole('menuitemcheckbox', { name: '共享工作台' });
  // Each pair is whether the host refuses and what the switch must show afterwards. Starting
  // unshared, the steps are a refused start, a start, a refused stop and a stop, so every step
  // relies on the state left by the one before.
  for (const [refuses, shared] of [
    [true, false],
    [false, true],
    [true, true],
    [false, false],
  ]) {
    host.refuses = refuses === true;
    await userEvent.click(toggle);
    // The host's answer is handled when the switch is no longer busy. Checking earlier could see
    // the old state.
    await waitFor(() => expect(toggle.getAttribute('aria-busy')).toBe('false'));
    expect(toggle.getAttribute('aria-checked')).toBe(String(shared));
    // The remote console can be opened only while the workspace is shared, so its entry has to
    // follow the switch.
    expect(screen.getByText('远程操作台').closest('button')?.disabled).toBe(!shared);
  }
});

test('a new task needs a new project only when there is none, not while the projects are still loading', async () => {
  installTestHost();
  const { halden } = showSidebar(PROJECT);
  const opened = vi.fn();
  // A new task announces itself by this window event, which makes it observable without the
  // composer.
  window.addEventListener('halden:gotoSession', opened);
  onTestFinished(() => window.removeEventListener('halden:gotoSession', opened));
  for (const status of ['loading', 'ready'] as const) {
    // In both states the list of workspaces is still empty, which must not be mistaken for having
    // no project.
    halden.setState({ status, selectedWsId: '', workspaces: [] });
    opened.mockClear();
    await press('新任务');
    // Expects one event and no dialog. The status is passed as the message, so a failure tells
    // which round it was.
    expect([opened.mock.calls.length, screen.queryByRole('dialog')], status).toEqual([1, null]);
  }

  // This status says that there is really no workspace, and now the dialog for a new project has
  // to open.
  halden.setState({ status: 'no-workspace' });
  await press('新任务');
  await screen.findByRole('dialog', { name: '创建项目' });
});

test('sharing asks a visitor to sign in, and changes nothing', async () => {
  // The host gets no user info to answer with here, unlike in the test of the switch, so the user
  // counts as a visitor.
  const host = installTestHost();
  showSidebar(PROJECT);
  await openMenu('工作区选项');
  await userEvent.click(screen.getByRole('menuitemcheckbox', { name: '共享工作台' }));
  const question = await screen.findByText(/^共享工作台可以把/);
  expect(screen.queryByText('登录后可：')).toBeNull();
  // The host was not asked to start the proxy, so the question came before any change.
  expect(host.got('halden:enableMobileProxy')).toEqual([]);
  await press('去登录');
  await waitFor(() => expect(question.isConnected).toBe(false));
});

test('a refused pin says so, and a failed rename keeps its dialog and its text', async () => {
  // The code decides which message appears. The page shows its own text with the limit, and not
  // the host's message.
  installTestHost({ 'halden:pinSession': () => failure('Pin limit reached', 409) });
  const { client } = showSidebar(PROJECT, [{ id: 'mine', title: 'Mine' }]);
  await userEvent.click(screen.getByTitle('置顶'));
  await screen.findByText('每个工作区最多置顶 5 条会话');

  client.renameZarnSession.mockRejectedValue(new Error('Down'));
  await userEvent.click(document.querySelector('[data-session-id] [aria-haspopup]') as Element);
  await press('重命名');
  const field = screen.getByDisplayValue('Mine');
  // Key code 229 marks a key press that an input method is handling. Enter then confirms the
  // composed characters and must not save the title.
  fireEvent.keyDown(field, { key: 'Enter', keyCode: 229 });
  fireEvent.change(field, { target: { value: ' New ' } });
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  // One call proves that the Enter of the input method did not save, and the title arrives without
  // its spaces.
  expect(client.renameZarnSession.mock.calls).toEqual([['ws_a', 'mine', 'New']]);
  // The query trims the value before comparing, so it finds the field with the spaces as typed.
  // `toBe` checks that it is the same element, meaning that the dialog was not closed and opened
  // again.
  expect(screen.getByDisplayValue('New')).toBe(field);
});

test('a preset workspace is neither renamed nor removed, and its upgrade can be retried', async () => {
  const host = installTestHost();
  const { halden } = showSidebar({ ...PROJECT, preset: 'science' });
  await userEvent.dblClick(screen.getByText('开放科学'));
  // The double click must not open the field for renaming in place.
  expect(document.querySelector('input')).toBeNull();
  await openMenu('工作区选项');
  expect(menuItems()).toEqual(['远程操作台', '在文件管理器中显示', '新建任务', '设置']);

  const ids = { requestId: 'upgrade-1', workspaceId: 'ws_a' };
  const files = { toAdd: ['a.md'], toUpdate: [], preserved: [] };
  const versions = { workspaceName: 'Project', preset: 'science', currentVersion: '', targetVersion: '2' };
  act(() => halden.setState({ presetUpgradeRequest: { ...ids, ...files, ...versions } }));
  await press('更新');
  screen.getByText('当前版本 — → 目标版本 2');
  // The row's button and the dialog's button have the same text. The dialog comes later in the
  // document, so its button is the last match.
  await userEvent.click(screen.getAllByText('更新').at(-1) as Element);
  screen.getByText('更新中...');
  expect(halden.getState().resolvePresetUpgrade).toHaveBeenCalledWith('upgrade-1', 'upgrade');

  // The same status comes twice on purpose. The second result equals the first but is a new
  // object, and must still end the attempt, or there would be no button for another retry.
  for (const status of ['reload-failed', 'reload-failed'] as const) {
    act(() => halden.setState({ presetUpgradeResult: { ...ids, status } }));
    await press('重试');
    screen.getByText('更新中...');
  }
  // Both retries reached the host, one for each failed result.
  expect(host.got('halden:presetUpgradeRetry')).toEqual([{ workspaceId: 'ws_a' }, { workspaceId: 'ws_a' }]);

  act(() => halden.setState({ presetUpgradeResult: { ...ids, status: 'success' } }));
  screen.getByText('更新完成，工作区已重新加载。');
  await waitFor(() => expect(halden.getState().dismissPresetUpgrade).toHaveBeenCalled());
});
