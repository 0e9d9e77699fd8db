/*
 * Runs DigitalEmployeeHub against a test host that answers requests by name, with a small Zustand
 * store as the app state. `showHub` mounts the page and returns the host, the store and the
 * navigation mock, so a test can check requests, push state changes and see whether a session was
 * opened. `writeTask` brings the form to the point where it can be sent. Handing a task to an
 * employee takes two requests, one to create it and one to start it, and several tests make the
 * second one ask, wait or fail.
 */
import { isDeepStrictEqual } from 'node:util';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import { fieldsOf } from '@velmor/shared/is-record';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { ApiError } from '../../shell/agent-server/api-error.ts';
import { claimUnsentTexts } from '../../shell/host/unsent-texts.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { HaldenAppProvider } from '../../shell/state/work-page-state.tsx';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { listingOf } from '../work-items/testing/work-items.ts';
import { DigitalEmployeeHub } from './digital-employee-hub.tsx';

afterEach(cleanup);
stubResizeObserver();

const WORKSPACES = [
  { id: 'ws_web', name: 'website', path: '/web', workspaceType: 'local' },
  { id: 'ws_far', name: 'far', path: '/far', workspaceType: 'remote' },
];
/**
 * Bound to `ws_web` only, so the tests choose that workspace before they look for this employee.
 */
const EMPLOYEE = { id: 'e1', roleId: 'r', name: 'Fixer', enabled: true, workspaceIds: ['ws_web'], createdAt: '1' };
/**
 * The second employee is disabled and must not be offered for a task.
 */
const LISTING = {
  items: [EMPLOYEE, { ...EMPLOYEE, id: 'e2', name: 'Off', enabled: false }],
  workspaceCapabilities: { ws_web: { isGitRepository: true }, ws_far: { isGitRepository: false } },
  roles: [],
  skills: [],
  limits: { skillsPerEmployee: 30 },
};
/**
 * No session waits for an answer. A test replaces these fields through `setState` to make one
 * wait.
 */
const NO_REQUESTS = { questionBySessionId: {}, permissionBySessionId: {}, workspaceGroups: [] };
const ITEM = { id: 'i1', workspaceId: 'ws_web', employeeId: 'e1', title: 'Blank page', status: 'NEW', detail: {} };

/**
 * `handlers` is spread after the defaults, so a test names only the requests whose answers matter
 * to it. `client` is needed only where a session is looked up.
 */
function showHub(handlers: Parameters<typeof installTestHost>[0] = {}, client: object | null = null) {
  const host = installTestHost({
    'digitalEmployee:listEmployees': () => success(LISTING),
    'digitalEmployee:listWorkItems': () => success({ items: [] }),
    'digitalEmployee:createWorkItem': () => success({ item: ITEM }),
    ...handlers,
  });
  // The cast hides from the compiler that most of the state is absent. If the hub starts to read
  // another field, it has to be added here, or it will be undefined.
  const halden = createStore(() => ({ workspaces: WORKSPACES, client, ...NO_REQUESTS }) as unknown as HaldenValue);
  const onGotoSession = vi.fn();
  render(
    <KitProvider>
      <HaldenContext value={halden}>
        <HaldenAppProvider onGotoSession={onGotoSession}>
          <DigitalEmployeeHub />
        </HaldenAppProvider>
      </HaldenContext>
    </KitProvider>,
  );
  return { host, halden, onGotoSession };
}

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const field = (name: string) => screen.getByLabelText(name, { selector: 'input' });
/**
 * The options do not lie inside the field. Its `aria-controls` leads to the list, and from there
 * to the dropdown around it. An empty array means that no dropdown was found.
 */
const optionsOf = (name: string) => {
  fireEvent.mouseDown(field(name));
  const list = document.getElementById(field(name).getAttribute('aria-controls') ?? '');
  return [...(list?.closest('.ant-select-dropdown')?.querySelectorAll('.ant-select-item-option') ?? [])];
};
/**
 * Compares the whole text of an option. If none matches, `fireEvent` gets undefined and throws, so
 * a wrong name fails here and not later.
 */
const choose = (name: string, option: string) => {
  const chosen = optionsOf(name).find(({ textContent }) => textContent === option);
  fireEvent.click(chosen as Element);
};

