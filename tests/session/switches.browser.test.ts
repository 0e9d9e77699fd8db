/*
 * Walks one user through four steps of a session: first prompt, stop, search and fork. For the
 * three steps that need a request, `holdPost` keeps the POST back, another session is opened, and
 * only then the request goes on. The first three steps end with `otherIsUntouched`, and the fork
 * with a look at the session it was made from. The order matters, because the later steps use the
 * session that the first one creates.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { gate, userWithScriptedModel } from './testing/scripted-user.ts';

/** Holds back the page's next POST to this address until `release` is called. */
async function holdPost(page: Page, address: RegExp) {
  const [arrived, released] = [gate(), gate()];
  await page.route(address, async (route) => {
    if (route.request().method() === 'POST') {
      arrived.open();
      // Requests with another method pass at once. The gate stays open after the release, so later
      // POSTs to the address are not held.
      await released.wait();
    }
    await route.continue();
  });
  return {
    arrived: arrived.wait,
    async release() {
      // The wait for the response begins before the gate opens, since a quick answer could
      // otherwise pass unnoticed.
      const answered = page.waitForResponse((each) => address.test(each.url()) && each.request().method() === 'POST');
      released.open();
      await answered;
    },
  };
}

it('applies each step to its own session when the user switches in the middle of it', async () => {
  const { page, model, view, work, stored } = await userWithScriptedModel();
  model.reply('别处的回答');
  await view.start('别处');
  await view.says('别处的回答');
  await view.idle();
  const otherIsUntouched = async () => {
    await view.shows('别处');
    await view.says('别处的回答');
    await view.idle();
    // One prompt and one answer. A third item would have come from the other session's step.
    expect(await view.items.count()).toBe(2);
  };

  // The first prompt, and the title that comes from it.
  const creation = await holdPost(page, /\/(zarn\/session|sessions)(\?|$)/);
  const firstPrompt = await holdPost(page, /\/prompt_async/);
  model.reply([{ text: '报告写到一半' }, 'silence']);
  await view.button('新会话').click();
  await view.shows('新会话');
  await view.editor.fill('写报告');
  await page.keyboard.press('Enter');
  await creation.arrived();
  await view.open('别处');
  await creation.release();
  await firstPrompt.release();
  await view.sessionRow('写报告').waitFor();
  await otherIsUntouched();

  // The stop.
  await view.open('写报告');
  await view.says('报告写到一半');
  const stop = await holdPost(page, /\/abort/);
  await view.button('停止').click();
  await stop.arrived();
  await view.open('别处');
  await stop.release();
  // The answer to the stop request does not show that the model's connection has closed, so that
  // is awaited separately.
  await until('the end of the run', () => model.open === 0);
  await otherIsUntouched();
  await view.open('写报告');
  await view.says('会话已取消');
  await view.idle();

  // The search.
  await page.keyboard.press('Control+f');
  await page.keyboard.insertText('报告');
  await view.main.locator('[data-search-active]').or(view.main.getByText('1/2')).first().waitFor();
  await view.open('别处');
  await view.main.getByRole('search').waitFor({ state: 'detached' });
  await otherIsUntouched();

  // The fork.
  const fork = await holdPost(page, /\/fork/);
  await view.items.last().getByRole('button', { name: '从此消息创建分支' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '创建分支' }).click();
  await fork.arrived();
  await view.open('写报告');
  await fork.release();
  await work.sidebar.getByRole('button', { name: '展开子会话' }).waitFor();
  await view.shows('写报告');
  await view.says('报告写到一半');
  expect((await stored('写报告')).messages.map(({ info }) => info.role)).toEqual(['user', 'assistant']);
});
