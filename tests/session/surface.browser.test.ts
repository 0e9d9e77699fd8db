/*
 * Browser tests for what the user sees and presses around the composer while a run goes on, asks
 * or ends. A scripted model supplies the runs, and gates stop a reply or a request at a chosen
 * point, so that a key or press falls exactly into the moment under test. The usual order is to
 * queue replies, start, wait for a text that proves the gate is reached, act, and then open the
 * gate. Many checks prove an absence, so they first wait for a visible sign that the moment has
 * passed.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import type { Script } from '../../platform/agent-server/testing/scripted-provider.ts';
import { gate, userWithScriptedModel } from './testing/scripted-user.ts';

/** React stores an element's properties on the element in a new object whenever its view renders. */
const PROPERTIES = `['main header', '[data-composer]', '[data-composer] :has(> [role="textbox"])', '[data-message-list]'].map((selector) =>
  Object.entries(document.querySelector(selector)).find(([key]) => key.startsWith('__reactProps'))[1])`;

it('renders the list for a streamed token, but neither header nor composer', async () => {
  const { page, model, view } = await userWithScriptedModel();
  // Each word but the first waits behind the gate before it, so one opened gate lets exactly one
  // word through.
  const gates = Array.from({ length: 30 }, gate);
  model.reply(gates.flatMap((each, index) => [{ text: `word${index} ` }, each]));
  await view.start('Count');
  await view.says('word0');

  // Late answers to the opening of the session may render anything once, so each token is checked separately.
  const renders: boolean[][] = [];
  // Opening gate 0 releases word1, and so on. The last gate has no word after it and is left out.
  for (const [index, each] of gates.slice(0, -1).entries()) {
    await page.evaluate(`void (globalThis.before = ${PROPERTIES})`);
    each.open();
    await view.says(`word${index + 1}`);
    // Compares by identity, so true means that the element's view has rendered since the snapshot.
    // The order is header, composer, the parent of its text field, and list.
    renders.push(await page.evaluate(`${PROPERTIES}.map((now, index) => now !== before[index])`));
  }
  // One token that renders nothing but the list is enough, since the others may coincide with late
  // answers.
  expect(renders).toContainEqual([false, false, false, true]);
});

it('keeps the prompt of a failed creation, and does not switch back for a user who has left', async () => {
  const { page, program, model, view, stored } = await userWithScriptedModel();
  model.otherwise = 'Done.';
  await view.start('Earlier');
  await view.button('新会话').click();
  await view.shows('新会话');

  // The header lets the page read the refusal across origins. Without it, the browser would
  // withhold the message that the test looks for.
  const refusal = {
    status: 500,
    json: { message: 'The disk is full' },
    headers: { 'Access-Control-Allow-Origin': '*' },
  };
  // Refuses one creation, so the second attempt below succeeds.
  await page.route('**/zarn/session', (route) => route.fulfill(refusal), { times: 1 });
  await view.editor.click();
  await page.keyboard.insertText('Later');
  await page.keyboard.press('Enter');
  await program.notice('The disk is full');

  const posting = gate();
  await page.route('**/prompt_async', (route) => posting.wait().then(() => route.continue()), { times: 1 });
  // Nothing is typed again. That this sends "Later" shows that the prompt was kept after the
  // failure.
  await view.button('发送').click();
  await view.main.getByRole('status', { name: '正在准备工作区工具，请稍候' }).waitFor();
  await view.open('Earlier');
  // Listens before the gate opens, so the answer cannot slip by.
  const posted = page.waitForResponse('**/prompt_async');
  posting.open();
  await posted;
  // The prompt and its answer make two messages. They are read from the server's store, because
  // the user is looking at the other session.
  await expect.poll(async () => (await stored('Later')).messages.length).toBe(2);
  await view.shows('Earlier');

  // A session that cannot be read shows the reason, and opens after a retry.
  await page.route('**/snapshot*', (route) => route.fulfill(refusal));
  await view.sessionRow('Later').click();
  await view.main.getByText('加载会话失败').waitFor();
  await page.unrouteAll();
  await view.button('重试').click();
  await view.shows('Later');
});

