/*
 * Checks what happens to text that has not reached the model yet: queued prompts, drafts and
 * half-written answers. The tests hold a run or a request at a gate, switch sessions, reload or
 * restart meanwhile, and then open the gate. What the page shows is read from the composer and the
 * queue, and what was really sent from `model.calls`, which keeps its entries over a restart of
 * the program. Scripted replies are used up in the order of the model's calls, so each test has to
 * queue them in the order in which its prompts will arrive.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { PanelView } from '../side-panels/testing/panel-view.ts';
import { fixture } from '../side-panels/testing/sample-files.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { ComposerView, PNG } from './testing/composer-view.ts';
import { ConversationView } from './testing/conversation-view.ts';
import { gate, userWithScriptedModel } from './testing/scripted-user.ts';

/**
 * The model's answer for a run that has to fail. Where the moment of the failure matters, it is
 * returned from a function that first waits for a gate.
 */
const REFUSED = { status: 402, body: { error: { message: 'Payment required' } } };

it('keeps the queue after a failed run until the user sends it, also when nobody saw the run fail', async () => {
  const { model, view } = await userWithScriptedModel();
  // `shown` lets the run of 'Copy it' fail on screen, `unseen` that of 'Delete the original' while
  // 'Other' is open.
  const [shown, unseen] = [gate(), gate()];
  const waiting = () => view.main.getByRole('region', { name: '消息队列 (1)' }).waitFor();
  model.reply('Hi.');
  await view.start('Other');
  await view.says('Hi.');

  // The failure waits until 'Delete the original' has been sent. Without the gate the run could be
  // over by then, and the prompt would start a run of its own instead of entering the queue.
  model.reply(() => shown.wait().then(() => REFUSED));
  await view.start('Copy it');
  await view.send('Delete the original');
  shown.open();
  await view.idle();
  await view.main.getByText('上一次运行没有完成，队列已暂停').waitFor();

  // The next run completes, so the queue goes on. That of the queued prompt fails while another session is shown.
  model.reply('Copied.', () => unseen.wait().then(() => REFUSED));
  await view.send('Copy it again');
  // The calls are 'Other', 'Copy it', 'Copy it again' and then 'Delete the original', which was
  // queued. The fourth one proves that the queue went on by itself. It is still held at `unseen`,
  // so the next prompt has to wait behind it.
  await until('the queued prompt', () => model.calls.length === 4);
  await view.send('Then tell everybody');
  await view.open('Other');
  unseen.open();
  // The page shows 'Other' when this run fails. One prompt must still be waiting afterwards,
  // although no view of the session was there to notice the failure.
  await until('the end of the run', () => model.open === 0);
  await view.open('Copy it');
  await view.idle();
  await waiting();

  model.reply('Told.');
  await view.button('展开队列').click();
  // Only this click sends the last prompt. The list below would show it earlier, or twice, if the
  // queue had gone on without the user.
  await view.button('立即发送').click();
  await view.says('Told.');
  expect(model.calls.map(({ prompts }) => prompts.at(-1))).toEqual([
    'Other',
    'Copy it',
    'Copy it again',
    'Delete the original',
    'Then tell everybody',
  ]);
});

