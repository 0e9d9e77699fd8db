/*
 * Exercises the cron scheduler through its public methods and through the `cron:` actions, with
 * job files in real folders on disk, a fake clock and an agent whose behaviour a test can change.
 * The usual path is `setUp`, then creating a job or writing its file, then moving the clock with
 * `pass`, and finally comparing sessions, notices, events and files. A restart is played by
 * calling `setUp` again with the folders of the first scheduler, so what carries over through them
 * is on disk. Expected fire times are in UTC, while cron expressions are read in the local zone,
 * which starts as Berlin.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import type { CronJobInput } from '@velmor/shared/actions/cron';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { readJson, readText, testLog, writeFiles } from '../../agent-config/testing/test-host.ts';
import { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { ConsentFile } from './consent-file.ts';
import { registerCronActions } from './cron-actions.ts';
import { CronJobStore, makeJobSlug } from './cron-job-store.ts';
import type { SchedulerNeeds } from './cron-scheduler.ts';
import { testScheduler } from './testing/test-scheduler.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const JOBS = '.zarn/scheduler/jobs';
const RUNS = '.zarn/scheduler/runs';
/**
 * Due at 09:00 local time, two minutes after the moment at which the fake clock starts, so `pass(2
 * * MINUTE)` reaches exactly the first fire.
 */
const DAILY: CronJobInput = { name: '日报', cron: '0 9 * * *', prompt: '写日报' };