it('lets the user write the next task while the last one is being sent, and leaves them there', async () => {
  const { page, model, view, work, stored } = await userWithScriptedModel();
  // The answer names the prompts it was given, so a mixed-up draft would show in it.
  model.otherwise = ({ prompts }) => `Did ${prompts.join()}.`;
  const posting = gate();
  await page.route('**/prompt_async', (route) => posting.wait().then(() => route.continue()), { times: 1 });
  await view.editor.click();
  await page.keyboard.type('First');
  await page.keyboard.press('Enter');
  await view.main.getByRole('status', { name: '正在准备工作区工具，请稍候' }).waitFor();
  // The first prompt is still held at its gate. These letters belong to the next task and must
  // survive the change to it, where "ond" completes them.
  await page.keyboard.type('Sec');

  await work.sidebar.getByRole('button', { name: '新任务' }).click();
  await view.editor.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('ond');
  // This Enter comes while the first task is still being sent. It has to leave the draft in place,
  // and the same key sends it further down, once the button is enabled.
  await page.keyboard.press('Enter');
  await view.main.getByText('已收到你的工作，正在连接工具…').waitFor();
  posting.open();
  await expect.poll(async () => (await stored('First')).messages.length).toBe(2);
  await view.shows('新会话');
  await view.editor.filter({ hasText: /^Second$/ }).waitFor();
  await expect.poll(() => view.button('发送').isEnabled()).toBe(true);
  await page.keyboard.press('Enter');
  await view.says('Did Second.');
  await view.open('First');
  await view.says('Did First.');
  // Nothing of the second draft may be left behind in the first session.
  expect(await view.editor.textContent()).toBe('');
});

it('never treats a key that was meant for the draft or for another page as an answer', async () => {
  const { page, model, view, work } = await userWithScriptedModel();
  const asking = gate();
  // Without an answer of the user's own, the options are the only way to answer.
  const questions = [{ question: 'Which?', options: [{ label: 'First' }, { label: 'Second' }], custom: false }];
  model.reply(
    [{ text: 'Thinking' }, asking, { call: 'question', input: { questions } }],
    ({ results }) => `Got ${results}`,
  );
  model.otherwise = 'Done.';
  await view.start('Ask me');
  await view.says('Thinking');
  await view.editor.click();
  await page.keyboard.insertText('Half a ');
  asking.open();
  await view.button('Second').waitFor();
  // It was meant for the run or for nothing, and now would reject a question that nobody has read.
  await page.keyboard.press('Escape');
  await page.keyboard.insertText('prompt');
  // The run still waits for its answer, so this prompt joins the queue instead of answering the
  // question.
  await page.keyboard.press('Enter');
  await view.main.getByText('消息队列 (1)').waitFor();

  await work.sidebar.getByText('对话模式').first().click();
  await view.button('Second').waitFor({ state: 'hidden' });
  // The question is hidden, but still open. Escape could reject it and Control+f could open its
  // session's search, if the hidden page still listened.
  for (const key of ['Escape', 'Control+f']) await page.keyboard.press(key);
  await work.sidebar.getByText('工作模式').first().click();
  await view.button('Second').click();
  await view.says('Answer: Second');
  // The queued prompt is sent once the question is answered and the run has ended.
  await view.says('Half a prompt');
  expect(await view.main.getByRole('search').count()).toBe(0);
});

