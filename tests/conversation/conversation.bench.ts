/*
 * Measures how the message list copes with long sessions: the time to open them, the longest pause
 * with a huge answer, and the frames and redraws while an answer streams. Sessions are written to
 * storage first, and scripts placed in the page before its reload count redraws and capture the
 * way in for host events. Openings come before streaming, because they wait for a closing text
 * that a streamed answer would push away from the end. The long session is streamed into at 300
 * messages, then grown to 5,000 and measured again.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { SessionMessage, SessionSnapshot } from '@velmor/shared/agent-server/session';
import type { Page } from 'playwright-core';
import {
  type ScriptedProvider,
  type Step,
  startScriptedProvider,
} from '../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { type Figure, median, percentile, ratio } from '../../scripts/figure.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { gate } from '../session/testing/gate.ts';
import { selectOwnModel } from '../session/testing/own-model.ts';
import { mixedAnswer } from '../testing/markdown-samples.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { type Exchange, messagesOf, storeSession } from './testing/stored-sessions.ts';

const OPENINGS = 9;
const LONG_ANSWER_OPENINGS = 3;
/** Each is one formatted answer with tables, formulas and code. */
const LONG_ANSWERS = [
  { name: 'Article', length: 130_000, goalMs: 500 },
  { name: 'Book', length: 540_000, goalMs: 2000 },
];
/**
 * One token every 10 ms gives the 100 tokens a second named in the figures.
 */
const TOKEN_INTERVAL_MS = 10;
const STREAM_MS = 10_000;
/** Two frames of a 60 Hz display. The browser reports 33.3 or 33.4 ms for them. */
const FRAME_LIMIT_MS = 33.5;

/**
 * React reports its commits to this hook, also in a production build. For each commit, `redrawn` gets the number of
 * messages whose view has rendered.
 */
const COUNT_REDRAWS = `globalThis.__REACT_DEVTOOLS_GLOBAL_HOOK__ = {
  supportsFiber: true,
  inject: () => 1,
  onCommitFiberRoot(_renderer, root) {
    if (!globalThis.redrawn) return;
    const PERFORMED_WORK = 1;
    const ids = new Set();
    const visit = (fiber) => {
      const props = fiber.flags & PERFORMED_WORK ? fiber.memoizedProps : undefined;
      if (props?.message?.info && 'streaming' in props) ids.add(props.message.info.id);
      if (props?.messages && 'showArtifacts' in props) for (const { info } of props.messages) ids.add(info.id);
      if (fiber.child === fiber.alternate?.child) return;
      for (let child = fiber.child; child; child = child.sibling) visit(child);
    };
    visit(root.current);
    redrawn.push(ids.size);
  },
}`;

/**
 * Thousands of real runs would take too long, so `hear` passes the events that the host would send to the page's
 * listeners. The bridge is frozen, so its subscriptions are recorded when they are added to their set.
 */
const TAP_HOST_EVENTS = `{
  const add = Set.prototype.add;
  Set.prototype.add = function (value) {
    if (value?.channel === 'sendToWeb') {
      globalThis.hear = (message) => this.forEach((each) => each.channel === 'sendToWeb' && each.listener(message));
      Set.prototype.add = add;
    }
    return add.call(this, value);
  };
}`;

export const title = 'The message list';