it('sends no queued prompt while the user is asked whether to delete them', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const runs = [gate(), gate()];
  const [first, second] = runs.map((run) => () => run.wait().then(() => 'Copied.'));
  // The filter removes nothing at run time, as both functions exist. It only rules out `undefined`
  // for the type checker, which cannot tell how many items the mapped array has.
  model.reply(...[first, second].filter((reply) => reply !== undefined), 'Told.');
  const answer = async (name: string) => {
    await view.button('关闭队列面板').click();
    const question = page.getByRole('dialog');
    await question.waitFor();
    // Ends the current run while the question is still open, which is the moment when a queue
    // would normally send its next prompt. The first call of `answer` opens the first gate, the
    // second call the other one.
    runs.shift()?.open();
    await view.idle();
    await question.getByRole('button', { name }).click();
    await question.waitFor({ state: 'detached' });
  };
  await view.start('Copy it');
  await view.send('Copy it again');
  await answer('取消');
  // After '取消' the prompt is still queued and the run is over, so it goes out as the second call.
  // That call waits at the second gate, which gives 'Delete the original' a run to queue behind.
  await until('the queued prompt', () => model.calls.length === 2);
  await view.send('Delete the original');
  await answer('删除');
  await view.main.getByRole('region', { name: /消息队列/ }).waitFor({ state: 'detached' });
  await view.send('Tell everybody');
  await view.says('Told.');
  // 'Delete the original' is missing here: it was neither sent while the question was open nor
  // after it was deleted.
  expect(model.calls.map(({ prompts }) => prompts.at(-1))).toEqual(['Copy it', 'Copy it again', 'Tell everybody']);
});

it('keeps a queued prompt open for editing while another session is shown, and sends it when it is saved', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const run = gate();
  model.reply('Hi.');
  await view.start('Other');
  await view.says('Hi.');
  model.reply(() => run.wait().then(() => 'Copied.'), 'Kept.');
  await view.start('Copy it');
  await view.send('Delete the original');
  await view.button('展开队列').click();
  await view.button('编辑').click();
  await page.keyboard.press('Control+a');
  await page.keyboard.type('Keep the');
  // Escape does not close the editing at once but leads to a question. '继续填写' goes back to the
  // field with 'Keep the' in it.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '继续填写' }).click();

  await view.open('Other');
  // The run ends while the prompt is being edited and its session is not shown. If the queue went
  // on now, the model would get the old or the half-written text.
  run.open();
  await until('the end of the run', () => model.open === 0);
  await view.open('Copy it');
  await view.says('Copied.');
  await view.idle();
  // Typed without a click, so the field must have its focus and its caret back after the switch:
  // 'Keep the' and ' original' make the prompt that is expected below. As no run is going on any
  // more, saving it sends it.
  await page.keyboard.type(' original');
  await page.keyboard.press('Control+Enter');
  await view.says('Kept.');
  expect(model.calls.map(({ prompts }) => prompts.at(-1))).toEqual(['Other', 'Copy it', 'Keep the original']);
});

it('keeps queue and drafts over a reload and a restart, and sends the queue when the run has ended meanwhile', async () => {
  const { page, program, start, work, model, view } = await userWithScriptedModel();
  const composer = await ComposerView.of(page);
  const run = gate();
  // The text is shown at once, and the run then stays open until `run` is opened.
  model.reply([{ text: 'Working' }, run]);
  await view.start('Long');
  await view.says('Working');
  for (const prompt of ['one', 'two']) await view.send(prompt);
  await page.keyboard.type('draft');
  await composer.paste({ file: { name: 'chart.png', type: 'image/png', base64: PNG } });
  await view.editor.getByRole('img').waitFor();

  // The page sees neither the end of the run nor the beginning of the next one.
  model.reply(() => REFUSED);
  const released = gate();
  // The reloaded page gets no snapshot before the first run has ended. It therefore has to find
  // out from the loaded state that 'one' is due, not from an event that it saw.
  await page.route('**/snapshot*', (route) => released.wait().then(() => route.continue()));
  await work.reload();
  run.open();
  await until('the end of the run', () => model.open === 0);
  released.open();
  await work.sidebar.getByRole('button', { name: /任务$/, expanded: false }).click();
  await view.open('Long');
  // The calls are 'Long' and 'one'. The second is refused, so 'two' stays behind as the single
  // prompt in the queue.
  await until('the queued prompt', () => model.calls.length === 2);
  await view.main.getByRole('region', { name: '消息队列 (1)' }).waitFor();
  await expect.poll(() => composer.content()).toBe('draft[chart.png] ');
  // The picture is one pixel wide. A broken image would have a width of 0, so this shows that its
  // content has survived the reload and not only its label.
  expect(await view.editor.getByRole('img').evaluate((image) => Reflect.get(image, 'naturalWidth'))).toBe(1);
  await view.button('新会话').click();
  await view.shows('新会话');
  await page.keyboard.type('later');
  await page.keyboard.down('Control');
  // Read once and without polling: the draft has to be in the storage before the program is told
  // to quit.
  expect(await page.evaluate('localStorage.getItem("velmor.unsent.draft.new")')).toContain('later');
  // The program ends on this key, and the page can close before the press is answered. That
  // rejection is expected, and the exit code below tells whether the program ended properly.
  await page.keyboard.press('q').catch(() => {});
  expect(await program.host.ended).toBe(0);
  const again = await start();
  const [next, text] = [new ConversationView(again.program.page), await ComposerView.of(again.program.page)];
  await next.shows('新会话');
  await expect.poll(() => text.content()).toBe('later');
  await again.program.page.getByRole('complementary').getByRole('button', { name: /任务$/, expanded: false }).click();
  await next.open('Long');
  await next.main.getByRole('region', { name: '消息队列 (1)' }).waitFor();
  await expect.poll(() => text.content()).toBe('draft[chart.png] ');
  // 'two' is not among the calls, so neither the reload nor the restart made the paused queue go
  // on.
  expect(model.calls.map(({ prompts }) => prompts.at(-1))).toEqual(['Long', 'one']);
});

