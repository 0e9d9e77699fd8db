/*
 * Checks the way of a job from its cron text and validity dates into the form and back into an
 * input or a patch, and the texts made from it. The clock stands still in every test, because the
 * year of a one-time job and the question whether a time is past depend on the present moment.
 * Dates are written without an offset and so mean local time, which keeps the expectations valid
 * in any time zone.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import dayjs from 'dayjs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { changeTimes, faultOfJobForm, fillJobForm, inputOfJobForm, patchOfJobForm } from './job-form.ts';
import { cronToText, formatRunDuration, outputOfJob } from './run-texts.ts';
import { cronOfJob, parseCronSchedule, scheduleToCron } from './visual-schedule.ts';

/**
 * The cast lets each test name only the fields that matter to it.
 */
const stored = (fields: Partial<CronJob>) => ({ workspaceId: 'a', name: 'a', prompt: 'b', ...fields }) as CronJob;
const once = (local: string) => ({ mode: 'once', datetime: new Date(local).toISOString() }) as const;

// Noon on 31 January 2027. A run on 1 January at 10:00 is therefore past and moves to 2028, and 29
// February also lands in 2028, the next leap year.
beforeEach(() => void vi.useFakeTimers({ now: new Date('2027-01-31T12:00') }));
afterEach(() => void vi.useRealTimers());

// Each row holds the stored expression, the schedule in the editor and the expression after
// saving. The last two can differ from the first: day 40 is cut to 31, a step of 0 is saved as 1,
// and Sunday, written as 0 or 7, is a single 7 in the editor and 0 when saved.
test.for([
  ['0 9 * * 1-5', { mode: 'daily', time: '09:00', weekdays: [1, 2, 3, 4, 5] }, '0 9 * * 1,2,3,4,5'],
  ['5  7 * * *', { mode: 'daily', time: '07:05', weekdays: [] }, '5 7 * * *'],
  ['0 9 * * 7,1,0', { mode: 'daily', time: '09:00', weekdays: [1, 7] }, '0 9 * * 0,1'],
  ['*/15 * * * *', { mode: 'interval', unit: 'minute', value: 15 }, '*/15 * * * *'],
  ['0 */0 * * *', { mode: 'interval', unit: 'hour', value: 0 }, '0 */1 * * *'],
  ['0 0 40 * *', { mode: 'monthly', time: '00:00', day: 31 }, '0 0 31 * *'],
  ['30 14 5 2 *', once('2027-02-05T14:30'), '30 14 5 2 *'],
  ['0 10 1 1 *', once('2028-01-01T10:00'), '0 10 1 1 *'],
  ['0 10 29 2 *', once('2028-02-29T10:00'), '0 10 29 2 *'],
] as const)('"%s" opens in the editor and is saved again', ([expression, schedule, saved]) => {
  const parsed = parseCronSchedule(expression);
  // `parsed &&` lets a failed parse appear as null in the comparison instead of throwing inside
  // `scheduleToCron`.
  expect([parsed, parsed && scheduleToCron(parsed).cron]).toEqual([schedule, saved]);
});

// Near misses that the editor cannot show without loss, such as two hours a day, a day of the
// month together with a weekday, or six fields. The form must keep their text untouched.
test.for(['*/15 9 * * *', '0 9,15 * * 1-5', '0 9 * * 1-3,5', '0 9 * * 5-1', '0 9 1 * 1', '0 0 9 * * *', ''])(
  '"%s" stays a raw expression',
  (cron) => expect([parseCronSchedule(cron), fillJobForm({ cron }, 'a').rawCron]).toEqual([null, cron]),
);

test('a one-time job that is moved to a later day expires after that day, and a past time is refused', () => {
  // A window of one minute on either side of the run at 14:30.
  const dates = { validFrom: Date.parse('2027-02-05T14:29'), validUntil: Date.parse('2027-02-05T14:31') };
  const job = stored({ cron: '30 14 5 2 *', ...dates });
  const form = fillJobForm(job, 'a');
  // The end moves along to one minute after the new run. The old start is cleared with null, since
  // leaving it out of a patch would mean no change.
  expect(patchOfJobForm({ ...form, schedule: once('2027-03-05T14:30') }, job)).toEqual({
    cron: '30 14 5 3 *',
    validUntil: Date.parse('2027-03-05T14:31'),
    validFrom: null,
  });
  expect(faultOfJobForm(form)).toBeUndefined();
  // One minute before the frozen noon.
  expect(faultOfJobForm({ ...form, schedule: once('2027-01-31T11:59') })).toMatch(/unsupported.schedule/);
  // The field for a single run needs the date, too.
  expect(faultOfJobForm({ ...form, unreadableTime: true })).toMatch(/unreadableDateTime/);
});

test('saving an edited job sends only what was changed, so that newer changes to the rest stay', () => {
  const dates = { validFrom: Date.parse('2027-02-01T10:00'), validUntil: Date.parse('2027-02-03T10:00') };
  const job = stored({ cron: '0 9 * * 1-5', enabled: true, description: 'c', ...dates });
  const form = fillJobForm(job, 'a');
  // The stored dates are at 10:00, although a range is saved as whole days. That rounding alone
  // must not count as a change.
  expect(patchOfJobForm(form, job)).toEqual({});
  const schedule = { mode: 'daily', time: '09:00', weekdays: [1] } as const;
  const changed = { ...form, schedule: { ...schedule, weekdays: [...schedule.weekdays] }, description: '' };
  // An emptied description is sent as null to clear it, and the untouched dates and `enabled` are
  // absent.
  expect(patchOfJobForm(changed, job)).toEqual({ cron: '0 9 * * 1', description: null });
});

