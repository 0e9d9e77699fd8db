import { cpSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { readJson, writeFiles } from '../../packages/main/agent-config/testing/test-host.ts';
import { WorkspaceState } from '../../packages/main/agent-config/workspaces/workspace-state.ts';
import { WAIT_LIMIT_MS } from '../../shared/testing/until.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';

/** A job may have to wait a minute for its time, and then runs as slowly as everything else. */
const NEXT_MINUTE = { timeout: 60_000 + WAIT_LIMIT_MS };

function controlsOf(page: Page) {
  const list = page.getByRole('region', { name: '定时任务' });
  return {
    list,
    dialog: page.getByRole('dialog'),
    card: (name: string) => list.getByRole('listitem').filter({ has: page.getByRole('heading', { name }) }),
    press: (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true }).click(),
    openList: () => page.getByRole('button', { name: '计划', exact: true }).click(),
  };
}

function jobsIn(workspace: string) {
  const folder = join(workspace, '.zarn/scheduler/jobs');
  return readdirSync(folder)
    .filter((file) => file.endsWith('.json'))
    .map((file) => readJson(folder, file));
}

test('a job is created, runs on time, is edited and deleted, and its runs open as sessions', async () => {
  const { page, program, model, workspace, work } = await userWithScriptedModel();
  const { list, dialog, card, press, openList } = controlsOf(page);
  model.otherwise = '今天没有待办。';
  await openList();
  await list.getByText('暂无定时任务').waitFor();
  await list.getByRole('button', { name: '新建任务' }).click();
  await dialog.getByRole('button', { name: '添加定时任务' }).click();
  await dialog.getByLabel('任务名称').fill('晨报');
  await press('添加');
  await program.notice('请填写提示词');
  await dialog.getByLabel('描述').fill('每分钟');
  await dialog.getByLabel('提示词').fill('整理待办');
  await dialog.getByText('按间隔').click();
  await dialog.getByRole('spinbutton').fill('1');
  await press('添加');
  await list.getByText('只在 Velmor 运行时执行').waitFor();
  await card('晨报').getByText('成功').waitFor(NEXT_MINUTE);
  expect(model.calls[0]?.prompts).toEqual([expect.stringContaining('整理待办')]);

  await work.resize(300, 600);
  const right = (element: Locator) => element.evaluate((each) => each.getBoundingClientRect().right);
  expect(await right(card('晨报').getByRole('button', { name: '删除' }))).toBeLessThan(await right(card('晨报')));
  const title = await card('晨报').getByRole('heading').boundingBox();
  expect(title?.width).toBeGreaterThan(100);
  await work.resize(1100, 800);

  await card('晨报').getByRole('switch', { checked: true }).click();
  await card('晨报').getByRole('switch', { checked: false }).waitFor();
  await card('晨报').getByRole('button', { name: '立即运行' }).click();
  await program.notice('任务未运行');

  await card('晨报').getByRole('button', { name: '编辑' }).click();
  await dialog.getByLabel('描述').clear();
  await dialog.getByText('每月', { exact: true }).click();
  const time = dialog.getByLabel('执行时间');
  await time.fill('25:99');
  await time.press('Tab');
  await press('保存');
  await program.notice('无法识别执行时间');
  expect(await time.inputValue()).toBe('25:99');
  expect(await time.getAttribute('aria-invalid')).toBe('true');
  await time.click();
  await page.locator('.ant-picker-time-panel-column').first().getByText('07').click();
  expect([await time.inputValue(), await time.getAttribute('aria-invalid')]).toEqual([
    expect.stringMatching(/^\d\d:30$/),
    'false',
  ]);
  await time.fill('9：15');
  await time.press('Enter');
  await press('保存');
  await dialog.waitFor({ state: 'detached' });
  expect(jobsIn(workspace.path)[0]).toMatchObject({ cron: '15 9 1 * *' });

  await card('晨报').getByRole('button', { name: '编辑' }).click();
  await time.fill('18:45');
  const [first, last] = [dialog.getByPlaceholder('开始日期'), dialog.getByPlaceholder('结束日期')];
  // Both months can be reached in a narrow window.
  await page.setViewportSize({ width: 400, height: 600 });
  await first.click();
  const calendar = page.locator('.ant-picker-dropdown-range');
  await expect.poll(async () => (await calendar.boundingBox())?.x).toBeGreaterThanOrEqual(0);
  await page.setViewportSize({ width: 1100, height: 800 });
  await first.fill('2026-13-45');
  await last.pressSequentially('2099-1-31');
  await last.press('Tab');
  await press('保存');
  await program.notice('无法识别生效日期');
  expect([await first.inputValue(), await last.inputValue()]).toEqual(['2026-13-45', '2099-01-31']);
  await first.clear();
  await first.press('Tab');
  await press('保存');
  await dialog.waitFor({ state: 'detached' });
  const [saved] = jobsIn(workspace.path);
  expect(saved).toMatchObject({ cron: '45 18 1 * *', enabled: false, validUntil: Date.parse('2099-02-01T00:00') - 1 });
  expect(saved).not.toHaveProperty('description');
  expect(saved).not.toHaveProperty('validFrom');

  await card('晨报').getByRole('button', { name: '编辑' }).click();
  await last.clear();
  await last.press('Tab');
  await dialog.getByText('按间隔').click();
  await dialog.getByRole('spinbutton').fill('90');
  await press('保存');
  await program.notice('间隔最长为 59 分钟');
  await dialog.getByRole('spinbutton').fill('30');
  await press('保存');
  await dialog.waitFor({ state: 'detached' });
  const [endless] = jobsIn(workspace.path);
  expect(endless).toMatchObject({ cron: '*/30 * * * *' });
  expect(endless).not.toHaveProperty('validUntil');

  await card('晨报').getByRole('button', { name: '运行历史' }).click();
  await dialog.getByRole('button', { name: '查看会话详情' }).last().waitFor();
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  await card('晨报').getByRole('button', { name: '运行历史' }).click();
  await dialog.getByRole('button', { name: '查看会话详情' }).last().click();
  await page.getByText('今天没有待办。').waitFor();
  await list.waitFor({ state: 'detached' });

  const row = work.sidebar.getByRole('button', { name: '晨报' });
  const viewAllRuns = async () => {
    await row.hover();
    await row.locator('..').getByRole('button', { name: '操作' }).click();
    await page.getByRole('menuitem', { name: '查看全部历史' }).click();
    await dialog.getByText('运行历史 - 晨报').waitFor();
  };
  await viewAllRuns();
  await dialog.getByRole('button', { name: '立即运行' }).waitFor();
  await press('关闭');

  await openList();
  await card('晨报').getByRole('button', { name: '删除' }).click();
  await press('删除');
  await list.getByText('暂无定时任务').waitFor();
  expect(jobsIn(workspace.path)).toEqual([]);

  // The deleted job's runs can still be read.
  await viewAllRuns();
  await dialog.getByRole('button', { name: '查看会话详情' }).last().click();
  await list.waitFor({ state: 'detached' });
  await page.getByText('今天没有待办。').waitFor();
  await page.getByRole('button', { name: '定时任务历史' }).click();
  await page
    .getByRole('button', { name: /^周. \d{4}\/\d\d\/\d\d / })
    .first()
    .click();
});