it('stops a run that waits for a permission, but not with the Escape that closes an empty list or the search', async () => {
  const { page, model, view, workspace } = await userWithScriptedModel();
  writeFileSync(join(workspace.path, 'notes.md'), 'Notes');
  const { keyboard } = page;
  const asking = gate();
  // The gate keeps the run going without a request until the lists and the search have been tried.
  model.reply([{ text: 'Looking' }, asking, { call: 'bash', input: { command: 'touch a' } }]);
  model.otherwise = 'Not to be sent.';
  await view.start('Work');
  await view.says('Looking');
  await view.send('Queued');
  await view.main.getByText('消息队列 (1)').waitFor();

  // The first Escape comes while the list still searches.
  for (const text of ['@no', 'thing']) {
    await keyboard.type(text);
    if (text === 'thing') await view.main.getByText('没有匹配的文件').waitFor();
    await keyboard.press('Escape');
    await view.main.getByRole('status').filter({ hasText: /文件/ }).waitFor({ state: 'detached' });
  }
  // The user writes on while the search is open.
  await keyboard.press('Control+f');
  await keyboard.insertText('Look');
  await view.editor.click();
  // The focus is in the editor and not in the search field, yet this Escape belongs to the search.
  // If it stopped the run, the permission request below would never come.
  await keyboard.press('Escape');
  await view.main.getByRole('search').waitFor({ state: 'detached' });
  asking.open();
  const request = view.main.getByRole('region', { name: '权限请求' });
  await request.getByText('touch a').waitFor();

  // The draft keeps the focus and its lists, and the buttons around it are covered.
  await view.editor.and(page.locator(':focus')).waitFor();
  await keyboard.type(' @notes');
  await page.getByRole('option', { name: 'notes.md' }).click();
  // The next stop after the editor is a button of the request, because those of the composer lie
  // under it.
  await keyboard.press('Tab');
  await request.getByRole('button', { name: '拒绝' }).and(page.locator(':focus')).waitFor();
  await request.getByRole('button', { name: '停止' }).click();
  await view.idle();
  await request.waitFor({ state: 'hidden' });
  await view.main.getByText('消息队列 (1)').waitFor();
  // Stopping leaves the queued prompt where it is. A second call would mean that it had been sent.
  expect(model.calls).toHaveLength(1);
});

it('never takes a press on what was there before for an answer or for a send', async () => {
  const { page, model, view } = await userWithScriptedModel();
  /** Opens the gate, and names the button that a press on this place would reach as soon as the element is there. */
  async function pressAt(place: Locator, { open }: ReturnType<typeof gate>, element: string) {
    const { x = 0, y = 0 } = (await place.boundingBox()) ?? {};
    // The observer is set before the gate opens and runs right after the change that brings the
    // element, before the browser can handle another press. The promise is kept in a global,
    // because awaiting it here would block the opening of the gate.
    await page.evaluate(`void (globalThis.pressed = new Promise((resolve) => {
      const observer = new MutationObserver(() => {
        if (!document.querySelector('${element}')) return;
        observer.disconnect();
        const button = document.elementFromPoint(${x + 16}, ${y + 16})?.closest('button');
        resolve(button && (button.title || button.textContent));
      });
      observer.observe(document, { subtree: true, childList: true, attributes: true });
    }))`);
    open();
    return page.evaluate<string | null>('pressed');
  }
  const [permission, question, end] = [gate(), gate(), gate()];
  const questions = [{ question: 'Which?', options: [{ label: 'Delete' }, { label: 'Keep' }], custom: false }];
  // Each of the first three replies stops at a gate, and what follows the gate replaces something
  // under the mouse: a permission request, a question, and the send button in place of the stop
  // button.
  model.reply(
    [{ text: 'First' }, permission, { call: 'bash', input: { command: 'touch a' } }],
    [{ text: 'Second' }, question, { call: 'question', input: { questions } }],
    [{ text: 'Third' }, end],
    'Sent.',
  );
  await view.start('Work');
  await view.says('First');
  expect(await pressAt(view.button('停止'), permission, '[data-request-card="permission"]')).toBeNull();
  await view.button('允许一次').click();

  await view.says('Second');
  expect(await pressAt(view.editor, question, '[data-request-card="question"]')).toBeNull();
  await view.button('Keep').click();

  await view.says('Third');
  await view.editor.click();
  // With a draft in the composer, the end of the run brings back a button that could send it at
  // once.
  await page.keyboard.insertText('Half a draft');
  expect(await pressAt(view.button('停止'), end, '[data-composer] [title="发送"]')).toBeNull();
  await view.button('发送').click();
  await view.says('Sent.');
});