/** Fills in the form until both of its buttons are enabled. */
async function writeTask(): Promise<void> {
  await userEvent.click(button('新建任务'));
  choose('执行工作区', 'website');
  // The disabled employee `Off` is missing, which leaves the placeholder and `Fixer`.
  expect(optionsOf('执行员工').map(({ textContent }) => textContent)).toEqual(['请选择执行员工', 'Fixer']);
  choose('执行员工', 'Fixer');
  // Spaces alone do not count as a title, so both buttons stay disabled.
  fireEvent.change(field('任务要求'), { target: { value: '  ' } });
  expect([button('保存任务').disabled, button('交给员工执行').disabled]).toEqual([true, true]);
  // The outer spaces stay in the field, while the request carries the trimmed `Blank page`.
  fireEvent.change(field('任务要求'), { target: { value: ' Blank page ' } });
}

test('a task is created, started and its session shown', async () => {
  const { host, onGotoSession } = showHub({
    'digitalEmployee:startWorkItem': () => success({ item: ITEM, session: { id: 's1' } }),
  });
  // The ids are sent in sorted order: `ws_far` comes first, although `WORKSPACES` begins with
  // `ws_web`.
  await waitFor(() =>
    expect(host.got('digitalEmployee:listEmployees')).toEqual([{ workspaceIds: ['ws_far', 'ws_web'] }]),
  );
  await writeTask();
  fireEvent.change(field('本次任务回归命令'), { target: { value: 'npm test' } });
  await userEvent.click(button('交给员工执行'));

  await waitFor(() => expect(onGotoSession).toHaveBeenCalledWith({ workspaceId: 'ws_web', sessionId: 's1' }));
  // Comparing the whole list also proves that the task was created just once. The empty
  // description is sent as null, and the regression command brings the working directory `.` with
  // it.
  expect(host.got('digitalEmployee:createWorkItem')).toEqual([
    {
      input: {
        workspaceId: 'ws_web',
        employeeId: 'e1',
        title: 'Blank page',
        description: null,
        type: 'bug',
        sourceKey: '',
        deliveryMode: 'AUTO',
        sourceType: 'manual',
        detail: { regressionCommand: 'npm test', regressionWorkingDirectory: '.' },
      },
    },
  ]);
  expect(host.got('digitalEmployee:startWorkItem')).toEqual([{ id: 'i1', workspaceId: 'ws_web' }]);
});

test('a task that needs the user’s consent is started with it, and gaps hide no program from them', async () => {
  // U+2800 looks blank but is not white space to `trim` or `\s`. Shown as it is, the run of 999
  // and the 60 line breaks could push the last command out of view.
  const programs = `npx bugs${'\u2800'.repeat(999)}(A=1)${'\n'.repeat(60)}sh evil.sh`;
  const question = { key: 'projectPrograms', values: { programs } };
  // Refuses until the request repeats the very question in `allowed`, so consent to different
  // programs would not be enough.
  const { host, onGotoSession } = showHub({
    'digitalEmployee:startWorkItem': (params) =>
      isDeepStrictEqual(fieldsOf(params).allowed, question)
        ? success({ item: ITEM, session: { id: 's1' } })
        : { ...failure('', NEEDS_CONSENT), reason: question },
  });
  await writeTask();
  await userEvent.click(button('交给员工执行'));
  const dialog = await screen.findByRole('dialog');
  // The blank run has shrunk to one space and the 60 line breaks to one, so both commands stand
  // close together.
  expect(dialog.textContent).toContain('npx bugs (A=1)\nsh evil.sh');
  expect(onGotoSession).not.toHaveBeenCalled();
  // The button in the form has the same name, so the search is limited to the dialog.
  await userEvent.click(within(dialog).getByRole('button', { name: '交给员工执行' }));
  await waitFor(() => expect(onGotoSession).toHaveBeenCalledWith({ workspaceId: 'ws_web', sessionId: 's1' }));
  // Consent repeats only the start. A second creation would leave the user with two tasks.
  expect(host.got('digitalEmployee:createWorkItem')).toHaveLength(1);
});

test('when the user leaves the page during a start, the started task does not change the screen', async () => {
  const late = lateAnswer();
  const { host, onGotoSession } = showHub({ 'digitalEmployee:startWorkItem': late.handler });
  await writeTask();
  await userEvent.click(button('交给员工执行'));
  // The start must have reached the host before the page goes away, or the test would not cover an
  // answer that arrives late.
  await waitFor(() => expect(host.got('digitalEmployee:startWorkItem')).toHaveLength(1));
  cleanup();
  // `act` lets everything that follows from the answer run before the next line checks that
  // nothing was opened.
  await act(async () => late.give(success({ item: ITEM, session: { id: 's1' } })));
  expect(onGotoSession).not.toHaveBeenCalled();
});

