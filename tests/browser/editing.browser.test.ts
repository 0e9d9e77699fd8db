import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';

const TYPING_MS = 20_000;
const CHANGED_OUTSIDE = '此 HTML 文件已在别处被修改，请刷新后再编辑';

const pageOf = (title: string) =>
  `<!DOCTYPE html>\n<html><head><meta charset="utf-8"><title>${title}</title></head><body><p style="margin: 0; height: 60px">${title}</p></body></html>`;

it('saves everything that is typed into a page, and never overwrites a change from outside', async () => {
  const { program, page, view, model, work, workspace } = await userWithScriptedModel();
  const file = join(workspace.path, 'report.html');
  const saved = () => readFileSync(file, 'utf8');
  const panel = page.getByRole('region', { name: '侧边面板' });
  const editPanel = page.getByTestId('browser-edit-panel');
  const button = (name: string) => panel.getByRole('button', { name, exact: true });
  const shows = (title: string) => panel.locator('[aria-current="page"]').getByText(title, { exact: true }).waitFor();
  async function pickText(): Promise<void> {
    const canvas = page.locator('page-view canvas');
    const cursor = async () => {
      await canvas.hover({ position: { x: 20 + Math.random() * 9, y: 20 } });
      return canvas.getAttribute('style');
    };
    // The picker reacts to clicks once it is loaded in the page, which changes the cursor.
    await expect.poll(cursor).toContain('default');
    await button('编辑').click();
    await expect.poll(cursor).toContain('crosshair');
    await canvas.click({ position: { x: 20, y: 20 } });
    await editPanel.waitFor();
  }

  writeFileSync(file, pageOf('first'));
  model.otherwise = () => 'Done.';
  await view.start('Report');
  await view.idle();
  await page.evaluate(
    `dispatchEvent(new CustomEvent('browser:open-url-in-tab', { detail: ${JSON.stringify({ path: file })} }))`,
  );
  await shows('first');

  await pickText();
  await editPanel.getByLabel('大小').selectOption('12');
  await editPanel.getByLabel('间距').fill('50');
  await expect.poll(saved).toContain('font-size: 12px; letter-spacing: 6px;');
  // A click in the edited text returns the keyboard focus to it, and the edit panel stays open.
  await page.locator('page-view').click({ position: { x: 20, y: 20 } });
  await editPanel.waitFor();
  await page.keyboard.press('Control+a');
  let typed = '';
  for (const end = Date.now() + TYPING_MS; Date.now() < end; ) {
    const word = `${typed.length.toString(36)}-`;
    await page.keyboard.type(word, { delay: 10 });
    typed += word;
  }
  await button('退出').click();
  await button('编辑').waitFor();
  const edited = pageOf('first').replace(
    /<p.*<\/p>/,
    `<p style="margin: 0; height: 60px; font-size: 12px; letter-spacing: 6px;">${typed}</p>`,
  );
  expect(saved()).toBe(edited);

  // A crash ends the edit mode, and the toolbar reloads the page.
  await pickText();
  await program.request('browser:loadURL', { workspacePath: workspace.path, url: 'chrome://crash' });
  await panel.getByText('页面已停止运行').waitFor();
  await editPanel.waitFor({ state: 'detached' });
  await button('编辑').waitFor({ state: 'detached' });
  await button('刷新').click();
  await button('编辑').waitFor();
  expect(saved()).toBe(edited);

  // The agent rewrites the file while the user is editing it.
  await pickText();
  writeFileSync(file, pageOf('second'));
  await page.keyboard.type('lost');
  await editPanel.getByRole('alert').getByText(CHANGED_OUTSIDE).waitFor();
  await button('刷新').click();
  await page.getByRole('button', { name: '继续填写' }).click();
  // The text is still in the page when the user comes back to it, although edit mode has ended.
  await work.sidebar.getByText('新任务', { exact: true }).click();
  await panel.waitFor({ state: 'detached' });
  await work.sidebar.getByText('Report', { exact: true }).click();
  await button('编辑').waitFor();
  await button('关闭 first').click();
  await page.getByRole('button', { name: '继续填写' }).click();
  await button('刷新').click();
  await page.getByRole('button', { name: '放弃' }).click();
  await shows('second');
  await button('编辑').waitFor();
  expect(saved()).toBe(pageOf('second'));

  // If the file changes before the user starts to edit, the tab is updated first. Without the panel, a failure shows a
  // toast.
  writeFileSync(file, pageOf('third'));
  await pickText();
  await shows('third');
  await page.keyboard.press('Control+a');
  await page.keyboard.type('mine');
  await expect.poll(saved).toBe(pageOf('third').replace('third</p>', 'mine</p>'));
  await page.evaluate(`new MutationObserver(() => {
    window.toast ??= document.querySelector('.hud-toast')?.textContent;
  }).observe(document.body, { childList: true })`);
  writeFileSync(file, pageOf('fourth'));
  await button('退出').click();
  await expect.poll(() => page.evaluate('window.toast')).toBe(CHANGED_OUTSIDE);
  // The toast is short, and the user may go on typing.
  await page.getByTestId('browser-edit-error').getByText(CHANGED_OUTSIDE).waitFor();
  // The second press only counts after the first one was refused, and nothing on the page shows that.
  const pressAgain = () => button('退出').evaluateAll((toggles) => toggles.map((toggle) => toggle.click()).length);
  await expect.poll(pressAgain).toBe(0);
  expect(saved()).toBe(pageOf('fourth'));

  // All that the user has typed was saved, so a reload of the window asks nothing.
  await button('关闭面板').click();
  await page.evaluate('window.isBefore = true');
  await page.keyboard.press('Control+r');
  await expect.poll(() => page.evaluate('window.isBefore')).toBeUndefined();
});
