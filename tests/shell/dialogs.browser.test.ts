/*
 * Drives dialogs, menus and the sidebar with double clicks and Escape, as hasty users do. A double
 * click must have the effect of a single one: its second half may neither close what the first
 * half opened nor press what has come to lie under the pointer. The last test follows a form from
 * untouched to filled, and expects a question before typed text is lost. Projects are created in a
 * fixed order, because the one created last is the one on show.
 */
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { userAtMarket } from '../extensions/testing/market-user.ts';
import { McpTab } from '../extensions/testing/mcp-tab.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { userAtWork } from '../testing/work-window.ts';

it('opens dialogs and menus by a double click as by a single one, and presses nothing that lies below', async () => {
  const { page, home, program, view, work, openTab } = await userAtMarket();
  const sidebar = new WorkSidebar(program);
  const dialog = page.getByRole('dialog');
  // Opens something by a double click and closes it by Escape, so that the next call starts from
  // the same state. It waits for the opened element only after the second click has had its
  // effect; an earlier look could find a dialog that is about to close.
  const opens = async (button: Locator, opened: Locator) => {
    await button.dblclick();
    // What the second click does is drawn by the next frame.
    await page.evaluate('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))');
    await opened.waitFor();
    await page.keyboard.press('Escape');
    await opened.waitFor({ state: 'detached' });
  };

  await sidebar.root.getByRole('button', { name: '新建任务区' }).dblclick();
  await page.keyboard.type('年报');
  expect(await dialog.getByRole('textbox').first().inputValue()).toBe('年报');
  await dialog.getByRole('button', { name: '添加本机文件夹' }).dblclick();
  await program.choosePath(home.makeFolder('报表'));
  // Still a single page, so the second click opened no other window.
  expect(page.context().pages()).toEqual([page]);
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });

  await opens(sidebar.root.getByRole('button', { name: '搜索会话' }), dialog);
  await opens(view.button('添加内容或能力'), page.getByRole('group', { name: '添加内容或能力' }));
  await opens(view.button('默认权限'), page.getByRole('menu'));

  // A menu closes at the first click, so that the row below it is under the pointer.
  for (const name of ['甲', '乙', '丙']) await sidebar.createProject(name);
  const row = sidebar.root.locator('[data-workspace-id]').filter({ hasText: '甲' });
  await row.hover();
  await row.getByRole('button', { name: '工作区选项' }).dblclick();
  await page.getByRole('menuitem', { name: '编辑' }).dblclick();
  await page.keyboard.type('丁');
  await page.keyboard.press('Enter');
  await dialog.waitFor({ state: 'detached' });
  await sidebar.root.getByRole('button', { name: '丁', exact: true }).waitFor();
  // 丙 was created last. Had the second click on the menu item reached the row below, 甲 would have
  // been chosen instead.
  await page.getByRole('main').getByRole('button', { name: '丙', exact: true }).waitFor();

  await openTab('MCP 工具');
  await opens(page.getByRole('button', { name: '添加MCP' }), dialog);
  await opens(page.getByRole('button', { name: '安装 时钟' }), dialog);

  await work.sidebar.getByRole('button', { name: '计划', exact: true }).click();
  await opens(page.getByRole('main').getByRole('button', { name: '新建任务' }), dialog);
  await page.getByRole('main').getByRole('button', { name: '新建任务' }).dblclick();
  await dialog.getByRole('button', { name: '添加定时任务' }).dblclick();
  // A button that stays where it is takes every press.
  const monday = dialog.getByRole('button', { name: '周一' });
  await monday.dblclick();
  // Two presses cancel each other out: a day that starts pressed is released by the first and
  // pressed again by the second.
  await dialog.getByRole('button', { name: '周一', pressed: true }).waitFor();
});

it('opens and closes the sidebar and its groups by a double click as by a single one', async () => {
  const { page, program, work } = await userAtWork();
  const sidebar = new WorkSidebar(program);
  await sidebar.createProject('甲');
  const list = work.sidebar.getByRole('button', { name: '甲', exact: true });
  const group = work.sidebar.getByRole('button', { name: /^项目 \(/ });
  // If both clicks counted, the group would end as it began and the list would never go.
  await group.dblclick();
  await list.waitFor({ state: 'detached' });
  await group.dblclick();
  await list.waitFor();

  await work.resize(420, 640);
  const toggle = page.getByRole('button', { name: '展开侧边栏' });
  await toggle.dblclick();
  await group.waitFor();
  await page.getByRole('button', { name: '收起', exact: true }).first().dblclick();
  await toggle.waitFor();
});

it('asks before Escape or a click beside a form discards what was typed', async () => {
  const { page, openTab } = await userAtMarket();
  const tab = new McpTab(page);
  const form = page.getByRole('dialog', { name: '添加 MCP 服务器' });
  // Not by its role, which it loses at once. The kit still gives Escape to a hidden dialog until it has removed it.
  const question = page.locator('[role="dialog"]', { hasText: '放弃已填写的内容？' });
  await openTab('MCP 工具');
  await tab.button('添加MCP').click();
  // Nothing has been typed yet, so the form closes without a question.
  await page.keyboard.press('Escape');
  await form.waitFor({ state: 'detached' });

  await tab.button('添加MCP').click();
  await page.keyboard.type('ledger');
  // The point (5, 300) lies at the left edge of the window, beside the form.
  for (const leave of [() => page.keyboard.press('Escape'), () => page.mouse.click(5, 300)]) {
    await leave();
    await question.waitFor();
    // Escape on the question means staying: the form is still there with its text, ready for the
    // next way of leaving.
    await page.keyboard.press('Escape');
    await question.waitFor({ state: 'detached' });
    expect(await form.getByLabel('名称').inputValue()).toBe('ledger');
    // The page forgets the question a moment after it has gone.
    await page.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done, 50)))');
  }
  await page.keyboard.press('Escape');
  await question.getByRole('button', { name: '放弃' }).click();
  await form.waitFor({ state: 'detached' });
  await tab.button('添加MCP').waitFor();
});
