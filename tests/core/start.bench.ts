/*
 * Measures how soon the program shows its login view, how long a request to its host takes and how
 * much memory it holds when idle, beside a bare Chromium window. Three sides take turns, and each
 * keeps its own home folder: the real program, the built pages in a bare window, and one line of
 * HTML. measure() collects the samples, drops the warm-up runs and yields medians in pairs. Both
 * samplers keep the same order: note the time, start, wait, read the memory, and only then run
 * scripts in the page.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { sendFile } from '../../platform/desktop-shell/channel/send-file.ts';
import { findChromium } from '../../platform/desktop-shell/chromium/chromium-process.ts';
import { ProtocolClient } from '../../platform/desktop-shell/chromium/protocol-client.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { HostProcess, RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';

/**
 * The samples that count. With the two warm-up runs, every side is started nine times.
 */
const RUNS = 7;
/** These runs create the profile and fill its caches. */
const WARM_UP_RUNS = 2;
/** The page's clock is too coarse for a single call. */
const CALLS = { rounds: 21, each: 50 };
/** The test driver connects only after the start, because it would slow it down. */
const SETTLE_MS = 3000;
/**
 * Given to three of the four figures; the comparison with our own pages in the bare window is
 * reported without it.
 */
const GOAL = { atMost: 1.5 };

/**
 * The bench reads the built pages from here, so they must have been built before it runs.
 */
const PAGES = fileURLToPath(new URL('../../packages/main/dist', import.meta.url));
/**
 * Goes in front of everything else in the head, so that both globals exist before the pages' own
 * scripts run. A request resolves at once to an empty list, and subscribing returns a function
 * that does nothing.
 */
const SILENT_BRIDGE = `<script>
  hostBridge = { requestToHost: async () => [], sendToHost() {}, sendToWeb() {}, requestToWeb() {} };
  rawChannels = { send() {}, on: () => () => {} };
</script>`;
/**
 * It needs the input, because PAINTED_AT gives a time only if the page has one.
 */
const ONE_LINE = 'data:text/html,<p>Sign in <input>';
/** When the largest element of the view was painted, as a time of day. */
const PAINTED_AT = `new Promise((resolve) => new PerformanceObserver((list) => {
  resolve(document.querySelector('input') ? performance.timeOrigin + list.getEntries().at(-1).startTime : NaN);
}).observe({ type: 'largest-contentful-paint', buffered: true }))`;

/**
 * The result of one run. The start is counted in milliseconds until the largest paint, and callMs
 * is the time of a single call.
 */
interface Sample {
  startMs: number;
  callMs: number;
  memoryMb: number;
}

export const title = 'The program against a bare Chromium window';

export async function* measure(): AsyncIterable<Figure> {
  const [cloud, display, pages] = await Promise.all([RunningCloud.start(), startTestDisplay(), servePages()]);
  const sides = {
    ours: new Side((home) => sampleOurs(home, cloud, display.name)),
    samePages: new Side((home) => sampleBare(home, pages.address, display.name)),
    oneLine: new Side((home) => sampleBare(home, ONE_LINE, display.name)),
  };
  try {
    // The sides alternate within a round, so a slow change in the machine's load reaches all three
    // alike. Nine rounds make 27 starts.
    for (let run = 0; run < WARM_UP_RUNS + RUNS; run += 1) for (const side of Object.values(sides)) await side.run();
  } finally {
    pages.stop();
    await Promise.all([cloud.stop(), ...Object.values(sides).map(({ home }) => home.remove())]);
    await display.stop();
  }
  const { ours, samePages, oneLine } = sides;
  const against = (bare: Side, name: keyof Sample, unit: string) => ({
    ours: ours.median(name),
    bare: bare.median(name),
    unit,
  });
  yield ratio('start to the login view, against one line of HTML', against(oneLine, 'startMs', 'ms'), GOAL);
  // Here both sides show the same pages, so this figure leaves out the cost of the pages
  // themselves.
  yield ratio('the same, against our pages in the bare window', against(samePages, 'startMs', 'ms'));
  yield ratio('a request to the host, against a binding call', against(oneLine, 'callMs', 'ms'), GOAL);
  yield ratio('idle memory, against one line and an empty Node.js', against(oneLine, 'memoryMb', 'MB'), GOAL);
}

/** One of the compared programs, with a home folder that it keeps between the runs. */
class Side {
  readonly home = new TestHome();
  private readonly samples: Sample[] = [];

  constructor(private readonly sample: (home: TestHome) => Promise<Sample>) {}

  /**
   * A sampler returns without waiting until its processes have gone. The next run starts in the
   * same home, so it must not meet a browser that still holds the profile.
   */
  async run(): Promise<void> {
    this.samples.push(await this.sample(this.home));
    await until('the processes of the run to end', () => this.home.processes().length === 0);
  }

  /**
   * Call it after all the runs: slice(2) leaves the last seven of nine samples.
   */
  median(name: keyof Sample): number {
    return median(this.samples.slice(WARM_UP_RUNS).map((sample) => sample[name]));
  }
}

