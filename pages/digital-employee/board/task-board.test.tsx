/*
 * Runs the task board against a stubbed host and checks what the user sees together with what the
 * host is asked. `openItem` renders the board with one item already open, and each test replaces
 * just the host answers that matter to it. Handlers that take their answers from an array with
 * `shift` give a different one for each request, so their order is the order of the attempts.
 * `host.got` then gives the requests of one channel for comparison.
 */
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { claimUnsentTexts } from '../../shell/host/unsent-texts.ts';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { failure, installTestHost, success } from '../../shell/testing/test-host.ts';
import { listingOf, workItem, workItemEvent } from '../work-items/testing/work-items.ts';
import { DigitalEmployeeTaskBoard } from './task-board.tsx';

// The tests search the whole screen, so a board left over from the test before would be found too.
afterEach(cleanup);
stubResizeObserver();

const BRANCHES = 'digitalEmployee:listTargetBranches';
const REOPEN = 'digitalEmployee:reopenWorkItem';
const START = 'digitalEmployee:startWorkItem';
const UPDATE = 'digitalEmployee:updateWorkItem';

/** A board whose one item is open. */
async function openItem(item: WorkItem, handlers: Parameters<typeof installTestHost>[0] = {}) {
  // The handlers of the test are spread last and so win over these defaults, which describe a
  // project without learnings, feedback or history.
  const host = installTestHost({
    'digitalEmployee:listWorkItems': (params) => listingOf([item], params),
    'digitalEmployee:listCapabilityLearnings': () => success({ items: [] }),
    'digitalEmployee:getFeedbackSyncState': () => success({ available: false }),
    'digitalEmployee:listEvents': () => success({ items: [] }),
    'digitalEmployee:listExecutions': () => success({ items: [] }),
    ...handlers,
  });
  const onNavigate = vi.fn();
  render(
    <KitProvider>
      <HaldenContext value={createStore(() => ({ workspaces: [] }) as unknown as HaldenValue)}>
        <DigitalEmployeeTaskBoard
          embedded
          hideCreate
          workspaceId="ws"
          employeeFilter=""
          statusFilter=""
          employees={[]}
          initialTaskId={item.id}
          onTaskClose={() => {}}
          onNavigate={onNavigate}
        />
      </HaldenContext>
    </KitProvider>,
  );
  // Once the heading is there, the item has been loaded and opened, and a test can click at once.
  await screen.findByRole('heading', { name: item.sourceKey });
  return { host, onNavigate };
}

/** By its heading: in jsdom, the kit gives all dialogs the same id, and with it the same name. */
const dialog = async (heading: string) => {
  const title = await screen.findByRole('heading', { level: 2, name: heading });
  // If the heading has no dialog around it, the search is confined to the heading itself, and
  // looking for a field or button then fails there.
  return within(title.closest<HTMLElement>('[role=dialog]') ?? title);
};
const click = (name: string) => userEvent.click(screen.getByRole('button', { name }));
/**
 * Sets the whole value with one event, which also replaces the old text. The tests use it for a
 * text of 2001 characters too.
 */
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } });

test('an edit sends trimmed fields, and stays open with the reason when the host refuses it', async () => {
  const item = workItem({ description: 'old', priority: 'P1' });
  // The first save is refused and the second succeeds.
  const answers = [failure('任务已经开始'), success({ item })];
  const { host } = await openItem(item, { [UPDATE]: () => answers.shift() });
  await click('编辑任务');
  const form = await dialog('编辑 BUG-001');
  type(form.getByLabelText('问题标题'), ' 合计行错误 ');
  type(form.getByLabelText('问题描述'), '  ');
  await userEvent.click(form.getByRole('button', { name: '保存修改' }));
  await form.findByText('任务已经开始');

  // The same form is used again without typing anew, which shows that the refusal has cleared
  // nothing.
  await userEvent.click(form.getByRole('button', { name: '保存修改' }));
  await waitFor(() => expect(screen.queryByRole('heading', { name: '编辑 BUG-001' })).toBeNull());
  // The title loses its outer spaces, and a description of spaces alone is sent as null, which
  // removes the old one. Both attempts must send the same patch.
  const patch = { title: '合计行错误', description: null, priority: 'P1', deliveryMode: 'AUTO' };
  expect(host.got(UPDATE)).toEqual(Array(2).fill({ id: 'item', workspaceId: 'ws', patch }));
});