beforeEach(() => {
  // The zone has to be set before the next line, because a date string without an offset is read
  // as local time: 08:58 in Berlin is 07:58 UTC.
  vi.stubEnv('TZ', 'Europe/Berlin');
  vi.useFakeTimers({ now: new Date('2027-01-11T08:58:00') });
});
afterEach(() => {
  // Some tests move the clock by a year or change the zone, and neither may leak into the next
  // test.
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/**
 * The default folders are made anew for each call, so two plain calls share nothing on disk.
 * Handing over the `folders` of an earlier call gives the new scheduler the same job files, which
 * is how tests restart the program. The object is passed on as it is, so a workspace can also be
 * added to it later.
 */
function setUp(folders = { a: testFolder(), b: testFolder() }, overrides: Partial<SchedulerNeeds> = {}) {
  const log = testLog();
  const made = testScheduler(folders, log, overrides);
  // Keeps month to minute of the UTC time: a fire at 09:00 in Berlin on 11 January becomes
  // `01-11T08:00`. Seconds and the year are lost, so a fire at 09:00:30 looks the same as one on
  // the minute.
  const fires = () => made.seen.sessions.map(({ at }) => new Date(at).toISOString().slice(5, 16));
  return { ...made, ...folders, folders, log, fires };
}

/** For a session whose run exceeds the time limit, and ends this long after it. */
function endsLate(ms: number): () => Promise<boolean> {
  let waits = 0;
  return () => {
    waits += 1;
    // The first wait answers `false`, which the scheduler takes as the time limit being exceeded.
    // The second wait is the one that may still end with `true`.
    if (waits === 1) return Promise.resolve(false);
    // With an infinite `ms` no timer is set and the promise stays pending. The check is needed
    // because a timer with an infinite delay would fire almost at once instead of never.
    return new Promise((resolve) => ms < Number.POSITIVE_INFINITY && setTimeout(resolve, ms, true));
  };
}

/**
 * The async variant also lets promise callbacks run between timers; with the synchronous one, a
 * run that awaits something after its timer would not get further.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * A job as it lies in a file, for tests that put it on disk without `createJob`, as a clone or
 * another program would. The later `fields` win, so a test can also make the id, slug or workspace
 * disagree.
 */
const storedJob = (id: string, fields: object = {}) => ({
  ...DAILY,
  id,
  slug: id,
  name: id,
  workspaceId: 'a',
  enabled: true,
  ...fields,
});

describe('a run', () => {
  test("starts at its time as a session, and is recorded without reverting the user's changes", async () => {
    const { scheduler, agent, seen, a } = setUp();
    // The run lasts from 09:00 to 09:01. That leaves it open at the first check, and lets the
    // rename below fall in the middle of it.
    agent.finish = () => new Promise((resolve) => setTimeout(resolve, MINUTE, true));
    const { id } = await scheduler.createJob('a', DAILY);
    await pass(2 * MINUTE);
    expect([seen.sessions[0]?.title, seen.prompts]).toEqual(['定时: 日报', ['写日报']]);
    expect(await scheduler.listRuns('a', id)).toMatchObject([{ status: 'running', sessionId: 'ses_1' }]);

    await scheduler.updateJob('a', id, { name: '晨报' });
    await pass(MINUTE);
    // The end of the run must add its status to the job as it is on disk by then. Writing back the
    // job as it was at the start would restore the old name. The file keeps its name too, since
    // renaming a job does not change its slug.
    expect(readJson(a, JOBS, '日报.json')).toMatchObject({ name: '晨报', lastRunStatus: 'succeeded' });
    expect(await scheduler.listRuns('a', id)).toMatchObject([{ status: 'succeeded', finishedAt: Date.now() }]);
    // Cuts off `cron:`. The first `jobChanged` comes from the creation and the second from the
    // rename; recording the result of the run adds none.
    expect(seen.events.map(({ action }) => action.slice(5))).toEqual([
      'jobChanged',
      'runStarted',
      'jobChanged',
      'runFinished',
    ]);
  });

  // Each row replaces properties of the fake agent before the job is due. In the row with the
  // outcome `interrupted`, the agent's English text must not reach the user: the message is the
  // same as for an agent that is stopping.
  test.for([
    { agent: { error: '余额不足' }, error: '余额不足' },
    { agent: { finish: endsLate(Number.POSITIVE_INFINITY) }, error: '任务超时未完成' },
    { agent: { finish: () => Promise.reject(new Error('terminated')) }, error: 'terminated' },
    { agent: { stopping: true }, error: '任务在完成前被中断' },
    { agent: { outcome: 'interrupted', error: 'The run was interrupted' }, error: '任务在完成前被中断' },
    { agent: { refusal: '服务尚未就绪' }, error: '服务尚未就绪', sessionId: 'no-session' },
  ])('fails with "$error", and the user is told', async ({ agent: behaviour, error, sessionId }) => {
    const { scheduler, agent, seen } = setUp();
    Object.assign(agent, behaviour);
    const { id } = await scheduler.createJob('a', DAILY);
    await pass(2 * MINUTE);
    expect(await scheduler.listRuns('a', id)).toMatchObject([
      { status: 'failed', error, sessionId: sessionId ?? 'ses_1' },
    ]);
    // A refused run never got a session. It is still listed as failed, under `no-session`, but the
    // job itself shows no last status.
    expect((await scheduler.listJobs('a'))[0]?.lastRunStatus).toBe(sessionId ? undefined : 'failed');
    expect(seen.notices).toEqual([`日报: ${error}`]);
  });

  test('that ends after its time limit, perhaps because the user has answered late, is recorded as it ended', async () => {
    const { scheduler, agent, seen } = setUp();
    // The first wait ends at once with `false`, so the run already counts as failed at 09:00, and
    // the true end follows an hour later.
    agent.finish = endsLate(HOUR);
    const { id } = await scheduler.createJob('a', DAILY);
    await pass(2 * MINUTE);
    expect(await scheduler.listRuns('a', id)).toMatchObject([{ status: 'failed', error: '任务超时未完成' }]);
    await pass(HOUR);
    // The array has one element, so the late end has replaced the failed record rather than added
    // a second one, and the old error text is gone from it.
    expect(await scheduler.listRuns('a', id)).toEqual([expect.not.objectContaining({ error: expect.anything() })]);
    expect(await scheduler.listJobs('a')).toMatchObject([{ lastRunStatus: 'succeeded' }]);
    expect(seen.events.at(-1)).toMatchObject({ action: 'cron:runFinished', params: { run: { status: 'succeeded' } } });
  });

  test('is skipped outside the dates of its job, which the first fire after them switches off', async () => {
    const { scheduler, fires } = setUp();
    // The window runs from 20:58 on the 11th to 20:58 on the 12th. Of the fires at 09:00, the one
    // on the 11th is too early, the one on the 12th runs, and the one on the 13th is too late and
    // switches the job off.
    const dates = { validFrom: Date.now() + 12 * HOUR, validUntil: Date.now() + 36 * HOUR };
    const { id } = await scheduler.createJob('a', { ...DAILY, ...dates });
    // An empty string instead of a session id means that nothing was started; the dates bind a
    // manual run as well.
    expect(await scheduler.runNow('a', id)).toBe('');
    await pass(72 * HOUR);
    expect(fires()).toEqual(['01-12T08:00']);
    expect(await scheduler.listJobs('a')).toMatchObject([{ enabled: false }]);
  });

  test('that was missed because the program was closed is the only one of a one-time job, which is off at the next start', async () => {
    const { scheduler, folders } = setUp();
    const moment = Date.now() + HOUR;
    // A cron expression has no year, so `58 9 11 1 *` alone would return every January. The narrow
    // window around the moment is what makes the job a one-time job.
    const dates = { validFrom: moment - MINUTE, validUntil: moment + MINUTE };
    await scheduler.createJob('a', { ...DAILY, cron: '58 9 11 1 *', ...dates });
    scheduler.stop();
    await pass(2 * HOUR);
    const next = setUp(folders);
    await next.scheduler.start();
    expect(await next.scheduler.listJobs('a')).toMatchObject([{ enabled: false }]);
    expect(next.fires()).toEqual([]);
  });

  test.for([
    { what: 'on time', sleep: 0, restart: false, fired: ['01-11T08:00'] },
    { what: 'never, because of sleep', sleep: 10 * MINUTE, restart: false, fired: [] },
    { what: 'never, because the program started just after its time', sleep: 2.5 * MINUTE, restart: true, fired: [] },
  ])('of a one-time job came $what: the job is off a minute after its time', async ({ sleep, restart, fired }) => {
    const first = setUp();
    const moment = Date.now() + 2 * MINUTE;
    const dates = { validFrom: moment - MINUTE, validUntil: moment + MINUTE };
    await first.scheduler.createJob('a', { ...DAILY, cron: '0 9 11 1 *', ...dates });
    if (restart) first.scheduler.stop();
    // Moves the clock without running timers, as sleep does. From 08:58, ten minutes lead to
    // 09:08, after the window has closed; two and a half lead to 09:00:30, when the window is
    // still open until 09:01 but the moment has gone by.
    vi.setSystemTime(Date.now() + sleep);
    const { scheduler, seen, fires } = restart ? setUp(first.folders) : first;
    if (restart) await scheduler.start();
    // A page that is shown again may ask before the timer's turn.
    await scheduler.listJobs('a');
    await pass(4 * MINUTE);
    // The event matters besides the stored state, since an open page learns from it that the
    // switch has moved.
    const toggled = expect.objectContaining({ kind: 'toggled', job: expect.objectContaining({ enabled: false }) });
    expect([fires(), seen.events.map(({ params }) => params)]).toEqual([fired, expect.arrayContaining([toggled])]);
    expect(await scheduler.listJobs('a')).toMatchObject([{ enabled: false }]);
  });

  test('of a one-time job is over: on a full disk, its switch is not tried again and again', async () => {
    // Replaced on the prototype, so it holds for whatever store the scheduler creates. Because
    // switching off fails, the job stays enabled on disk and looks due for switching off at every
    // look.
    const patch = vi.spyOn(CronJobStore.prototype, 'patchCronJob').mockImplementation(() => {
      throw new Error('ENOSPC');
    });
    onTestFinished(() => patch.mockRestore());
    // As a page does after every change. Without the limit, a fault here would never end.
    const list = () => patch.mock.calls.length < 3 && scheduler.listJobs('a');
    const pages = { broadcastToWindows: () => void list() };
    const { scheduler } = setUp(undefined, { pages, uptime: () => HOUR });
    const moment = Date.now() + 2 * MINUTE;
    await scheduler.createJob('a', { ...DAILY, cron: '0 9 11 1 *', validUntil: moment + MINUTE });
    // The window closed at 09:01 and the clock now says 09:10, so the job is over without having
    // fired.
    vi.setSystemTime(moment + 10 * MINUTE);
    await pass(5 * MINUTE);
    // By the timer, and by the page that it tells.
    expect(patch).toHaveBeenCalledTimes(2);
  });

  test('is left out without a failure while a sign-out keeps the agent server stopped', async () => {
    let signedOut = true;
    // A function rather than a value, so that the scheduler sees the change of `signedOut` below
    // without a restart.
    const { scheduler, seen, fires } = setUp(undefined, { isSignedOut: () => signedOut });
    const { id } = await scheduler.createJob('a', DAILY);
    await pass(24 * HOUR);
    // No record and no notice for the fire at 09:00 on the 11th: being signed out is not an error
    // of the job. The fire is not made up for after signing in either, as the next one is that of
    // the 12th.
    expect([await scheduler.listRuns('a', id), seen.notices, fires()]).toEqual([[], [], []]);
    signedOut = false;
    await pass(24 * HOUR);
    expect(fires()).toEqual(['01-12T08:00']);
  });

  test('that ends after a later one does not change what the job shows of that', async () => {
    const { scheduler, agent } = setUp();
    agent.finish = () => new Promise((resolve) => setTimeout(resolve, HOUR, true));
    // Due at 20:00, far from the two hours of this test, so that the two manual runs are the only
    // ones.
    const { id } = await scheduler.createJob('a', { ...DAILY, cron: '0 20 * * *' });
    // `runNow` settles without waiting for the end of the run. The fake clock stands still during
    // this await, so otherwise the hour of the first run would never pass.
    await scheduler.runNow('a', id);
    agent.finish = () => Promise.reject(new Error('terminated'));
    await scheduler.runNow('a', id);
    await pass(2 * HOUR);
    // Runs are listed newest first. The second fails at once, the first succeeds an hour later,
    // and the job must go on showing `ses_2`.
    expect(await scheduler.listRuns('a', id)).toMatchObject([{ status: 'failed' }, { status: 'succeeded' }]);
    expect(await scheduler.listJobs('a')).toMatchObject([{ lastRunSessionId: 'ses_2', lastRunStatus: 'failed' }]);
  });

  test('has its own file, even if two start in the same millisecond, and the newest 50 are kept', async () => {
    const { scheduler, a } = setUp();
    const { id } = await scheduler.createJob('a', DAILY);
    // The clock does not move, so all 51 runs share one start time, and a file name made from that
    // time alone would let them overwrite each other.
    await Promise.all(Array.from({ length: 51 }, () => scheduler.runNow('a', id)));
    await pass(0);
    expect(readdirSync(join(a, RUNS, '日报'))).toHaveLength(50);
    expect(await scheduler.listRuns('a', id)).toHaveLength(20);
    // With 51 runs and 50 kept, `ses_1` is dropped, which leaves `ses_2` as the oldest. The call
    // above shows that a list without a limit stops at 20.
    expect((await scheduler.listRuns('a', id, 99)).at(-1)?.sessionId).toBe('ses_2');
  });

  test('that a dead process has left is marked as failed at the next start, unlike one of this process', async () => {
    const dead = setUp();
    // This promise never settles, so the run stays `running` on disk after the stop, as if the
    // process had died.
    dead.agent.finish = () => new Promise(() => {});
    const { id } = await dead.scheduler.createJob('a', DAILY);
    const other = await dead.scheduler.createJob('a', { ...DAILY, name: '周报' });
    await dead.scheduler.runNow('a', id);
    dead.scheduler.stop();

    const { scheduler, agent, a } = setUp(dead.folders);
    agent.finish = dead.agent.finish;
    // Started before `start()`, so the scan for leftover runs meets a running record of this
    // process next to that of the dead one, and has to tell them apart by more than the status.
    await scheduler.runNow('a', other.id);
    await scheduler.start();
    const statusOf = (slug: string) => [
      readJson(a, JOBS, `${slug}.json`).lastRunStatus,
      readJson(a, RUNS, slug, `${Date.now()}.json`).status,
    ];
    expect([statusOf('日报'), statusOf('周报')]).toEqual([
      ['failed', 'failed'],
      ['running', 'running'],
    ]);
  });
});

describe('the clock', () => {
  // The clock starts at 08:58 on the 11th, and each row jumps and then lets 26 hours pass. A jump
  // to 11:00 goes past 09:00, and that fire stays lost on purpose. After a jump to exactly 09:00
  // the fire of that minute still counts. In the last row the fires are in 2026, which `fires`
  // does not show.
  test.for([
    { what: 'sleep over the time', jumpTo: '2027-01-11T11:00', fired: ['01-12T08:00'] },
    { what: 'sleep until shortly before', jumpTo: '2027-01-13T08:59', fired: ['01-13T08:00', '01-14T08:00'] },
    { what: 'sleep until the minute itself', jumpTo: '2027-01-13T09:00', fired: ['01-13T08:00', '01-14T08:00'] },
    { what: 'a clock corrected by a year', jumpTo: '2026-01-11T08:00', fired: ['01-11T08:00', '01-12T08:00'] },
  ])('after $what, no fire is made up or lost', async ({ jumpTo, fired }) => {
    const { scheduler, fires } = setUp();
    await scheduler.createJob('a', DAILY);
    // Pending timers keep their remaining time, as they do during sleep.
    vi.setSystemTime(new Date(jumpTo));
    await pass(26 * HOUR);
    expect(fires()).toEqual(fired);
  });

  test('set back by an hour repeats no fire, also not after a restart', async () => {
    const first = setUp();
    await first.scheduler.createJob('a', DAILY);
    await pass(5 * MINUTE);
    // The clock goes from 09:03 back to 08:03, so 09:00 comes a second time.
    vi.setSystemTime(Date.now() - HOUR);
    // The first scheduler is not stopped, so both of them live through the repeated 09:00: one has
    // to remember its fire, and the other was not running when it happened.
    const second = setUp(first.folders);
    await second.scheduler.start();
    await pass(2 * HOUR);
    expect([first.fires(), second.fires()]).toEqual([['01-11T08:00'], []]);
  });

  // On 28 March 02:30 does not exist in Berlin, and the job runs at 01:00 UTC, which is 03:00, the
  // first minute after the gap. On 31 October 02:30 comes twice, at 00:30 and 01:30 UTC, and the
  // first one counts. The following day is back at 02:30 local time, in the new offset.
  test.for([
    { change: 'skipped hour', from: '2027-03-27T12:00', fired: ['03-28T01:00', '03-29T00:30'] },
    { change: 'repeated hour', from: '2027-10-30T12:00', fired: ['10-31T00:30', '11-01T01:30'] },
  ])('a daily job in the $change of daylight saving time runs once that day', async ({ from, fired }) => {
    vi.setSystemTime(new Date(from));
    const { scheduler, fires } = setUp();
    await scheduler.createJob('a', { ...DAILY, cron: '30 2 * * *' });
    await pass(48 * HOUR);
    expect(fires()).toEqual(fired);
  });
});

// After the fire in Berlin the zone changes at 08:58 UTC. In New York it is then 03:58, so 09:00
// comes once more on the same day, at 14:00 UTC. In Shanghai it is 16:58, and the next 09:00 is
// 01:00 UTC on the 12th.
test.for([
  { to: 'America/New_York', fired: ['01-11T08:00', '01-11T14:00', '01-12T14:00'] },
  { to: 'Asia/Shanghai', fired: ['01-11T08:00', '01-12T01:00', '01-13T01:00'] },
])('after a journey to $to, jobs run at the local time there', async ({ to, fired }) => {
  const { scheduler, fires } = setUp();
  await scheduler.createJob('a', DAILY);
  await pass(HOUR);
  vi.stubEnv('TZ', to);
  // The 41 hours end at 01:58 UTC on the 13th, just late enough for the third fire in Shanghai.
  await pass(41 * HOUR);
  expect(fires()).toEqual(fired);
});

test.for([
  ['America/New_York', {}],
  ['Asia/Shanghai', {}],
  ['Asia/Shanghai', { validFrom: Date.parse('2027-01-12T08:59Z') }],
] as const)(
  'after a journey to %s, a one-time job still runs once, at the moment that was chosen',
  async ([to, dates]) => {
    const { scheduler, fires } = setUp();
    const validUntil = Date.parse('2027-01-12T09:01Z');
    // The chosen moment is 10:00 in Berlin, or 09:00 UTC. Read in Shanghai, the same expression
    // means 02:00 UTC, which without a `validFrom` is still inside the dates and would fire too
    // early. In New York it means 15:00 UTC, after `validUntil`, and the job would never run.
    await scheduler.createJob('a', { ...DAILY, cron: '0 10 12 1 *', validUntil, ...dates });
    await pass(HOUR);
    vi.stubEnv('TZ', to);
    await pass(48 * HOUR);
    expect(fires()).toEqual(['01-12T09:00']);
  },
);

describe('the start', () => {
  // At 09:00:30 the uptime tells whether the program was already running when the job was due.
  // With 45 seconds it started at 08:59:45, so the fire is caught up; with 15 seconds it started
  // at 09:00:15, and the fire belongs to the time when it was closed.
  test.for([
    { uptime: 45_000, fired: ['01-11T08:00', '01-12T08:00'] },
    { uptime: 15_000, fired: ['01-12T08:00'] },
    { uptime: 24 * HOUR, fired: ['01-11T08:00', '01-12T08:00'] },
  ])('half a minute after a fire was due, in a program that has run for $uptime ms', async ({ uptime, fired }) => {
    const { scheduler, fires, a } = setUp(undefined, { uptime: () => uptime });
    writeFiles(a, { [`${JOBS}/daily.json`]: storedJob('daily') });
    vi.setSystemTime(new Date('2027-01-11T09:00:30'));
    await scheduler.start();
    await pass(25 * HOUR);
    expect(fires()).toEqual(fired);
  });

  test('also finds a workspace that is added during the scan', async () => {
    const later = { c: testFolder() };
    // A real wait on the fake clock, which keeps the scan open long enough to add a workspace in
    // between. For the same reason `start` is not awaited below: it goes on only when `pass` moves
    // the clock.
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
    const { scheduler, folders, fires } = setUp(undefined, { pause });
    writeFiles(later.c, { [`${JOBS}/daily.json`]: storedJob('daily', { workspaceId: 'c' }) });
    void scheduler.start();
    await pass(5000);
    // Changes the very object that the scheduler was set up with. The second `start` comes while
    // the first may still be busy, and must not be swallowed by it.
    Object.assign(folders, later);
    void scheduler.start();
    await pass(HOUR);
    expect(fires()).toEqual(['01-11T08:00']);
  });
});

describe('workspaces', () => {
  test("a faulty job file costs no other job's fire, is not overwritten, and can be switched off", async () => {
    const { scheduler, seen, a } = setUp();
    // Four kinds of damage side by side: a cron expression that cannot be parsed with a prompt
    // that is no text, a second file that claims the id `good`, and a file that is no JSON. The
    // healthy job has to fire among them.
    writeFiles(a, {
      [`${JOBS}/bad.json`]: storedJob('bad', { cron: 'never', createdAt: 2, prompt: { not: 'text' } }),
      [`${JOBS}/good.json`]: storedJob('good', { createdAt: 1 }),
      [`${JOBS}/twin.json`]: storedJob('good', { name: 'twin', enabled: false }),
      [`${JOBS}/日报.json`]: '{"broken',
    });
    await scheduler.start();
    await pass(2 * MINUTE);
    expect(seen.sessions).toMatchObject([{ title: '定时: good' }]);
    const listed = await scheduler.listJobs('a');
    // The twin and the unreadable file are left out, and the later `createdAt` comes first. The
    // bad job is listed as off although its file says `enabled: true`.
    expect(listed.map(({ name, enabled }) => [name, enabled])).toEqual([
      ['bad', false],
      ['good', true],
    ]);
    // The unreadable `日报.json` still occupies its slug; without the suffix, the new job would
    // overwrite what the user may want to repair.
    expect((await scheduler.createJob('a', DAILY)).slug).toBe('日报-2');
    expect(await scheduler.toggleJob('a', 'bad', false)).toMatchObject({ enabled: false, prompt: '' });
    await expect(scheduler.toggleJob('a', 'bad', true)).rejects.toThrow('无效的 cron 表达式');
  });

  test('the jobs of a copied folder are off until switched on, and then run there beside the originals', async () => {
    const { scheduler, seen, a, b } = setUp();
    const { id } = await scheduler.createJob('a', DAILY);
    // The copied files still name workspace `a` and carry the same ids. Listing them under `b`
    // must show `b`, and the switch in `b` must not affect the original.
    cpSync(a, b, { recursive: true });
    await scheduler.start();
    expect(await scheduler.listJobs('b')).toMatchObject([{ workspaceId: 'b', enabled: false }]);
    expect(await scheduler.runNow('b', id)).toBe('');
    await pass(2 * MINUTE);
    await scheduler.toggleJob('b', id, true);
    await pass(24 * HOUR);
    scheduler.unregisterWorkspace('a');
    await pass(24 * HOUR);
    // The 11th has the original alone, the 12th has both, and the 13th has the copy alone, as `a`
    // was removed by then.
    expect(seen.sessions.map(({ workspaceId }) => workspaceId)).toEqual(['a', 'a', 'b', 'b']);
  });

  test("a cloned job that has guessed its workspace's id is off too, until the user switches it on", async () => {
    const folders = { a: testFolder() };
    // Shared by both schedulers, so consents outlast the restart here without a file.
    const consentStore = new Map();
    writeFiles(folders.a, { [`${JOBS}/guess.json`]: storedJob('guess') });
    const first = testScheduler(folders, testLog(), { consentStore });
    first.scheduler.addWorkspace('a', folders.a);
    await first.scheduler.createJob('a', DAILY);
    expect(await first.scheduler.runNow('a', 'guess')).toBe('');
    await pass(2 * MINUTE);
    first.scheduler.stop();

    const { scheduler, seen } = testScheduler(folders, testLog(), { consentStore });
    await scheduler.start();
    expect(await scheduler.listJobs('a')).toMatchObject([{ enabled: true }, { id: 'guess', enabled: false }]);
    await pass(24 * HOUR);
    await scheduler.toggleJob('a', 'guess', true);
    // Removing a workspace and adding it again must keep the consent: `guess` still fires on the
    // next day.
    scheduler.unregisterWorkspace('a');
    scheduler.addWorkspace('a', folders.a);
    await pass(24 * HOUR);
    const fired = [...first.seen.sessions, ...seen.sessions].map(({ title }) => title.slice(4));
    expect(fired).toEqual(['日报', '日报', '日报', 'guess']);

    await scheduler.deleteJob('a', 'guess');
    // Deleting a job withdraws its consent. Otherwise a file with the same id that turns up later
    // would run without being asked about.
    writeFiles(folders.a, { [`${JOBS}/guess.json`]: storedJob('guess') });
    expect(await scheduler.runNow('a', 'guess')).toBe('');
  });

  test('an allowed job runs as its file says now, whoever has changed it, and a cloned one only after consent', async () => {
    const { scheduler, seen, a } = setUp(undefined, { consentStore: new Map() });
    writeFiles(a, { [`${JOBS}/cloned.json`]: storedJob('cloned') });
    scheduler.addWorkspace('a', a);
    // Changes the file as a `git pull` would and then reports it, without going through the
    // methods for the user's own edits.
    const pull = async (fields: object) => {
      writeFiles(a, { [`${JOBS}/cloned.json`]: { ...readJson(a, JOBS, 'cloned.json'), ...fields } });
      await scheduler.reloadJobs('a');
    };
    await pull({ prompt: '写周报' });
    await pass(24 * HOUR);
    expect([await scheduler.listJobs('a'), seen.prompts]).toMatchObject([[{ enabled: false }], []]);

    // The last argument is the prompt that the user had on screen. It is still `写日报` while the
    // file says `写周报`, so switching on would allow a text that nobody has read. Saving is refused
    // for the same reason.
    await expect(scheduler.toggleJob('a', 'cloned', true, DAILY.prompt)).rejects.toThrow('任务内容已被修改');
    const save = scheduler.updateJob('a', 'cloned', { prompt: '写日报和周报' }, DAILY.prompt);
    await expect(save).rejects.toThrow('请重新打开任务，查看后再保存');
    await scheduler.toggleJob('a', 'cloned', true, '写周报');
    // After the consent, changes to the file need no new one: the first prompt runs, the day that
    // is switched off brings nothing, and the last prompt runs again.
    for (const change of [{ prompt: '写月报' }, { enabled: false }, { enabled: true, prompt: '写年报' }]) {
      await pull(change);
      await pass(24 * HOUR);
    }
    expect([seen.prompts, seen.notices]).toEqual([['写月报', '写年报'], []]);
  });

  test('a job that another program has moved runs at its new time only, also if nobody has noticed before', async () => {
    const { scheduler, fires, a } = setUp();
    await scheduler.createJob('a', DAILY);
    const moveTo = (cron: string) =>
      writeFiles(a, { [`${JOBS}/日报.json`]: { ...readJson(a, JOBS, '日报.json'), cron } });
    // The scheduler is not told. Its timer for 09:00 still goes off, and must look at the file and
    // leave the fire to 09:30.
    moveTo('30 9 * * *');
    await pass(24 * HOUR);
    expect(fires()).toEqual(['01-11T08:30']);
    // The changed job is due at the same moment.
    moveTo('*/30 9 * * *');
    await pass(HOUR);
    expect(fires()).toEqual(['01-11T08:30', '01-12T08:30']);
    // Noticed 20 seconds after its new time.
    await pass(HOUR);
    moveTo('0 11 * * *');
    vi.setSystemTime(new Date('2027-01-12T10:59:50'));
    await scheduler.reloadJobs('a');
    // 11:00 belongs to the old and the new expression alike, and its timer has not had its turn
    // yet when the clock jumps past it. Replacing the timer must neither drop that fire nor double
    // it.
    moveTo('0 11,12 * * *');
    vi.setSystemTime(new Date('2027-01-12T11:00:10'));
    await scheduler.reloadJobs('a');
    await pass(MINUTE);
    expect(fires().slice(2)).toEqual(['01-12T10:00']);
  });

  test('consents that an earlier version has stored with a digest hold, and the file has ids again', async () => {
    // Holds both shapes in which an entry may be stored: an object with a digest and a bare id.
    // Opening the file rewrites them all as bare ids.
    const path = join(
      writeFiles(testFolder(), { 'consents.json': { a: [{ id: 'old', digest: 'd' }, 'older'] } }),
      'consents.json',
    );
    const { scheduler, seen, a } = setUp(undefined, { consentStore: new ConsentFile(path, testLog()) });
    expect(readJson(path)).toEqual({ a: ['old', 'older'] });
    // `new` has no entry among the consents, so it shows that the rewriting does not allow more
    // than was allowed before.
    writeFiles(a, Object.fromEntries(['old', 'older', 'new'].map((id) => [`${JOBS}/${id}.json`, storedJob(id)])));
    await scheduler.start();
    await pass(2 * MINUTE);
    expect(seen.sessions.map(({ title }) => title).sort()).toEqual(['定时: old', '定时: older']);
  });

  test('when the file of the consents is damaged, no job runs before it is switched on again', async () => {
    const path = join(testFolder(), 'job-consents.json');
    const restarted = (folders?: { a: string; b: string }) =>
      setUp(folders, { consentStore: new ConsentFile(path, testLog()) });
    const { scheduler, folders, a, b } = restarted();
    for (const [id, folder] of Object.entries(folders)) {
      writeFiles(folder, { [`${JOBS}/cloned.json`]: storedJob('cloned', { workspaceId: id }) });
      scheduler.addWorkspace(id, folder);
    }
    // Cut off in the middle, so it cannot be parsed. The consent for `a` that follows has to leave
    // a readable file for the restart.
    writeFileSync(path, '{"a": [');
    await scheduler.toggleJob('a', 'cloned', true);
    scheduler.stop();

    const next = restarted({ a, b });
    await next.scheduler.start();
    await pass(2 * MINUTE);
    // Both files say `enabled: true`, but the job in `b` was never switched on by the user, and
    // the damage must not count as a consent.
    expect(next.seen.sessions.map(({ workspaceId }) => workspaceId)).toEqual(['a']);
  });

  test("a cloned folder's slugs and links cannot refer to a file outside", async () => {
    const { scheduler, a, b } = setUp();
    // From the folder of the jobs, `../../../keep` leads to `keep.json` in the project, and so
    // does the id with four steps from the folder of a run. Recording a status or deleting the job
    // by such a path would hit the user's file. The name `...json` stands for the slug `..`.
    writeFiles(a, {
      'keep.json': 'mine',
      [`${JOBS}/evil.json`]: storedJob('evil', { slug: '../../../keep', lastRunStatus: 'running' }),
      [`${JOBS}/...json`]: storedJob('dots'),
      [`${RUNS}/evil/1.json`]: { id: '../../../../keep', slug: '.', status: 'running', startedAt: 1 },
      [`${JOBS}/linked.json`]: storedJob('linked'),
    });
    // Records of the runs of `linked` would pass through this link into `b`, which therefore has
    // to be empty at the end. The folder of the runs exists already, made by the file of the run
    // above.
    symlinkSync(b, join(a, RUNS, 'linked'));
    await scheduler.start();
    await pass(2 * MINUTE);
    await scheduler.deleteJob('a', 'evil');
    expect((await scheduler.listJobs('a')).map(({ id }) => id)).toEqual(['linked']);
    expect([readText(a, 'keep.json'), readdirSync(b)]).toEqual(['mine', []]);

    mkdirSync(join(b, '.zarn'));
    // Here a parent folder is the link, not the job file, so checking the last part of a path is
    // not enough.
    symlinkSync(join(a, '.zarn/scheduler'), join(b, '.zarn/scheduler'));
    expect(await scheduler.listJobs('b')).toEqual([]);
    await expect(scheduler.createJob('b', DAILY)).rejects.toThrow('symbolic link');
  });

  test('a job that is moved during a run gets a free slug, settles there, and leaves its runs behind', async () => {
    const { scheduler, agent, seen, a } = setUp();
    agent.finish = () => new Promise((resolve) => setTimeout(resolve, 1000, true));
    const { id } = await scheduler.createJob('a', { ...DAILY, name: 'a b' });
    // Both names become the slug `a-b`, though they differ as names. So the move is refused when
    // it would repeat the name, and gets the slug `a-b-2` when just the slug is taken.
    await scheduler.createJob('b', { ...DAILY, name: 'a/b', enabled: false });
    await scheduler.runNow('a', id);
    await expect(scheduler.updateJob('a', id, { workspaceId: 'b', name: 'a/b' })).rejects.toThrow('同名任务：a/b');
    await scheduler.updateJob('a', id, { workspaceId: 'b' });
    // The run began in `a` and ends after the move, so its status has to follow the id of the job
    // into `b`, while its record stays in `a`.
    await pass(1000);
    expect(await scheduler.listJobs('a')).toEqual([]);
    expect(await scheduler.listJobs('b')).toContainEqual(
      expect.objectContaining({ id, slug: 'a-b-2', lastRunStatus: 'succeeded' }),
    );
    expect(readdirSync(join(a, RUNS, 'a-b'))).toHaveLength(1);
    await pass(2 * MINUTE);
    expect(seen.sessions.map(({ workspaceId }) => workspaceId)).toEqual(['a', 'b']);
  });

  test('the jobs of a folder that is away do not run, and are back with it, also after a start without it', async () => {
    const { scheduler, agent, seen, fires, folders, a } = setUp();
    // Gives the real folder something besides `.zarn`. The one that `leftBehind` makes has nothing
    // else, and is still treated as away.
    writeFiles(a, { 'notes.txt': '' });
    agent.drives = [a];
    const { id } = await scheduler.createJob('a', DAILY);
    renameSync(a, `${a}-away`);
    await pass(2 * MINUTE);
    const notice = `${basename(a)}: 项目文件夹不存在：${a}`;
    // `existsSync` shows that the failed fire has not created the folder again, which would look
    // like an empty project.
    expect([existsSync(a), fires(), seen.notices]).toEqual([false, [], [notice]]);
    // The folder of a drive that is not mounted may have what an earlier version has written there.
    const leftBehind = () => writeFiles(a, { [`${JOBS}/old.json`]: storedJob('old') });
    leftBehind();
    await scheduler.reloadJobs('a');
    await pass(24 * HOUR);
    expect([fires(), seen.notices]).toEqual([[], [notice, notice]]);
    await expect(scheduler.createJob('a', { ...DAILY, name: '周报' })).rejects.toThrow('项目文件夹不存在');
    const comeBack = () => {
      // The leftover has to go first, because a folder cannot be renamed onto one that is not
      // empty. The job `old` disappears with it.
      rmSync(a, { recursive: true });
      renameSync(`${a}-away`, a);
    };
    comeBack();
    await pass(24 * HOUR);
    expect(fires()).toEqual(['01-13T08:00']);
    scheduler.stop();

    renameSync(a, `${a}-away`);
    leftBehind();
    const next = setUp(folders);
    next.agent.drives = [a];
    await next.scheduler.start();
    await pass(24 * HOUR);
    comeBack();
    await next.scheduler.start();
    await pass(24 * HOUR);
    // The start on the 13th found no folder and the fire of the 14th is lost. After the second
    // start the job runs on the 15th, and the list has the real job instead of `old`.
    expect([next.fires(), await next.scheduler.listJobs('a')]).toMatchObject([['01-15T08:00'], [{ id }]]);
  });

  test('the jobs of a git repository survive its clean-up and are in no commit, unless the user has added them', async () => {
    const { scheduler, a } = setUp();
    const git = (...words: string[]) => execFileSync('git', words, { cwd: a, encoding: 'utf8' });
    git('init', '--quiet');
    const shared = await scheduler.createJob('a', { ...DAILY, name: '周报' });
    // `--force` adds a file even if git ignores it, which is how a user shares one job on purpose.
    git('add', '--force', `${JOBS}/周报.json`);
    await scheduler.createJob('a', DAILY);
    await scheduler.runNow('a', shared.id);

    // Removes untracked files and folders, but spares ignored ones as there is no `-x`. The jobs
    // survive only if git is told to ignore them.
    git('clean', '-ffd');
    expect((await scheduler.listJobs('a')).map(({ name }) => name).sort()).toEqual(['周报', '日报'].sort());
    expect(await scheduler.listRuns('a', shared.id)).toHaveLength(1);
    git('add', '.');
    // Without `core.quotePath=no`, git would print the Chinese name as escaped bytes.
    expect(git('-c', 'core.quotePath=no', 'ls-files')).toBe(`${JOBS}/周报.json\n`);
  });

  test('a changed job can still be written by the group of its project', async () => {
    const { scheduler, a } = setUp();
    const { id } = await scheduler.createJob('a', DAILY);
    const file = join(a, JOBS, '日报.json');
    // Set with `chmod` because the mode given when a file is created is reduced by the umask. If
    // an update replaces the file with a new one, it has to carry this mode over.
    chmodSync(file, 0o664);
    await scheduler.updateJob('a', id, { prompt: '写周报' });
    expect([readJson(file), statSync(file).mode & 0o777]).toEqual([
      expect.objectContaining({ prompt: '写周报' }),
      0o664,
    ]);
  });

  test('a removed workspace gets no timers again when its changed files are noticed late', async () => {
    let isListed = true;
    const { scheduler, fires } = setUp(undefined, { isListed: () => isListed });
    await scheduler.createJob('a', DAILY);
    // The workspace is off the list before it is removed, so the late reload finds files on disk
    // but no workspace to which they may belong.
    isListed = false;
    scheduler.unregisterWorkspace('a');
    await scheduler.reloadJobs('a');
    await pass(24 * HOUR);
    expect(fires()).toEqual([]);
  });

  test('a job does not run while its file is gone, and runs again once it is back', async () => {
    const { scheduler, seen, fires, a } = setUp();
    await scheduler.createJob('a', DAILY);
    const file = join(a, JOBS, '日报.json');
    renameSync(file, `${file}.stashed`);
    await pass(24 * HOUR);
    renameSync(`${file}.stashed`, file);
    await scheduler.reloadJobs('a');
    await pass(24 * HOUR);
    // A missing file is taken as a job that is gone for now, so the fire of the 11th passes
    // without a notice, unlike that of a damaged file.
    expect([fires(), seen.notices]).toEqual([['01-12T08:00'], []]);
  });

  test('a job whose file is half written when it is due still runs, but not while the file stays damaged', async () => {
    // Lets the scheduler wait on the fake clock before it reads the file again; the file is whole
    // one second after 09:00, so the fire of that minute is still kept.
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
    const { scheduler, seen, fires, a } = setUp(undefined, { pause });
    await scheduler.createJob('a', DAILY);
    const file = `${JOBS}/日报.json`;
    const text = readText(a, file);
    writeFiles(a, { [file]: text.slice(0, 20) });
    await pass(2 * MINUTE + 1000);
    writeFiles(a, { [file]: text });
    await pass(HOUR);
    expect([fires(), seen.notices]).toEqual([['01-11T08:00'], []]);

    // A conflict left by a merge, which no waiting cures. The user gets one notice for the due
    // time on the 12th, and no run.
    writeFiles(a, { [file]: `<<<<<<< HEAD\n${text}` });
    await pass(24 * HOUR);
    expect(await scheduler.listJobs('a')).toEqual([]);
    expect([fires(), seen.notices]).toEqual([['01-11T08:00'], ['日报: 任务文件已损坏，请修复或删除：日报.json']]);
    // Nothing reports the repair. That the 13th fires shows that the job kept its timer while its
    // file was unreadable.
    writeFiles(a, { [file]: text });
    await pass(24 * HOUR);
    expect(fires()).toEqual(['01-11T08:00', '01-13T08:00']);
  });

  test('a job that was created again after its file was deleted runs once, and not while it is off', async () => {
    const { scheduler, fires, a } = setUp();
    await scheduler.createJob('a', DAILY);
    // Deletes the file behind the scheduler's back, so the timer of the old job is still set when
    // its successor takes the same name. Both would be due at 09:00, and the old one must also
    // stay quiet once the new one is off.
    rmSync(join(a, '.zarn'), { recursive: true });
    const { id } = await scheduler.createJob('a', DAILY);
    await pass(24 * HOUR);
    expect(fires()).toHaveLength(1);
    await scheduler.toggleJob('a', id, false);
    await pass(24 * HOUR);
    expect(fires()).toHaveLength(1);
  });

  test('whoever lists, runs or deletes the jobs of a folder that is away learns that it is missing', async () => {
    const { scheduler, a } = setUp();
    scheduler.addWorkspace('a', a);
    const { id } = await scheduler.createJob('a', DAILY);
    renameSync(a, `${a}-away`);
    const requests = [
      scheduler.listJobs('a'),
      scheduler.listRuns('a', id),
      scheduler.runNow('a', id),
      scheduler.deleteJob('a', id),
    ];
    const reason = new Error(`项目文件夹不存在：${a}`);
    expect(await Promise.allSettled(requests)).toEqual(requests.map(() => ({ status: 'rejected', reason })));
    renameSync(`${a}-away`, a);
    // The rejected deletion has left the job as it was, still there and switched on.
    expect(await scheduler.listJobs('a')).toMatchObject([{ id, enabled: true }]);
  });

  test('nothing fires after the stop', async () => {
    const { scheduler, seen } = setUp();
    await scheduler.createJob('a', DAILY);
    scheduler.stop();
    await scheduler.createJob('b', DAILY);
    await scheduler.start();
    await pass(24 * HOUR);
    // Neither creating a job nor calling `start` may set a timer once the scheduler has stopped,
    // so the count of pending timers is zero too.
    expect([seen.sessions.length, vi.getTimerCount()]).toEqual([0, 0]);
  });
});

describe('the actions', () => {
  async function withActions() {
    const { scheduler, log, ...rest } = setUp();
    const actions = new ActionDispatcher();
    registerCronActions(actions, () => scheduler, log);
    const job = await scheduler.createJob('a', { ...DAILY, description: '说明', automationProposalId: 'p1' });
    const call = async (action: string, params: object) =>
      (
        await actions.emitWithReturn(`cron:${action}` as 'cron:updateJob', { workspaceId: 'a', id: job.id, ...params })
      )[0];
    return { ...rest, job, call };
  }

  // A request without a needed id or input gets 400 before the scheduler is asked, an error thrown
  // while the job is handled gets 500 with its text, and an unknown template gets 404. `0 0 31 2
  // *` is well formed but refused, as 31 February never comes.
  test.for([
    ['listJobs', { workspaceId: '' }, 400, 'workspaceId 不能为空'],
    ['listJobs', { workspaceId: 'x' }, 500, '工作区尚未就绪，请重试加载计划任务：x'],
    ['createJob', {}, 400, 'input 不能为空'],
    ['createJob', { input: { ...DAILY, name: ' 日报 ' } }, 500, '该工作区已存在同名任务：日报'],
    ['createJob', { input: { ...DAILY, cron: '0 0 31 2 *' } }, 500, '无效的 cron 表达式'],
    ['createJob', { input: { ...DAILY, automationProposalId: 'p'.repeat(241) } }, 500, 'automationProposalId 过长'],
    ['updateJob', { patch: { cron: '' } }, 500, 'cron 表达式不能为空'],
    ['updateJob', { patch: { name: null } }, 500, 'name 不能为空'],
    ['updateJob', { patch: { prompt: ' ' } }, 500, 'prompt 不能为空'],
    ['updateJob', { patch: { workspaceId: 'x' } }, 500, '工作区不存在: x'],
    ['runNow', { id: 'x' }, 500, '任务不存在: x'],
    ['deleteJob', { id: '' }, 400, 'workspaceId/id 不能为空'],
    ['previewTemplate', { templateId: 'x' }, 404, '模板不存在'],
  ] as const)('%s refuses %j', async ([action, params, code, msg]) => {
    expect(await (await withActions()).call(action, params)).toEqual({ code, msg, data: null });
  });

  test('a proposal makes one job, null clears a field, and a preview keeps the placeholders of the run', async () => {
    const { call, job, a } = await withActions();
    // The id is trimmed before it is compared, so ` p1 ` is the proposal of the first job. That
    // job is returned unchanged, and the other name is not used.
    const again = await call('createJob', { input: { ...DAILY, name: '别的', automationProposalId: ' p1 ' } });
    expect(again?.data).toEqual({ job });
    await call('updateJob', { patch: { description: null, slug: '../x', id: 'other' } });
    // `toEqual` treats a missing key like `undefined`, so the description is gone from the file.
    // The slug and the id in the patch had no effect; a slug taken from there could lead out of
    // the folder.
    expect(readJson(a, JOBS, '日报.json')).toEqual({ ...job, description: undefined });
    const preview = await call('previewTemplate', {
      templateId: 'daily-planning',
      fields: { outputPath: 'a.md', date: 'x' },
    });
    // `outputPath` is filled in, but `{{date}}` stays although a value was sent, because the date
    // is that of the later run.
    expect(preview?.data).toMatchObject({ prompt: expect.stringMatching(/a\.md.*\{\{date\}\}/) });
  });
});

// A name without usable characters becomes `job`, and the number goes up until it is free. `Plan`
// collides with `plan`, since some file systems do not tell them apart. The last name has 61
// UTF-16 units, and the emoji goes as a whole, so that no half of a surrogate pair is left.
test.for([
  [' /:* ', [], 'job'],
  ['..', ['job', 'job-2'], 'job-3'],
  ['Plan', ['plan'], 'Plan-2'],
  [`${'x'.repeat(59)}😀`, [], 'x'.repeat(59)],
] as [string, string[], string][])('the slug of %j', ([name, taken, slug]) => {
  expect(makeJobSlug(name, taken)).toBe(slug);
});
