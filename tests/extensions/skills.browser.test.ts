/*
 * Follows skills through the settings, the disk and a session: from the market, from a folder of
 * the user and from the workspace. The tests let the page act and then read the skill folders,
 * because a row in a list does not prove what was written. The first test also reads the requests
 * to the model, to see when a skill is offered to it and when no longer. Faults are set in the
 * cloud just before the action that meets them.
 */
import { cpSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { skillVersion } from '../../platform/cloud/hub/package-formats.ts';
import { publication } from '../../platform/cloud/testing/invalid-packages.ts';
import { recordingBrowser } from '../settings/testing/recording-browser.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { HUB_API, userAtMarket } from './testing/market-user.ts';

const SKILLS_TAB = 'Skill 技能';
const GLOBAL_SKILLS = 'velmor-data/velmor-dev-data/home/.zarn/skills';

test('a skill of the hub is installed, used in a session and removed', async () => {
  const { page, program, cloud, home, model, view, openTab, apiKey } = await userAtMarket();
  const market = page.getByRole('region', { name: '技能市场' });
  const installed = page.getByRole('region', { name: '已安装' });
  // A locator is evaluated at each use, so this one follows the entry while its button changes
  // between getting and installed.
  const offer = market.getByRole('listitem').filter({ hasText: '周报' });
  const skillsFolder = join(home.userData, GLOBAL_SKILLS);
  const useSkill = [{ call: 'skill', input: { name: 'weekly-report' } }];

  // When the hub stays busy, the list says so and offers a retry.
  const busy = { status: 503, headers: { 'Retry-After': '0' } };
  // Three busy answers use up the attempts of one load, so the message appears. The fault is then
  // spent, and the retry succeeds.
  await cloud.control('POST', 'fault', { path: `${HUB_API}/skills`, ...busy, times: 3 });
  await openTab(SKILLS_TAB);
  await market.getByText('技能市场暂时繁忙，请稍后重试').waitFor();
  await installed.getByText('暂无本地技能').waitFor();
  // The folder of these skills is hidden in the user data, so the hint names the ways that lead here.
  await installed.getByText('可从下方的技能市场下载，或上传自己的技能文件夹').waitFor();
  await market.getByRole('button', { name: '重试' }).click();

  const headers = { 'Content-Type': 'application/zip', 'x-checksum-sha256': '0'.repeat(64) };
  const download = `${HUB_API}/skills/weekly-report/download`;
  // The status is 200, so only a check of the content can refuse this download.
  await cloud.control('POST', 'fault', { path: download, status: 200, headers, body: 'PK' });
  await offer.getByRole('button', { name: '获取' }).click();
  await program.notice('技能 ZIP 摘要缺失或校验失败');
  // A refused download must leave no folder behind, or it would pass for an installed skill.
  expect(existsSync(join(skillsFolder, 'weekly-report'))).toBe(false);

  // Two busy answers are fewer than the three above, so a single click still ends in an installed
  // skill.
  await cloud.control('POST', 'fault', { path: download, ...busy, times: 2 });
  await offer.getByRole('button', { name: '获取' }).click();
  await offer.getByText('已安装').waitFor();
  await installed.getByText('周报', { exact: true }).waitFor();

  // The composer offers it, and the agent loads it.
  await page.keyboard.press('Escape');
  await view.button('添加内容或能力').click();
  await view.button('技能').click();
  await view.button('周报').click();
  // Queued before the message is sent: first the call of the skill, then the text that follows its
  // result.
  model.reply(useSkill, '写好了。');
  await view.send('写一份');
  await view.button('允许一次').click();
  await view.says('写好了。');
  await view.items.first().getByText('周报').waitFor();
  // The requests are read only after the turn has ended, so that the last one holds the result of
  // the call.
  await view.idle();
  expect(model.calls.at(-1)?.results[0]).toContain('读者只有一分钟');

  await openTab(SKILLS_TAB);
  await offer.getByRole('button', { name: /周报/ }).click();
  const detail = page.getByRole('dialog', { name: '周报' });
  // Gets a given version from the details, over the copy that is already installed.
  await detail.getByRole('listitem').filter({ hasText: '1.0.0' }).getByRole('button', { name: '获取' }).click();
  // Polled because the folder is replaced while the test goes on. The exact list also shows that
  // nothing is left over from the download.
  await expect
    .poll(() => readdirSync(join(skillsFolder, 'weekly-report')))
    .toEqual(['.velmor-install.json', 'SKILL.md']);
  // The pressed button was disabled during the download, so nothing has the focus.
  await detail.locator('button:enabled', { hasText: '获取' }).first().waitFor();
  await page.keyboard.press('Escape');
  await detail.waitFor({ state: 'detached' });
  // Escape must close only the details, not the settings behind them.
  expect(await market.isVisible()).toBe(true);

  await installed.getByRole('button', { name: '删除' }).click();
  const { confirmation } = new SettingsWindow(page);
  await confirmation.getByRole('button', { name: '删除' }).click();
  await confirmation.waitFor({ state: 'detached' });
  await offer.getByRole('button', { name: '获取' }).waitFor();
  // The folder of all skills stays and is empty; reading it would throw if it were gone.
  expect(readdirSync(skillsFolder)).toEqual([]);

  await page.keyboard.press('Escape');
  model.reply('没有这个技能了。');
  await view.send('再写一份');
  await view.says('没有这个技能了。');
  // Both requests belong to one session, so the list of skills in the system prompt must be
  // renewed between messages.
  expect(model.calls[0]?.system).toContain('- weekly-report:');
  expect(model.calls.at(-1)?.system).not.toContain('- weekly-report:');
  expect(home.log()).not.toContain(apiKey);
});

test('the market can be searched, filtered and paged, and an imported folder gets a valid name', async () => {
  const { page, program, cloud, home, view, openTab } = await userAtMarket();
  const market = page.getByRole('region', { name: '技能市场' });
  const settings = new SettingsWindow(page);
  // Waits for the number of rows, because the list changes some time after the input.
  const lists = (count: number) => expect.poll(() => market.getByRole('listitem').count()).toBe(count);
  // The two pages below hold 20 and 2 entries, so the hub has 7 of its own besides these 15.
  for (let index = 0; index < 15; index++) {
    const filler = publication('skill', skillVersion('1.0.0', { 'SKILL.md': 'x' }));
    await cloud.control('POST', 'hub', { ...filler, slug: `filler-${index}` });
  }

  await openTab(SKILLS_TAB);
  await lists(20);
  await market.getByRole('button', { name: '下一页' }).click();
  await lists(2);
  await market.getByRole('textbox', { name: '搜索' }).fill('filler-1');
  // Matches filler-1 and filler-10 to filler-14, which makes six.
  await lists(6);
  // The search is emptied first, so that the group is counted on its own.
  await market.getByRole('textbox', { name: '搜索' }).fill('');
  await settings.choose('技能分组', '数字员工', market);
  await lists(5);
  await market.getByRole('combobox', { name: '技能标签' }).click();
  await settings.options.getByTitle('汇报').click();
  // The tag narrows the chosen group instead of replacing it, and no skill has both.
  await market.getByText('暂无技能').waitFor();

  const source = home.makeFolder('my skills', 'expense-check');
  // This name is not valid for a skill, while that of the folder is. The repair therefore takes
  // the name from the folder and keeps the heading as the display name.
  writeFileSync(join(source, 'SKILL.md'), '---\nname: Expenses\ndescription: 核对发票。\n---\n# 报销核对\n');
  await page.getByRole('button', { name: '添加技能' }).click();
  await page.getByRole('menuitem', { name: '上传技能' }).click();
  await program.choosePath(source);
  await settings.confirmation.getByText('名称“Expenses”').waitFor();
  await settings.confirmation.getByRole('button', { name: '修复并导入' }).click();
  const installed = page.getByRole('region', { name: '已安装' });
  await installed.getByText('报销核对').waitFor();
  // The whole text is compared, to show that the repair changes the header and leaves the
  // description and the body as they were.
  expect(readFileSync(join(home.userData, GLOBAL_SKILLS, 'expense-check/SKILL.md'), 'utf8')).toBe(
    '---\nname: "expense-check"\ndescription: 核对发票。\ndisplay_name: "报销核对"\n---\n# 报销核对\n',
  );

  await page.getByRole('button', { name: '添加技能' }).click();
  await page.getByRole('menuitem', { name: '上传技能' }).click();
  // Here the folder has no valid name either, so nothing can be derived and the user is asked to
  // rename it.
  const unnamed = home.makeFolder('my skills', '周报');
  writeFileSync(join(unnamed, 'SKILL.md'), '---\nname: 周报\ndescription: 写周报。\n---\n');
  await program.choosePath(unnamed);
  await page.getByText('请先重命名目录“周报”').waitFor();

  // Importing it again asks before it replaces what the user has written since.
  const checked = join(home.userData, GLOBAL_SKILLS, 'expense-check/SKILL.md');
  writeFileSync(checked, `${readFileSync(checked, 'utf8')}先看抬头。\n`);
  // The source still has its invalid name, so two questions come in turn: one about the repair,
  // then one about the skill that exists. `answer` is for the second.
  const importAgain = async (answer: string) => {
    await page.getByRole('button', { name: '添加技能' }).click();
    await page.getByRole('menuitem', { name: '上传技能' }).click();
    await program.choosePath(source);
    await settings.confirmation.getByRole('button', { name: '修复并导入' }).click();
    await settings.confirmation.getByText('已有同名技能“expense-check”').waitFor();
    await settings.confirmation.getByRole('button', { name: answer }).click();
    await settings.confirmation.waitFor({ state: 'detached' });
  };
  await importAgain('取消');
  expect(readFileSync(checked, 'utf8')).toContain('先看抬头');
  await importAgain('替换');
  // Polled, because the confirmation closes before the files are sure to be replaced.
  await expect.poll(() => readFileSync(checked, 'utf8')).not.toContain('先看抬头');

  // A skill of the same name is not the market's, which replaces it only after a question.
  const own = join(home.userData, GLOBAL_SKILLS, 'weekly-report/SKILL.md');
  // Makes the folder that the next line writes into, so the order matters.
  cpSync(home.makeFolder('my skills', 'weekly-report'), dirname(own), { recursive: true });
  writeFileSync(own, '---\nname: weekly-report\ndescription: 我的写法。\n---\n# 我的周报\n');
  await page.keyboard.press('Escape');
  // The skill was written behind the program's back, so the tab is opened again to show it.
  await openTab(SKILLS_TAB);
  await installed.getByText('我的周报').waitFor();
  const offer = market.getByRole('listitem').filter({ hasText: '周报' });
  await offer.getByRole('button', { name: '获取' }).click();
  await settings.confirmation.getByText('已有同名技能“weekly-report”').waitFor();
  await settings.confirmation.getByRole('button', { name: '取消' }).click();
  // Cancelling must leave the user's text. The second try then confirms, and the text is gone.
  expect(readFileSync(own, 'utf8')).toContain('我的写法');
  await offer.getByRole('button', { name: '获取' }).click();
  await settings.confirmation.getByRole('button', { name: '替换' }).click();
  await offer.getByText('已安装').waitFor();
  expect(readFileSync(own, 'utf8')).not.toContain('我的写法');

  await page.getByRole('button', { name: '添加技能' }).click();
  await page.getByRole('menuitem', { name: '创建技能' }).click();
  // Creating a skill only puts a request into the editor, where the user can still change it.
  await view.editor.filter({ hasText: '请帮我创建一个 Skill' }).waitFor();
});

test("the workspace's settings list its own agents and skills", async () => {
  const browser = recordingBrowser();
  const { page, home, view, sessionToken } = await userAtMarket(browser.options);
  const settings = new SettingsWindow(page);
  // Makes the folder if needed and returns its path, so it serves for writing and for reading.
  const inAgentFolder = (...names: string[]) => home.makeFolder('velmor-workspaces', 'defaultTask', '.zarn', ...names);
  // One agent for each case: a primary one, a subagent and a hidden one, which the list must leave
  // out.
  const agents = { plan: 'mode: primary', auditor: 'mode: subagent', secret: 'hidden: true' };
  for (const [name, line] of Object.entries(agents)) {
    writeFileSync(join(inAgentFolder('agents'), `${name}.md`), `---\n${line}\n---\nWork.\n`);
  }
  // Six skills are one more than the panel shows at first, hence the button with (1) below.
  for (const name of 'abcdef')
    writeFileSync(join(inAgentFolder('skills', name), 'SKILL.md'), `---\ndescription: ${name}\n---\n`);

  await page.keyboard.press('Control+,');
  await settings.show('技能');
  await settings.panel.getByRole('button', { name: '更多 (1)' }).click();
  // Counts from zero, so this is the sixth skill, f. It can be reached only after the list has
  // been expanded.
  await settings.panel.getByRole('button', { name: '删除' }).nth(5).click();
  await settings.confirmation.getByRole('button', { name: '删除' }).click();
  await settings.confirmation.waitFor({ state: 'detached' });
  await expect.poll(() => settings.panel.getByRole('listitem').count()).toBe(5);
  expect(readdirSync(inAgentFolder('skills'))).toEqual([...'abcde']);

  await settings.show('Agent 专家');
  await settings.panel.getByText('我的专家 (2)').waitFor();
  // The built-in name plan is shown translated, and the order matters for the last button below.
  expect(await settings.panel.locator('article [aria-pressed]').allTextContents()).toEqual(['auditor', '规划']);
  await settings.panel.getByRole('button', { name: '前往Brantle' }).click();
  // Compares the parameters as a whole, so an additional one would fail the test too.
  expect(Object.fromEntries(new URL(await browser.opened()).searchParams)).toEqual({
    token: sessionToken,
    redirect: '/apps',
  });
  // The last agent is the one shown as 规划, yet the request must use its real name, plan.
  await settings.panel.getByRole('button', { name: '发布到Brantle' }).last().click();
  await view.editor.filter({ hasText: 'Publish plan to brantle' }).waitFor();
});
