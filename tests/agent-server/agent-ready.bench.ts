/*
 * Measures three delays that the host adds, each against a bare counterpart: a start with a silent
 * cloud against one with a quick cloud, a sign-in against the plain start of a server, and an
 * event through the host against the same event directly from the server. The measurements share
 * one cloud and one home and run in sequence. The first one leaves a signed-in home behind, and
 * the other two share one program, which is stopped before the cloud and the home go.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import type { HostBridge } from '@velmor/shared/actions/page-bridge';
import { startServer } from '../../platform/agent-server/testing/running-server.ts';
import { type Step, startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, percentile, ratio, surplus } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';

/**
 * Also the last digit of the phone numbers below, 0 to 8. From the eleventh start on, a number
 * would have twelve digits instead of eleven.
 */
const STARTS = 9;
const SESSIONS = 20;
/** The server joins tokens that come faster than one in 30 ms. At this pace each one is sent alone. */
const TOKEN_INTERVAL_MS = 40;
const LISTEN_MS = 5000;

declare const hostBridge: HostBridge;

export const title = 'The host keeps the agent ready';

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const home = new TestHome();
  try {
    yield await windowWithSlowCloud(cloud, home);
    const program = await RunningProgram.start({ home, cloud });
    try {
      yield await signInToReady(program, cloud);
      yield* eventDelay(program);
    } finally {
      await program.stop();
    }
  } finally {
    await Promise.all([cloud.stop(), home.remove()]);
  }
}

/**
 * When a signed-in user starts the program, it asks the cloud for several things. The window must not wait for any of
 * them.
 */
async function windowWithSlowCloud(cloud: RunningCloud, home: TestHome): Promise<Figure> {
  // This run is not timed. It leaves a signed-in user in the home, which the later starts find
  // there.
  const first = await RunningProgram.start({ home, cloud });
  await first.signIn();
  await first.stop();
  const timeStart = async () => {
    // Processes that are still ending would compete with the next start and use the same home.
    await until('the last start to end', () => home.processes().length === 0);
    const began = performance.now();
    const program = await RunningProgram.start({ home, cloud });
    const took = performance.now() - began;
    await program.stop();
    return took;
  };
  const [ours, bare]: [number[], number[]] = [[], []];
  // The two kinds alternate, so a machine that gets slower on the way affects both medians alike.
  for (let start = 0; start < STARTS; start++) {
    bare.push(await timeStart());
    // Requests get no answer at all, instead of an error that the program could handle quickly.
    // The fault is lifted again before the next bare start.
    await cloud.control('POST', 'fault', { path: '/*', hang: true, times: 1000 });
    ours.push(await timeStart());
    await cloud.control('DELETE', 'fault');
  }
  const pair = { ours: median(ours), bare: median(bare), unit: 'ms' };
  // If the quick cloud gives 1000 ms, the silent one may take up to 1100 ms.
  return ratio('window with a silent cloud, against a quick one', pair, { atMost: 1.1 });
}

/** As at the first sign-in: a server without a key is running and has to be replaced. */
async function signInToReady(program: RunningProgram, cloud: RunningCloud): Promise<Figure> {
  const server = await startServer();
  const [ours, bare]: [number[], number[]] = [[], []];
  try {
    for (let start = 0; start < STARTS; start++) {
      await program.request('logout');
      await new PageAgent(program).ensureStarted();
      const phone = `1390000000${start}`;
      await program.request('getVerifyCode', { phone });
      // The code is fetched before the page starts its clock, so the time spent waiting for it
      // does not count.
      ours.push(await program.page.evaluate(timeSignIn, { phone, code: await cloud.codeFor(phone) }));

      await server.stop();
      const began = performance.now();
      await server.start();
      bare.push(performance.now() - began);
    }
  } finally {
    await server.dispose();
  }
  const pair = { ours: median(ours), bare: median(bare), unit: 'ms' };
  return ratio("sign-in to ready, against the server's bare start", pair, { atMost: 1.5 });
}

