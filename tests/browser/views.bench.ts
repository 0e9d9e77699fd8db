/*
 * Measures how much processor time the page views of the running program take, and how long a
 * click needs to show as a picture. The views are put on a stage element in the program's own
 * window. For the load, the ticks of the whole process tree are read before and after a pause. For
 * the clicks, a stopwatch script watches the pictures that are handed to a canvas, and the same
 * page without a view gives the time to compare with.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { type Figure, median, surplus } from '../../scripts/figure.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';

const CLICKS = 11;
/** Longer than a view keeps its full frame rate after a click. */
const BETWEEN_CLICKS_MS = 1300;
/**
 * Keeps the work of loading the views out of the sample that follows.
 */
const SETTLE_MS = 5000;
const SAMPLE_MS = 6000;
const TICKS_PER_SECOND = 100;
/** The size of the browser page in the side panel of a new window. */
const PLACE = 'position: fixed; z-index: 9999; top: 0; left: 0; width: 420px; height: 700px';

/**
 * Has single quotes only, because it is placed in an attribute with double quotes. The strip
 * starts blue, so the first click makes it red and the second blue again.
 */
const FLIP = `this.style.background = this.style.background === 'red' ? 'blue' : 'red'`;
/**
 * The strip is 100 pixels high, so it holds both the pointer at 50, 50 and the point at 20, 20
 * whose colour the stopwatch reads.
 */
const STILL = `<body style="margin: 0"><div style="height: 100px; background: blue" onmousedown="${FLIP}"></div>
  ${'<p>A line of text, so that the picture is that of a real page.</p>'.repeat(12)}`;
/**
 * The spinner starts at 120 pixels, below the strip, so it causes new frames without changing the
 * colour that is read.
 */
const SPINNING = `${STILL}<style>@keyframes spin { to { rotate: 360deg } }</style>
  <div style="position: fixed; top: 120px; right: 20px; width: 24px; height: 24px; border: 3px solid; border-top-color: red; border-radius: 50%; animation: spin 1s linear infinite"></div>`;

/** Makes `nextClick()` return the time from a click to the frame with the other colour. */
const STOPWATCH = `{
  let shown = () => {};
  let wasRed = false;
  const { prototype } = ImageBitmapRenderingContext;
  const { transferFromImageBitmap } = prototype;
  const probe = new OffscreenCanvas(1, 1).getContext('2d');
  prototype.transferFromImageBitmap = function (picture) {
    probe.drawImage(picture, -20, -20);
    const isRed = probe.getImageData(0, 0, 1, 1).data[0] > 128;
    transferFromImageBitmap.call(this, picture);
    if (isRed !== wasRed) shown();
    wasRed = isRed;
  };
  window.nextClick = () => new Promise((resolve) => addEventListener('mousedown', ({ timeStamp, target }) => {
    shown = () => requestAnimationFrame(() => resolve(performance.now() - timeStamp));
    if (target.localName !== 'page-view') shown();
  }, { once: true }));
}`;

export const title = 'The views of the built-in browser';

