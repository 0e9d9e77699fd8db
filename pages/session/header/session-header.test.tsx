/*
 * Drives the rendered session header and its side panel as a user would, by clicks and keys, and
 * checks what comes out. The run history is tested through the host calls it makes and the
 * "cron-run:open" event it sends, the question finder through the "message-list:scroll-to" event.
 * The side panel is tested together with the header, because closing it depends on the header's
 * button. The tests find elements by their Chinese labels, so a changed translation breaks them.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { type ComponentProps, useState } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { LoginOpenProvider } from '../../shell/state/layout-state.tsx';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { SessionHeader } from './session-header.tsx';
import { SessionSidePanel } from './session-side-panel.tsx';

// Testing Library cleans up by itself only where afterEach is a global. Here it is imported, and
// without this line the headers of earlier tests would stay in the document.
afterEach(cleanup);

/**
 * The defaults make a plain idle session. The props are spread last, so a test names only what it
 * changes.
 */
function Header(props: Partial<ComponentProps<typeof SessionHeader>>) {
  return (
    <LoginOpenProvider>
      <SessionHeader
        session={{ title: '定时: 周报' }}
        status={{ type: 'idle' }}
        userQuestions={[]}
        isCronSession={false}
        workspaceId="ws_1"
        {...props}
      />
    </LoginOpenProvider>
  );
}

const click = (name: string | RegExp) => userEvent.click(screen.getByRole('button', { name }));

test('the run history lists the runs of the session’s job that can be opened', async () => {
  // Built from local time parts, where month 2 is March, so the expected text does not depend on
  // the machine's time zone.
  const startedAt = new Date(2025, 2, 2, 9, 5, 3).getTime();
  const jobs = [
    { id: 'other', name: '日报' },
    { id: 'job', name: '周报' },
  ];
  // Of the four runs, only "ses_1" may be shown: "deleted" is not in the set of session ids, and
  // "no-session" is left out although the set has it. findByText fails on two matches, so the
  // click below also proves that there is one row.
  const host = installTestHost({
    'cron:listJobs': () => success({ items: jobs }),
    'cron:listRuns': () =>
      success({ items: ['no-session', 'deleted', 'ses_1', ''].map((sessionId) => ({ sessionId, startedAt })) }),
  });
  const opened = vi.fn();
  onTestFinished(onWindowEvent('cron-run:open', opened));
  const halden = createStore(() => ({ workspaceGroups: [] }) as unknown as HaldenValue);
  render(
    <HaldenContext value={halden}>
      <Header isCronSession workspaceSessionIds={new Set(['ses_1', 'no-session'])} />
    </HaldenContext>,
  );

  await click('定时任务历史');
  await userEvent.click(await screen.findByText('周日 2025/03/02 09:05:03'));
  expect(opened.mock.calls).toEqual([['ses_1']]);
  expect(host.got('cron:listRuns')).toEqual([{ workspaceId: 'ws_1', id: 'job', limit: 20 }]);

  // The handler reads this same array on its next call, so the job is gone from then on.
  jobs.pop();
  await click('定时任务历史');
  await screen.findByText('暂无执行记录');

  // The job was renamed or deleted: its runs have only their sessions left.
  const sessions = [{ id: 'ses_0', title: '定时: 周报', source: 'cron', time: { created: startedAt } }];
  // The store changes outside of any user event, so act is needed to have React render before the
  // next step.
  act(() => halden.setState({ workspaceGroups: [{ workspace: { id: 'ws_1' }, sessions }] } as unknown as HaldenValue));
  await userEvent.click(await screen.findByText('周日 2025/03/02 09:05:03'));
  expect(opened).toHaveBeenLastCalledWith('ses_0');
});

test('the question finder filters as typed and jumps to the chosen message', async () => {
  installTestHost();
  const jumped = vi.fn();
  onTestFinished(onWindowEvent('message-list:scroll-to', jumped));
  // The ids count from 0 and the indexes from 1, so "msg_1" below is the second question.
  const userQuestions = ['Report', 'The report'].map((text, at) => ({ messageId: `msg_${at}`, text, index: at + 1 }));
  render(<Header userQuestions={userQuestions} />);

  await click('搜索和问题');
  // A blank search leaves both questions in the list.
  await userEvent.keyboard(' ');
  expect(screen.getAllByText(/report/i)).toHaveLength(2);
  await userEvent.keyboard('REP{ArrowDown}{Enter}');
  expect(jumped.mock.calls).toEqual([['msg_1']]);

  await click('搜索和问题');
  await userEvent.keyboard('x');
  screen.getByText('无匹配结果');
});

const todos = [
  { id: '1', content: 'Read', status: 'completed' },
  { id: '2', content: ' ', status: 'pending' },
  { id: '3', content: 'Dropped', status: 'cancelled' },
  { id: '4', content: 'Write', status: 'in_progress' },
] as const;

function HeaderWithPanel() {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Header sessionPanelId="panel" sessionPanelOpen={open} onToggleSessionPanel={() => setOpen(!open)} />
      <SessionSidePanel
        id="panel"
        open={open}
        todos={todos}
        contextFiles={[]}
        onClose={() => setOpen(false)}
        onOpenFile={() => {}}
      />
    </>
  );
}

test('the side panel numbers the todos that count, and closes by its button, Escape and a press outside', async () => {
  installTestHost();
  render(<HeaderWithPanel />);

  // Each round opens the panel anew. Escape comes last because the focus check after the loop is
  // about that way of closing.
  for (const close of [
    () => click('会话信息'),
    () => userEvent.click(document.body),
    () => userEvent.keyboard('{Escape}'),
  ]) {
    await click('会话信息');
    // A press inside the panel must leave it open, or the list below would be gone.
    await userEvent.click(screen.getByText('Write'));
    expect(screen.getAllByRole('listitem').map((row) => row.textContent)).toEqual(['1.Read', '2.Write']);
    await close();
    expect(screen.queryByRole('complementary')).toBeNull();
  }
  expect(document.activeElement).toBe(screen.getByRole('button', { name: '会话信息' }));
});
