/*
 * Times a snapshot and a click made through the tool server against the same work done directly in
 * a Chromium started by playwright-core, and yields a ratio for each comparison. Both sides load
 * one local page. The order of the setup matters: the tool server is started with variables read
 * from the running agent server, so the program, its agent and the browser runtime come first. A
 * comparison alternates the two sides and sets their medians against each other.
 */
import { chromium } from 'playwright-core';
import { BrowserTools } from '../../packages/main/browser/testing/browser-tools.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { findChromium } from '../../platform/desktop-shell/chromium/chromium-process.ts';
import { type Figure, median, ratio } from '../../scripts/figure.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { makeBrowserRuntime } from './testing/browser-runtime.ts';
import { gatewayVariablesOf } from './testing/gateway-variables.ts';
import { startLocalSite } from './testing/local-site.ts';

/**
 * Also the number of clicks that our page has counted at the end, since a round clicks it once.
 */
const ROUNDS = 41;
const ROWS = 60;

export const title = "The agent's browser tools, through the tool server";

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const home = new TestHome();
  const site = await startLocalSite({ '/': ordersPage() });
  const bareBrowser = await chromium.launch({ executablePath: findChromium() });
  const program = await RunningProgram.start({ home, cloud });
  try {
    await program.signIn();
    await new PageAgent(program).ensureStarted();
    await new WorkWindow(program).reload();
    const workspacePath = home.makeFolder('site');
    await makeBrowserRuntime(program, workspacePath);
    const tools = await BrowserTools.start(gatewayVariablesOf(home), workspacePath);
    const ours = await tools.open(site.origin);
    const bare = await bareBrowser.newPage({ viewport: { width: 1280, height: 720 } });
    await bare.goto(site.origin);

    yield await compare(
      `snapshot of a table with ${ROWS} rows, against playwright-core`,
      () => ours.snapshot(),
      () => bare.ariaSnapshot({ mode: 'ai' }),
    );
    // A snapshot spends most of its time in the browser engine, while playwright-core computes its outline in the page.
    const session = await bare.context().newCDPSession(bare);
    yield await compare(
      'snapshot, against the bare accessibility tree',
      () => ours.snapshot(),
      () => session.send('Accessibility.getFullAXTree'),
    );
    yield await compare(
      'click, against playwright-core',
      () => ours.click('button "Count"'),
      () => bare.click('#count'),
    );
    // Shows that all 41 clicks reached the page, so that the times are those of clicks that really
    // happened.
    await ours.waitFor(`Clicks: ${ROUNDS}`);
    await tools.client.close();
  } finally {
    site.close();
    // The program stops before the cloud and the home folder that it works with.
    await Promise.all([program.stop(), bareBrowser.close()]);
    await Promise.all([cloud.stop(), home.remove()]);
  }
}

/** Alternates between the two, so that other load on the machine affects both alike. */
async function compare(name: string, ours: () => Promise<unknown>, bare: () => Promise<unknown>): Promise<Figure> {
  const times = { ours: [] as number[], bare: [] as number[] };
  for (let round = 0; round < ROUNDS; round++) {
    // The two calls never overlap, so neither slows the other down.
    times.ours.push(await timeOf(ours));
    times.bare.push(await timeOf(bare));
  }
  const pair = { ours: median(times.ours), bare: median(times.bare), unit: 'ms' };
  // Medians of 30 ms for ours and 20 ms for the bare browser make a ratio of 1.5, which is just
  // the limit.
  return ratio(name, pair, { atMost: 1.5 });
}

async function timeOf(step: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await step();
  return performance.now() - began;
}

function ordersPage(): string {
  // The parser ends a cell at the next cell and a row at the next row, so no end tags are needed.
  const row = (at: number) =>
    `<tr><td><a href="#${at}">Order ${at}</a><td>A customer<td><input aria-label="Amount" value="${at}"><td><button>Edit</button>`;
  // The script reaches the paragraph by its id as a global variable. The counter is raised before
  // it is shown, so the first click gives 1.
  return `<title>Orders</title><h1>Orders</h1><p id="said"></p>
    <button id="count" onclick="said.textContent = 'Clicks: ' + ++clicks">Count</button><script>clicks = 0</script>
    <table><tr><th>Order<th>Customer<th>Amount<th>Action${Array.from({ length: ROWS }, (_, at) => row(at)).join('')}</table>`;
}