export async function* measure(): AsyncIterable<Figure> {
  const [cloud, display] = await Promise.all([RunningCloud.start(), startTestDisplay()]);
  const home = new TestHome();
  const program = await RunningProgram.start({ home, cloud, display: display.name });
  try {
    const { page } = program;
    await program.signIn();
    await new PageAgent(program).ensureStarted();
    await new WorkWindow(program).reload();
    // The id makes the element available to the later scripts as the global variable stage.
    await page.evaluate(`document.body.insertAdjacentHTML('beforeend', '<div id="stage" style="${PLACE}"></div>')`);
    const cores = () => coresOf(program.host.process.pid ?? 0);

    await showViews(page, [STILL], 'visible');
    yield load('a visible page that stands still, with the whole program', await cores());
    await showViews(page, [SPINNING], 'visible');
    yield load('a visible spinner', await cores(), 0.5);
    await showViews(page, Array(8).fill(SPINNING), 'hidden');
    yield load('eight hidden spinners', await cores(), 0.15);

    // Comes after the loads are measured, because from here on the window reads a pixel back from
    // each picture it transfers.
    await page.evaluate(STOPWATCH);
    // Without a view the click hits the strip itself, so the stopwatch does not wait for a picture
    // but stops at the next animation frame.
    await page.evaluate(`stage.innerHTML = ${JSON.stringify(STILL)}`);
    const bare = await clickToPicture(page);
    for (const [name, content] of Object.entries({ 'a still page': STILL, 'a page with a spinner': SPINNING })) {
      // A new view is blue again while the last one ended red after 11 clicks. The change may call
      // the old callback, which does no harm, as its promise is already resolved.
      await showViews(page, [content], 'visible');
      const pair = { ours: await clickToPicture(page), bare, unit: 'ms' };
      yield surplus(`click to picture on ${name}`, pair, 50);
    }
  } finally {
    await program.stop();
    await Promise.all([cloud.stop(), home.remove(), display.stop()]);
  }
}

async function showViews(page: Page, contents: string[], visibility: 'visible' | 'hidden'): Promise<void> {
  const addresses = contents.map((content) => `data:text/html,${encodeURIComponent(content)}`);
  // The value of the comma expression is the promise, so the call returns only when all the new
  // views have reported their page.
  await page.evaluate(`stage.replaceChildren(), Promise.all(${JSON.stringify(addresses)}.map((address) => {
    const view = document.createElement('page-view');
    view.setAttribute('src', address);
    view.style.cssText = 'position: absolute; inset: 0; visibility: ${visibility}';
    stage.append(view);
    return new Promise((resolve) => view.addEventListener('dom-ready', resolve));
  }))`);
  await pause(SETTLE_MS);
}

async function clickToPicture(page: Page): Promise<number> {
  await page.mouse.move(50, 50);
  const times: number[] = [];
  while (times.length < CLICKS) {
    await pause(BETWEEN_CLICKS_MS);
    // Without void, evaluate would wait for the promise, and so for a click that comes only after
    // it.
    await page.evaluate('void (window.time = nextClick())');
    await page.mouse.down();
    // Waits for the picture. The time is taken in the page, so the way between test and page does
    // not count.
    times.push(await page.evaluate<number>('time'));
    await page.mouse.up();
  }
  return median(times);
}

function load(name: string, cores: number, atMost?: number): Figure {
  // Without a limit the figure is only reported and has no goal to meet.
  const goal = atMost === undefined ? undefined : { text: `at most ${atMost}`, met: cores <= atMost };
  return { name, result: `${cores.toFixed(2)} cores`, detail: 'all processes of the program', goal };
}

async function coresOf(pid: number): Promise<number> {
  const before = ticksOf(pid);
  await pause(SAMPLE_MS);
  // For example, 300 ticks are 3 seconds of processor time, which over 6 seconds makes 0.5 cores.
  return (ticksOf(pid) - before) / TICKS_PER_SECOND / (SAMPLE_MS / 1000);
}

/** The processor time of a process and all its descendants, including those that have ended. */
function ticksOf(pid: number): number {
  const read = (name: string) => readFileSync(`/proc/${pid}/${name}`, 'utf8');
  // The name of the program stands in brackets and can hold spaces, so everything up to the last
  // closing bracket is cut off first. Entries 11 to 14 of the rest are the user and system time of
  // the process, then those of its ended children that it has waited for.
  const times = read('stat')
    .replace(/^.*\) /s, '')
    .split(' ')
    .slice(11, 15);
  // The system lists a child under the thread that started it, so all threads are asked.
  const children = readdirSync(`/proc/${pid}/task`).flatMap(
    (task) => read(`task/${task}/children`).match(/\d+/g) ?? [],
  );
  return [...times.map(Number), ...children.map((child) => ticksOf(Number(child)))].reduce((sum, ticks) => sum + ticks);
}
