/*
 * Drives the digital employee pages and the build settings in a real browser, against a git
 * repository with one commit. `userWithProject` makes that project and hands out helpers bound to
 * the page, and the tests check results both on the page and on disk: the stored agent
 * configuration, the git branches and the project's delivery file. Model replies are queued before
 * the click that starts a session. Forms are left with Escape or a shortcut along the way, to show
 * that a draft survives when the user chooses to go on with it.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { userAtMarket } from '../extensions/testing/market-user.ts';
import { PanelView } from '../side-panels/testing/panel-view.ts';
import { SettingsWindow } from '../testing/settings-window.ts';

const AGENT_CONFIGURATION = 'velmor-data/velmor-dev-data/config/zarn/zarn.jsonc';

/** A user whose project is a repository with one commit. */
async function userWithProject() {
  // Runs the steps in an order that matters: the commit exists before the folder becomes a
  // workspace, and the page is reloaded afterwards, before a test looks for the project in it.
  const user = await userAtMarket();
  const { agent, home, page, work } = user;
  const folder = home.makeFolder('site');
  // Throws when git exits with an error, so a failed setup step stops the test here. The encoding
  // makes it return text, which a test can match directly.
  const git = (...rest: string[]) => execFileSync('git', rest, { cwd: folder, encoding: 'utf8' });
  writeFileSync(join(folder, 'guide.md'), '标题以公司名结尾。\n');
  git('init', '-q', '-b', 'main');
  git('add', '.');
  // The identity is given on the command line, so the commit does not depend on the git settings
  // of the machine.
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '-qm', 'Start');
  await agent.addWorkspace(folder, 'allow');
  await work.reload();

  // The exact name is needed because Playwright otherwise matches substrings: '员工' would also find
  // '新建员工'.
  const press = (name: string) => page.getByRole('main').getByRole('button', { name, exact: true }).click();
  const openHub = () => work.sidebar.getByRole('button', { name: '数字员工', exact: true }).click();
  return { ...user, folder, git, press, openHub, settings: new SettingsWindow(page) };
}

test('a new employee gets a task, and the user sees its session', async () => {
  const { page, home, model, view, work, settings, git, press, openHub } = await userWithProject();
  await openHub();
  await press('员工');
  await press('新建员工');
  const employee = page.getByRole('form', { name: '新建员工' });
  await employee.getByLabel('员工名称').fill('站点维护');
  // The form already holds a name, so Escape must ask first. The name is not typed again, and the
  // heading awaited after saving shows that the draft was kept.
  await page.keyboard.press('Escape');
  await settings.confirmation.getByRole('button', { name: '继续填写' }).click();
  await employee.getByRole('checkbox', { name: 'site' }).check();
  // The skill switched off here must be absent from the prompt that is checked further down, while
  // the text of the document named in the next field must be in it.
  await employee.getByRole('checkbox', { name: /^合并请求说明/ }).uncheck();
  await employee.getByLabel('文档路径（相对项目目录）').fill('guide.md\n');
  await press('保存员工');
  await page.getByRole('heading', { name: '站点维护' }).waitFor();
  // Exactly one agent may be stored, since the whole list of values is compared. Its description
  // starts with the employee's name and a full-width colon.
  const { agents } = JSON.parse(readFileSync(join(home.userData, AGENT_CONFIGURATION), 'utf8'));
  expect(Object.values(agents)).toEqual([
    expect.objectContaining({ description: expect.stringMatching(/^站点维护：/) }),
  ]);

  await press('工作台');
  await press('新建任务');
  const task = page.getByRole('form', { name: '新建任务' });
  await task.waitFor();
  // Nothing has been filled in yet, so Escape closes the form without a question. Below, after the
  // requirement is typed, the same key must bring up the confirmation.
  await page.keyboard.press('Escape');
  await task.waitFor({ state: 'detached' });
  await press('新建任务');
  await settings.choose('执行工作区', 'site', task);
  await settings.choose('执行员工', '站点维护', task);
  await task.getByLabel('任务要求').fill('标题缺少公司名');
  await page.keyboard.press('Escape');
  await settings.confirmation.getByRole('button', { name: '继续填写' }).click();
  model.reply('问题：标题缺少公司名。');
  await press('交给员工执行');
  await view.shows('[BUG-001] 标题缺少公司名');
  await view.says('问题：标题缺少公司名。');
  // The project is a git repository, so the task gets a branch of its own, which carries the
  // number of the work item.
  expect(git('branch', '--list', 'velmor/*')).toContain('BUG-001');
  // The first item of the conversation is the prompt sent for the employee. It carries the text of
  // `guide.md` itself and leaves out the unchecked skill.
  const prompt = await view.items.first().textContent();
  expect(prompt).toContain('标题以公司名结尾。');
  expect(prompt).not.toContain('合并请求说明');

  // Beside a side panel, the badge of the task leaves the room to the title and the buttons.
  const header = page.locator('header', { has: page.getByRole('heading', { name: '[BUG-001] 标题缺少公司名' }) });
  // Waits for the badge to be attached and not visible, because a narrow header may hide it.
  await header.getByText('数字员工任务').waitFor({ state: 'attached' });
  const panel = new PanelView(page);
  await panel.open();
  // Polled because the layout changes after the panel opens. The first value says that nothing
  // overflows the bar, the second that the title keeps more than 100 pixels. Without a heading the
  // width becomes NaN, which compares as false.
  await expect
    .poll(() =>
      header.evaluate((bar) => [
        bar.scrollWidth <= bar.clientWidth,
        Number(bar.querySelector('h1')?.getBoundingClientRect().width) > 100,
      ]),
    )
    .toEqual([true, true]);
  await header.getByRole('button', { name: '关闭文件面板' }).click();

  await openHub();
  const row = page.getByRole('list', { name: '跨工作区任务列表' }).getByRole('button', { name: /BUG-001/ });
  await row.getByText('已完成').waitFor();
  await row.click();
  await page.getByRole('dialog').getByText('标题缺少公司名').first().waitFor();
  // With the dialog open, Escape closes just the dialog, and the hub's navigation is still there.
  // At the end of the test the same key, with no dialog open, leaves the hub for a new task.
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('navigation', { name: '数字员工导航' }).waitFor();

  await press('能力中心');
  const skills = page.getByRole('region', { name: '可用技能' });
  await expect.poll(() => skills.getByRole('listitem').count()).toBe(5);
  await page.getByText('研发问题修复流程').waitFor();
  await press('管理 MCP 连接');
  await settings.isOn('MCP 工具');
  await settings.close();

  // A locator is looked up anew at each use, so this one follows the current entry of the sidebar
  // from the hub to the new task.
  const place = work.sidebar.locator('[aria-current="page"]');
  await openHub();
  await place.getByText('数字员工').waitFor();
  await page.keyboard.press('Escape');
  await place.getByText('新任务').waitFor();
});

