/*
 * Browser tests that drive a chat page with a scripted model and check where its message list
 * stands: while answers arrive, after stored sessions open, during searches and jumps, and when
 * the width changes. The tests queue model replies before they send a prompt, and put gates
 * between the pieces of a reply so that they can look at the list at a known moment. Each test
 * reads positions through one set of helpers, which run as source text inside the page. A check
 * that the list has reached a place is mostly paired with a wait for rest, because a smooth scroll
 * or a late layout can still move it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { gate, userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { mixedAnswer } from '../testing/markdown-samples.ts';
import { storeSession } from './testing/stored-sessions.ts';

/**
 * This is source text, not an element. Scripts paste it in and the page looks the list up again at
 * each use, so it also holds after a reload or a change of session.
 */
const LIST = `document.querySelector('[data-message-list]')`;
/**
 * The paragraphs count from 0 to 39, so a wait for "One 39." is a wait for the last of them. The
 * blank line after each makes it a Markdown paragraph of its own.
 */
const paragraphs = (name: string) => Array.from({ length: 40 }, (_, n) => `${name} ${n}.\n\n`).join('');

/** Reads the list's geometry, in pixels from its top edge. */
function geometryOf(page: Page) {
  // Returns an expression for the page, which callers evaluate or build into a longer condition.
  // The first message that contains the text counts, so the text needs its closing dot: "Prompt
  // 20" would also fit "Prompt 200.". Without a match the result is NaN, every comparison with it
  // is false, and a wait goes on.
  const anchorTop = (text: string) => `[...document.querySelectorAll('[data-message-id]')]
    .find((each) => each.textContent.includes(${JSON.stringify(text)}))
    ?.getBoundingClientRect().top - ${LIST}.getBoundingClientRect().top`;
  return {
    anchorTop,
    position: () => page.evaluate<number>(`${LIST}.scrollTop`),
    // A tolerance of 2 pixels is needed because scrollTop can be a fraction while the two heights
    // are rounded. This is true for a moment only, so callers add rests() where the list must also
    // stay there.
    reachesEnd: () => page.waitForFunction(`${LIST}.scrollHeight - ${LIST}.scrollTop - ${LIST}.clientHeight < 2`),
    // A prompt at the top stands 10 pixels below the list's edge, so 8.6 passes and 8.4 does not.
    bringsToTop: (text: string) => page.waitForFunction(`Math.abs(${anchorTop(text)} - 10) < 1.5`),
    /** The beginning of the text at this distance from the list's top edge, or from its lower edge if negative. */
    textAt: (distance: number) =>
      page.evaluate<string>(`(() => {
        const { left, width, top, bottom } = ${LIST}.getBoundingClientRect();
        const y = ${distance} + (${distance} < 0 ? bottom : top);
        return document.elementFromPoint(left + width / 2, y).closest('p, li, pre')?.textContent.slice(0, 12);
      })()`),
    /** Waits until the current search hit is in the middle. */
    centresHit: () =>
      page.waitForFunction(`(() => {
        const [hit, list] = [document.querySelector('[data-search-active]'), ${LIST}].map((each) => each?.getBoundingClientRect());
        return hit && Math.abs(hit.top + hit.height / 2 - list.top - list.height / 2) < 5;
      })()`),
    /** Waits until the position has stayed the same for ten frames. */
    rests: () =>
      page.evaluate(`new Promise((resolve) => {
        let [last, frames] = [NaN, 0];
        const check = () => {
          frames = ${LIST}.scrollTop === last ? frames + 1 : 0;
          last = ${LIST}.scrollTop;
          frames === 10 ? resolve() : requestAnimationFrame(check);
        };
        check();
      })`),
  };
}