it('takes no press for a queued prompt that has just come under the mouse', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const [permission, end] = [gate(), gate()];
  // The second reply waits for its gate before it gives any text, so the run's end can be timed
  // after the permission is granted.
  model.reply([{ text: 'Working' }, permission, { call: 'bash', input: { command: 'touch a' } }], () =>
    end.wait().then(() => 'Done.'),
  );
  await view.start('Work');
  await view.says('Working');
  // Nine prompts are queued, and the third has neighbours on both sides that could move under the
  // mouse.
  for (let count = 1; count < 10; count += 1) await view.send(`Prompt ${count}`);
  await view.button('展开队列').click();
  const row = view.main.locator('li', { hasText: 'Prompt 3' });
  /** Opens the gate, and waits until a press on the row's old place reaches no row. */
  async function movesUnpressed({ open }: ReturnType<typeof gate>) {
    await row.hover();
    const { x = 0, y = 0 } = (await row.boundingBox()) ?? {};
    // Looks again in each frame until the point lies on no row. It starts while the mouse rests on
    // the row, so a row that slides into the place keeps it waiting.
    await page.evaluate(`void (globalThis.unpressed = new Promise((resolve) => {
      const look = () =>
        document.elementFromPoint(${x + 8}, ${y + 8})?.closest('li') ? requestAnimationFrame(look) : resolve();
      look();
    }))`);
    open();
    await page.evaluate('unpressed');
  }
  // The request is taller than the composer.
  await movesUnpressed(permission);
  await view.button('允许一次').click();
  await view.main.getByRole('region', { name: '权限请求' }).waitFor({ state: 'hidden' });
  // The first prompt is sent.
  model.reply(['silence']);
  // The end of the run sends the first prompt and shortens the list, which moves the rows a second
  // time.
  await movesUnpressed(end);
  await row.getByRole('button', { name: '删除' }).click();
  await row.waitFor({ state: 'detached' });
  // Of nine prompts, one was sent and one deleted, which leaves 7. A press that reached another
  // row would change this number or the row that vanished.
  await view.main.getByRole('region', { name: '消息队列 (7)' }).waitFor();
});

it('gives the keys to a question that comes before its prompt has left the composer', async () => {
  const { page, model, view } = await userWithScriptedModel();
  model.reply('Hi.');
  await view.start('Hello');
  await view.says('Hi.');
  await view.idle();
  const confirmation = gate();
  // The request reaches the server at once, but its answer is held back. The run can therefore ask
  // its question while the page still regards the prompt as unsent.
  await page.route('**/prompt_async*', async (route) => {
    const response = await route.fetch();
    await confirmation.wait();
    await route.fulfill({ response });
  });
  const questions = [{ question: 'Which?', options: [{ label: 'First' }, { label: 'Second' }], custom: false }];
  model.reply([{ call: 'question', input: { questions } }], ({ results }) => `Got ${results}`);
  await view.editor.click();
  await page.keyboard.insertText('Ask me');
  await page.keyboard.press('Enter');
  const question = view.main.getByRole('region', { name: 'Agent 提问' });
  await question.waitFor();
  confirmation.open();
  // The focus has to move by itself when the prompt leaves the composer, because the test clicks
  // nothing.
  await question.and(page.locator(':focus')).waitFor();
  // The first option is marked at the start, so one step down and Enter choose the second.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await view.says('Answer: Second');
});