it('puts a half-written answer into the composer when the question has ended with the program', async () => {
  const { page, program, start, model, view } = await userWithScriptedModel();
  model.reply([{ call: 'question', input: { questions: [{ question: 'Which?', options: [{ label: 'First' }] }] } }]);
  await view.start('Ask me');
  await view.main.getByRole('region', { name: 'Agent 提问' }).getByRole('textbox').fill('Neither, because');
  // The answer is stored some time after it is typed. Stopping the program before that could lose
  // it, and the test would then fail for another reason.
  await expect.poll(() => page.evaluate('Object.values(localStorage).join()')).toContain('Neither');

  await program.stop();
  const { page: next } = (await start()).program;
  const [again, text] = [new ConversationView(next), await ComposerView.of(next)];
  await next.getByRole('complementary').getByRole('button', { name: /任务$/, expanded: false }).click();
  await again.open('Ask me');
  await expect.poll(() => text.content()).toBe('Neither, because');
});

it('puts the answer to a question that ends below the draft at once, and leaves focus and caret to the user', async () => {
  const { page, agent, workspace, stored, model, view } = await userWithScriptedModel();
  const { keyboard } = page;
  const composer = await ComposerView.of(page);
  const question = view.main.getByRole('region', { name: 'Agent 提问' });
  const ask = { call: 'question', input: { questions: [{ question: 'Which?', options: [{ label: 'First' }] }] } };
  const [asking, ending] = [gate(), gate()];
  const stopElsewhere = async () => {
    const { session } = await stored('Ask me');
    // Stops the run through the agent server and not with the page's own button. The page has to
    // learn from the server that its question is over.
    await agent.call(`/w/${workspace.id}/zarn/session/${session?.id}/abort`, {});
  };

  // The first reply pauses between its text and the question, which leaves time to type a draft.
  // The second one answers the call that follows when the question is dismissed, and keeps that
  // run open until `ending`.
  model.reply([{ text: 'Thinking' }, asking, ask], () => ending.wait().then(() => 'Done.'));
  await view.start('Ask me');
  await view.says('Thinking');
  await view.editor.click();
  await keyboard.type('Next');
  asking.open();
  await question.getByRole('textbox').click();
  await keyboard.type('Neither');
  await keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  // The second half of a double press does not stop the run.
  await keyboard.press('Escape');
  await keyboard.type(' of them');
  // 'Next' was the draft and 'Neither' the answer, which gets a line of its own below it. ' of
  // them' was typed without a click and stands right behind, so the caret has moved along with the
  // answer.
  expect(await composer.content()).toBe('Next\nNeither of them');
  ending.open();
  await view.says('Done.');

  model.reply([ask]);
  await keyboard.press('Control+a');
  await view.send('Ask again');
  await question.getByRole('textbox').click();
  await keyboard.type('Both, bec');
  // Not awaited yet, so the question can disappear anywhere in the ten characters that follow, at
  // 20 ms each. Those typed before that come from the answer, the others go straight to the
  // composer, and together they must give the text without a gap, a repetition or a change of
  // order.
  const stopped = stopElsewhere();
  await keyboard.type('ause they ', { delay: 20 });
  await stopped;
  await question.waitFor({ state: 'detached' });
  await keyboard.type('differ');
  expect(await composer.content()).toBe('Both, because they differ');
  await view.idle();

  model.reply([ask]);
  await keyboard.press('Control+a');
  await view.send('Ask a third time');
  await question.getByRole('textbox').fill('None');
  // The search now has the focus. When the question ends, 'None' goes to the composer but the
  // caret must stay here: 'Do' and 'ne' have to meet in the search field.
  await keyboard.press('Control+f');
  await keyboard.type('Do');
  await stopElsewhere();
  await expect.poll(() => composer.content()).toBe('None');
  await keyboard.type('ne');
  expect(await view.main.getByRole('search').getByRole('textbox').inputValue()).toBe('Done');
});