test('a reopening proposes the project’s branch and leads to its new session', async () => {
  const { host, onNavigate } = await openItem(workItem({ status: 'CLOSED' }), {
    // The default branch is empty, so the first of the list, `main`, has to be proposed.
    [BRANCHES]: () => success({ defaultBranch: '', branches: ['main', 'next'] }),
    [REOPEN]: () => success({ item: workItem(), session: { id: 'ses' } }),
  });
  await click('重新开启');
  const form = await dialog('重新开启 BUG-001');
  const submit = form.getByRole('button', { name: '重新开启并执行' });
  // The title occurs twice because source and target both start with `main`.
  await waitFor(() => expect(form.getAllByTitle('main')).toHaveLength(2));
  // The branches are there, yet the reason is still empty, and that alone keeps the button
  // disabled.
  expect(submit).toHaveProperty('disabled', true);
  type(form.getByLabelText('重新开启原因'), ' 分支错误 ');
  await userEvent.click(submit);
  await waitFor(() => expect(onNavigate.mock.calls).toEqual([['ses', 'ws']]));
  const how = { reason: '分支错误', sourceBranch: 'main', targetBranch: 'main', branchMode: 'new' };
  expect(host.got(REOPEN)).toEqual([{ id: 'item', workspaceId: 'ws', ...how }]);
});

test('without branches nothing can be reopened, and the details say why', async () => {
  await openItem(workItem({ status: 'CLOSED' }), { [BRANCHES]: () => failure('不是 Git 项目') });
  await click('重新开启');
  // This is the dialog of the item, not that of the reopening, whose heading has words before the
  // key.
  const details = await dialog('BUG-001');
  await details.findByText('不是 Git 项目');
  expect(screen.queryByRole('heading', { name: '重新开启 BUG-001' })).toBeNull();
});

test('the question before a clean-up names the delivered files that are lost with it', async () => {
  const item = workItem({ status: 'COMPLETED', worktreePath: '/project/.velmor/worktrees/a', branchName: 'velmor/a' });
  const files = ['dist/报告.md', 'dist/why?.md'];
  const { host } = await openItem(item, {
    'digitalEmployee:listOnlyCopies': () => success({ files }),
    'digitalEmployee:cleanupWorktree': () => success({ item, removed: true, path: item.worktreePath }),
  });
  await click('清理 Worktree');
  const first = await screen.findByText('dist/报告.md');
  // The button in the question has the same name as the one that opened it, so the search has to
  // stay inside this dialog.
  const question = within(first.closest<HTMLElement>('[role=dialog]') ?? first);
  question.getByText('dist/why?.md');
  // Until the user confirms, nothing may have been removed.
  expect(host.got('digitalEmployee:cleanupWorktree')).toHaveLength(0);
  await userEvent.click(question.getByRole('button', { name: '清理 Worktree' }));
  await waitFor(() => expect(host.got('digitalEmployee:cleanupWorktree')).toHaveLength(1));
});

test.each([
  ['执行任务', 'READY', START],
  ['继续执行', 'BLOCKED', 'digitalEmployee:continueWorkItem'],
  ['重新开启并执行', 'CLOSED', REOPEN],
  ['立即同步', 'NEW', 'digitalEmployee:syncFeedback'],
] as const)('“%s” works only once the user has allowed what the project names', async (name, status, request) => {
  const question = { key: 'projectPrograms', values: { programs: 'sh -c a?b' } };
  // The first answer asks for consent. The second is an ordinary failure, which is enough here
  // because the test is about the second request, not about its success.
  const answers = [{ code: NEEDS_CONSENT, data: null, msg: '', reason: question, noError: true }, failure('未登录')];
  const { host } = await openItem(workItem({ status }), {
    [BRANCHES]: () => success({ defaultBranch: 'main', branches: ['main'] }),
    'digitalEmployee:getFeedbackSyncState': () => success({ available: true }),
    [request]: () => answers.shift(),
  });
  // A closed item needs its form filled in first; the other actions start from a single button.
  if (status === 'CLOSED') {
    await click('重新开启');
    type(await screen.findByLabelText('重新开启原因'), 'Again');
    await waitFor(() => expect(screen.getByRole('button', { name })).toHaveProperty('disabled', false));
  }
  // `hidden` also finds buttons that are outside the accessibility tree, as the content of a
  // closed section can be.
  await userEvent.click(await screen.findByRole('button', { name, hidden: true }));
  const shown = await screen.findByText(/sh -c a\?b/, { selector: '.ant-modal-confirm p' });
  // Showing the question must not send anything by itself.
  expect(host.got(request)).toHaveLength(1);
  // The programs are named in the question alone and not repeated as an error elsewhere on the
  // screen.
  expect(screen.getAllByText(/sh -c a\?b/)).toEqual([shown]);
  const dialogOfQuestion = within(shown.closest<HTMLElement>('[role=dialog]') ?? shown);
  await userEvent.click(dialogOfQuestion.getByRole('button', { name }));
  await waitFor(() => expect(host.got(request)).toHaveLength(2));
  // The reason goes back exactly as the host gave it, so the consent covers just the programs that
  // were shown.
  expect(host.got(request)[1]).toMatchObject({ workspaceId: 'ws', allowed: question });
});

