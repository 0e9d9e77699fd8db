/*
 * Checks how a workspace's sessions are split into scheduled jobs and top-level rows, and how the
 * age of a run is worded. The expected ages are Chinese, so they depend on the language that
 * `i18n` starts with.
 */
import { expect, test } from 'vitest';
import { i18n } from '../../shell/base/translation.ts';
import { listSections, runAge } from './list-sections.ts';

test('scheduled runs are grouped by job, and a session whose parent is not listed is top-level', () => {
  const { scheduled, topLevel } = listSections([
    { id: 'root', title: 'Root' },
    { id: 'child', title: 'Child', parentID: 'root' },
    { id: 'orphan', title: 'Orphan', parentID: 'gone' },
    { id: 'run-2', title: ' 定时: 周报', source: 'cron' },
    { id: 'other', title: '定时: 日报', source: 'cron' },
    { id: 'run-1', title: '周报', source: 'cron' },
    { id: 'own', title: '定时: 周报' },
  ]);
  // `own` is titled like a run but lacks the `cron` source, so it stays the user's session.
  expect(topLevel.map(({ id }) => id)).toEqual(['root', 'orphan', 'own']);
  // `run-2` loses its outer space and prefix and so shares the name of `run-1`; being listed
  // first, it is the latest.
  expect(scheduled.map(({ name, latest, sessions }) => [name, latest.id, sessions.length])).toEqual([
    ['周报', 'run-2', 2],
    ['日报', 'other', 1],
  ]);
});

test("forks of scheduled runs are the user's sessions, not runs of the job", () => {
  const { scheduled, topLevel } = listSections([
    { id: 'fork', title: '定时: 日报', parentID: 'run', isFork: true },
    { id: 'fork-of-fork', title: '定时: 日报', parentID: 'fork', isFork: true },
    { id: 'fork-of-part', title: 'Research', parentID: 'part', isFork: true },
    { id: 'part', title: 'Research', parentID: 'run' },
    { id: 'run', title: '定时: 日报', source: 'cron' },
  ]);
  // `fork-of-fork` gets no row: its parent is listed and, as a fork itself, no longer counts as
  // part of the run.
  expect(topLevel.map(({ id }) => id)).toEqual(['fork', 'fork-of-part']);
  expect(scheduled.map(({ sessions }) => sessions.map(({ id }) => id))).toEqual([['run']]);
});

const NOW = 1_700_000_000_000;

// The fourth time is in seconds: about 1.7e9 is below the 1e12 limit and is multiplied by 1000. In
// the last case 49 hours are rounded down to 2 days.
test.each([
  [undefined, ''],
  [NOW + 1, ''],
  [NOW - 59_999, '刚刚'],
  [NOW / 1000 - 120, '2分钟前'],
  [NOW - 3_600_000, '1小时前'],
  [NOW - 49 * 3_600_000, '2天前'],
])('a run at %s is "%s" old', (updated, age) => {
  expect(runAge(updated, NOW, i18n.t)).toBe(age);
});