it.each([
  ['its session', 'Hi.'],
  ['its session, also when the agent asks something meanwhile', 'question'],
])('leaves what is typed right after the first prompt of a task in the field of %s', async (_name, answer) => {
  const { page, model, view } = await userWithScriptedModel();
  const composer = await ComposerView.of(page);
  const question = view.main.getByRole('region', { name: 'Agent 提问' });
  const letters = 'abcdefghijklmnopqrstuvwxyz0123456789';
  const [created, loaded] = [gate(), gate()];
  // Two places where the new session can be slow: the first prompt is held at `created`, and the
  // loading of the conversation at `loaded`.
  await page.route('**/prompt_async*', (route) => created.wait().then(() => route.continue()));
  await page.route('**/snapshot*', (route) => loaded.wait().then(() => route.continue()));
  const questions = [{ question: 'Which?', options: [{ label: 'First' }] }];
  model.reply(answer === 'question' ? [{ call: 'question', input: { questions } }] : answer);
  await view.editor.click();
  await page.keyboard.type('Hello');
  // The prompt is sent with the caret before its last letter. That position must not carry over to
  // the text that follows, or the letters would end up in the wrong order.
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  for (const [index, letter] of [...letters].entries()) {
    // Of the 36 characters, ten are typed while the prompt is held, ten more while a snapshot
    // would still be held, and the last 16 with both gates open.
    if (index === 10) created.open();
    if (index === 20) loaded.open();
    await page.keyboard.type(letter);
    // The letters go on while the session is created, selected and shown.
    if (index > 20 && index < 34) await view.main.locator('header').getByRole('heading').first().waitFor();
  }
  await (answer === 'question' ? question.waitFor() : view.says('Hi.'));
  // A character that is lost, doubled or moved while the session changes would show here. The new
  // session opened next must be empty, since the text belongs to the session that was just
  // created.
  await expect.poll(() => composer.content()).toBe(letters);
  await view.button('新会话').click();
  await view.shows('新会话');
  await expect.poll(() => composer.content()).toBe('');
});