test("the agent's proposals become jobs, which do not run in a copy of the folder without consent", async () => {
  const { page, model, workspace, view, program, home } = await userWithScriptedModel();
  const { dialog, card, press, openList } = controlsOf(page);
  const propose = (name: string, instructions = `写${name}`) => ({
    call: 'automation_propose',
    input: { name, instructions, schedule: { kind: 'weekly', daysOfWeek: [1, 5], hour: 9 } },
  });
  const steps = ['写年报', '核对数字', '画图', '写摘要', '发给大家'].join('\n');
  model.reply([propose('周报'), propose('月报'), propose('年报', steps)], '请确认这些计划。');
  await view.send('定期写报告');
  await page.getByText('请确认这些计划。').waitFor();

  const choose = (name: string, choice: string) =>
    page.getByRole('region', { name }).getByRole('button', { name: choice }).click();
  const isCut = (text: { scrollHeight: number; clientHeight: number }) => text.scrollHeight > text.clientHeight;
  expect(await page.getByText('发给大家').evaluate(isCut)).toBe(false);
  await choose('周报', '创建计划');
  await page.getByRole('button', { name: '查看计划：周报' }).getByText('已创建').waitFor();
  await choose('月报', '修改');
  await dialog.getByRole('button', { name: '周五' }).click();
  await press('创建计划');
  await page.getByRole('button', { name: '查看计划：月报' }).getByText('仅星期一').waitFor();
  await choose('年报', '暂不创建');
  await page.getByRole('region', { name: '年报' }).waitFor({ state: 'detached' });
  expect(
    jobsIn(workspace.path)
      .map(({ prompt, cron }) => `${prompt} ${cron}`)
      .sort(),
  ).toEqual(['写周报 0 9 * * 1,5', '写月报 0 9 * * 1']);

  const copy = home.makeFolder('副本');
  cpSync(join(workspace.path, '.zarn/scheduler'), join(copy, '.zarn/scheduler'), { recursive: true });
  const sidebar = new WorkSidebar(program);
  await sidebar.createProject('副本', copy);
  await sidebar.expectProjects([{ name: '副本', path: copy }]);
  const copyId = (await sidebar.hostWorkspaces()).workspaces.find(({ path }) => path === copy)?.id ?? '';

  await sidebar.chooseForWorkspace(copyId, '新建任务');
  await dialog.getByRole('button', { name: '进度打卡' }).click();
  await dialog.getByRole('button', { name: '返回添加' }).waitFor();
  await page.keyboard.press('Escape');
  await dialog.getByRole('button', { name: '会前准备' }).click();
  await press('添加');
  await dialog.waitFor({ state: 'detached' });

  await openList();
  const copied = card('周报').filter({ hasText: '工作区: 副本' });
  await copied.getByRole('switch', { checked: false }).waitFor();
  await copied.getByRole('switch').click();
  await expect
    .poll(() =>
      jobsIn(copy)
        .filter(({ workspaceId }) => workspaceId === copyId)
        .map(({ name }) => name)
        .sort(),
    )
    .toEqual(['会前准备', '周报']);
  model.otherwise = '写好了。';
  await copied.getByRole('button', { name: '立即运行' }).click();
  await copied.getByText('成功').waitFor();
  await sidebar.workspace(copyId).getByRole('button', { name: '周报' }).waitFor();
});