it('answers a sub-agent\'s requests in the session that called it, and remembers "always" there', async () => {
  const { model, view, work } = await userWithScriptedModel();
  const running = (command: string) => [{ call: 'bash', input: { command } }];
  const task = { description: 'Helper', prompt: 'Help out', agent: 'general' };
  // The replies are taken in order across both sessions. The caller runs the first command and
  // delegates, the sub-agent takes the next four, and the last one ends the caller's run.
  model.reply(
    running('touch a'),
    [{ call: 'task', input: task }],
    running('touch a'),
    running('touch b'),
    [
      {
        call: 'question',
        input: { questions: [{ question: 'Both?', options: [{ label: 'Both files' }], custom: false }] },
      },
    ],
    ({ results }) => `Helped. ${results}`,
    'All done.',
  );
  await view.start('Delegate');
  await view.main.getByRole('region', { name: '权限请求' }).getByText('touch a').waitFor();
  await view.button('始终允许').click();
  // The sub-agent has run `touch a` before this without a request, by the answer given in the
  // calling session. A new command still asks.
  await view.main.getByRole('region', { name: '权限请求' }).getByText('touch b').waitFor();

  // The user may also watch the sub-agent, whose session was opened after the request.
  await work.sidebar.getByRole('button', { name: '展开子会话' }).click();
  await view.open('Helper');
  await view.main.getByRole('region', { name: '权限请求' }).getByText('touch b').waitFor();
  // The request is answered beside the sub-agent, and the question after it in the calling
  // session, so both places must lead to the same run.
  await view.button('允许一次').click();
  await view.open('Delegate');
  await view.main.getByRole('region', { name: 'Agent 提问' }).getByText('Both files').click();
  await view.says('All done.');

  await view.open('Helper');
  await view.says('Answer: Both files');
  expect(await view.editor.count()).toBe(0);
  // It would write the prompt into the composer that is missing here.
  expect(await view.button('重新发送').count()).toBe(0);
});

it('gives back a half-written answer that was begun beside the sub-agent to the session that called it', async () => {
  const { page, model, view, work } = await userWithScriptedModel();
  // This question does not rule out an answer of the user's own, so it has a text field.
  const questions = [{ question: 'Which?', options: [{ label: 'All' }] }];
  model.reply(
    [{ call: 'task', input: { description: 'Helper', prompt: 'Ask', agent: 'general' } }],
    [{ call: 'question', input: { questions } }],
  );
  model.otherwise = 'Done without an answer.';
  await view.start('Delegate');
  const question = view.main.getByRole('region', { name: 'Agent 提问' });
  await question.waitFor();
  await work.sidebar.getByRole('button', { name: '展开子会话' }).click();
  await view.open('Helper');
  await question.getByRole('textbox').click();
  await page.keyboard.insertText('Only the old ones');
  // Closing the question ends it without this answer, but the text must not be lost. The
  // sub-agent's session has no composer to hold it, so it goes to that of the caller.
  await question.getByRole('button', { name: '关闭' }).click();
  await question.waitFor({ state: 'detached' });
  await view.open('Delegate');
  await view.editor.getByText('Only the old ones').waitFor();
});

it('lets the user finish an answer while the permission request of another sub-agent covers it', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const running = gate();
  const task = (prompt: string) => ({ call: 'task', input: { description: prompt, prompt, agent: 'general' } });
  const questions = [{ question: 'Which?', options: [{ label: 'All' }] }];
  // Both sub-agents run at once and either may ask the model first. The script is therefore the
  // same for both and decides by the prompt, not by its place in the queue.
  const helper: Script = ({ prompts }) =>
    prompts.at(-1) === 'Ask'
      ? [{ call: 'question', input: { questions } }]
      : [{ text: 'Running' }, running, { call: 'bash', input: { command: 'touch a' } }];
  model.reply([task('Ask'), task('Run')], helper, helper);
  model.otherwise = ({ results }) => `Got ${results}`;
  await view.start('Delegate');
  await view.main.getByRole('region', { name: 'Agent 提问' }).getByRole('textbox').click();
  await page.keyboard.insertText('Half an ');
  // The permission request arrives in the middle of the answer. The text that follows is typed
  // without another click, so it arrives only if the covered field has kept the focus.
  running.open();
  const request = view.main.getByRole('region', { name: '权限请求' });
  await request.getByText('touch a').waitFor();
  await page.keyboard.insertText('answer');
  await page.keyboard.press('Enter');
  await view.main.getByRole('region', { name: 'Agent 提问' }).waitFor({ state: 'detached' });
  // The permission is granted last, so the question was answered and gone while the request still
  // lay over it.
  await request.getByRole('button', { name: '允许一次' }).click();
  await view.says('Answer: Half an answer');
});