it.each(['sent', 'loaded'] as const)(
  'keeps a word of an input method whole while the new session is %s',
  async (step) => {
    const { page, model, view } = await userWithScriptedModel();
    const composer = await ComposerView.of(page);
    const steps = { sent: gate(), loaded: gate() };
    await page.route('**/prompt_async*', (route) => steps.sent.wait().then(() => route.continue()));
    await page.route('**/snapshot*', (route) => steps.loaded.wait().then(() => route.continue()));
    // Both waits are set up before Enter, because a request that is made in the meantime would not
    // be seen by a later one.
    const loading = page.waitForRequest('**/snapshot*');
    const loaded = page.waitForResponse('**/snapshot*');
    model.reply('Hi.');
    await view.editor.click();
    await page.keyboard.type('Hello');
    await page.keyboard.press('Enter');
    // For 'loaded' the prompt goes through first, and the composition starts only when the
    // snapshot has been asked for. For 'sent' it starts while the prompt itself is still held.
    if (step === 'loaded') {
      steps.sent.open();
      await loading;
    }

    await composer.compose('ni h');
    steps.sent.open();
    steps.loaded.open();
    await until('the answer', () => model.calls.length === 1 && model.open === 0);
    if (step === 'loaded') await loaded;
    // Two animation frames give the page time to draw the new session. If that replaces or
    // rewrites the editor, it happens in the middle of the composition.
    await page.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))');
    // Continues the same composition: 'ni h' becomes 'ni hao' and is then replaced by '你好'. If it
    // had been broken off, some of the Latin letters would remain in the final text.
    await composer.compose('ni hao');
    await page.keyboard.insertText('你好');
    await view.shows('Hello');
    await view.says('Hi.');
    await page.keyboard.type('!');
    await expect.poll(() => composer.content()).toBe('你好!');
  },
);

it('takes what is typed while a session is being loaded, and then treats it like any other prompt', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const [ended, loaded] = [gate(), gate()];
  model.reply([{ text: 'Working' }, ended], 'Done.', 'Checked.');
  await view.start('Build it');
  await view.says('Working');
  await view.start('Another one');
  await view.says('Done.');
  // Installed only now, so that creating the two sessions is not slowed down and just the return
  // to 'Build it' has to wait.
  await page.route('**/snapshot*', (route) => loaded.wait().then(() => route.continue()));
  await view.sessionRow('Build it').click();
  await view.main.getByRole('status', { name: '加载中' }).waitFor();
  await view.editor.and(page.locator(':focus')).waitFor();
  await page.keyboard.type('Then check it');
  // The run of 'Build it' is still open, but the page cannot know that yet. Once the session is
  // loaded the prompt has to join the queue, while the text typed after it stays in the composer.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Half a draft');
  loaded.open();
  await view.main.getByText('消息队列 (1)').waitFor();
  await expect.poll(() => view.editor.innerText()).toBe('Half a draft');
  ended.open();
  await view.says('Checked.');
});

it('takes files, commands and pictures from the project that is chosen for a new task', async () => {
  const { home, page, program, agent, work, workspace, model, view } = await userWithScriptedModel();
  const composer = await ComposerView.of(page);
  const folder = home.makeFolder('lab');
  writeFileSync(join(folder, 'genome.txt'), 'ACGT');
  mkdirSync(join(folder, '.zarn', 'commands'), { recursive: true });
  writeFileSync(join(folder, '.zarn', 'commands', 'align.md'), 'Align');
  await agent.addWorkspace(folder, 'allow');
  // Selects the default workspace again, so 'lab' is known to the program but has to be chosen in
  // the composer.
  await program.fetch('app://workspace/select', { workspaceId: workspace.id });
  await work.reload();

  const choose = async (from: string, to: string) => {
    await view.main.getByTitle(from, { exact: true }).click();
    await view.main.getByRole('menuitemradio', { name: to }).click();
  };

  await view.editor.click();
  await choose(workspace.path, 'lab');
  await view.editor.click();
  await page.keyboard.type('/ali');
  // The command's file exists only in 'lab', so this option shows that the list follows the chosen
  // project.
  await page.getByRole('option', { name: '/align' }).waitFor();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Backspace');
  await choose(folder, '任务');

  await view.editor.click();
  // The picture is pasted while the default workspace is chosen, and the project is changed
  // afterwards. Its chip has to stay, and its upload has to end up in the new project.
  await composer.paste({ file: { name: 'chart.png', type: 'image/png', base64: PNG } });
  await view.editor.getByRole('img').waitFor();
  await choose(workspace.path, 'lab');
  await view.main.getByTitle(folder, { exact: true }).waitFor();

  await view.editor.click();
  await page.keyboard.type('@gen');
  await page.getByRole('option', { name: 'genome.txt' }).click();
  await expect.poll(() => composer.content()).toBe('[chart.png] [genome.txt] ');
  model.reply('Seen.');
  await page.keyboard.press('Enter');
  await view.says('Seen.');
  const prompt = model.calls[0]?.prompts.join('') ?? '';
  expect(prompt).toContain(join(folder, 'genome.txt'));
  expect(prompt).toContain(join(folder, '.zarn', '.velmor', 'uploads'));
  // Any path of the default workspace would mean that the picture was left in the project where it
  // was pasted.
  expect(prompt).not.toContain(workspace.path);
});