test('a task under review can be continued once its session was deleted', async () => {
  const CONTINUE = 'digitalEmployee:continueWorkItem';
  // The deleted session `earlier` is not the item's root session `ses`, so this event must not
  // offer the button.
  const items = [workItemEvent('work_item.created'), workItemEvent('session.deleted', { actorId: 'earlier' })];
  // The handler copies `items` at each request, so an event pushed later is part of the next
  // answer.
  const { host } = await openItem(workItem({ status: 'REVIEW_REQUIRED', rootSessionId: 'ses' }), {
    'digitalEmployee:listEvents': () => success({ items: [...items] }),
    [CONTINUE]: () => success({}),
  });
  await screen.findByText('任务创建');
  expect(screen.queryByRole('button', { name: '继续执行' })).toBeNull();
  items.push(workItemEvent('session.deleted', { actorId: 'ses' }));
  // Nothing in the test asks for a reload. The long timeout gives the board time to fetch the
  // events again on its own.
  await userEvent.click(await screen.findByRole('button', { name: '继续执行' }, { timeout: 10_000 }));
  expect(host.got(CONTINUE)).toEqual([expect.objectContaining({ id: 'item' })]);
});

test('only web pages open from a merge request', async () => {
  const links = ['https://git.example/1', 'file:///etc/passwd', 'mailto:a@b.example'];
  for (const mrUrl of links) {
    await openItem(workItem({ status: 'REVIEW_REQUIRED', mrUrl }));
    // For the `file:` and `mailto:` addresses the list of links must be empty, not merely lack
    // that one address.
    expect(screen.queryAllByRole('link').map((link) => link.getAttribute('href'))).toEqual(
      mrUrl.startsWith('https') ? [mrUrl] : [],
    );
    // The next round renders a new board, and the links of this one would be counted with it.
    cleanup();
  }
});

test('a half-written correction of an experience is there again after another page was shown', async () => {
  claimUnsentTexts('Ann');
  // Registered before anything is typed, so the storage is emptied even if an expectation fails.
  onTestFinished(() => localStorage.clear());
  // One earlier version for each learning, which later gives exactly one restore button for each.
  const history = [{ version: 1, content: 'Test.' }];
  const learning = { id: 'l1', kind: 'skill', status: 'approved', version: 2, useCount: 0, history };
  const items = [
    { ...learning, content: 'Run the tests.' },
    { ...learning, id: 'l2', content: 'Read the log.' },
  ];
  const handlers = {
    'digitalEmployee:listCapabilityLearnings': () => success({ items }),
    'digitalEmployee:reviseCapabilityLearning': () => success({ item: items[0] }),
  };
  const correct = async (content: string) => {
    // Both learnings have buttons of the same names, so the search starts from the list item
    // around the content.
    const experience = within((await screen.findByText(content)).closest('li') as HTMLElement);
    fireEvent.click(experience.getByRole('button', { name: '纠正', hidden: true }));
    return experience.getByLabelText('纠正项目经验');
  };
  await openItem(workItem(), handlers);
  type(await correct('Run the tests.'), 'Run all the tests first.');
  // The second editor must show its own content, not the text just typed for the first.
  expect(await correct('Read the log.')).toHaveProperty('value', 'Read the log.');

  // Unmounting loses the state of the components, so what comes back afterwards can only come from
  // the kept texts.
  cleanup();
  await openItem(workItem(), handlers);
  expect(await correct('Run the tests.')).toHaveProperty('value', 'Run all the tests first.');
  const restoring = () => screen.getAllByRole('button', { name: '恢复此版本', hidden: true });
  // The first learning has a kept correction, which restoring would overwrite. The second was
  // opened but not typed in, so its button works.
  expect(restoring().map((button) => (button as HTMLButtonElement).disabled)).toEqual([true, false]);
  const save = screen.getByRole('button', { name: '保存新版本', hidden: true });
  // One character above the limit blocks saving, and exactly 2000 are accepted.
  type(screen.getByLabelText('纠正项目经验'), 'x'.repeat(2001));
  screen.getByText('2001 / 2000');
  expect(save).toHaveProperty('disabled', true);
  type(screen.getByLabelText('纠正项目经验'), 'x'.repeat(2000));
  fireEvent.click(save);
  await waitFor(() => expect(screen.queryByLabelText('纠正项目经验')).toBeNull());
  // Saving has dropped the kept text. The stubbed list still returns the old content, so the
  // editor starts from that again.
  expect(await correct('Run the tests.')).toHaveProperty('value', 'Run the tests.');
});
