/*
 * Compares a program that has many scheduled jobs with one that has the same workspaces but no
 * jobs. Two homes are filled once and then used for every measurement, first for the time of a
 * start and then for the processor time while idle. Each measurement starts the program and stops
 * it again, so the jobs must come from what the home has stored.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';

const WORKSPACES = 50;
const JOBS_EACH = 20;
const STARTS = 7;
/** Long enough for the garbage collection after a start. */
const SETTLE_MS = 45_000;
const IDLE_MS = 120_000;

export const title = `${WORKSPACES * JOBS_EACH} scheduled jobs in ${WORKSPACES} workspaces, against none`;

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const homes = { ours: new TestHome(), bare: new TestHome() };
  try {
    await furnish(homes.ours, cloud, JOBS_EACH);
    await furnish(homes.bare, cloud, 0);
    const [ours, bare]: [number[], number[]] = [[], []];
    // The two homes take turns, so a machine that slows down over time affects both medians alike.
    for (let start = 0; start < STARTS; start += 1) {
      ours.push(await timeStart(homes.ours, cloud));
      bare.push(await timeStart(homes.bare, cloud));
    }
    yield ratio(
      'start to the ready work area',
      { ours: median(ours), bare: median(bare), unit: 'ms' },
      { atMost: 1.1 },
    );

    // Both programs idle during the same minutes, so other load on the machine falls on both.
    const [busy, empty] = await Promise.all([
      idleTime(homes.ours, cloud, WORKSPACES * JOBS_EACH),
      idleTime(homes.bare, cloud, 0),
    ]);
    yield ratio('processor time of the idle program', { ours: busy.all, bare: empty.all, unit: 'ms' }, { atMost: 1.2 });
    yield ratio('the same, the host alone', { ours: busy.host, bare: empty.host, unit: 'ms' });
  } finally {
    await Promise.all([cloud.stop(), homes.ours.remove(), homes.bare.remove()]);
  }
}

async function furnish(home: TestHome, cloud: RunningCloud, jobsEach: number): Promise<void> {
  const program = await RunningProgram.start({ home, cloud });
  // The count of jobs becomes the last two digits, 20 or 00, which gives each home its own user.
  await program.signIn(`139000000${String(jobsEach).padStart(2, '0')}`);
  const agent = new PageAgent(program);
  // None of these jobs runs during the bench.
  const hour = (new Date().getHours() + 12) % 24;
  for (let workspace = 0; workspace < WORKSPACES; workspace += 1) {
    const { id } = await agent.addWorkspace(home.makeFolder(`project ${workspace}`), 'allow');
    for (let job = 0; job < jobsEach; job += 1) {
      // The minutes are spread so that the jobs do not all share one time. Workspace 49 with job
      // 19 gives 68, which becomes minute 8.
      const input = { name: `job ${job}`, cron: `${(workspace + job) % 60} ${hour} * * *`, prompt: 'Write the report' };
      await program.request('cron:createJob', { workspaceId: id, input });
    }
  }
  await program.stop();
}

async function timeStart(home: TestHome, cloud: RunningCloud): Promise<number> {
  // Processes of the previous start would compete with this one and distort its time.
  await until('the last start to end', () => home.processes().length === 0);
  const began = performance.now();
  const program = await RunningProgram.start({ home, cloud });
  await new WorkWindow(program).reaches('ready');
  const took = performance.now() - began;
  await program.stop();
  return took;
}

async function idleTime(home: TestHome, cloud: RunningCloud, jobs: number) {
  // The log grows over several starts. Only the part after this length can prove that the
  // scheduler of this start is ready.
  const logged = home.log().length;
  const program = await RunningProgram.start({ home, cloud });
  await pause(SETTLE_MS);
  await until('the scheduler', () => home.log().slice(logged).includes(`started, ${jobs} job(s) scheduled`));
  const pids = home.processes().map(({ pid }) => pid);
  const before = new Map(pids.map((pid) => [pid, processorMs(pid)]));
  await pause(IDLE_MS);
  // Only processes that exist at both ends are counted. One that began or ended in between has no
  // pair of values.
  const alive = home.processes().filter(({ pid }) => before.has(pid));
  // The sum covers living threads only, so it can shrink when a thread ends. Such a negative
  // difference counts as 0.
  const used = (pid = 0) => Math.max(0, processorMs(pid) - (before.get(pid) ?? 0));
  const times = { all: alive.reduce((sum, { pid }) => sum + used(pid), 0), host: used(program.host.process.pid) };
  await program.stop();
  return times;
}

/** The scheduler's statistics count nanoseconds. The usual ticks of 10 ms are too coarse for an idle process. */
function processorMs(pid: number): number {
  // The file starts with the time spent on the processor, and parseInt stops at the space after
  // it.
  const threadNs = (thread: string) =>
    Number.parseInt(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8'), 10);
  // Adds up all threads of the process and turns nanoseconds into milliseconds.
  return readdirSync(`/proc/${pid}/task`).reduce((sum, thread) => sum + threadNs(thread), 0) / 1e6;
}