test('in an added folder only jobs switched on here run, and an interrupted run is marked as failed', async () => {
  const { model, program, agent, home, start } = await userWithScriptedModel();
  model.otherwise = ['silence'];
  await expect.poll(() => home.log(), NEXT_MINUTE).toContain('[CronScheduler] started, 0 job(s) scheduled');
  const folder = home.makeFolder('project');
  const workspaceId = WorkspaceState.generateId(folder);
  const job = { id: 'j', slug: 'j', workspaceId, name: 'j', cron: '*/3 * * * * *', prompt: '工作', enabled: true };
  writeFiles(folder, { '.zarn/scheduler/jobs/j.json': job });
  await agent.addWorkspace(folder, 'allow');
  expect((await program.request('cron:listJobs', { workspaceId })).data?.items).toMatchObject([{ enabled: false }]);
  expect((await program.request('cron:runNow', { workspaceId, id: 'j' })).data).toEqual({ sessionId: '' });

  await program.request('cron:toggleJob', { workspaceId, id: 'j', enabled: true });
  const { run } = await program.hears('cron:runStarted');
  await program.request('cron:toggleJob', { workspaceId, id: 'j', enabled: false });
  await program.stop('SIGKILL');
  const statusOnDisk = () => readJson(folder, `.zarn/scheduler/runs/j/${run.id}.json`).status;
  expect(statusOnDisk()).toBe('running');

  await expect.poll(() => home.processes().filter(({ command }) => command.includes('chrom'))).toEqual([]);
  await start();
  await expect.poll(() => [statusOnDisk(), jobsIn(folder)[0].lastRunStatus], NEXT_MINUTE).toEqual(['failed', 'failed']);
});
