import { rmSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as pause } from 'node:timers/promises';
import { GlobalSSE } from '../../packages/main/agent-server/events/global-sse.ts';
import type { SessionApiClient } from '../../packages/main/agent-server/sessions/session-api-client.ts';
import { createEngine, type EngineNeeds } from '../../packages/main/digital-employee/engine.ts';
import {
  type ScriptedProvider,
  type Step,
  startScriptedProvider,
} from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { giveHubKey } from '../extensions/testing/market-user.ts';
import { selectOwnModel } from '../session/testing/own-model.ts';
import { PageAgent, PageSession } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { type FilledStore, fillStore } from './testing/filled-store.ts';

const SMALL = 100;
const LARGE = 10_000;
/** Other load on the machine can only make a result worse, so the best run counts. */
const RUNS = 8;
/**
 * In milliseconds, for the longest time in which the event loop could not turn.
 */
const HOLD_LIMIT_MS = 50;
const TOKEN_INTERVAL_MS = 5;
/**
 * At 5 ms a token the answer lasts at least 4000 × 5 ms = 20 seconds. The 300 questions pause 10
 * ms each, about 3 seconds plus their own time, so the answer should outlast them. `answersDuring`
 * throws if it does not.
 */
const TOKENS = 4000;

/**
 * Runs in the page, so a time covers the full way to the host and back. The questions are asked
 * one after another, and therefore do not wait for each other.
 */
const ASK_HOST = `(async () => {
  const times = [];
  for (let asked = 0; asked < 300; asked += 1) {
    const began = performance.now();
    await hostBridge.requestToHost({ action: 'getAppVersion' });
    times.push(performance.now() - began);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  return times;
})()`;

export const title = `Digital employees: ${LARGE} work items with a million events, against ${SMALL} with ten thousand`;

/**
 * The stores are removed in `finally`, which also runs when the caller stops reading figures
 * early. The last figure needs neither store and comes after that.
 */
export async function* measure(): AsyncIterable<Figure> {
  const [small, large] = [fillStore(SMALL), fillStore(LARGE)];
  try {
    const opening = { ours: await openingTime(large), bare: await openingTime(small), unit: 'ms' };
    yield ratio('opening an item with its history', opening, { atMost: 2 });

    // The awaits in the array run one after the other, so the two measurements do not disturb each
    // other.
    const [ours, bare] = [await recoveries(large), await recoveries(small)];
    // Recovery may slow down as much as the store grows and no more: 10,000 / 100 allows a factor
    // of 100.
    yield ratio('recovery at the start', { ours: ours.start, bare: bare.start, unit: 'ms' }, { atMost: LARGE / SMALL });
    yield hold('its longest hold of the event loop', ours.startHold);
    yield hold('that of the recovery every 15 seconds', ours.tickHold);
    yield hold('that of the first listing', ours.listHold);
  } finally {
    for (const { userData } of [small, large]) rmSync(userData, { recursive: true });
  }
  yield ratio('answers to a page while an employee works', await answerTimes(), { atMost: 1.2 });
}

/**
 * The goal is judged on the exact value and the text is rounded: 50.04 is shown as 50.0 ms, yet
 * misses a limit of 50.
 */
function hold(name: string, longestMs: number): Figure {
  const goal = { text: `at most ${HOLD_LIMIT_MS} ms`, met: longestMs <= HOLD_LIMIT_MS };
  return { name, result: `${longestMs.toFixed(1)} ms`, detail: 'in the large store', goal };
}

/** The engine with a filled store, and an agent server in which every session is still busy. */
function engineOn({ userData }: FilledStore) {
  const silent = { info() {}, warn() {}, error() {}, debug() {} };
  // Whatever session is asked for, the answer is "busy", so recovery sees no session as finished.
  const busy = { getSession: async () => ({ status: { type: 'busy' } }) };
  return createEngine({
    paths: { userData, home: userData },
    configDir: userData,
    sessions: busy as unknown as SessionApiClient,
    globalSse: new GlobalSSE(silent),
    log: silent,
    // The measured functions use none of these.
    ...({} as Pick<EngineNeeds, 'workspaces' | 'hub' | 'skillManager' | 'pages' | 'system' | 'notifyDatabaseSetAside'>),
  });
}

async function openingTime(store: FilledStore): Promise<number> {
  const engine = engineOn(store);
  const times: number[] = [];
  // One engine serves the 8 rounds over 50 sample items, which gives 400 times. Their median is
  // the result, so a slow first opening hardly counts.
  for (let run = 0; run < RUNS; run += 1) {
    for (const id of store.sampleIds) {
      const began = performance.now();
      const [item] = await engine.actions.emitWithReturn('digitalEmployee:getWorkItem', { id });
      await engine.actions.emitWithReturn('digitalEmployee:listEvents', { workItemId: id });
      await engine.actions.emitWithReturn('digitalEmployee:listExecutions', { workItemId: id });
      // The time is taken before the check below, which makes sure that an absent item does not
      // pass as a fast one.
      times.push(performance.now() - began);
      if (!item?.data?.item) throw new Error(`${id} is missing.`);
    }
  }
  engine.stop();
  return median(times);
}