it('moves a new prompt to the top, follows new messages, and does not move a user who has scrolled up', async () => {
  const { page, model, view, work } = await userWithScriptedModel();
  await work.resize(1100, 800);
  const list = geometryOf(page);
  const bar = view.main.getByTitle('滚动到提问');
  // The end of the run does not move a reader who is still at the beginning of the answer.
  const answering = gate();
  // The gate keeps the answer back until the prompt is seen on the page.
  model.reply([answering, { text: paragraphs('Earlier') }]);
  await view.start('First prompt');
  await view.says('First prompt');
  answering.open();
  await view.says('Earlier 39.');
  await view.idle();
  await list.rests();
  await list.bringsToTop('First prompt');

  // In order, the gates hold back the text of the first message, the call that ends it, the second
  // half of the second message, the call that ends that one, the text of the third, and its
  // closing call, which leads to the fourth.
  const [begin, second, half, third, fourth, fifth] = [gate(), gate(), gate(), gate(), gate(), gate()];
  // A tool call at the end of a reply makes the run go on with the next scripted reply. That is
  // how one prompt gets several messages here.
  const look = { call: 'todoread', input: {} };
  model.reply(
    [{ text: 'Starting.\n\n' }, begin, { text: paragraphs('One') }, second, look],
    [{ text: paragraphs('Two') }, half, { text: paragraphs('More') }, third, look],
    [fourth, { text: paragraphs('Three') }, fifth, look],
    paragraphs('Four'),
  );
  await view.send('Second prompt');
  await list.bringsToTop('Second prompt');
  // The bar names the prompt only while that prompt is out of sight above, so it must be gone now.
  await bar.waitFor({ state: 'detached' });

  // Growing text does not scroll the list, nor does the next message. A button to the end appears.
  await view.says('Starting.');
  await list.rests();
  // Taken only after the list rests. During the scroll to the prompt it would be a passing value.
  const atPrompt = await list.position();
  begin.open();
  await view.says('One 39.');
  await view.button('滚动到底部').waitFor();
  second.open();
  await view.says('Two 39.');
  await list.rests();
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(await list.position()).toBeCloseTo(atPrompt, -1);

  // From the end, the list scrolls to a new message.
  await view.button('滚动到底部').click();
  await list.reachesEnd();
  await list.rests();
  half.open();
  await view.says('More 39.');
  // The button comes back because the second half of the message grew below the window: being at
  // the end does not make the list follow growing text.
  await view.button('滚动到底部').waitFor();
  // This ends the second message. The gate before the third message's text is still closed, so the
  // end is reached before that text arrives.
  third.open();
  await list.reachesEnd();
  await bar.getByText('Second prompt').waitFor();
  fourth.open();
  await view.says('Three 39.');

  // A user who has scrolled up stays at the same place, also during new messages and at the end of the run.
  await view.items.last().hover();
  // The wheel acts on what is under the pointer, hence the hover before it. The distance is far
  // more than the list can scroll, so it stops at 0.
  await page.mouse.wheel(0, -100_000);
  await page.waitForFunction(`${LIST}.scrollTop === 0`);
  await bar.waitFor({ state: 'detached' });
  fifth.open();
  await view.says('Four 39.');
  await view.idle();
  await list.rests();
  expect(await list.position()).toBe(0);

  await view.button('滚动到底部').click();
  await list.reachesEnd();
  await bar.click();
  await list.bringsToTop('Second prompt');

  // Steps without a long text are followed from the beginning.
  const end = gate();
  // Twenty short steps, each with a call, come before the last message. The gate after "All read."
  // keeps the run active while the list's end is checked.
  model.reply(...Array.from({ length: 20 }, (_, n) => [{ text: `Step ${n}.` }, look]), [{ text: 'All read.' }, end]);
  await view.send('Third prompt');
  await view.says('All read.');
  await bar.getByText('Third prompt').waitFor();
  await list.reachesEnd();
  end.open();
});

