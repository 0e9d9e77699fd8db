/*
 * Measures how smoothly the chat draws the end of a very long answer. The scripted model sends all
 * but the last 4,000 characters at once, waits until the page has settled, and then streams the
 * rest in small tokens at a fixed rate. The wait steps of that script share the token count, start
 * time and first processor reading with the measuring code, which yields one figure from the
 * recorded frame times.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { type Step, startScriptedProvider } from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { type Figure, median, percentile } from '../../scripts/figure.ts';
import { mixedAnswer } from '../testing/markdown-samples.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { ChatView } from './testing/chat-user.ts';

const TOKENS_PER_SECOND = 100;
const TOKENS = 1000;
const ANSWER_LENGTH = 50_000;
const GOAL_MS = 33;
const SETTLE_MS = 5000;

/** Also clears the messages that the test driver records, each of which contains the whole answer. */
const WATCH_FRAMES = `{
  heardFromHost.push = () => 0;
  globalThis.frames = [];
  let last = performance.now();
  requestAnimationFrame(function next() {
    frames.push(performance.now() - last);
    last = performance.now();
    requestAnimationFrame(next);
  });
}`;

export const title = 'The classic chat';

/** Every update of an answer contains everything that came before it. */
export async function* measure(): AsyncIterable<Figure> {
  // The cloud needs the model's address and the program needs the display's name, so these two
  // start first.
  const [display, model] = await Promise.all([startTestDisplay(), startScriptedProvider()]);
  const cloud = await RunningCloud.start({ VELMOR_MODEL_URL: model.url });
  const home = new TestHome();
  const program = await RunningProgram.start({ home, cloud, display: display.name });
  try {
    await program.signIn();
    await new WorkWindow(program).reload();
    const chat = new ChatView(program.page);
    await chat.enter();

    const answer = Array.from({ length: 100 }, (_, index) => mixedAnswer(index))
      .join('')
      .slice(0, ANSWER_LENGTH);
    // The s flag lets the dot match line breaks, which would otherwise be missing from the tokens.
    // 4,000 characters make 1,000 tokens.
    const tokens = answer.slice(-4 * TOKENS).match(/.{1,4}/gs) ?? [];
    let sent = 0;
    let startedAt = 0;
    // Token n is due n * 10 ms after the start, so the third waits until 20 ms. Counting from the
    // start keeps one late token from delaying all that follow.
    const inTime = () => pause(startedAt + (1000 * sent++) / TOKENS_PER_SECOND - Date.now());
    model.reply([
      { text: answer.slice(0, -4 * TOKENS) },
      {
        async wait() {
          // Code colours and formulas are loaded late and change the height of the answer.
          for (const part of ['.hljs', '.katex']) await program.page.locator(`.markdown-view ${part}`).last().waitFor();
          await pause(SETTLE_MS);
        },
      },
      {
        // Uses variables that are declared further down. That works because the step runs only
        // after the question has been asked.
        async wait() {
          cpuBefore = await cpuSeconds();
          startedAt = Date.now();
          await program.page.evaluate(WATCH_FRAMES);
        },
      },
      ...tokens.flatMap((text): Step[] => [{ text }, { wait: inTime }]),
      'silence',
    ]);
    const session = await program.page.context().newCDPSession(program.page);
    // With threadTicks, durations count processor time instead of elapsed time.
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    /** The processor time of the page's main thread. Unlike frame times, it hardly depends on other processes. */
    const cpuSeconds = async () => {
      const { metrics } = await session.send('Performance.getMetrics');
      // A running total in seconds, so only the difference of two readings is useful. A missing
      // metric gives NaN rather than a plausible zero.
      return metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN;
    };
    let cpuBefore = 0;
    await chat.ask('A long answer');
    while (sent < tokens.length) await pause(100);
    const frames = await program.page.evaluate<number[]>('frames');
    const slow = percentile(frames, 99);
    const cpuPerToken = (1000 * ((await cpuSeconds()) - cpuBefore)) / tokens.length;
    yield {
      name: `${TOKENS_PER_SECOND} tokens a second at the end of 50,000 characters`,
      result: `${slow.toFixed(1)} ms`,
      detail: `99th percentile of ${frames.length} frames, median ${median(frames).toFixed(1)} ms, CPU ${cpuPerToken.toFixed(1)} ms a token`,
      goal: { text: `at most ${GOAL_MS} ms`, met: slow <= GOAL_MS },
    };
  } finally {
    // The program goes first because it uses the cloud, the home folder and the display.
    await program.stop();
    await Promise.all([cloud.stop(), model.close(), home.remove()]);
    await display.stop();
  }
}
