/*
 * Checks the task rules and the pace of the typewriter with tables of inputs and expected results.
 * Search and age take a fixed time as their clock, so the day of the run does not matter. Several
 * rows sit close to a limit, such as 6.9 and 7 days.
 */
import type { WorkTask, WorkTaskMessage } from '@velmor/shared/actions/work-task';
import { expect, it, test } from 'vitest';
import { formatTaskAge, groupMessagesByTurn, searchTasks } from './task-rules.ts';
import { typewriterReveal } from './task-typewriter.ts';

const DAY = 24 * 60 * 60_000;
/**
 * Months count from zero, so this is noon on 20 June in local time; 0.2 days earlier is 4.8 hours,
 * hence 07:12.
 */
const NOW = new Date(2025, 5, 20, 12).getTime();

const task = (title: string, prompt: string, days: number): WorkTask => ({
  id: title,
  title,
  prompt,
  status: 'completed',
  messages: [],
  createdAt: NOW - days * DAY,
  updatedAt: NOW,
});

test.each([
  ['', ['Report']],
  ['  ', ['Report']],
  ['report', ['Report', 'Old']],
  [' report', ['Old']],
  ['nothing', []],
])('the search for %j finds %j', (query, found) => {
  // Only a blank query applies the seven-day limit, which drops the task of eight days. The
  // leading space in ' report' counts, so it matches inside 'The report' but not 'Report'.
  const tasks = [task('Report', 'Sales', 6), task('Old', 'The report', 8)];
  expect(searchTasks(tasks, query, NOW).map(({ title }) => title)).toEqual(found);
});

test.each([
  [0.2, '07:12'],
  [1.5, '昨天'],
  [6.9, '6天前'],
  [7, '6月13日'],
])('a task that is %d days old is labelled %s', (days, label) => {
  expect(formatTaskAge(NOW - days * DAY, NOW)).toBe(label);
});

it('each message of the user begins a turn', () => {
  const roles: WorkTaskMessage['role'][] = ['system', 'assistant', 'user', 'user', 'tool', 'assistant'];
  const turns = groupMessagesByTurn(roles.map((role) => ({ id: role, role, content: '', timestamp: 0 })));
  expect(turns.map((turn) => turn.map(({ role }) => role).join())).toEqual([
    'system,assistant',
    'user',
    'user,tool,assistant',
  ]);
});

test.each([
  [81, 78],
  [1000, 185],
])('a text of %d characters is typed in %d ticks', (length, ticks) => {
  let [shown, count] = [0, 0];
  for (; shown < length; count += 1) shown = typewriterReveal(shown, length);
  expect(count).toBe(ticks);
});
