/*
 * Measures how long the conversation takes to start, to paint a typed key during a streamed
 * answer, and how its memory grows over many session switches. Start and key times are set against
 * a bare browser window with one editable element, which shows what the browser and machine cost
 * by themselves. Each measurement starts its own program or window on a kept profile and waits for
 * its processes to end, so that two never share a profile. Figures are yielded as soon as they are
 * known.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import {
  type ScriptedProvider,
  type Step,
  startScriptedProvider,
} from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { findChromium } from '../../platform/desktop-shell/chromium/chromium-process.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { type Figure, median, percentile, ratio } from '../../scripts/figure.ts';
import { until } from '../../shared/testing/until.ts';
import { HostProcess, type ProgramOptions, RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { ConversationView } from './testing/conversation-view.ts';
import { selectOwnModel } from './testing/own-model.ts';

const STARTS = 5;
/** These starts fill the caches of both profiles. */
const WARM_UP_STARTS = 2;
/** The test driver connects only after the start, because it would slow it down. */
const SETTLE_MS = 4000;
const KEYS = 200;
const TOKEN_INTERVAL_MS = 10;
const FRAME_MS = 16;

/**
 * The baseline has a paragraph, which is its largest text, and an editor that takes the focus by
 * itself, so the same start measurement works on it as on our window.
 */
const BARE_PAGE = 'data:text/html,<p>Describe your task</p><div contenteditable=true autofocus></div>';
const ANSWER = `## Margins by region

The **east** fell by 2.4 points, mostly through *express* freight; see \`margin.py\` and $m = 1 - c/r$.

| region | revenue | margin |
| --- | ---: | ---: |
| East | 4,286 | 31.8 % |
| South | 3,152 | 35.1 % |

\`\`\`python
cost = df["cost"] + df["freight"]
\`\`\`

- Promotions went deeper.
- Freight is counted now.

`;

/**
 * When the largest text was painted, as a time of day. In our window that is the welcome text, which appears with the
 * composer. On a slow machine the last entry may still belong to the start view, which has been removed.
 */
const EDITOR_PAINTED_AT = `new Promise((resolve, reject) => {
  new PerformanceObserver((list) => {
    const { element, startTime } = list.getEntries().at(-1);
    if (element?.isConnected) resolve(performance.timeOrigin + startTime);
  }).observe({ type: 'largest-contentful-paint', buffered: true });
  setTimeout(() => reject(new Error('The largest text is not the one beside the editor.')), 20_000);
})`;

/** Measures from the browser's receipt of each key to the first task after the next frame. */
const WATCH_KEYS = `keyTimes = [];
addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => {
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => keyTimes.push(performance.now() - timeStamp);
  port2.postMessage(null);
}), true)`;

/** An idle page paints a key at once, but a page that changes all the time has to wait for its next frame. */
const CHANGE_TEXT = `setInterval(() => (document.querySelector('p').textContent = Date.now()), ${TOKEN_INTERVAL_MS})`;

export const title = 'The conversation';

/**
 * Signing in and choosing the model happen once in a program of their own. The later programs use
 * the same home and find both done. Each step awaits the one before it, because parallel
 * measurements would slow each other down.
 */