test('a one-time job that is more than a year ahead keeps its year when it is edited', () => {
  const dates = { validFrom: Date.parse('2029-02-05T14:29'), validUntil: Date.parse('2029-02-05T14:31') };
  const form = fillJobForm({ name: 'a', prompt: 'b', cron: '30 14 5 2 *', ...dates }, 'a');
  // The expression alone would mean 5 February 2027, the next one after the frozen clock; the year
  // 2029 can come only from the dates.
  expect(form.schedule).toEqual(once('2029-02-05T14:30'));
  expect(faultOfJobForm(form)).toBeUndefined();
  expect(inputOfJobForm(form)).toMatchObject({ cron: '30 14 5 2 *', ...dates });
});

test('a one-time job that is over keeps its date in the form, and needs a new time unless it is off', () => {
  const job = stored({ cron: '0 9 30 1 *', validUntil: Date.parse('2027-01-30T09:01'), enabled: true });
  const form = fillJobForm(job, 'a');
  // Without `validUntil` the next 30 January would be in 2028. The stored end, a day before the
  // clock, keeps the run in 2027.
  expect(form.schedule).toEqual(once('2027-01-30T09:00'));
  expect(faultOfJobForm(form)).toMatch(/unsupported.schedule/);
  const ended = { ...form, enabled: false };
  expect(faultOfJobForm(ended)).toBeUndefined();
  // Choosing another past time leaves the job off; a future time, as in the next line, switches it
  // on.
  expect(changeTimes(ended, { schedule: once('2027-01-29T09:00') }).enabled).toBe(false);
  expect(changeTimes(ended, { schedule: once('2028-01-30T09:00') }).enabled).toBe(true);
  const nextYear = { ...form, schedule: once('2028-01-30T09:00') };
  // The expression reads the same for both years, so only the new end tells the runs apart.
  expect([faultOfJobForm(nextYear), patchOfJobForm(nextYear, job)]).toMatchObject([
    undefined,
    { cron: '0 9 30 1 *', validUntil: Date.parse('2028-01-30T09:01') },
  ]);
});

test('a job whose last day is over needs another one, which switches it on again', () => {
  const ended = fillJobForm(
    stored({ cron: '0 9 * * *', validUntil: Date.parse('2027-01-30T23:59'), enabled: false }),
    'a',
  );
  const [first] = ended.range;
  expect(faultOfJobForm(ended)).toBeUndefined();
  expect(faultOfJobForm({ ...ended, enabled: true })).toMatch(/unsupported.schedule/);
  // The frozen day itself is accepted as the last day, because a range lasts until the end of that
  // day.
  const extended = { ...ended, ...changeTimes(ended, { range: [first, dayjs('2027-01-31')] }) };
  expect([extended.enabled, faultOfJobForm(extended)]).toEqual([true, undefined]);
  // A single run after the last day would never come.
  expect(faultOfJobForm({ ...extended, schedule: once('2027-02-05T09:00') })).toMatch(/unsupported.schedule/);
});

test('a one-time job that was saved in another time zone is shown with the local time of its moment', () => {
  // The end lies one minute after 15:30 local time, while the expression says 14:30, as it would
  // if saved in a zone one hour behind. The end decides.
  const job = { cron: '30 14 5 2 *', validUntil: Date.parse('2027-02-05T15:31') };
  expect(fillJobForm(job, 'a').schedule).toEqual(once('2027-02-05T15:30'));
  expect(cronOfJob(job)).toBe('30 15 5 2 *');
  // The last day of a yearly job says nothing about its time.
  expect(cronOfJob({ ...job, validUntil: Date.parse('2027-02-06T00:00') - 1 })).toBe('30 14 5 2 *');
});

test('a range covers its first and last day in full', () => {
  const dates = { validFrom: Date.parse('2027-02-01T10:00'), validUntil: Date.parse('2027-02-03T10:00') };
  // Both stored times are at 10:00. The start goes back to midnight, and the end goes forward to
  // the last millisecond of 3 February.
  expect(inputOfJobForm(fillJobForm({ cron: '0 9 * * *', ...dates }, 'a'))).toMatchObject({
    validFrom: Date.parse('2027-02-01T00:00'),
    validUntil: Date.parse('2027-02-04T00:00') - 1,
  });
});

test('a job keeps its output path for as long as its prompt names it', () => {
  const job = stored({ prompt: '写周报，保存到 reports/a.md。', outputPath: 'reports/a.md' });
  const form = fillJobForm(job, 'a');
  expect(inputOfJobForm(form).outputPath).toBe('reports/a.md');
  // The new prompt names a different file, so the old path is cleared with null.
  expect(patchOfJobForm({ ...form, prompt: '写周报，保存到 周报.md。' }, job).outputPath).toBeNull();
});

test('the texts of schedules, runs and outputs', () => {
  // Text that is no cron expression comes back unchanged.
  expect([cronToText('30 8 * * 1-5'), cronToText('soon')]).toEqual([expect.stringMatching(/08:30.*星期一/), 'soon']);
  // The start is 0, so each number is the duration in milliseconds. A run without an end gives a
  // dash, and 90,400 becomes whole seconds, not minutes.
  expect([undefined, 800, 1500, 90_400].map((end) => formatRunDuration(0, end))).toEqual([
    '-',
    '800 ms',
    '1.5 s',
    '90 s',
  ]);
  // The path is taken from the prompt when no output path is stored, and it ends before the
  // full-width comma.
  expect(outputOfJob({ prompt: '输出：reports/a.md，每周' })).toBe('reports/a.md');
});