export async function* measure(): AsyncIterable<Figure> {
  const [cloud, model] = await Promise.all([RunningCloud.start(), startScriptedProvider()]);
  const home = new TestHome();
  const program = await RunningProgram.start({ home, cloud });
  try {
    const { page } = program;
    const [agent, view] = [new PageAgent(program), new ConversationView(page)];
    await program.signIn();
    await selectOwnModel(program, model.url);
    await agent.ensureStarted();
    const workspace = await agent.defaultWorkspace();
    // Opened before each measurement. Its answer lacks the closing text that timeOpening looks
    // for, so the session still on screen cannot be taken for the one being opened.
    storeSession(home, workspace, 'Between', [{ prompt: 'Hello', answer: 'Hello.' }]);
    storeSession(home, workspace, 'Short', exchanges(5));
    for (const { name, length } of LONG_ANSWERS) {
      // Divides the wanted length by that of one sample to get the number of sections. Array.from
      // drops the fraction, so the size is approximate.
      const sections = Array.from({ length: length / mixedAnswer(1000).length }, (_, n) => mixedAnswer(n));
      storeSession(home, workspace, name, [{ prompt: 'Write', answer: `${sections.join('')}End of answer 0.` }]);
    }
    // An exchange is a prompt and an answer, so 150 make 300 messages and 2,500 make 5,000.
    const longId = storeSession(home, workspace, 'Long', exchanges(150));
    const hugeId = storeSession(home, workspace, 'Huge', exchanges(2500));
    const address = `/workspace/${workspace.id}/sessions/${hugeId}/snapshot`;
    // The oldest message is the last that a list filled from the newest end can reach, so its id
    // shows when all are there.
    const firstId = (await agent.call<{ item: SessionSnapshot }>(address)).item.messages[0]?.info.id;
    // Init scripts run at the next page load, before the page's own code. React must find the hook
    // when it starts, and the Set must be changed before the page subscribes, so the reload has to
    // follow.
    await page.addInitScript(`${COUNT_REDRAWS}; ${TAP_HOST_EVENTS}`);
    const work = new WorkWindow(program);
    await work.reload();
    await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
    // Opens the full list, since timeOpening needs a row to click for each session.
    await work.sidebar.getByText('查看全部内容').click();

    const openings = { Huge: [] as number[], Long: [] as number[], Short: [] as number[] };
    const completions: number[] = [];
    // Runs ten rounds for nine results, as round 0 is not counted.
    for (let round = 0; round <= OPENINGS; round++) {
      for (const name of ['Huge', 'Long', 'Short'] as const) {
        await view.open('Between');
        // Lets work left over from the previous session end before the clock starts.
        await pause(500);
        const took = await timeOpening(page, view, name);
        // Counted from the same click as the opening time, so the two can be compared.
        const completed = name === 'Huge' ? await page.evaluate<number>(`reaches('${firstId}')`) : 0;
        // The first round loads the libraries.
        if (round === 0) continue;
        openings[name].push(took);
        if (completed) completions.push(completed);
      }
    }
    const opening = { ours: median(openings.Long), bare: median(openings.Short), unit: 'ms' };
    yield ratio('opening 300 messages, against 10', opening, { atMost: 2 });
    const newest = { ours: median(openings.Huge), bare: median(openings.Short), unit: 'ms' };
    yield ratio('opening 5,000 until the newest show, against 10', newest, { atMost: 2 });
    const all = { ours: median(completions), bare: median(openings.Huge), unit: 'ms' };
    // Without a limit, so this ratio is only reported.
    yield ratio('until all 5,000 are there, against the newest', all);

    for (const { name, length, goalMs } of LONG_ANSWERS) {
      const blocked: number[] = [];
      for (let round = 0; round < LONG_ANSWER_OPENINGS; round++) {
        await view.open('Between');
        await pause(500);
        blocked.push(await longestTask(page, () => timeOpening(page, view, name)));
      }
      const slow = median(blocked);
      yield {
        name: `longest pause when an answer of ${length / 1000} kB opens`,
        result: `${slow.toFixed(0)} ms`,
        detail: `median of ${blocked.map((ms) => ms.toFixed(0)).join(', ')} ms`,
        goal: { text: `at most ${goalMs} ms`, met: slow <= goalMs },
      };
    }

    await view.open('Short');
    const at10 = await stream(page, model);
    yield framesFigure('10', at10.frames);
    await view.open('Long');
    // The newest messages show first. Streaming must not begin while older ones are still being
    // added.
    await anchorsReach(page, 300);
    yield framesFigure('300', (await stream(page, model)).frames);
    // The streamed exchange has made 302 messages of the 300. Another 2,349 exchanges add 4,698,
    // which gives exactly 5,000.
    await grow(page, longId, exchanges(2349));
    await anchorsReach(page, 5000);
    const at5000 = await stream(page, model);
    yield framesFigure('5,000', at5000.frames);
    const redrawn = { ours: at5000.redrawn, bare: at10.redrawn, unit: 'messages' };
    // A token may not redraw more messages in the long session than in the short one.
    yield ratio('redrawn per token at 5,000 messages, against 10', redrawn, { atMost: 1 });
  } finally {
    await program.stop();
    await Promise.all([cloud.stop(), model.close(), home.remove()]);
  }
}