export async function* measure(): AsyncIterable<Figure> {
  const [cloud, display, model] = await Promise.all([
    RunningCloud.start(),
    startTestDisplay(),
    startScriptedProvider(),
  ]);
  // The two kinds of window have separate homes, so neither start uses the other's cache.
  const [home, bareHome] = [new TestHome(), new TestHome()];
  const options = { home, cloud, display: display.name };
  const inBareWindow = <Result>(use: (page: Page, startedAt: number) => Promise<Result>) =>
    withBareWindow(bareHome, display.name, use);
  try {
    await withProgram(options, async (program) => {
      await program.signIn();
      await selectOwnModel(program, model.url);
      await new WorkWindow(program).reload();
    });

    const starts = { ours: [] as number[], bare: [] as number[] };
    // Waits for the focus first, so a start without a usable composer never yields a time. The
    // result is still the moment of painting. Both times are times of day, so the start noted here
    // and the paint noted in the page can be subtracted.
    const startTime = async (page: Page, startedAt: number) => {
      await page.locator('[contenteditable]:focus').waitFor();
      return (await page.evaluate<number>(EDITOR_PAINTED_AT)) - startedAt;
    };
    // Counts from −2 to 4, which makes seven rounds. The two negative ones are thrown away and
    // five are kept. Ours and the bare window take turns, so a change in the machine's load
    // reaches both.
    for (let run = -WARM_UP_STARTS; run < STARTS; run += 1) {
      const ours = await withProgram(options, ({ page }, startedAt) => startTime(page, startedAt));
      const bare = await inBareWindow(startTime);
      if (run < 0) continue;
      starts.ours.push(ours);
      starts.bare.push(bare);
    }
    const start = { ours: median(starts.ours), bare: median(starts.bare), unit: 'ms' };
    yield ratio('start to a composer that takes keys, against bare', start, { atMost: 2.5 });

    const bareKeys = await inBareWindow(keyTimes);
    // The timer starts before the keys and goes on changing the paragraph while they are pressed.
    const busyBareKeys = await inBareWindow((page) => page.evaluate(CHANGE_TEXT).then(() => keyTimes(page)));
    const ourKeys = await withProgram(options, ({ page }) => keyTimesWhileStreaming(page, model));
    // The ratio for the slowest keys uses the still window, and the last one passes the busy
    // window instead.
    const keys = (percent: number, bare = bareKeys) => ({
      ours: percentile(ourKeys, percent),
      bare: percentile(bare, percent),
      unit: 'ms',
    });
    const middleKey = keys(50);
    yield {
      name: 'key to paint while an answer streams',
      result: `${middleKey.ours.toFixed(1)} ms`,
      detail: `${middleKey.bare.toFixed(1)} ms in a bare window`,
      goal: { text: `at most ${FRAME_MS} ms`, met: middleKey.ours <= FRAME_MS },
    };
    yield ratio('the same for the slowest key in twenty', keys(95));
    yield ratio('the middle key, against bare with changing text', keys(50, busyBareKeys));

    const heap = await withProgram(options, ({ page }) => heapAfterSwitches(page, model));
    yield ratio('page heap after 200 switches, against after 20', heap, { atMost: 1.1 });
  } finally {
    await Promise.all([cloud.stop(), model.close(), home.remove(), bareHome.remove()]);
    await display.stop();
  }
}

/**
 * Returns the delay of each key in milliseconds. The page must have its editor focused before the
 * call. The list is created anew, so a call reports its own keys.
 */
async function keyTimes(page: Page): Promise<number[]> {
  await page.evaluate(WATCH_KEYS);
  // Every sixth key is a space, which makes words of five letters. The pauses run from 50 to 66
  // ms, for example 50, 57, 64 and 54 for the first four keys. This also leaves the last key time
  // to be recorded before the list is read.
  for (let key = 0; key < KEYS; key += 1) {
    await page.keyboard.press(key % 6 === 5 ? 'Space' : 'a');
    // The pauses vary, so that the keys are pressed at all moments of a frame.
    await pause(50 + ((key * 7) % 17));
  }
  return page.evaluate<number[]>('keyTimes');
}

async function keyTimesWhileStreaming(page: Page, model: ScriptedProvider): Promise<number[]> {
  const view = new ConversationView(page);
  // The pattern takes up to four characters at a time and includes line breaks, which a dot would
  // leave out and so spoil the table and the code block.
  const tokens = ANSWER.repeat(150).match(/[\s\S]{1,4}/g) ?? [];
  model.reply(tokens.flatMap((text): Step[] => [{ text }, { wait: () => pause(TOKEN_INTERVAL_MS) }]));
  await view.start('A long answer');
  // The first repetition is complete here, so all kinds of markup have been shown before the first
  // key.
  await view.says('Freight is counted now.');
  await view.editor.click();
  const times = await keyTimes(page);
  // This fails if the answer has ended before the last key.
  await view.button('停止').click();
  return times;
}