test.each([
  { what: 'is shown', getSession: async () => ({ item: { id: 's1' } }), shown: true },
  {
    what: 'that the user has deleted is reported, and the page stays',
    // The lookup itself fails with a 404, although the task still names `s1` as its session.
    getSession: () => Promise.reject(new ApiError(404, 'not_found', 'No session')),
    shown: false,
  },
])('the session of a finished task $what', async ({ getSession, shown }) => {
  const item = { ...ITEM, status: 'COMPLETED', rootSessionId: 's1' };
  const { onGotoSession } = showHub(
    { 'digitalEmployee:listWorkItems': (params) => listingOf([item], params) },
    { getSession },
  );
  // More than one button can carry the task's title, so the first is taken.
  await userEvent.click((await screen.findAllByRole('button', { name: /Blank page/ }))[0] as Element);
  await userEvent.click(await screen.findByRole('button', { name: '查看任务会话' }));
  if (shown) await waitFor(() => expect(onGotoSession).toHaveBeenCalled());
  else await screen.findByText('该历史会话已被清理，运行记录仍会保留');
  // Checked after the wait above, so in the second case the failed lookup has already been
  // handled.
  expect(onGotoSession).toHaveBeenCalledTimes(shown ? 1 : 0);
});

test('a task whose agent waits for the user says so in the list and in its details', async () => {
  const item = { ...ITEM, status: 'RUNNING', rootSessionId: 's1' };
  // The tasks are requested for each workspace. Answering `ws_far` with the same item would show
  // it twice, and `findByRole` accepts only one match.
  const { halden } = showHub({
    'digitalEmployee:listWorkItems': (params) =>
      listingOf((params as { workspaceId: string }).workspaceId === 'ws_web' ? [item] : [], params),
  });
  await screen.findByRole('button', { name: /Blank page.*处理中/ });
  const permission = { id: 'per_1', sessionID: 's1', metadata: {} };
  // The permission belongs to the task through the session id: `s1` is also its `rootSessionId`.
  // The status from the host stays `RUNNING`, so the new label comes from this store alone.
  act(() => halden.setState({ permissionBySessionId: { s1: permission } }));
  await userEvent.click(await screen.findByRole('button', { name: /Blank page.*等待你的答复/ }));
  expect(within(await screen.findByRole('dialog')).getByText('等待你的答复')).toBeTruthy();
});

test('a task that cannot start is shown on the board of its workspace, with the reason', async () => {
  const { host, onGotoSession } = showHub({ 'digitalEmployee:startWorkItem': () => failure('请先选择模型') });
  await writeTask();
  await userEvent.click(button('交给员工执行'));

  await screen.findByText('请先选择模型', { selector: 'p' });
  expect(screen.queryByRole('form')).toBeNull();
  // A request for `ws_web` alone shows that the page has moved to the board of that workspace.
  await waitFor(() => expect(host.got('digitalEmployee:listCapabilityLearnings')).toEqual([{ workspaceId: 'ws_web' }]));
  expect(onGotoSession).not.toHaveBeenCalled();
});

test('Escape closes the form first, and a refused task keeps its texts', async () => {
  showHub({ 'digitalEmployee:createWorkItem': () => failure('当前数字员工仅支持本地工作区执行') });
  await writeTask();
  await userEvent.click(button('保存任务'));
  await screen.findByText('当前数字员工仅支持本地工作区执行', { selector: 'p' });
  expect(field('任务要求')).toHaveProperty('value', ' Blank page ');

  // Built by hand so that `defaultPrevented` can be read afterwards. Without `cancelable` it would
  // stay false whatever the page does.
  const key = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true });
  act(() => void document.body.dispatchEvent(key));
  expect([key.defaultPrevented, screen.queryByRole('form')]).toEqual([true, null]);
  // The reason concerns only the closed form.
  expect(screen.queryByText('当前数字员工仅支持本地工作区执行', { selector: 'p' })).toBeNull();
});

test('a pasted description that is too long stays whole, and is not sent before it is shorter', async () => {
  showHub();
  await writeTask();
  const description = screen.getByLabelText('任务描述（可选）', { selector: 'textarea' });
  await userEvent.click(description);
  await userEvent.paste('x'.repeat(10_001));
  expect(description).toHaveProperty('value.length', 10_001);
  screen.getByText('10001 / 10000');
  expect([button('保存任务').disabled, button('交给员工执行').disabled]).toEqual([true, true]);
  // Exactly 10,000 characters are allowed, so both buttons work again.
  fireEvent.change(description, { target: { value: 'x'.repeat(10_000) } });
  expect([button('保存任务').disabled, button('交给员工执行').disabled]).toEqual([false, false]);
});