it('sends a new task in the selected project, or in the one that was chosen below its text, also after a restart', async () => {
  const { home, page, program, agent, start, work, workspace, model, view } = await userWithScriptedModel();
  const folder = home.makeFolder('lab');
  const lab = await agent.addWorkspace(folder, 'allow');
  await program.fetch('app://workspace/select', { workspaceId: workspace.id });
  await work.reload();
  const sidebar = new WorkSidebar(program);
  const newTask = (shown = page) => shown.getByRole('complementary').getByRole('button', { name: '新任务' }).click();
  const project = (path: string, shown = view) => shown.main.getByTitle(path, { exact: true }).waitFor();
  await sidebar.addSession(lab.id, 'Results');

  await view.editor.click();
  await page.keyboard.type('Sum up the salaries');
  // A click on the project's row moves the unsent text there without changing it. The menu below
  // then takes it back to the default workspace, and that later choice is the one to be kept.
  await sidebar.workspaceRow(lab.id).click();
  await project(folder);
  expect(await view.editor.innerText()).toBe('Sum up the salaries');
  await view.main.getByTitle(folder, { exact: true }).click();
  await view.main.getByRole('menuitemradio', { name: '任务' }).click();
  await project(workspace.path);
  await view.open('Results');
  await newTask();
  // 'Results' belongs to 'lab', yet the text returns with the default workspace that was chosen
  // for it. The same is checked again after the restart.
  await project(workspace.path);
  await view.button('默认权限').waitFor();

  await view.open('Results');
  await program.stop();
  const restarted = (await start()).program;
  // The earlier helpers are bound to the page of the stopped program, so they are made anew for
  // the restarted one.
  const [again, next, rows] = [restarted.page, new ConversationView(restarted.page), new WorkSidebar(restarted)];
  await newTask(again);
  await project(workspace.path, next);
  model.reply('Summed up.');
  await next.editor.click();
  await again.keyboard.press('Enter');
  await next.says('Summed up.');
  expect(model.calls[0]?.system).toContain(workspace.path);

  // The choice has gone with its text. The button of a project moves a begun one there.
  await rows.workspaceRow(lab.id).click();
  await next.open('Results');
  await newTask(again);
  await project(folder, next);
  await next.editor.click();
  await again.keyboard.type('Compare the results');
  await rows.workspaceRow(workspace.id).hover();
  await rows.workspace(workspace.id).getByRole('button', { name: '新对话' }).first().click();
  await project(workspace.path, next);
  expect(await next.editor.innerText()).toBe('Compare the results');
});