/** Every third answer is a long one. All sessions end with the same exchanges. */
function exchanges(count: number): Exchange[] {
  // Numbers run down to 0: a count of 3 gives regions 2, 1 and 0. The last answer therefore ends
  // with "End of answer 0.", which timeOpening waits for, and is a long one.
  return Array.from({ length: count }, (_, index) => count - 1 - index).map((fromEnd) => ({
    prompt: `What about region ${fromEnd}?`,
    answer: `${fromEnd % 3 === 0 ? mixedAnswer(fromEnd) : 'It is **unchanged**. '}End of answer ${fromEnd}.`,
  }));
}

/** The longest time in which the page could not react to the user. */
async function longestTask(page: Page, act: () => Promise<unknown>): Promise<number> {
  // The browser reports tasks only from 50 ms. The initial 0 gives Math.max a result when there
  // were none.
  await page.evaluate(`globalThis.tasks = [0];
    globalThis.taskObserver = new PerformanceObserver((list) => tasks.push(...list.getEntries().map((each) => each.duration)));
    taskObserver.observe({ type: 'longtask' })`);
  await act();
  // What follows the first paint counts too.
  await pause(1000);
  return page.evaluate<number>('taskObserver.disconnect(), Math.max(...tasks)');
}

/**
 * Measures from the click on the session's row until its last turn has been painted. After that, `reaches` in the page
 * gives the time until the list can jump to the message with this id.
 */
async function timeOpening(page: Page, view: ConversationView, name: string): Promise<number> {
  // Moves the pointer first, so that hover effects are not part of the measured time.
  await view.sessionRow(name).hover();
  // The void keeps evaluate from waiting for a promise that resolves only after the click below.
  // The listener captures the click on the window, before the row handles it, and counts from the
  // event's own time stamp. The timeout after the animation frame lets the paint happen before the
  // time is taken.
  await page.evaluate(`void (globalThis.opened = new Promise((resolve) => addEventListener('click', ({ timeStamp }) => {
    globalThis.reaches = (id) => new Promise((resolve) => {
      const jump = () => {
        dispatchEvent(new CustomEvent('message-list:scroll-to', { detail: id }));
        if (!document.querySelector('[data-message-id="' + id + '"]')) return requestAnimationFrame(jump);
        resolve(performance.now() - timeStamp);
      };
      jump();
    });
    const check = () => {
      const last = [...document.querySelectorAll('[data-message-id]')].at(-1);
      if (!last?.textContent.includes('End of answer 0.')) return requestAnimationFrame(check);
      setTimeout(() => resolve(performance.now() - timeStamp));
    };
    requestAnimationFrame(check);
  }, { once: true, capture: true })))`);
  // The pointer already rests on the row, so no search for it delays the click.
  await page.mouse.down();
  await page.mouse.up();
  // Waits for the promise stored above and returns its milliseconds.
  return page.evaluate<number>('opened');
}

/**
 * Streams an answer into the open session. It uses plain selectors, because a search by role takes seconds in a long
 * session.
 */
