/*
 * Checks what the conversation shows besides plain answers: short notices during a turn, and a
 * widget that is repaired after a faulty transfer. The tests interfere between page and server, by
 * holding back a request or by changing messages on their way, and then expect the list of
 * messages to be complete and unaltered.
 */
import { expect, it } from 'vitest';
import { DRAWING, fence } from '../testing/markdown-samples.ts';
import { gate, userWithScriptedModel } from './testing/scripted-user.ts';

it('shows that tools are being prepared and that the history was compacted, and keeps every message', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const tooLong = { status: 400, body: { error: { message: 'prompt is too long' } } };
  // The replies are used in order: the first answer, the refusal of the second question as too
  // long, the summary, and then the answer to the repeated question.
  model.reply(`第一个回答 ${'long '.repeat(10_000)}`, tooLong, '摘要', '第二个回答');
  await view.start('第一问');
  await view.says('第一个回答');
  await view.idle();

  const posted = gate();
  // The request is held until the gate opens. Otherwise the notice about the tools could vanish
  // before the test sees it.
  await page.route(/\/prompt_async/, (route) => posted.wait().then(() => route.continue()));
  await view.editor.fill('第二问');
  await page.keyboard.press('Enter');
  await view.main.locator('[data-message-list]').getByText('正在准备工具').waitFor();
  posted.open();
  await view.main.getByText('更早的消息已被自动压缩为摘要').waitFor();
  await view.says('第二个回答');
  await view.idle();
  // The comparison demands exactly four items in this order, so the summary must not appear as a
  // message and the old ones must not disappear.
  expect(await view.items.allTextContents()).toEqual(
    ['第一问', '第一个回答', '第二问', '第二个回答'].map((text) => expect.stringContaining(text)),
  );
});

/** Damages the drawing on its way to the page. The server has stored it correctly. */
const DAMAGE_DRAWINGS = `rawChannels.on('sendToWeb', ({ params }) => {
  const { properties } = params?.payload ?? {};
  if (properties?.delta) properties.delta = properties.delta.replace('<svg', '<div');
  if (properties?.part?.text) properties.part.text = properties.part.text.replace('<svg', '<div');
})`;

it('reloads a widget that arrived broken, and copies answer and prompt as written', async () => {
  const { page, model, view } = await userWithScriptedModel();
  const answer = `见**下图**。\n\n${fence('widget', JSON.stringify({ title: '流程', content: DRAWING }))}`.trim();
  model.reply('你好！', answer);
  await view.start('你好');
  await view.says('你好！');
  await view.idle();
  await page.evaluate(DAMAGE_DRAWINGS);
  // The wait is set up before the prompt is sent, because a response that came earlier would be
  // missed.
  const reloaded = page.waitForResponse(/\/message\/msg/);
  await view.send('画  一张 *图*');
  await reloaded;
  await view.items.last().getByText('构建 & 测试').first().waitFor();

  const copied = async (index: number) => {
    await view.items.nth(index).hover();
    // Hovering comes first to reach the button, and last() chooses one if an item has several of
    // that name.
    await view.items.nth(index).getByRole('button', { name: '复制', exact: true }).last().click();
    return page.evaluate('navigator.clipboard.readText()');
  };
  await page.context().grantPermissions(['clipboard-read']);
  // Items 0 and 1 are the greeting and its answer, so 2 is the prompt and 3 the widget's answer.
  // The copy must be the Markdown source, and the prompt keeps its two blanks and its asterisks.
  await expect.poll(() => copied(3)).toBe(answer);
  await expect.poll(() => copied(2)).toBe('画  一张 *图*');
});