it('sends each text with the agent and the model for which it was written, also when it waits or comes back', async () => {
  const { page, program, start, workspace, model, view } = await userWithScriptedModel();
  mkdirSync(join(workspace.path, '.zarn', 'agents'), { recursive: true });
  writeFileSync(join(workspace.path, '.zarn', 'agents', 'planner.md'), '---\nmode: primary\n---\nOnly plan.');
  // Both providers lead to the same scripted model. All calls therefore stand in one list, and the
  // model's name in the request tells which of the two was chosen.
  await program.request('work:setOllamaConfig', { config: { baseUrl: model.url, enabled: true, models: ['small'] } });
  const chooseAgent = async (name: string, shown = page) => {
    await shown.getByTitle('选择 Agent').click();
    await shown.getByRole('group', { name: '选择 Agent' }).getByRole('button', { name }).click();
    await shown.getByRole('button', { name: `选择 Agent: ${name}` }).waitFor();
  };
  const chooseModel = async (from: string, to: string, shown = page) => {
    await shown.getByRole('main').getByRole('button', { name: from, exact: true }).click();
    await shown.getByRole('dialog').getByRole('button', { name: to }).click();
  };
  const newTask = (shown = page) => shown.getByRole('complementary').getByRole('button', { name: '新任务' }).click();
  const planner = (shown = page) => shown.getByRole('button', { name: '选择 Agent: planner' }).waitFor();
  // Turns each call into its last prompt, agent and model. The planner is recognised by the
  // sentence from its own instructions. `Object` makes a missing body an empty object, for which
  // the model is simply `undefined`.
  const sent = () =>
    model.calls.map(({ prompts, system, body }) => [
      prompts.at(-1),
      system.includes('Only plan.') ? 'planner' : 'velmor',
      Reflect.get(Object(body), 'model'),
    ]);

  model.otherwise = 'Hi.';
  await view.start('Other');
  await view.says('Hi.');
  await view.idle();
  await chooseAgent('planner');
  // 'Later' is never sent. It keeps the planner for the session 'Other', which is checked at the
  // end, after the restart and after other choices elsewhere.
  await page.keyboard.type('Later');
  await newTask();
  await chooseAgent('planner');
  await chooseModel('Mine', 'ollama/small');
  await view.editor.click();
  await page.keyboard.type('Plan it');
  await view.open('Other');
  await newTask();
  await planner();
  await view.button('small').waitFor();

  await view.open('Other');
  await program.stop();
  const { page: next } = (await start()).program;
  const again = new ConversationView(next);
  await newTask(next);
  await planner(next);
  await again.button('small').waitFor();
  const run = gate();
  // While this run is held, 'Plan more' is queued with the planner and 'small', and 'Do it' with
  // Velmor and 'mine'. The change between them must not reach back to the prompt that is already
  // waiting.
  model.reply(() => run.wait().then(() => 'Planned.'));
  await again.editor.click();
  await next.keyboard.press('Enter');
  await again.shows('Plan it');
  await again.send('Plan more');
  await chooseAgent('Velmor', next);
  await chooseModel('small', 'openai-compatible/mine', next);
  await again.send('Do it');
  run.open();
  await until('the queued prompts', () => model.calls.length === 4 && model.open === 0);

  await newTask(next);
  await next.getByRole('button', { name: '选择 Agent: Velmor' }).waitFor();
  await again.open('Other');
  await planner(next);
  expect(sent()).toEqual([
    ['Other', 'velmor', 'mine'],
    ['Plan it', 'planner', 'small'],
    ['Plan more', 'planner', 'small'],
    ['Do it', 'velmor', 'mine'],
  ]);
});

