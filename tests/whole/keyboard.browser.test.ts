import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { userAtMarket } from '../extensions/testing/market-user.ts';
import { tabTo } from '../session/testing/scripted-user.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';

it('keeps the focus of a keyboard user in sight when a pressed button goes away', async () => {
  const { home, program, page, model, work, view } = await userAtMarket();
  const { keyboard } = page;
  const sidebar = new WorkSidebar(program);
  const press = async (control: Locator) => {
    await tabTo(page, control);
    await keyboard.press('Enter');
  };
  const hasFocus = (control: Locator) => control.and(page.locator(':focus')).waitFor();

  // The button that adds a folder gives way to the folder.
  const folder = home.makeFolder('报表');
  await press(sidebar.root.getByRole('button', { name: '新建任务区' }));
  await press(sidebar.dialog.getByRole('button', { name: '添加本机文件夹' }));
  await program.choosePath(home.makeFolder('别的'));
  await hasFocus(sidebar.dialog.getByRole('textbox'));
  await press(sidebar.dialog.getByRole('button', { name: '移除' }));
  await press(sidebar.dialog.getByRole('button', { name: '添加本机文件夹' }));
  await program.choosePath(folder);
  await hasFocus(sidebar.dialog.getByRole('textbox'));
  await keyboard.press('Enter');
  await sidebar.expectProjects([{ name: '报表', path: folder }]);

  // A new task begins in the composer.
  const newTask = work.sidebar.getByRole('button', { name: '新任务', exact: true });
  await press(newTask);
  await hasFocus(view.editor);
  const schedule = { kind: 'daily', hour: 9 };
  model.reply([{ call: 'automation_propose', input: { name: '晨报', instructions: '写晨报', schedule } }], '请确认。');
  await keyboard.insertText('每天写晨报');
  await keyboard.press('Enter');

  // The view of the first task gives way to that of the next one, with a composer of its own.
  await view.shows('每天写晨报');
  await view.idle();
  await press(newTask);
  await hasFocus(view.editor);
  await press(view.sessionRow('每天写晨报'));

  // The proposal becomes the plan, and the list of plans replaces the conversation.
  await press(view.button('创建计划'));
  await hasFocus(view.main.getByRole('button', { name: /^查看计划/ }));
  await keyboard.press('Enter');
  await page.getByRole('region', { name: '定时任务' }).locator('button:focus').waitFor();

  // An installed skill needs no button to install it.
  await press(work.sidebar.getByRole('button', { name: '技能', exact: true }));
  const skill = page.getByRole('region', { name: '技能市场' }).getByRole('listitem').filter({ hasText: '周报' });
  await press(skill.getByRole('button', { name: '获取' }));
  await skill.getByText('已安装').waitFor();
  await hasFocus(skill.getByRole('button'));
  expect(await page.evaluate(`document.activeElement.matches(':focus-visible')`)).toBe(true);

  // The button of a version is disabled while it works.
  await press(skill.getByRole('button', { name: /周报/ }));
  const version = page.getByRole('dialog').getByRole('listitem').filter({ hasText: '1.0.0' }).getByRole('button');
  await press(version);
  await program.notice('已下载技能');
  await hasFocus(version);
  await keyboard.press('Escape');

  // The question before a deletion closes after the button that asked it has gone.
  const installed = page.getByRole('region', { name: '已安装' });
  await press(installed.getByRole('button', { name: '删除' }));
  await press(page.getByRole('dialog').getByRole('button', { name: '删除' }));
  await installed.getByText('暂无本地技能').waitFor();
  await page.locator('main :focus-visible').waitFor();

  // A new chat begins in its field.
  await press(page.getByRole('radio', { name: '工作模式' }));
  await keyboard.press('ArrowRight');
  await press(work.sidebar.getByRole('button', { name: '新对话' }));
  await hasFocus(page.getByRole('textbox', { name: '尽管来问我～' }));
});