async function stream(page: Page, model: ScriptedProvider): Promise<{ frames: number[]; redrawn: number }> {
  const tokens = Array.from({ length: 20 }, (_, n) => mixedAnswer(n)).flatMap(
    (text) => text.match(/[\s\S]{1,4}/g) ?? [],
  );
  // One gate tells that the model has been asked, the other keeps the answer open until the
  // measurement is over.
  const [started, ended] = [gate(), gate()];
  let startedAt = 0;
  // 1,200 tokens last 12 seconds: one second before measuring, ten measured and one to spare. Each
  // is due at a time counted from the start, so delays do not add up.
  const steps = tokens
    .slice(0, (STREAM_MS + 2000) / TOKEN_INTERVAL_MS)
    .flatMap((text, index): Step[] => [
      { text },
      { wait: () => pause(Math.max(0, startedAt + index * TOKEN_INTERVAL_MS - performance.now())) },
    ]);
  // A function, so that the schedule starts when the request arrives and not when the reply is
  // queued.
  model.reply(() => {
    startedAt = performance.now();
    started.open();
    return [...steps, ended];
  });
  await page.evaluate(`document.querySelector('[role="textbox"][contenteditable]').focus()`);
  // The line break is typed as Enter, which sends the prompt.
  await page.keyboard.type('Once more\n');
  await started.wait();
  await pause(1000);

  // Keep the growing end in view, as a reader does, because hidden text is not painted.
  const measured = await page.evaluate<{ frames: number[]; redrawn: number[] }>(`new Promise((resolve) => {
    const list = document.querySelector('[data-message-list]');
    const times = [];
    globalThis.redrawn = [];
    const frame = (time) => {
      times.push(time);
      if (times.length % 30 === 0) list.scrollTop = list.scrollHeight;
      if (time - times[0] < ${STREAM_MS}) return requestAnimationFrame(frame);
      resolve({ frames: times.slice(1).map((each, index) => each - times[index]), redrawn });
      globalThis.redrawn = undefined;
    };
    requestAnimationFrame(frame);
  })`);
  ended.open();
  // Waits for the idle status, so that the next measurement does not overlap with this run.
  await page.waitForFunction(`document.querySelector('main header [role="status"]').textContent.includes('空闲')`);
  // Commits that rendered no message, such as those of other parts of the page, say nothing about
  // the list.
  const redraws = measured.redrawn.filter((count) => count > 0);
  // About 1,000 tokens arrive in the measured time. So few redraws mean that the figures would
  // describe a page at rest.
  if (redraws.length < 50) throw new Error('The answer did not stream.');
  // Takes the worst commit, since an average could hide a single redraw of the whole list.
  return { frames: measured.frames, redrawn: Math.max(...redraws) };
}

/** Adds four exchanges at a time and lets the page show each of them, so that every block has been laid out once. */
async function grow(page: Page, sessionID: string, added: Exchange[]): Promise<void> {
  // 2,349 exchanges take 588 steps, the last with a single exchange.
  for (let start = 0; start < added.length; start += 4) {
    const messages = added.slice(start, start + 4).flatMap((exchange) => messagesOf(sessionID, exchange));
    const events = messages
      .flatMap(eventsOf)
      .map((payload) => ({ action: 'sessionEvent', params: { sessionID, payload } }));
    // Empties the test driver's record of host messages, which would otherwise grow with each
    // step, and then waits for the next frame.
    await page.evaluate(
      `${JSON.stringify(events)}.forEach(hear); heardFromHost.length = 0; new Promise(requestAnimationFrame)`,
    );
  }
}

/**
 * The message comes before its parts, which belong to it.
 */
function eventsOf({ info, parts }: SessionMessage): object[] {
  const { sessionID } = info;
  return [
    { type: 'message.updated', properties: { sessionID, info } },
    ...parts.map((part) => ({ type: 'message.part.updated', properties: { sessionID, part } })),
  ];
}

/**
 * Compares for equality, so a surplus message makes the wait fail just as a missing one does.
 */
async function anchorsReach(page: Page, count: number): Promise<void> {
  await page.waitForFunction(`document.querySelectorAll('[data-message-id]').length === ${count}`);
}

function framesFigure(messages: string, frames: number[]): Figure {
  // With 594 of 600 frames inside the limit the share is 99 %, which just meets the goal.
  const share = (100 * frames.filter((ms) => ms <= FRAME_LIMIT_MS).length) / frames.length;
  return {
    name: `frames within 33 ms, 100 tokens/s, ${messages} messages`,
    result: `${share.toFixed(1)} %`,
    detail: `${frames.length} frames, 99th percentile ${percentile(frames, 99).toFixed(0)} ms`,
    goal: { text: 'at least 99 %', met: share >= 99 },
  };
}