it('shows the beginning of an answer that follows a question in an opened session, or many steps', async () => {
  const { page, model, view, work } = await userWithScriptedModel();
  await work.resize(1100, 800);
  const list = geometryOf(page);
  // The steps above the answer close at the end of the run, so it may stand higher than in the middle.
  const beginsInUpperHalf = (text: string) =>
    page.waitForFunction(`(() => {
      const paragraph = [...document.querySelectorAll('[data-message-list] p')].find((each) => each.textContent === '${text}');
      const { top, height } = ${LIST}.getBoundingClientRect();
      const distance = paragraph?.getBoundingClientRect().top - top;
      return distance > 0 && distance < height / 2 + 5;
    })()`);

  const options = [{ label: 'First' }, { label: 'Second' }];
  // Keeps the long part of the answer back until the reopened session shows its first paragraph.
  const answering = gate();
  model.reply(paragraphs('Earlier'));
  await view.start('Plan');
  await view.says('Earlier 39.');
  await view.idle();
  model.reply(
    [{ call: 'question', input: { questions: [{ question: 'Which?', options, custom: false }] } }],
    [{ text: 'Chosen.\n\n' }, answering, { text: paragraphs('Choice') }],
  );
  await view.send('Choose');
  await view.main.getByText('Which?').last().waitFor();
  // Leaves the session while its question waits and opens it again, so that the answer arrives in
  // a list that did not see the prompt being sent.
  await view.button('新会话').click();
  await view.open('Plan');
  await view.main.getByText('Second').last().click();
  await view.says('Chosen.');
  answering.open();
  await view.says('Choice 39.');
  await view.idle();
  await list.rests();
  // The paragraph must match the text exactly. In a list 600 pixels high, its top may be more than
  // 0 and less than 305 pixels below the edge.
  await beginsInUpperHalf('Chosen.');

  const look = { call: 'todoread', input: {} };
  // Holds the run open after the whole text is there, so that the place can be checked both before
  // and after the steps close.
  const end = gate();
  const steps = Array.from({ length: 20 }, (_, n) => [{ text: `Step ${n}.` }, look]);
  model.reply(...steps, [{ text: paragraphs('Result') }, end]);
  await view.send('Look');
  await view.says('Result 39.');
  await list.rests();
  await beginsInUpperHalf('Result 0.');
  end.open();
  await view.idle();
  await list.rests();
  await beginsInUpperHalf('Result 0.');
});

it('opens a new session at its prompt, also when the whole answer is there before the list', async () => {
  const { page, model, view, stored } = await userWithScriptedModel();
  const list = geometryOf(page);
  const loading = gate();
  // Only the first snapshot request is held. Later ones go straight through.
  await page.route(/\/snapshot/, (route) => loading.wait().then(() => route.continue()), { times: 1 });
  model.reply(paragraphs('Quick'));
  // The wait has to begin before the session starts, or the request could pass unnoticed.
  const opening = page.waitForRequest(/\/snapshot/);
  // Not awaited yet, because the page is still without its snapshot. The promise is awaited once
  // the gate is open.
  const started = view.start('Quick question');
  await opening;
  // Asks for the stored session instead of looking at the page, which cannot show the answer yet.
  // When it is idle, the whole answer is there before the list gets its first data.
  await expect.poll(async () => (await stored('Quick question')).status.type).toBe('idle');
  loading.open();
  await started;
  await view.says('Quick 39.');
  await view.idle();
  await list.rests();
  await list.bringsToTop('Quick question');
});

