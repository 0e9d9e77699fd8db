/*
 * Measures how long frames take while a Markdown view that already shows a long text receives 100
 * tokens a second. Each case gets a fresh page, renders its start, waits for highlighted code,
 * then starts the processor clock and streams the rest. The generator yields one figure per case,
 * and the browser is stopped even if a case throws.
 */
import type { Page } from 'playwright-core';
import { type Figure, median, percentile } from '../../scripts/figure.ts';
import { startMarkdownBrowser } from '../testing/markdown-page.ts';
import { mixedAnswer } from '../testing/markdown-samples.ts';

const TOKENS_PER_SECOND = 100;
const TOKENS = 1000;
const GOAL_MS = 33;

export const title = 'A markdown view while 100 tokens a second arrive';

export async function* measure(): AsyncIterable<Figure> {
  const answers = (from: number, count: number) =>
    Array.from({ length: count }, (_, index) => mixedAnswer(from + index)).join('');
  const code = Array.from({ length: 700 }, (_, line) => `const value${line} = compute("text", ${line}); // why\n`);
  const cases = [
    { name: 'mixed Markdown after 40,000 characters of it', start: answers(0, 60), rest: answers(60, 10) },
    {
      name: 'a code block after its 500th line',
      start: `\`\`\`typescript\n${code.slice(0, 500).join('')}`,
      rest: code.slice(500).join(''),
    },
  ];

  const browser = await startMarkdownBrowser();
  try {
    for (const { name, start, rest } of cases) {
      const view = await browser.open();
      await view.show(start, { streaming: true });
      await view.page.waitForSelector('.hljs');
      // Tokens are pieces of up to four characters, line breaks included. The first 1000 make
      // about ten seconds of stream and 4000 characters, so some 87 of the remaining 200 code
      // lines.
      const tokens = rest.match(/.{1,4}/gs)?.slice(0, TOKENS);
      const cpuMs = await mainThreadClock(view.page);
      const frames = await view.call<number[]>('streamTokens', start, tokens, TOKENS_PER_SECOND);
      const cpuPerFrame = (await cpuMs()) / frames.length;
      await view.page.close();
      const slow = percentile(frames, 99);
      yield {
        name,
        result: `${slow.toFixed(1)} ms`,
        detail: `99th percentile of ${frames.length} frames, median ${median(frames).toFixed(1)} ms, CPU ${cpuPerFrame.toFixed(1)} ms each`,
        goal: { text: `at most ${GOAL_MS} ms`, met: slow <= GOAL_MS },
      };
    }
  } finally {
    await browser.stop();
  }
}

/**
 * Starts counting the processor time of the page's main thread. Unlike frame times, it hardly depends on other
 * processes.
 */
async function mainThreadClock(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    // The metric is in seconds, hence the factor. Without it the result is NaN, not a misleading
    // zero.
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN) * 1000;
  };
}