async function sampleOurs(home: TestHome, cloud: RunningCloud, display: string): Promise<Sample> {
  // Taken before the host is spawned, so the start of Node.js counts as part of the program's
  // start.
  const startedAt = Date.now();
  const host = new HostProcess({ home, cloud, display, environment: { VELMOR_DEBUG_PORT: '0' } });
  await pause(SETTLE_MS);
  // Read before the driver attaches, so that its connection adds nothing to the figure.
  const memoryMb = memoryOf(host.process.pid);
  const program = await RunningProgram.attach(host, { home, cloud });
  try {
    // Both values are times of day in milliseconds, one from the page and one from this process,
    // so they can be subtracted. The observer is buffered and therefore still reports a paint from
    // before the driver connected.
    const startMs = (await program.page.evaluate<number>(PAINTED_AT)) - startedAt;
    const callMs = await program.page.evaluate<number>(timed(`hostBridge.requestToHost({ action: 'halden:getInfo' })`));
    return { startMs, callMs, memoryMb };
  } finally {
    await program.stop();
  }
}

async function sampleBare(home: TestHome, address: string, display: string): Promise<Sample> {
  const env = { ...home.environment(), DISPLAY: display };
  // The variable may hold several switches separated by spaces; match() gives null if it is unset
  // or blank, hence the empty list.
  const switches = [
    ...(process.env.VELMOR_CHROMIUM_FLAGS?.match(/\S+/g) ?? []),
    '--no-first-run',
    '--remote-debugging-pipe',
    `--user-data-dir=${join(home.folder, 'profile')}`,
    `--app=${address}`,
  ];
  // An idle Node.js stands for the host in the memory figure. Its open stdin keeps it alive until
  // the end of the sample.
  const node = spawn(process.execPath, ['-e', 'process.stdin.resume()'], { env });
  await once(node, 'spawn');
  // The clock starts once Node.js has been spawned, so the bare side is charged for the browser
  // alone.
  const startedAt = Date.now();
  const browser = spawn(findChromium(), switches, { env, stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });
  // With the pipe switch, Chromium reads commands from descriptor 3 and writes answers to
  // descriptor 4, so this side writes to 3 and reads from 4.
  const client = new ProtocolClient(browser.stdio[4] as Readable, browser.stdio[3] as Writable);
  try {
    await pause(SETTLE_MS);
    const memoryMb = memoryOf(browser.pid) + memoryOf(node.pid);
    const { targetInfos } = await client.browser.send('Target.getTargets');
    const session = await client.attach(targetInfos.find(({ type }) => type === 'page')?.targetId ?? '');
    // Both scripts return promises; awaitPromise makes the answer carry the resolved number.
    const evaluate = async (expression: string): Promise<number> =>
      (await session.send('Runtime.evaluate', { expression, awaitPromise: true })).result.value;
    const startMs = (await evaluate(PAINTED_AT)) - startedAt;

    await session.send('Runtime.addBinding', { name: 'call' });
    // A binding call returns nothing to the page. This handler completes the round trip by calling
    // the resolve function that the page stored in window.answer. The calls run one after another,
    // so a single slot is enough.
    session.on('Runtime.bindingCalled', () => session.post('Runtime.evaluate', { expression: 'answer()' }));
    const callMs = await evaluate(timed(`new Promise((resolve) => { window.answer = resolve; call('') })`));
    return { startMs, callMs, memoryMb };
  } finally {
    client.close();
    node.stdin.end();
  }
}

/** A script that returns the median time of a call over many rounds. */
function timed(call: string): string {
  // A round awaits 50 calls in sequence and divides by 50, so a clock step of 0.1 ms shrinks to
  // 0.002 ms per call. Of the 21 sorted rounds, index 21 >> 1 = 10 is the middle one.
  return `(async () => {
    const times = [];
    while (times.length < ${CALLS.rounds}) {
      const start = performance.now();
      for (let count = 0; count < ${CALLS.each}; count += 1) await ${call};
      times.push((performance.now() - start) / ${CALLS.each});
    }
    return times.sort((a, b) => a - b)[times.length >> 1];
  })()`;
}

/**
 * The memory of a process and all its descendants in MB. Shared pages are divided between the processes that use them.
 */
function memoryOf(pid: number | undefined): number {
  const read = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8');
  // The kernel gives the value in kB: 51200 becomes 50 MB.
  const own = Number(/^Pss:\s+(\d+)/m.exec(read('smaps_rollup'))?.[1]) / 1024;
  // Linux lists children under the thread that created them, so every thread has to be asked, not
  // just the main one.
  const children = readdirSync(`/proc/${pid}/task`).flatMap(
    (task) => read(`task/${task}/children`).match(/\d+/g) ?? [],
  );
  return children.reduce((sum, child) => sum + memoryOf(Number(child)), own);
}

/** Serves the built pages with a bridge that never answers, so that they show the login view. */
async function servePages(): Promise<{ address: string; stop(): void }> {
  const document = readFileSync(join(PAGES, 'index.html'), 'utf8').replace('<head>', `<head>${SILENT_BRIDGE}`);
  const server = createServer((request, response) => {
    if (request.url === '/index.html') {
      response.writeHead(200, { 'Content-Type': 'text/html' }).end(document);
      return;
    }
    // The server keeps its port for the whole bench, so files cached in the warm-up runs can be
    // reused in the later ones.
    const headers = { 'Cache-Control': 'max-age=3600' };
    sendFile(request, response, join(PAGES, request.url ?? ''), headers).catch(() => response.destroy());
  });
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/index.html`,
    stop: () => server.close(),
  };
}