/** Runs in the page. */
async function timeSignIn(params: { phone: string; code: string }): Promise<number> {
  const began = performance.now();
  await hostBridge.requestToHost({ action: 'verifyCode', params });
  const [answer] = await hostBridge.requestToHost({ action: 'halden:ensureStarted' });
  // A failed start may answer sooner than a good one and would look like a fast result, so it ends
  // the measurement.
  if ((answer as { code: number }).code !== 0) throw new Error(JSON.stringify(answer));
  return performance.now() - began;
}

async function* eventDelay(program: RunningProgram): AsyncIterable<Figure> {
  const provider = await startScriptedProvider();
  try {
    const clock = {
      // A getter, so the text is made anew whenever it is read and carries the time at which the
      // provider sends it. Time origin plus elapsed time gives milliseconds since 1970, which the
      // page can compare with its own clock. The space keeps two numbers apart if tokens are
      // joined.
      get text() {
        return `${performance.timeOrigin + performance.now()} `;
      },
    };
    const token: Step[] = [{ wait: () => pause(TOKEN_INTERVAL_MS) }, clock];
    // At 40 ms a token, 10,000 of them last at least 400 seconds, so no session runs dry while the
    // page listens.
    provider.otherwise = Array.from({ length: 10_000 }, () => token).flat();
    await program.request('work:setOllamaConfig', { config: { enabled: true, baseUrl: provider.url, models: ['a'] } });
    await program.request('work:setSelectedModel', {
      model: { provider: 'ollama', model: 'ollama/a', displayName: '' },
    });

    const agent = new PageAgent(program);
    const workspace = await agent.defaultWorkspace();
    for (let count = 0; count < SESSIONS; count++) await (await agent.openSession(workspace)).prompt('Talk');
    // The load must be complete before the first age is noted.
    await until('every session to stream', () => provider.open === SESSIONS);
    const server = await agent.ensureStarted();
    // The function runs in the page and cannot see the constants of this module, so the listening
    // time is passed along.
    const { ours, bare } = await program.page.evaluate(timeEvents, { server, listenMs: LISTEN_MS });

    const at = (percent: number) => ({ ours: percentile(ours, percent), bare: percentile(bare, percent), unit: 'ms' });
    yield surplus(`event to the page, ${SESSIONS} sessions, median`, at(50), 5);
    yield surplus(`event to the page, ${SESSIONS} sessions, 99th percentile`, at(99), 20);
  } finally {
    await provider.close();
  }
}

/**
 * Runs in the page. Compares the age of the same tokens when they come through the host and directly from the server.
 */
async function timeEvents({ server, listenMs }: { server: ServiceConnectionInfo; listenMs: number }) {
  const ages = { ours: [] as number[], bare: [] as number[] };
  const note = (list: number[], event: unknown) => {
    const delta = (event as { payload?: { properties?: { delta?: string } } }).payload?.properties?.delta;
    // A token with the text "1000.5 " that is seen at 1003.5 has an age of 3 ms. Events without a
    // delta have no time in them and are skipped.
    if (delta) list.push(performance.timeOrigin + performance.now() - Number.parseFloat(delta));
  };
  hostBridge.sendToWeb(({ action, params }) => action === 'sessionEvent' && note(ages.ours, params));

  const headers = { Authorization: `Bearer ${server.token}` };
  const { body } = await fetch(`${server.baseUrl}/zarn/global/event`, { headers });
  const end = performance.now() + listenMs;
  let rest = '';
  for await (const chunk of body?.pipeThrough(new TextDecoderStream()) ?? []) {
    // A chunk can end in the middle of an event. Events are separated by an empty line, so the
    // last piece may be incomplete and waits in "rest" for the next chunk.
    const blocks = (rest + chunk).split('\n\n');
    rest = blocks.pop() ?? '';
    // Drops the field name in front of the JSON.
    for (const block of blocks) note(ages.bare, JSON.parse(block.slice(block.indexOf('{'))));
    if (performance.now() > end) break;
  }
  return ages;
}
