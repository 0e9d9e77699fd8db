import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { gate, tabTo, userWithScriptedModel } from './testing/scripted-user.ts';

const QUESTION = { question: '要附录吗？', options: [{ label: '保留' }, { label: '删掉' }], custom: false };
const touching = (file: string) => [{ call: 'bash', input: { command: `touch ${file}` } }];

it.each(['mouse', 'keyboard'])('leads through a whole conversation by %s', async (hand) => {
  const { home, page, model, view, stored } = await userWithScriptedModel();
  const byMouse = hand === 'mouse';
  const press = async (control: Locator) => {
    if (byMouse) return control.click();
    await tabTo(page, control);
    await page.keyboard.press('Enter');
  };
  /** Without the mouse, the focus must already be in the composer. */
  const type = async (text: string) => {
    if (byMouse) await view.editor.click();
    else await view.editor.and(page.locator(':focus')).waitFor();
    await page.keyboard.insertText(text);
  };
  const send = async (text: string) => {
    await type(text);
    await (byMouse ? view.button('发送').click() : page.keyboard.press('Enter'));
    await view.says(text);
  };
  const enqueue = async (text: string) => {
    await type(text);
    await page.keyboard.press('Enter');
    await view.main.getByText('消息队列 (1)').waitFor();
  };

  // The first prompt creates the session and its title, and the answer is shown while it streams.
  const firstHalf = gate();
  model.reply([{ text: '华东的毛利' }, firstHalf, { text: '是三成。' }]);
  await send('三季度报告');
  await view.shows('三季度报告');
  await view.says('华东的毛利');
  await view.button('停止').waitFor();

  // The user starts a second session meanwhile, and finds a finished answer on return.
  model.reply('另一件事做完了。');
  await press(view.button('新会话'));
  await send('另一件事');
  await view.says('另一件事做完了。');
  firstHalf.open();
  await press(view.sessionRow('三季度报告'));
  await view.says('华东的毛利是三成。');
  await view.idle();
  expect(await view.items.count()).toBe(2);

  // One command is allowed and one is refused.
  model.reply(touching('allowed'), touching('refused'), '只做了一个。');
  if (!byMouse) await tabTo(page, view.editor);
  await send('建两个文件');
  const request = view.main.getByRole('region', { name: '权限请求' });
  await request.getByText('touch allowed').waitFor();
  expect(existsSync(join(home.defaultWorkspace, 'allowed'))).toBe(false);
  await press(view.button('允许一次'));
  await request.getByText('touch refused').waitFor();
  await press(view.button('拒绝'));
  await view.says('只做了一个。');
  await view.idle();
  expect(['allowed', 'refused'].map((name) => existsSync(join(home.defaultWorkspace, name)))).toEqual([true, false]);

  // A question stays open when Escape closes the settings.
  const asking = gate();
  const asks = { call: 'question', input: { questions: [QUESTION] } };
  model.reply([asking, asks], ({ results }) => `收到：${results.join()}`);
  await send('出一版文档');
  // A question takes the focus a moment after it appears, but not from a composer that still holds a text.
  await view.editor.filter({ hasText: '出一版文档' }).waitFor({ state: 'detached' });
  asking.open();
  const question = view.main.getByRole('region', { name: 'Agent 提问' });
  await question.and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Control+,');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  if (byMouse) await question.getByRole('button', { name: '删掉' }).click();
  else for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await view.says('Answer: 删掉');
  await view.idle();

  // A queued prompt is sent when the run ends, but not when the user stops the run.
  const beforeQueue = gate();
  model.reply([{ text: '先算着' }, beforeQueue], [{ text: '一直写下去' }, 'silence']);
  await send('算一下');
  await view.says('先算着');
  await enqueue('排队的任务');
  beforeQueue.open();
  await view.says('一直写下去');
  await enqueue('留下的任务');
  await (byMouse ? view.button('停止').click() : page.keyboard.press('Escape'));
  await view.says('会话已取消');
  await view.idle();
  await view.editor.and(page.locator(':focus')).waitFor();
  await expect.poll(() => model.open).toBe(0);

  // The search goes through the matches and starts again after the last one.
  await page.keyboard.press('Control+f');
  await page.keyboard.insertText('一个');
  await view.main.getByText('1/1', { exact: true }).waitFor();
  await page.keyboard.press('Backspace');
  const counter = view.main.getByRole('search').getByRole('status');
  await counter.getByText('1/4').waitFor();
  await (byMouse ? view.button('上一个 (Shift+Enter)').click() : page.keyboard.press('Shift+Enter'));
  await counter.getByText('4/4').waitFor();
  await (byMouse ? view.button('关闭搜索 (Esc)').click() : page.keyboard.press('Escape'));
  await view.main.getByRole('search').waitFor({ state: 'detached' });
  await view.main.getByText('消息队列 (1)').waitFor();
  const { messages } = await stored('三季度报告');
  const prompts = messages.filter(({ info }) => info.role === 'user').flatMap(({ parts }) => parts);
  expect(prompts).toMatchObject(
    ['三季度报告', '建两个文件', '出一版文档', '算一下', '排队的任务'].map((text) => ({ text })),
  );

  // A fork from the first answer contains the history up to there, and accepts new prompts.
  if (byMouse) await view.items.nth(1).hover();
  await press(view.items.nth(1).getByRole('button', { name: '从此消息创建分支' }));
  await press(page.getByRole('dialog').getByRole('button', { name: '创建分支' }));
  await expect.poll(() => view.items.count()).toBe(2);
  model.reply(({ prompts }) => `这里问过：${prompts.join('、')}`);
  await send('换个口径');
  await view.says('这里问过：三季度报告、换个口径');
});
