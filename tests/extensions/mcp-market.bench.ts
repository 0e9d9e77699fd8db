import type { Page } from 'playwright-core';
import { mcpVersion } from '../../platform/cloud/hub/package-formats.ts';
import { publication } from '../../platform/cloud/testing/invalid-packages.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, percentile } from '../../scripts/figure.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { giveHubKey } from './testing/market-user.ts';
import { McpTab } from './testing/mcp-tab.ts';

const ENTRIES = 1000;
const TWO_FRAMES_MS = 2000 / 60;
/** From all entries to a single one and back, so that keys keep, replace, remove and add rows. */
const KEYS = [...'server-999', ...Array<string>(10).fill('Backspace')];

export const title = 'The MCP market with 1,000 entries loaded';

export async function* measure(): AsyncIterable<Figure> {
  const cloud = await RunningCloud.start();
  const home = new TestHome();
  try {
    await giveHubKey(home, cloud);
    for (let number = 0; number < ENTRIES; number++) {
      const slug = `server-${number}`;
      const listing = { slug, name: `服务 ${number}`, description: '读取日程、预订会议室、整理会议纪要。'.repeat(3) };
      await cloud.control('POST', 'hub', { ...publication('mcp', mcpVersion('1.0.0', slug, {})), ...listing });
    }
    const program = await RunningProgram.start({ home, cloud });
    try {
      yield await timeKeys(program);
    } finally {
      await program.stop();
    }
  } finally {
    await Promise.all([cloud.stop(), home.remove()]);
  }
}

async function timeKeys(program: RunningProgram): Promise<Figure> {
  const { page } = program;
  const tab = new McpTab(page);
  await program.signIn();
  await new PageAgent(program).ensureStarted();
  await new WorkWindow(program).reload();
  await tab.open();
  const search = tab.market.getByLabel('搜索 Ostrel MCP');
  const refresh = tab.button('刷新', tab.market);
  // With a short list, the button for the next page does not move.
  await search.fill(`server-${ENTRIES - 1}`);
  await refresh.click({ trial: true });
  while (await tab.button('加载更多').isVisible()) {
    await tab.button('加载更多').click();
    await refresh.click({ trial: true });
  }
  await tab.button(`安装 服务 ${ENTRIES - 1}`).waitFor();
  await search.fill('');
  // The first key must not include the time to render the full list again.
  await refresh.click({ trial: true });

  const processorTime = await pageProcessorClock(page);
  const times: number[] = [];
  const work: number[] = [];
  for (const key of KEYS) {
    const timing = await page.evaluateHandle<{ done: Promise<number> }>(TIME_NEXT_KEY);
    const before = await processorTime();
    await page.keyboard.press(key);
    times.push(await timing.evaluate(({ done }) => done));
    work.push((await processorTime()) - before);
  }
  const slowest = percentile(times, 100);
  return {
    name: 'a key in the search, until the filtered list is drawn',
    result: `${slowest.toFixed(0)} ms`,
    detail:
      `the slowest of ${times.length}; median ${median(times).toFixed(0)} ms; ` +
      `the page's processor time at most ${percentile(work, 100).toFixed(0)} ms, median ${median(work).toFixed(0)} ms`,
    goal: { text: 'at most two frames', met: slowest <= TWO_FRAMES_MS },
  };
}

/** The time in milliseconds that the page's main thread has worked. It hardly depends on other programs. */
async function pageProcessorClock(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN) * 1000;
  };
}

/** Runs in the page. The list is filtered in the render that the key causes, so the next frame shows the result. */
const TIME_NEXT_KEY = `({
  done: new Promise((resolve) => addEventListener('keydown', async ({ timeStamp }) => {
    await new Promise((typed) => addEventListener('input', typed, { once: true }));
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    resolve(performance.now() - timeStamp);
  }, { once: true })),
})`;