it('writes into the composer what is typed while nothing takes it, but never behind an open menu', async () => {
  const { page, work, workspace, model, view } = await userWithScriptedModel();
  writeFileSync(join(workspace.path, 'notes.md'), 'Notes');
  writeFileSync(join(workspace.path, 'report.docx'), fixture('report.docx'));
  model.reply('An answer.\n\n`notes.md`');
  await view.start('A question');
  await view.says('An answer.');
  await view.idle();
  // The search does not take the text either, once the answer was clicked.
  await page.keyboard.press('Control+f');
  await view.main.getByText('An answer.').click();
  await page.keyboard.type('Now');
  // The button that was clicked cannot take text, so the letters have to find their way to the
  // composer. The steps together write 'Now', ' compare', ' them', ' ', 'a', 'l', 'l' and '.', and
  // a single one that gets lost breaks the sentence.
  await view.button('复制').first().click();
  await page.keyboard.type(' compare');
  // A draft that was selected, such as to copy it, is not replaced.
  await page.keyboard.press('Control+a');
  await view.main.getByRole('link', { name: 'notes.md' }).click();
  await page.keyboard.type(' them');
  await view.button('会话信息').click();
  await page.keyboard.type(' ');
  // A click in the side panel is no reason to stop either, nor one on the mode that is already chosen.
  const panel = new PanelView(page);
  await panel.region.getByRole('separator').click();
  await page.keyboard.type('a');
  await panel.add('文件');
  await panel.file('report.docx').click();
  await page.keyboard.type('l');
  // A click inside the frame would normally send the following keys to the frame's own document.
  await panel.region.locator('iframe').contentFrame().getByText('三季度区域毛利报告').click();
  await page.keyboard.type('l');
  await work.sidebar.getByText('工作模式', { exact: true }).click();
  await page.keyboard.type('.');
  expect(await view.editor.innerText()).toBe('Now compare them all.');

  await view.button('默认权限').click();
  // The letter is typed only when the menu has the focus. Before that it could reach the composer
  // without telling anything about an open menu.
  await page.getByRole('menuitemradio').and(page.locator(':focus')).waitFor();
  await page.keyboard.type('x');
  expect(await view.editor.innerText()).toBe('Now compare them all.');
});

it('writes a text that is typed over a request into a field, where Enter gives no answer that the user has not chosen', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const composer = await ComposerView.of(page);
  const question = view.main.getByRole('region', { name: 'Agent 提问' });
  const ask = (custom: boolean) => ({
    call: 'question',
    input: { questions: [{ question: 'Delete it?', options: [{ label: 'Yes' }, { label: 'No' }], custom }] },
  });
  const focused = page.locator(':focus');
  // The first question offers only its options, the second also a text field, and the third
  // request asks for a permission. Each one comes with the model's next call, once the one before
  // has its answer.
  model.reply([ask(false)], [ask(true)], [{ call: 'bash', input: { command: 'touch a' } }]);
  model.otherwise = ({ results }) => `Got ${results}`;
  await view.start('Clean up');
  // Matches only when the region itself has the focus, and not a control inside it.
  await question.and(focused).waitFor();
  await page.keyboard.type('Wait');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  // The text is cut and pasted again with the focus on the question, so pasting over a request is
  // covered as well as typing.
  await question.focus();
  await page.keyboard.press('Control+v');
  await expect.poll(() => composer.content()).toBe('Wait');
  // The user sees what they write.
  await view.editor.click({ trial: true });
  // Enter queues 'Wait' as a prompt. It must not confirm the option of the question, which is
  // still open above it.
  await page.keyboard.press('Enter');
  await view.main.getByRole('region', { name: '消息队列 (1)' }).waitFor();
  // The request then has the keys again.
  await question.and(focused).waitFor();

  await question.getByTitle('收起').click();
  await page.keyboard.type('Not yet');
  await expect.poll(() => composer.content()).toBe('Not yet');
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Backspace');
  await question.getByRole('button', { name: /Delete it/ }).click();
  // Moves from 'Yes' to 'No'. Enter now does answer, since the user has gone back to the question
  // and chosen.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');

  await question.getByRole('textbox').waitFor();
  await question.and(focused).waitFor();
  // This question has a field of its own, so the text typed over it goes there and not to the
  // composer, and Enter sends it as the answer.
  await page.keyboard.type('Only old ones');
  await page.keyboard.press('Enter');
  const request = view.main.getByRole('region', { name: '权限请求' });
  await request.and(focused).waitFor();
  await page.keyboard.type('Later');
  await expect.poll(() => composer.content()).toBe('Later');
  await request.getByRole('button', { name: '拒绝' }).click();
  await view.says('Got');
  // The result of a question travels with the call after it: the first answer is in the second
  // call, the second answer in the third.
  expect(model.calls[1]?.results.join()).toContain('Answer: No');
  expect(model.calls[2]?.results.join()).toContain('Answer: Only old ones');
  expect(await composer.content()).toBe('Later');
});