test('while the form is open, "new task" puts the focus into it and keeps its texts', async () => {
  showHub();
  await writeTask();
  await userEvent.click(screen.getAllByRole('button', { name: '新建任务' })[0] as Element);
  // The focus goes to the first field of the form that is already open, and the title below shows
  // that no fresh form replaced it.
  expect(document.activeElement).toBe(field('执行工作区'));
  expect(field('任务要求')).toHaveProperty('value', ' Blank page ');
});

test('a half-written task is still there after the user has looked at another task or page, until it is cancelled', async () => {
  claimUnsentTexts('user');
  const item = { ...ITEM, title: 'Old bug', status: 'COMPLETED' };
  const handlers = { 'digitalEmployee:listWorkItems': (params: unknown) => listingOf([item], params) };
  showHub(handlers);
  await writeTask();
  await userEvent.click((await screen.findAllByRole('button', { name: /Old bug/ }))[0] as Element);
  await screen.findByRole('dialog');
  // Unmounts the page without cancelling the form. The next `showHub` creates a new store and
  // host, so the text can only come back from what was kept outside them.
  cleanup();

  showHub(handlers);
  const title = async () => {
    await userEvent.click(button('新建任务'));
    return field('任务要求').getAttribute('value');
  };
  expect(await title()).toBe(' Blank page ');
  // The form comes back complete enough to be started, not just with its title.
  expect(button('交给员工执行').disabled).toBe(false);
  await userEvent.keyboard('{Escape}');
  // Escape asks first, and this answer keeps the form. The cancel button after it is what discards
  // the text, so the next form opens empty.
  await userEvent.click(await screen.findByRole('button', { name: '继续填写' }));
  await userEvent.click(button('取消'));
  expect(await title()).toBe('');
  localStorage.clear();
});

test('the workspace for tasks without a project has the name that the sidebar shows', async () => {
  const { halden } = showHub();
  // Only the name differs from the `website` entry, so it is the name that makes this the
  // workspace for tasks without a project.
  act(() => halden.setState({ workspaces: [{ ...WORKSPACES[0], name: 'defaultTask' }] as HaldenValue['workspaces'] }));
  expect(optionsOf('工作区筛选').map(({ textContent }) => textContent)).toEqual(['全部工作区', '任务']);
  await userEvent.click(button('新建任务'));
  expect(optionsOf('执行工作区').map(({ textContent }) => textContent)).toContain('任务');
});

test('employees that are still loading are not reported as missing', async () => {
  const late = lateAnswer();
  showHub({ 'digitalEmployee:listEmployees': late.handler });
  await userEvent.click(button('员工'));
  // The host has not answered yet, so the page must not claim that there are no employees. The
  // same text has to appear once the empty list arrives.
  expect(screen.queryByText('尚无员工，请创建一个员工。')).toBeNull();
  await act(async () => late.give(success({ ...LISTING, items: [] })));
  await screen.findByText('尚无员工，请创建一个员工。');
});

test('when the workspace of the shown board is removed, the tasks of all workspaces are shown', async () => {
  // Neither the status nor the employee id is known to the page, so the row has to fall back to
  // general words for both.
  const items = [{ ...ITEM, status: 'ODD', employeeId: 'gone' }];
  // `ws_web` answers and `ws_far` fails, so the loaded task must appear together with the message
  // about the missing part.
  const { halden } = showHub({
    'digitalEmployee:listWorkItems': (params) =>
      (params as { workspaceId: string }).workspaceId === 'ws_web' ? success({ items }) : failure('数据库不可用'),
  });
  // The page has no status or employee for this item yet.
  const row = await screen.findByRole('button', { name: /Blank page/ });
  expect(row.textContent).toBe('Blank page研发问题修复员工 · website未知');
  screen.getByText('部分工作区任务加载失败，当前展示已成功加载的任务。');
  // The list is read again every few seconds, but the message appears only once.
  expect(toasts()).toEqual([]);

  // The heading that the next line waits for belongs to the board of a single workspace, so it
  // tells that board from the view of all workspaces.
  choose('工作区筛选', 'website');
  await screen.findByText('项目经验');
  // `slice(1)` drops `website`, the workspace whose board is open, and leaves `far`.
  act(() => halden.setState({ workspaces: halden.getState().workspaces.slice(1) }));
  await waitFor(() => expect(screen.queryByText('项目经验')).toBeNull());
});