test('a long project name keeps the links to the tasks of all projects in the details of an employee', async () => {
  const { agent, home, page, work, press, openHub } = await userWithProject();
  // The folder name is 33 characters repeated four times, 132 in all, which is far wider than the
  // card can show beside a link.
  await agent.addWorkspace(home.makeFolder('customer-portal-and-partner-shop-'.repeat(4)), 'allow');
  await work.reload();
  await openHub();
  await press('员工');
  const details = page.getByRole('article');
  const links = details.getByRole('button', { name: '查看任务与项目经验' });
  // Waits for the third link, as `evaluateAll` does not wait by itself. With no links,
  // `Math.max()` would give minus infinity and the comparison would pass without having measured
  // anything.
  await links.nth(2).waitFor();
  const edge = await details.evaluate((card) => card.getBoundingClientRect().right);
  const ends = await links.evaluateAll((all) => all.map((link) => link.getBoundingClientRect().right));
  expect(Math.max(...ends)).toBeLessThan(edge);
});

test('a scheme runs a real command, and the page shows its progress', async () => {
  const { page, folder, settings, work } = await userWithProject();
  await work.sidebar.getByRole('button', { name: 'site', exact: true }).first().click();
  await page.keyboard.press('Control+,');
  await settings.show('构建与发布');
  await settings.panel.getByText('site').first().waitFor();
  await settings.panel.getByRole('button', { name: '添加方案' }).click();
  const editor = page.getByRole('dialog', { name: '添加构建方案' });
  await editor.getByLabel('方案名称').fill('网站');
  // The shortcuts for the settings and for a new task, and later Escape, would each leave the open
  // editor. Each must ask first and keep what has been typed.
  await page.keyboard.press('Control+,');
  await settings.confirmation.getByRole('button', { name: '继续填写' }).click();
  await page.keyboard.press('Control+n');
  await settings.confirmation.getByRole('button', { name: '继续填写' }).click();
  // The command prints one line and then waits for a file called `ready`, so the test decides when
  // the run ends. Until then the page can be checked in the running state without a race.
  await editor
    .getByLabel('执行命令')
    .fill(
      'echo compiling; until [ -e ready ]; do sleep 0.1; done; mkdir dist; echo built > dist/site.txt; echo packed',
    );
  await page.keyboard.press('Escape');
  await settings.confirmation.getByRole('button', { name: '继续填写' }).click();
  await editor.getByRole('button', { name: '保存方案' }).click();
  await editor.waitFor({ state: 'detached' });
  expect(JSON.parse(readFileSync(join(folder, 'velmor.delivery.json'), 'utf8')).schemes).toHaveLength(1);

  await settings.panel.getByRole('button', { name: '开始执行' }).click();
  const log = settings.panel.locator('pre');
  await log.getByText('compiling').waitFor();
  // The run belongs to the host, so a dialog that is opened again shows it.
  await settings.close();
  await page.keyboard.press('Control+,');
  await settings.show('构建与发布');
  await log.getByText('compiling').waitFor();
  // `isDisabled` answers at once, so the log line is awaited first. The disabled button keeps a
  // second run from being started beside this one.
  expect(await settings.panel.getByRole('button', { name: '执行中…' }).isDisabled()).toBe(true);

  // Ends the loop in the command, which looks for this file every 0.1 seconds. What follows are
  // the last output, the path of the built file and the finished state.
  writeFileSync(join(folder, 'ready'), '');
  await log.getByText('packed').waitFor();
  await settings.panel.getByText(join(folder, 'dist', 'site.txt')).waitFor();
  await settings.panel.getByText('已完成').waitFor();
  expect(readFileSync(join(folder, 'dist', 'site.txt'), 'utf8')).toBe('built\n');

  // Deleting takes two clicks, in the panel and in the confirmation. The delivery file stays in
  // the project, with an empty list of schemes.
  await settings.panel.getByRole('button', { name: '删除' }).click();
  await settings.confirmation.getByRole('button', { name: '删除' }).click();
  await settings.panel.getByText('当前工作区还没有构建方案').waitFor();
  expect(JSON.parse(readFileSync(join(folder, 'velmor.delivery.json'), 'utf8'))).toEqual({ schemes: [] });
});