it('opens a long session at its end, renders the rest without moving, and finds any place in it', async () => {
  const { home, page, view, work, workspace, stored } = await userWithScriptedModel();
  // These make 500 messages. Every third answer, from number 2 on, also has mixed Markdown, so
  // heights vary. The last one, 249, is plain.
  const exchanges = Array.from({ length: 250 }, (_, n) => ({
    prompt: `Prompt ${n}.`,
    answer: `${n % 3 === 2 ? mixedAnswer(n) : ''}End of answer ${n}.`,
  }));
  storeSession(home, workspace, 'Long', exchanges);
  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  await work.resize(1100, 800);
  const list = geometryOf(page);

  // Records the distance to the list's end in every frame, after the layout and before the paint.
  await page.evaluate(`globalThis.ends = new Set();
    const look = () => requestAnimationFrame(() => {
      const probe = new ResizeObserver(() => {
        const list = ${LIST};
        if (list) ends.add(Math.round((list.scrollHeight - list.scrollTop - list.clientHeight) / 4));
        probe.disconnect();
      });
      probe.observe(document.body);
      look();
    });
    look()`);
  const drawn = (count: number) =>
    page.waitForFunction(`document.querySelectorAll('[data-message-id]').length === ${count}`);
  // The route below reads this variable at each request. A new gate assigned later therefore holds
  // the requests that follow, without a new route.
  let earlier = gate();
  await page.route(/\/messages\?/, (route) => earlier.wait().then(() => route.continue()));
  await view.open('Long');
  await view.says('End of answer 249.');
  earlier.open();
  await drawn(500);
  // Formulas change the height of their blocks when they are drawn, so the recording has to
  // include that moment.
  await view.main.locator('.katex').last().waitFor();
  await list.rests();
  // The set keeps each different value once, so a single 0 means that every recorded frame stood
  // at the end. Distances were divided by 4 and rounded: one pixel gives 0, two already give 1 and
  // fail. An empty set fails too.
  expect(await page.evaluate('[...ends].map(Math.abs)')).toEqual([0]);

  // Blocks above get their real height when they come near. The visible part moves only by the wheel's distance. These
  // prompts are at different distances from the next block and section above them.
  const { messages } = await stored('Long');
  await page.mouse.move(700, 400);
  for (const prompt of [188, 156, 20]) {
    const text = `Prompt ${prompt}.`;
    // Prompts and answers alternate, so prompt 20 is message 40.
    const promptId = messages[2 * prompt]?.info.id;
    await page.evaluate(`dispatchEvent(new CustomEvent('message-list:scroll-to', { detail: '${promptId}' }))`);
    await list.bringsToTop(text);
    await list.rests();
    for (let turn = 1; turn <= 4; turn++) {
      await page.mouse.wheel(0, -400);
      // Tells this turn from the one before. In turn 2 the prompt goes from about 410 to 810, and
      // the wait needs more than 600. Only then can a wait for rest not end before the wheel has
      // had its effect.
      await page.waitForFunction(`${list.anchorTop(text)} > ${turn * 400 - 200}`);
      await list.rests();
      // The prompt began at 10, so after three turns it should be at 1210. It is then below the
      // window but still in the document, and can be measured.
      expect(Math.abs((await page.evaluate<number>(list.anchorTop(text))) - 10 - turn * 400)).toBeLessThan(5);
    }
  }

  // The blocks between here and the end get their real heights only while the list passes them.
  await page.mouse.click(700, 400);
  await page.keyboard.press('End');
  await list.reachesEnd();
  await list.rests();
  // Checked again after the rest, since blocks that get their real height on the way could have
  // moved the end further down.
  await list.reachesEnd();

  // A key that scrolls the list stops a jump that is still under way.
  await page.evaluate(
    `dispatchEvent(new CustomEvent('message-list:scroll-to', { detail: '${messages[2 * 100]?.info.id}' }))`,
  );
  // More than 3000 pixels from the end means that the jump has begun. The key follows without a
  // wait for its arrival.
  await page.waitForFunction(`${LIST}.scrollHeight - ${LIST}.scrollTop > 3000`);
  await page.keyboard.press('End');
  await list.reachesEnd();
  await list.rests();
  await list.reachesEnd();

  await page.keyboard.press('Control+f');
  // The text is put in at once, without a key press for each letter. With its dot it fits one
  // answer only.
  await page.keyboard.insertText('End of answer 89.');
  await list.centresHit();

  // A user who is at the very top before the earlier messages arrive stays at the same prompt.
  earlier = gate();
  await view.button('新会话').click();
  await view.open('Long');
  // The first load brings the last 300 of the 500 messages. These begin at message 200, which is
  // prompt 100, so that prompt is the topmost one below.
  await drawn(300);
  await page.mouse.move(700, 400);
  await page.mouse.wheel(0, -1_000_000);
  await page.waitForFunction(`${LIST}.scrollTop === 0`);
  await list.rests();
  const top = await page.evaluate<number>(list.anchorTop('Prompt 100.'));
  earlier.open();
  await drawn(500);
  await list.rests();
  // By now 200 messages have been put in above. The prompt must stay where it was in the window,
  // although scrollTop is no longer 0.
  expect(Math.abs((await page.evaluate<number>(list.anchorTop('Prompt 100.'))) - top)).toBeLessThan(5);

  // A search that began before them finds them too.
  earlier = gate();
  await view.button('新会话').click();
  await view.open('Long');
  await view.says('End of answer 249.');
  await page.keyboard.press('Control+f');
  await page.keyboard.insertText('Prompt 7.');
  // The count shows that the search has run over the loaded messages, which begin at prompt 100.
  // The gate may open only after that, or the test would not prove that a running search takes in
  // new messages.
  await view.main.getByText('0/0').waitFor();
  earlier.open();
  await view.main.getByText('1/1').waitFor();
  await view.main.locator('[data-search-active]').waitFor();
});