async function heapAfterSwitches(page: Page, model: ScriptedProvider) {
  const view = new ConversationView(page);
  const titles = ['North', 'South', 'West'];
  for (const name of titles) {
    model.reply(`${ANSWER.repeat(5)}End of ${name}.`);
    await view.start(name);
    await view.says(`End of ${name}.`);
  }
  const debug = await page.context().newCDPSession(page);
  let switches = 0;
  // The count is a total and not a number of further switches. The second call goes on from 20 and
  // makes 180 more in the same page, so both readings belong to one growing history.
  const heapAfter = async (count: number) => {
    for (; switches < count; switches += 1) {
      // The titles take turns, North, South, West and North again. West was created last and is
      // open at the start, so even the first click changes the session.
      const name = titles[switches % titles.length] ?? '';
      await view.sessionRow(name).click();
      await view.says(`End of ${name}.`);
    }
    // Exclude what the test driver has recorded from the page's memory.
    await page.evaluate('heardFromHost.length = 0');
    await debug.send('Runtime.discardConsoleEntries');
    // Garbage is collected before the reading, so the figure holds what is still referenced. The
    // size comes in bytes and is divided into MB, so 52,428,800 become 50.
    await debug.send('HeapProfiler.collectGarbage');
    return (await debug.send('Runtime.getHeapUsage')).usedSize / 2 ** 20;
  };
  // The reading after 20 switches takes the place of the bare window in the ratio. At 1.1, a heap
  // of 50 MB may grow to 55 MB.
  const bare = await heapAfter(20);
  return { bare, ours: await heapAfter(200), unit: 'MB' };
}

async function withProgram<Result>(
  options: ProgramOptions,
  use: (program: RunningProgram, startedAt: number) => Promise<Result>,
): Promise<Result> {
  // Taken before the process is created, so its whole start counts. The settling pause does not
  // add to the result, because the paint is read afterwards from the page's own record.
  const startedAt = Date.now();
  const host = new HostProcess({ ...options, environment: { VELMOR_DEBUG_PORT: '0' } });
  await pause(SETTLE_MS);
  const program = await RunningProgram.attach(host, options);
  try {
    // Accepts an input field or the focused composer, since the first program still has to sign
    // in.
    await program.page.locator('input, [role="textbox"][contenteditable]:focus').first().waitFor({ state: 'attached' });
    return await use(program, startedAt);
  } finally {
    await program.stop();
    // The next program uses the same home and must not meet processes of this one.
    await until('the program to end', () => options.home.processes().length === 0);
  }
}

async function withBareWindow<Result>(
  home: TestHome,
  display: string,
  use: (page: Page, startedAt: number) => Promise<Result>,
): Promise<Result> {
  const profile = home.makeFolder('profile');
  const portFile = join(profile, 'DevToolsActivePort');
  // The profile is used again, and a file from the previous window would name a port that is
  // closed by now.
  rmSync(portFile, { force: true });
  const switches = [
    ...(process.env.VELMOR_CHROMIUM_FLAGS?.match(/\S+/g) ?? []),
    '--no-first-run',
    '--remote-debugging-port=0',
    `--user-data-dir=${profile}`,
    `--app=${BARE_PAGE}`,
  ];
  const startedAt = Date.now();
  const window = spawn(findChromium(), switches, { env: { ...home.environment(), DISPLAY: display }, stdio: 'ignore' });
  try {
    await pause(SETTLE_MS);
    // The browser chooses a free port itself and writes it on the first line of the file, where
    // parsing stops. A file that is still empty gives NaN, which counts as not ready.
    const port = await until(
      'the debug port',
      () => existsSync(portFile) && Number.parseInt(readFileSync(portFile, 'utf8'), 10),
    );
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true });
    return await use(await until('the bare window', () => browser.contexts()[0]?.pages()[0]), startedAt);
  } finally {
    window.kill();
    await once(window, 'exit');
    await until('the bare window to end', () => home.processes().length === 0);
  }
}
