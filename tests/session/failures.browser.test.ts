/*
 * Lets model calls fail in several ways and checks that the user is told why, and can go on in the
 * same conversation. The scripted model or the cloud hands out prepared replies in order, so these
 * are set before the prompt that uses them. The tests then follow the visible messages and
 * buttons, and compare the recorded calls to see which prompts were sent, and how often. Waiting
 * until the session is idle separates one turn from the next, since a prompt sent during a run is
 * queued.
 */
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { PHONE } from '../testing/running-program.ts';
import { userAtWork } from '../testing/work-window.ts';
import { ComposerView, PNG } from './testing/composer-view.ts';
import { ConversationView } from './testing/conversation-view.ts';
import { userWithScriptedModel } from './testing/scripted-user.ts';

it('reports a missing key, and answers after another model is picked', async () => {
  const { home, program, agent, model, view, page } = await userWithScriptedModel();
  /** Returns the model's name that the composer then shows. */
  const pickModel = async (current: string, id: RegExp) => {
    // The button that opens the list carries the name of the current model, so the caller has to
    // know that name. The first line of the chosen row is the name for the next call, and it is
    // read before the click, while the row is still shown.
    await view.button(current).click();
    const row = page.getByRole('dialog').getByRole('button', { name: id }).first();
    const [name = ''] = (await row.innerText()).split('\n');
    await row.click();
    return name;
  };
  const routerModel = await pickModel('Mine', /plexa-cn\//);
  // The server has to be noted before the key is deleted. The wait ends only when another server
  // is recorded: the old one still has the key, and undefined means that there is none at the
  // moment.
  const withKey = home.recordedServer();
  await program.request('work:deleteApiKey', { provider: 'plexa-cn' });
  await until('a server without the key', () => ![withKey, undefined].includes(home.recordedServer()));
  await agent.ensureStarted();
  await view.start('你好');
  await view.says('API Key 无效或已过期，请检查配置');
  await view.button('管理 API Key 和余额').waitFor();
  await view.idle();

  model.reply('现在可以了。');
  // The same session goes on with the other model, so the failed turn must not block it.
  await pickModel(routerModel, /openai-compatible\/mine/);
  await view.send('再试一次');
  await view.says('现在可以了。');
});

it('asks the user to top up an empty balance, and answers afterwards', async () => {
  const { cloud, page } = await userAtWork();
  const view = new ConversationView(page);
  await cloud.control('POST', 'replies', { text: '第一个回答' });
  await view.start('你好');
  await view.says('第一个回答');
  await view.idle();

  await cloud.control('POST', 'balance', { phone: PHONE, balance: 0 });
  await view.send('继续');
  await view.says('API 余额不足，请先充值');
  await view.idle();
  await view.button('管理 API Key 和余额').click();
  await page.getByRole('dialog').getByRole('button', { name: '充值' }).waitFor();
  // The dialog has to be closed before the next prompt can be written.
  await page.keyboard.press('Escape');

  await cloud.control('POST', 'balance', { phone: PHONE, balance: 10 });
  await cloud.control('POST', 'replies', { text: '第二个回答' });
  await view.send('充好了');
  await view.says('第二个回答');
  // The card has gone, and the turn without an answer still says why it has none.
  expect(await view.button('管理 API Key 和余额').count()).toBe(0);
  await view.says('API 余额不足，请先充值');
});

it('puts a prompt that is sent again into the composer with its files', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const composer = await ComposerView.of(page);
  // The first call fails and the second one succeeds, so sending again is what brings the answer.
  model.reply({ status: 402, body: { error: { message: 'Payment required' } } }, 'A chart.');
  await view.editor.click();
  await page.keyboard.type('What does ');
  await composer.paste({ file: { name: 'chart.png', type: 'image/png', base64: PNG } });
  await view.editor.getByRole('img').waitFor();
  // No blank is typed before "show?", because the chip brings its own. Typing waits for the
  // picture, so that the text follows the chip.
  await page.keyboard.type('show?');
  await page.keyboard.press('Enter');
  await view.says('Payment required');
  await view.idle();

  await view.items.first().hover();
  await view.button('重新发送').click();
  await expect.poll(() => composer.content()).toBe('What does [chart.png] show?');
  await page.keyboard.press('Enter');
  await view.says('A chart.');
  const [failed, repeated] = model.calls.map(({ prompts }) => prompts.at(-1));
  // Two missing prompts would also be equal. The check for '.png' below rules that out and shows
  // that the file is still part of the prompt.
  expect(repeated).toBe(failed);
  expect(repeated).toContain('.png');
});

it('retries a 503 automatically, holds the queue meanwhile, and lets the user stop retrying', async () => {
  const { model, view } = await userWithScriptedModel();
  const unavailable = { status: 503, body: { error: { message: 'Service Unavailable' } } };
  model.reply(unavailable, unavailable, '终于好了。');
  // Once the three replies are used up, each further call fails. So the queued prompt keeps being
  // retried until the user stops it.
  model.otherwise = unavailable;
  // The first prompt of a session may fail before the page listens.
  await view.start('写报告');
  await view.says('模型服务异常，请稍后重试');
  await view.main.getByText(/^正在重试[1-5]\/5$/).waitFor();
  await view.send('排队的任务');

  await view.says('终于好了。');
  await view.says('模型服务异常，请稍后重试');
  await view.button('停止').click();
  await view.idle();
  // The queued prompt may have been tried several times before the stop, so only the first four
  // calls are compared. Three attempts at the first prompt come before it, which shows that the
  // queue waited.
  expect(model.calls.slice(0, 4).map(({ prompts }) => prompts.at(-1))).toEqual([
    '写报告',
    '写报告',
    '写报告',
    '排队的任务',
  ]);
});

/**
 * The agent server reports an empty answer as an error, but a broken engine does not. So this hides the error from the
 * page.
 */
const DROP_SESSION_ERRORS = `rawChannels.on('sendToWeb', ({ params }) => {
  if (params?.payload?.type === 'session.error') params.payload.type = 'dropped';
})`;

it('offers a restart after three empty runs, and sends the kept prompt to the new server', async () => {
  const { home, model, view, page } = await userWithScriptedModel();
  await page.evaluate(DROP_SESSION_ERRORS);
  // A run counts as empty only if it takes less than a second, however slow this machine is.
  await page.clock.setFixedTime(Date.now());
  // Three empty replies follow a normal one. The last entry builds its answer from the prompt it
  // receives, so the answer shows which prompt reached the new server.
  model.reply('你好！', [], [], [], ({ prompts }) => `重启后收到：${prompts.at(-1)}`);
  await view.start('你好');
  await view.says('你好！');
  for (const [index, prompt] of ['一', '二', '三'].entries()) {
    await view.idle();
    await view.send(prompt);
    // The greeting was the first call, so prompt 0 needs two calls in total, prompt 1 three and
    // prompt 2 four. An empty run shows no answer to wait for.
    await until('the call of the model', () => model.calls.length > index + 1);
  }

  // The servers are noted before the restart, as only a comparison with them proves that the
  // engine was replaced. The user types nothing again: the third prompt is sent from what was
  // kept.
  const broken = home.servers();
  await page.getByRole('dialog').getByRole('button', { name: '重启引擎并重试' }).click();
  await view.says('重启后收到：三');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(home.servers()).not.toEqual(broken);
});