it('stays at the end of an opened session while the pictures in its last answer load', async () => {
  const { home, page, view, work, workspace } = await userWithScriptedModel();
  const picture = join(workspace.path, 'chart.svg');
  writeFileSync(
    picture,
    '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="600"><rect width="900" height="600" fill="teal"/></svg>',
  );
  // Each picture has long paragraphs on both sides, so pictures that load above the visible part
  // push the end down. The helper is declared further below, which works because tests run after
  // the whole module has been evaluated.
  const parts = Array.from(
    { length: 4 },
    (_, n) => `${wrapped(`Part ${n}`, 6)}\n\n![Chart](${picture})\n\n${wrapped(`Rest ${n}`, 6)}\n\n`,
  );
  storeSession(home, workspace, 'Charts', [{ prompt: 'Draw', answer: `${parts.join('')}All drawn.` }]);
  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  await work.resize(1100, 800);
  const list = geometryOf(page);
  // Whatever measures the page at this moment lets the browser scroll before any ResizeObserver runs.
  await page.evaluate(`addEventListener('load', () => ${LIST}.scrollHeight, true)`);
  await view.open('Charts');
  await view.says('All drawn.');
  await page.waitForFunction(`(() => {
    const pictures = [...document.querySelectorAll('[data-message-list] img[alt="Chart"]')];
    return pictures.length === 4 && pictures.every((each) => each.naturalHeight > 0);
  })()`);
  await list.rests();
  // The pictures have their real size by now, so this is the end of the full height.
  await list.reachesEnd();
});

it('finds any place in an answer that is much longer than the window', async () => {
  const { home, page, view, work, workspace } = await userWithScriptedModel();
  // Each part has a heading to link to and a numbered needle to search for, which makes places
  // deep inside a single message testable.
  const parts = Array.from({ length: 60 }, (_, n) => `# Part ${n}\n\n${mixedAnswer(n)}Needle ${n}.\n\n`);
  storeSession(home, workspace, 'Book', [{ prompt: 'Write', answer: `${parts.join('')}[Back](#part-20)` }]);
  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  await work.resize(1100, 800);
  const list = geometryOf(page);
  await view.open('Book');
  const link = view.items.getByRole('link', { name: 'Back' });
  await link.waitFor();
  await list.reachesEnd();
  await list.rests();

  await link.click();
  const heading = `[...document.querySelectorAll('h1')].find((each) => each.textContent === 'Part 20')`;
  // A heading reached by a link stands 48 pixels below the list's edge, not 10 like a prompt.
  await page.waitForFunction(
    `Math.abs(${heading}.getBoundingClientRect().top - ${LIST}.getBoundingClientRect().top - 48) < 2`,
  );
  await page.keyboard.press('Control+f');
  await page.keyboard.insertText('Needle 45.');
  await list.centresHit();
});

