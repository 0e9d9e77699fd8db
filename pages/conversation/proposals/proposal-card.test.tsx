/*
 * Draws the card against a test host with a set clock, a given list of jobs and a creation that
 * fails. The tests move the clock past the plan's time, repeat a name or dismiss the plan, then
 * read which texts and buttons are shown.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { failure, installTestHost, success } from '../../shell/testing/test-host.ts';
import { AutomationProposalCard } from './automation-proposal-card.tsx';

/**
 * A date and time without an offset is read as local time, matching the local zone that showCard
 * puts in the schedule.
 */
const AT = Date.parse('2027-03-14T09:05');

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  localStorage.clear();
});

function showCard(now: number, jobs: object[] = []) {
  // No fake timers are switched on, so this replaces the date alone and the waiting in findByText
  // still works.
  vi.setSystemTime(now);
  const host = installTestHost({
    'cron:listJobs': () => success({ items: jobs }),
    'cron:createJob': () => failure('该工作区已存在同名任务：提醒'),
  });
  const halden = createStore(() => ({ selectedWsId: 'ws', workspaces: [{ id: 'ws' }] }) as HaldenValue);
  const schedule = { kind: 'once', at: AT, timezone: Intl.DateTimeFormat().resolvedOptions().timeZone } as const;
  render(
    <HaldenContext value={halden}>
      <AutomationProposalCard proposal={{ proposalId: 'p', name: '提醒', instructions: '提醒我', schedule }} />
    </HaldenContext>,
  );
  return host;
}

test('a failed creation can be tried again, but not once the time of the plan has passed', async () => {
  const host = showCard(AT - 1000);
  fireEvent.click(screen.getByText('创建计划'));
  await screen.findByText('没有创建成功，请再试一次');

  vi.setSystemTime(AT + 1000);
  // The button was drawn while the plan was still ahead. The click converts again, finds the
  // minute gone and sends no second request.
  fireEvent.click(screen.getByText('创建计划'));
  await screen.findByText('这个时间已经过去了，请重新设置。');
  expect(host.got('cron:createJob')).toHaveLength(1);
});

test('a second plan of the same name says where the first can be changed, as trying again would not help', async () => {
  showCard(AT - 1000, [
    { id: 'first', name: '提醒', automationProposalId: 'earlier', cron: '0 8 * * *', enabled: true },
  ]);
  fireEvent.click(screen.getByText('创建计划'));
  await screen.findByText('已有同名计划。可在计划页修改它，或在这里换个名称');
});

test('a plan that the user has renamed is shown under the name that its job has on the page', async () => {
  showCard(AT - 1000, [{ name: '晨会提醒', automationProposalId: 'p', cron: '5 9 14 3 *', enabled: true }]);
  await screen.findByRole('button', { name: '查看计划：晨会提醒' });
  await screen.findByText('晨会提醒');
});

test('a dismissal lasts, but hides no job that exists, even after its time', async () => {
  showCard(AT - 1000);
  fireEvent.click(screen.getByText('暂不创建'));
  cleanup();
  // Rendered anew and past its time, the plan shows through its job, whose paused state is the
  // text found below.
  showCard(AT + 1000, [{ automationProposalId: 'p', cron: '5 9 14 3 *', enabled: false }]);
  expect(screen.queryByText('提醒')).toBeNull();
  await screen.findByText('已暂停');
});