async function recoveries(store: FilledStore) {
  // Each value keeps its own minimum, so the four may come from different runs. Infinity lets the
  // first run replace them.
  const best = {
    start: Number.POSITIVE_INFINITY,
    startHold: Number.POSITIVE_INFINITY,
    tickHold: Number.POSITIVE_INFINITY,
    listHold: Number.POSITIVE_INFINITY,
  };
  const { workspaceId } = store;
  for (let run = 0; run < RUNS; run += 1) {
    // Every run needs a new engine, since it measures a start and the first listing after it. The
    // store on disk is shared by the runs.
    const engine = engineOn(store);
    const start = await watched(() => engine.startup.run());
    const { recovery, requestFollowUp } = engine;
    // Both jobs run together here, so the hold that is measured covers the two combined.
    const tick = await watched(() =>
      Promise.all([recovery.recoverActiveSessions(), requestFollowUp.syncMergeRequests()]),
    );
    const list = await watched(() => engine.actions.emitWithReturn('digitalEmployee:listWorkItems', { workspaceId }));
    engine.stop();
    best.listHold = Math.min(best.listHold, list.longestHold);
    best.start = Math.min(best.start, start.took);
    best.startHold = Math.min(best.startHold, start.longestHold);
    best.tickHold = Math.min(best.tickHold, tick.longestHold);
  }
  return best;
}

/**
 * Returns how long the work took and the longest delay of the event loop meanwhile, both in
 * milliseconds.
 */
async function watched(work: () => Promise<unknown>) {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  // The monitor needs one turn of the event loop before it counts, also after a reset.
  await pause(20);
  delays.reset();
  await pause(5);
  const began = performance.now();
  await work();
  const took = performance.now() - began;
  // A delay is recorded when the monitor's timer next fires. If the work blocks the loop right up
  // to its end, that happens after it, so without this pause the last hold would be lost.
  await pause(5);
  delays.disable();
  // The monitor counts in nanoseconds: 12,500,000 becomes 12.5 ms.
  return { took, longestHold: delays.max / 1e6 };
}

/**
 * Measures how fast the host answers a page while a session streams: an employee's session, compared with one of the
 * user's.
 */
async function answerTimes() {
  const [cloud, model, home] = [await RunningCloud.start(), await startScriptedProvider(), new TestHome()];
  await giveHubKey(home, cloud);
  const program = await RunningProgram.start({ home, cloud });
  try {
    await program.signIn();
    await selectOwnModel(program, model.url);
    await new WorkWindow(program).reload();
    const agent = new PageAgent(program);
    const workspace = await agent.addWorkspace(home.makeFolder('project'), 'allow');

    // Creates and starts a new work item each time, then subscribes the page to its session, so
    // that the events of the answer reach the page while it asks.
    const employee = async () => {
      const input = { workspaceId: workspace.id, type: 'bug', title: 'Work', deliveryMode: 'RESEARCH' } as const;
      const created = await program.request('digitalEmployee:createWorkItem', { input });
      const item = { id: String(created.data?.item.id), workspaceId: workspace.id };
      const { data, msg } = await program.request('digitalEmployee:startWorkItem', item);
      if (!data) throw new Error(msg);
      await new PageSession(program, workspace.id, data.session.id).subscribe();
    };
    const user = async () => (await agent.openSession(workspace)).prompt('Work');
    // The first run installs the employee's skills.
    await answersDuring(program, model, employee);
    const times = { ours: [] as number[], bare: [] as number[] };
    // The two kinds of run alternate, so a machine that slows down over time affects both sides
    // alike.
    for (let run = 0; run < RUNS; run += 1) {
      times.ours.push(...(await answersDuring(program, model, employee)));
      times.bare.push(...(await answersDuring(program, model, user)));
    }
    return { ours: median(times.ours), bare: median(times.bare), unit: 'ms' };
  } finally {
    // The program goes first, because it uses the cloud, the model and the home folder that are
    // closed after it.
    await program.stop();
    await Promise.all([cloud.stop(), model.close(), home.remove()]);
  }
}

async function answersDuring(program: RunningProgram, model: ScriptedProvider, begin: () => Promise<void>) {
  // Shared with the waits of the queued tokens. Once it is true, the remaining tokens follow
  // without a pause, so nobody sits through the rest of the 20 seconds.
  let isMeasured = false;
  const wait = async () => {
    if (!isMeasured) await pause(TOKEN_INTERVAL_MS);
  };
  const tokens = Array.from({ length: TOKENS }, (_, index): Step[] => [{ text: `word ${index} ` }, { wait }]);
  model.reply(tokens.flat());
  await begin();
  // Without this wait, the first questions could reach a host that is not streaming yet.
  await until('the answer to begin', () => model.open > 0);
  const times = await program.page.evaluate<number[]>(ASK_HOST);
  if (model.open === 0) throw new Error('The answer has ended before the last measurement.');
  isMeasured = true;
  // The next run must start with no answer open, or its own wait for the beginning would be met by
  // this one.
  await until('the answer to end', () => model.open === 0);
  return times;
}
