/*
 * Checks that a double click on "run now" starts a single run, both on the job card and in the run
 * history, by comparing the requests that reach a test host.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { App } from 'antd';
import { afterEach, expect, test } from 'vitest';
import { createStore } from 'zustand';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { AutomationJobCard } from './automation-job-card.tsx';
import { AutomationRunHistory } from './automation-run-history.tsx';
import type { ListedJob } from './use-automation-jobs.ts';

afterEach(cleanup);

const JOB = {
  id: 'j',
  workspaceId: 'ws',
  name: '日报',
  prompt: '写日报',
  cron: '0 9 * * *',
  enabled: true,
} as ListedJob;

// Both views get `fail` for their callbacks, as the test should use none of them.
test.each([
  ['list', <AutomationJobCard key="" job={JOB} onEdit={fail} onShowHistory={fail} onChanged={fail} />],
  ['history', <AutomationRunHistory key="" open job={JOB} workspaceId="ws" onClose={fail} />],
])('a double click on "run now" in the %s starts one run, and a later click the next', async (_, view) => {
  const host = installTestHost({
    'cron:runNow': () => success({ sessionId: 'ses_1' }),
    'cron:listRuns': () => success({ items: [] }),
  });
  const halden = createStore(() => ({}) as HaldenValue);
  render(<HaldenContext value={halden}>{view}</HaldenContext>, { wrapper: App });
  const button = await screen.findByRole('button', { name: '立即运行' });
  // The run has started before the second click.
  for (const detail of [1, 2, 1]) {
    // `detail` is the browser's click count: 1 and 2 are the halves of a double click, and the
    // last 1 is a new click.
    fireEvent.click(button, { detail });
    // Waiting here means that a busy button cannot be the reason why the second click is ignored.
    await waitFor(() => expect(button.ariaBusy).toBe('false'));
  }
  // Three clicks give two requests, since the one with `detail` 2 sends none.
  expect(host.got('cron:runNow')).toEqual(Array(2).fill({ workspaceId: 'ws', id: 'j' }));
});

async function fail(): Promise<never> {
  throw new Error('Only "run now" was clicked');
}
