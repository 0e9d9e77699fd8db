/*
 * Drives the settings window in a browser page and compares what it shows with what the program,
 * the scripted model or the cloud double reports. The sign-out test uses a model whose answer
 * stays unfinished, while the others begin with userAtWork and read stored values through
 * program.request. Two tests share sizesWhileOpening, which has to be started before the press
 * that opens an overlay and read once the overlay is up.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { userAtWork } from '../testing/work-window.ts';

it('signs out during an answer, and ends the request to the model', async () => {
  const { home, page, model, view } = await userWithScriptedModel();
  model.reply([{ text: 'I am still thinking about this. ' }, 'silence']);
  await view.start('A long task');
  // Without this wait the sign-out could come before the request, and model.open would be 0 at the
  // end without anything having been ended.
  await until('the request to the model', () => model.open === 1);

  const settings = new SettingsWindow(page);
  await settings.open('账户管理');
  await settings.panel.getByText('138****8000').waitFor();
  const sizes = await sizesWhileOpening(page, '.ant-modal-confirm .ant-modal-container');
  await settings.panel.getByRole('button', { name: '退出登录' }).click();
  const force = page.getByRole('button', { name: '强制退出' });
  await force.hover();
  // The hover waits until the button stands still, so the opening is over by now. One entry means
  // one constant size; growth from 400 x 90 to 400 x 160 would leave two.
  expect(await sizes()).toHaveLength(1);
  await force.click();

  await page.getByRole('button', { name: '登录', exact: true }).waitFor();
  await until('the task and the server to end', () => model.open === 0 && home.servers().length === 0);
  expect(await page.getByRole('dialog').count()).toBe(0);
});

it('edits the profile, and stores no picture for a user without one', async () => {
  const { page, program } = await userAtWork();
  const settings = new SettingsWindow(page);
  const profile = page.getByRole('dialog', { name: '个人信息' });
  const name = profile.getByRole('textbox', { name: '用户名' });
  await settings.open('账户管理');
  await settings.panel.getByRole('button', { name: '编辑' }).click();
  // A lone blank counts as no name: Enter brings up the message and leaves the dialog open for the
  // following steps.
  await name.fill(' ');
  await name.press('Enter');
  await profile.getByText('请输入用户名').waitFor();
  const sizes = await sizesWhileOpening(page, '.ant-select-dropdown');
  await settings.choose('关闭主窗口时', '始终退出应用', profile);
  expect(await sizes()).toHaveLength(1);

  await name.fill('林知夏');
  await name.press('Enter');
  await settings.entry.getByText('林知夏').waitFor();
  await profile.waitFor({ state: 'detached' });
  expect((await program.request('getUserInfo')).data?.userInfo).toMatchObject({ username: '林知夏', avatar: '' });

  // The choice made in the profile dialog must also appear on this tab.
  await settings.open('系统设置');
  await settings.panel.getByText('始终退出应用').waitFor();
});

it('uploads a picture, reports a failed upload, and shows the picture after a reload', async () => {
  const { page, program, home, cloud, work } = await userAtWork();
  const settings = new SettingsWindow(page);
  const profile = page.getByRole('dialog', { name: '个人信息' });
  const file = join(home.folder, '头像.svg');
  // The width of 7 is the mark by which the last step recognises this very picture.
  writeFileSync(file, '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>');
  async function upload() {
    // Requiring aria-busy="false" makes the second upload wait until the button is no longer busy
    // with the first.
    await profile.locator('button[aria-busy="false"]', { has: page.locator('img') }).click();
    await program.choosePath(file);
  }
  await settings.open('账户管理');
  await settings.panel.getByRole('button', { name: '编辑' }).click();

  await cloud.control('POST', 'fault', { path: '/api/v1/account/upload-avatar', cut: true });
  await upload();
  // Nothing lifts the fault before the second upload, so the test relies on it hitting only one
  // request, and this notice shows that the first attempt was that one.
  await program.notice('请求失败');
  await upload();
  await profile.locator('img[src*="/avatars/"]').waitFor();
  await profile.getByRole('button', { name: '确定' }).click();
  const shown = settings.entry.locator('img[src*="/avatars/"]');
  await shown.waitFor();
  await work.reload();
  // An img element exists even when its file fails to load, but its naturalWidth is then 0.
  await until('the picture to load', () => shown.evaluate((image) => Reflect.get(image, 'naturalWidth') === 7));
});

it('stores the image routing, and closes one layer at each Escape', async () => {
  const { page, program } = await userAtWork();
  const settings = new SettingsWindow(page);
  const providers = async () => (await program.request('work:getAvailableProviders')).data?.providers ?? [];
  // An empty provider list gives undefined, so the polling goes on until a matching model is
  // found.
  const model = await until('a model that sees images', async () =>
    (await providers())[0]?.models.find(({ supportsImage }) => supportsImage),
  );
  const storedModel = async () => (await program.request('work:getImageAgentModel')).data?.modelId;
  await settings.open('API开发平台');
  await settings.choose('视觉模型', `${model.name} (Plexa)`);
  await settings.panel.getByTitle(`${model.name} (Plexa)`).waitFor();
  await expect.poll(storedModel).toBe(model.id);
  await settings.choose('视觉模型', 'Auto (first available)');
  // The strict comparison matters: a response without data gives undefined, which must not pass
  // for the stored null.
  await until('the automatic choice', async () => (await storedModel()) === null);
  await settings.panel.getByRole('switch', { checked: true }).click();
  await settings.panel.getByRole('switch', { checked: false }).waitFor();
  await expect
    .poll(async () => (await program.request('work:getImageRoutingEnabled')).data)
    .toEqual({ enabled: false });

  await settings.panel.getByRole('combobox', { name: '视觉模型' }).click();
  await settings.options.waitFor();
  await page.keyboard.press('Escape');
  await settings.options.waitFor({ state: 'detached' });
  expect(await settings.dialog.isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await settings.dialog.waitFor({ state: 'detached' });
  // Matches only while the entry has the focus, so the press also proves that closing the dialog
  // gave the focus back.
  const focusedEntry = settings.entry.and(page.locator(':focus'));
  await focusedEntry.press('Enter');
  await page.getByText('账户余额').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await focusedEntry.waitFor();
});

/** Notes the sizes that an element has while it opens. A press on one that still grows could miss its buttons. */
async function sizesWhileOpening(page: Page, selector: string): Promise<() => Promise<string[]>> {
  // Samples once per frame. The Set drops repeated sizes, and elements without width or with a
  // "-leave" class are skipped, so closing adds nothing. The loop has no end and the Set is a page
  // global, so call this once per page.
  await page.evaluate(`{
    window.sizes = new Set();
    const look = () => {
      for (const element of document.querySelectorAll('${selector}:not([class*="-leave"])')) {
        const { width, height } = element.getBoundingClientRect();
        if (width > 0) sizes.add(width + ' x ' + height);
      }
      requestAnimationFrame(look);
    };
    look();
  }`);
  return () => page.evaluate('[...sizes]');
}
