/*
 * Disturbs a running answer at random moments and then checks that the page agrees with the stored
 * session. A disturbance cuts the event stream, kills the agent servers or switches between
 * sessions. The model streams numbered words slowly until the disturbances are over, while two
 * more prompts wait in the queue of each session. At the end, prompts, answers and an unfinished
 * draft are compared with what they should be.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { SessionSnapshot } from '@velmor/shared/agent-server/session';
import { expect, it } from 'vitest';
import type { Step } from '../../platform/agent-server/testing/scripted-provider.ts';
import { randomNumbers } from '../../shared/testing/random-numbers.ts';
import { until } from '../../shared/testing/until.ts';
import { kill } from '../testing/test-home.ts';
import { userWithScriptedModel } from './testing/scripted-user.ts';

/**
 * Node loads the imported module before the program's own code, in each Node process that receives
 * this variable.
 */
const CUTTER = { NODE_OPTIONS: `--import=${new URL('./testing/event-stream-cutter.mjs', import.meta.url)}` };
const DISTURBANCES = 8;
const QUEUED = ['first', 'second'];
const WORD = /w\d+x/g;

type Disturbance = 'cut' | 'kill' | 'switch';

it.each<[seed: number, kinds: Disturbance[]]>([
  [1, ['cut']],
  [2, ['cut', 'cut', 'kill']],
  [3, ['cut', 'switch']],
  [4, ['cut', 'switch', 'switch', 'kill']],
  [5, ['cut', 'switch', 'kill']],
])('seed %i: after %j the page shows what is stored, and has lost nothing', async (seed, kinds) => {
  const { home, program, page, work, model, view, stored } = await userWithScriptedModel({ environment: CUTTER });
  // The seed fixes the sequence of pauses and choices, so a failing case can be run again with the
  // same numbers.
  const random = randomNumbers(seed);
  const switches = kinds.includes('switch');
  const titles = switches ? ['Alpha', 'Beta'] : ['Alpha'];
  let streaming = true;
  // The first prompt of a session gets the long answer; queued ones come with a longer history and
  // are answered at once.
  model.otherwise = ({ prompts }) => (prompts.length === 1 ? longAnswer(() => streaming) : 'Done.');

  for (const title of titles) {
    await view.start(title);
    await view.says('w1x');
    for (const name of QUEUED) await view.send(`${title} ${name}`);
  }
  // Without switches the same composer stays open, so a draft with a mention can be followed
  // through all disturbances.
  if (!switches) {
    writeFileSync(join(home.defaultWorkspace, 'notes.md'), '');
    await page.keyboard.type('Read @notes');
    await page.getByRole('option', { name: /notes\.md/ }).click();
    await page.keyboard.insertText('还没写完');
  }
  const draft = await view.editor.innerHTML();
  expect(draft.includes('data-mention-kind')).toBe(!switches);

  for (let count = 0; count < DISTURBANCES; count += 1) {
    // The length of the pause decides where in the stream, or in a recovery, the next disturbance happens.
    await pause(random(700));
    // The listed kinds come first, in order, so each happens at least once. With seed 2, counts 0
    // to 2 give cut, cut, kill, and the other five are drawn from the list.
    const kind = kinds[count < kinds.length ? count : random(kinds.length)];
    if (kind === 'cut') program.host.process.kill('SIGUSR2');
    else if (kind === 'switch') await view.sessionRow(titles[random(titles.length)] ?? '').click();
    else await killServer();
  }
  // From now on the words follow without pauses, so that the runs can finish.
  streaming = false;

  for (const title of titles) {
    if (switches) await view.open(title);
    // Queued prompts are sent when a run of their session has completed: each once, and in their order.
    const differences = async () => {
      const snapshot = await stored(title);
      const shown = await view.items.allTextContents();
      const queued = Number(/消息队列 \((\d+)\)/.exec((await view.main.textContent()) ?? '')?.[1] ?? 0);
      // A prompt may stay in the queue only if a dying server has refused it, or has not completed the run before it.
      const waiting = kinds.includes('kill') ? queued : 0;
      const prompts = textsOf(snapshot, 'user');
      const wanted = [title, ...QUEUED.map((name) => `${title} ${name}`)];
      // A check that fails gives its data in place of true, so the test report shows what
      // differed.
      return {
        status: snapshot.status.type,
        prompts: prompts.join() === wanted.slice(0, wanted.length - waiting).join() || [prompts, waiting],
        notShown: prompts.filter((prompt) => !shown.some((text) => text.includes(prompt))),
        answer: wordsOf(shown) === wordsOf(textsOf(snapshot, 'assistant')) || [wordsOf(shown), snapshot.messages],
      };
    };
    // The store and the page are read one after the other and may differ for a moment, hence the
    // polling.
    await expect.poll(differences).toEqual({ status: 'idle', prompts: true, notShown: [], answer: true });
    await view.idle();
  }
  if (!switches) expect(await view.editor.innerHTML()).toBe(draft);
  // This confirms that a cut really led to a reconnection.
  await until('the cut in the log', () => home.log().includes('[GlobalSSE] connected (reconnected)'));

  async function killServer() {
    const killed = home.servers();
    for (const pid of killed) kill(pid);
    // A server counts as new only if its process id is not among those just killed.
    await until('the next agent server', () => home.servers().some((pid) => !killed.includes(pid)));
    await work.reaches('ready');
  }
});

/** Numbered words, so that a lost or repeated one is visible. They are slow while the test needs a running answer. */
function longAnswer(lasts: () => boolean): Step[] {
  // With 25 ms after each word, 1500 words last at least 37 seconds. An empty line after every
  // 25th word splits the answer into paragraphs.
  return Array.from({ length: 1500 }, (_, index): Step[] => [
    { text: `w${index}x${index % 25 === 24 ? '\n\n' : ' '}` },
    { wait: async () => lasts() && pause(25) },
  ]).flat();
}

function textsOf({ messages }: SessionSnapshot, role: 'user' | 'assistant'): string[] {
  const parts = messages.filter(({ info }) => info.role === role).flatMap((message) => message.parts);
  // Parts without text give an empty list, which `flatMap` drops.
  return parts.flatMap((part) => (part.type === 'text' ? part.text : []));
}

/**
 * Spacing and line breaks differ between the page and the store, so only the numbered words are
 * compared: `w0x w1x\n\nw2x` becomes `w0x w1x w2x`.
 */
const wordsOf = (texts: string[]) => texts.join().match(WORD)?.join(' ');
