/*
 * Feeds a table of jobs and facts to `decideFire` and compares the exact text it returns. The rows
 * share a fixed clock and a signed-in user, and those with two obstacles pin which one is reported
 * first.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { expect, test } from 'vitest';
import { decideFire, type FireFacts } from './fire-decision.ts';

const NOW = Date.parse('2027-01-11T09:00Z');
const MINUTE = 60_000;
const DAILY = { id: 'j', cron: '0 9 * * *', enabled: true } as CronJob;
/**
 * Ending one minute after NOW, this job matches an ISO instant as its scheduled time; the row that
 * ends it after 61 minutes expects a mismatch.
 */
const ONCE = { ...DAILY, cron: '0 9 11 1 *', validUntil: NOW + MINUTE };

test.for<[decision: string, job: FireFacts['job'], facts?: Partial<FireFacts>]>([
  ['run', DAILY],
  ['run', DAILY, { scheduledFor: DAILY.cron }],
  ['run', ONCE, { scheduledFor: new Date(NOW).toISOString() }],
  ['run', { ...DAILY, validFrom: NOW, validUntil: NOW }],
  ['has another time now', DAILY, { scheduledFor: '0 8 * * *' }],
  ['has another time now', { ...ONCE, validUntil: NOW + 61 * MINUTE }, { scheduledFor: new Date(NOW).toISOString() }],
  ['is off', { ...DAILY, enabled: false }, { scheduledFor: '0 8 * * *' }],
  ['is not yet effective', { ...DAILY, validFrom: NOW + 1 }],
  ['has expired', { ...DAILY, validUntil: NOW - 1 }],
  ['folder is away', 'folder is away'],
  ['file is damaged', 'file is damaged'],
  ['file is deleted', 'file is deleted'],
  ['nobody is signed in', DAILY, { isSignedOut: true }],
  ['nobody is signed in', 'folder is away', { isSignedOut: true }],
])('%s: %j %j', ([decision, job, facts]) => {
  // The spread comes last so that a row's facts replace the defaults.
  expect(decideFire({ job, now: NOW, isSignedOut: false, ...facts })).toBe(decision);
});