/**
 * The repeated phrase has 29 characters, so each paragraph has about 350 and breaks into a
 * different number of lines when the width changes.
 */
const wrapped = (name: string, count: number) =>
  Array.from({ length: count }, (_, n) => `${name} ${n}: ${'a paragraph of several lines '.repeat(12)}`).join('\n\n');

it.for([
  [1100, 1],
  [1600, 1],
  [1600, 4 / 3],
] as const)('keeps the place of the reader in a window of %i pixels, zoomed by %f', async ([width, zoom]) => {
  const { home, page, view, work, workspace, model } = await userWithScriptedModel();
  storeSession(home, workspace, 'Plans', [
    { prompt: 'Plan it', answer: wrapped('Plan', 60) },
    { prompt: 'Sure?', answer: 'Yes.\n\nSure.' },
  ]);
  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  await work.resize(width, 800);
  const list = geometryOf(page);
  await view.open('Plans');
  // As in a window that is drawn larger than 150%.
  await page.evaluate(`${LIST}.closest('[style*="zoom"]').style.zoom = ${zoom}`);
  await view.items.locator('p', { hasText: 'Sure.' }).waitFor();
  await list.reachesEnd();
  await list.rests();

  // Notes the text at one point, then opens and closes the file panel and the sidebar. Each click
  // has to change the list's width, or the wait fails. After each, the same text must be at the
  // same distance from the edge. The button's name is compared along with it so that a failure
  // shows which step moved the list.
  async function changeWidths(distance: number) {
    const seen = await list.textAt(distance);
    for (const name of ['打开文件面板', '关闭文件面板', '收起', '展开侧边栏']) {
      const before = await page.evaluate(`${LIST}.clientWidth`);
      await page.getByRole('button', { name, exact: true }).first().click();
      await page.waitForFunction(`${LIST}.clientWidth !== ${before}`);
      await list.rests();
      expect([name, await list.textAt(distance)]).toEqual([name, seen]);
    }
  }
  // First a small step up from the end, where the text near the lower edge must stay, then a long
  // way up, where the text near the top edge must stay.
  for (const [wheel, distance] of [
    [-5, -60],
    [-3000, 48],
  ] as const) {
    const before = await list.position();
    await page.mouse.move(width / 2, 400);
    await page.mouse.wheel(0, wheel);
    await page.waitForFunction(`${LIST}.scrollTop !== ${before}`);
    await list.rests();
    // Distances are measured in window pixels, which the zoom enlarges. At 4/3, -60 becomes -80
    // and 48 becomes 64.
    await changeWidths(distance * zoom);
  }

  // A question makes the list lower. Its end moves up, and comes back with the answer.
  const options = [{ label: 'First' }, { label: 'Second' }];
  const asking = gate();
  model.reply(
    [
      { text: wrapped('Choice', 20) },
      asking,
      { call: 'question', input: { questions: [{ question: 'Which?', options, custom: false }] } },
    ],
    'Fine.',
  );
  await view.send('Choose');
  await view.says('Choice 19');
  // Sending has put the prompt at the top, and the long answer runs on below the window.
  await view.button('滚动到底部').click();
  await list.reachesEnd();
  await list.rests();
  // Read while the gate still holds the question back, so the list has its full height.
  const last = await list.textAt(-80 * zoom);
  asking.open();
  await view.main.getByText('Which?').last().waitFor();
  await list.rests();
  // Negative distances count from the lower edge, which is higher now. The list must have scrolled
  // by the height it lost.
  expect(await list.textAt(-80 * zoom)).toBe(last);
});
