/*
 * Shows the digital employees with a set of work items that is made once and then shared. The
 * function employ sends one item through a real run with a scripted model, creates five more, and
 * writes their states straight into the database. The later views find their item by its key, so
 * the order of creation is part of what they rely on. The view of the empty list needs a workspace
 * in which employ has not run.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import type { WorkItemRow, WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import type { Locator } from 'playwright-core';
import { EmployeeDatabase } from '../../../packages/main/digital-employee/store/connection.ts';
import { until } from '../../../shared/testing/until.ts';
import { giveHubKey } from '../../extensions/testing/market-user.ts';
import type { Stage } from './stage.ts';
import type { View } from './view.ts';

const dialogOf = ({ page }: Stage) => page.getByRole('dialog').last();
const mainOf = ({ page }: Stage) => page.getByRole('main');

/**
 * Waits for the navigation before it picks a tab. Without a tab the page stays on the one it opens
 * with, which is the list of tasks.
 */
async function openHub(stage: Stage, tab?: string): Promise<void> {
  await stage.button('halden.settingsNav.digitalEmployee', stage.work.sidebar).click();
  await stage.page.getByRole('navigation', { name: stage.text('halden.employeeManagement.navigation') }).waitFor();
  if (tab) await stage.button(tab, mainOf(stage)).click();
}

/**
 * The labels before the colons are the same in both languages, and only the text after them is
 * translated.
 */
const reportOf = ({ say }: Stage) =>
  say(
    '问题：报表没有合计行。\n根因：导出时跳过了最后一行。\n解决方案：导出全部行，并为空表加上说明。\n验证结果：全部 48 个测试通过。\n可复用能力：[技能] 修改导出时同时检查合计行。',
    '问题：The report has no row of totals.\n根因：The export leaves out the last row.\n解决方案：Export all rows, and explain an empty table.\n验证结果：All 48 tests pass.\n可复用能力：[技能] Whoever changes the export checks the totals too.',
  );

/** Work items in every state, the first of which has really run. Gives that one. */
async function employ(stage: Stage): Promise<{ workspaceId: string; done: WorkItemRow }> {
  const { program, projects, say, home, cloud, model } = stage;
  // The second project, while the scheduled jobs use the first. This one is turned into a git
  // repository below.
  const workspace = projects[1];
  if (!workspace) throw new Error('There is no second project.');
  const workspaceId = workspace.id;
  // A failed request counts as an empty list, so the wait below simply asks again.
  const list = async () => (await program.request('digitalEmployee:listWorkItems', { workspaceId })).data?.items ?? [];
  const isDone = ({ sourceKey }: WorkItemRow) => sourceKey === 'BUG-001';
  const existing = (await list()).find(isDone);
  // The first item stands for the whole set: if it exists, the other five are taken to exist too,
  // and nothing is created twice.
  if (existing) return { workspaceId, done: existing };

  // The employee's skills come from there.
  await giveHubKey(home, cloud);
  const git = (...args: string[]) => execFileSync('git', args, { cwd: workspace.path });
  git('init', '--quiet', '--initial-branch', 'main');
  // A new repository has no commit, and its branch does not exist until there is one. The empty
  // commit gives later branches a starting point. Name and address are passed along, so the
  // command doesn't depend on the git settings of the machine.
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '-q', '--allow-empty', '-m', 'Start');
  const create = async (title: string, fields: object = {}) => {
    const input = { workspaceId, type: 'bug', title, ...fields };
    const { data, msg } = await program.request('digitalEmployee:createWorkItem', { input });
    if (!data) throw new Error(msg);
    return data.item;
  };
  // Has to be created before the others, because the views look for it as BUG-001.
  const first = await create(say('导出的报表缺少合计行', 'The exported report lacks a row of totals'), {
    description: say(
      '打开报表，导出为 CSV，最后一行不见了。',
      'Open a report and export it as CSV: the last row is missing.',
    ),
    priority: 'P1',
  });
  // Set before the start, so that the requests of the run get the report as their answer.
  model.otherwise = reportOf(stage);
  const started = await program.request('digitalEmployee:startWorkItem', { id: first.id, workspaceId });
  if (!started.data) throw new Error(started.msg);
  const done = await until('the work item to end', async () => {
    const item = (await list()).find(isDone);
    // A blocked item ends the wait as well. The caller then gets the item in that state instead of
    // waiting until the time is up.
    return item && ['COMPLETED', 'BLOCKED'].includes(item.status) ? item : undefined;
  });
  // The order decides the keys: NEW becomes BUG-002, CLOSED 003, VERIFYING 004, BLOCKED 005 and
  // REVIEW_REQUIRED 006. The views ask for 002, 005 and 006 by number, so a new entry belongs at
  // the end.
  const others: [WorkItemStatus, string][] = [
    ['NEW', say('整理图片压缩方案并给出建议', 'Compare ways to compress pictures')],
    ['CLOSED', say('页脚备案号链接失效', 'The link in the footer is broken')],
    ['VERIFYING', say('搜索结果按时间排序不正确', 'Search results are not in the order of time')],
    ['BLOCKED', say('登录后偶尔回到空白页', 'Now and then an empty page follows the sign-in')],
    ['REVIEW_REQUIRED', say('手机上首页轮播图被裁切', 'On phones the pictures of the home page are cut off')],
  ];
  const database = new EmployeeDatabase(join(home.userData, 'velmor-data/digital-employee/velmor.sqlite'));
  for (const [status, title] of others) {
    // One after the other, since parallel requests could hand out the keys in another order.
    const { id } = await create(title);
    const error =
      status === 'BLOCKED' ? say('推送分支失败：没有权限', 'Could not push the branch: permission denied') : null;
    // Writes the state directly, as these items never run. Only the blocked one gets an error
    // text, and the rest get null.
    database.prepare('UPDATE work_items SET status = ?, error = ? WHERE id = ?').run(status, error, id);
  }
  database.close();
  return { workspaceId, done };
}

async function openDetails(stage: Stage, key: string): Promise<Locator> {
  await employ(stage);
  await openHub(stage);
  // The key is only part of the button's name, next to the title and more, so a pattern is used.
  await mainOf(stage)
    .getByRole('button', { name: new RegExp(key) })
    .click();
  const details = stage.page.getByRole('dialog', { name: key });
  // The dialog can be open before its content is loaded. This text shows that the details are
  // there.
  await details.getByText(stage.text('halden.digitalEmployeeText.text128')).waitFor();
  return details;
}

/** The digital employees: their tasks, the employees themselves, and what they can do. */
export const employeeViews: View[] = [
  {
    name: 'employees-empty',
    user: 'at work',
    async open(stage) {
      await openHub(stage);
      await mainOf(stage).getByText(stage.text('halden.employeeManagement.emptyTasks')).waitFor();
    },
  },
  {
    name: 'employees-new-task',
    user: 'at work',
    async open(stage) {
      await openHub(stage);
      await stage.button('halden.employeeManagement.newTask', mainOf(stage)).click();
      await stage.page.getByRole('form').waitFor();
    },
  },
  {
    name: 'employees-staff',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openHub(stage, 'halden.employeeManagement.employees');
      await stage.button('halden.employeeManagement.newEmployee', mainOf(stage)).waitFor();
    },
  },
  {
    name: 'employees-staff-new',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openHub(stage, 'halden.employeeManagement.employees');
      await stage.button('halden.employeeManagement.newEmployee', mainOf(stage)).click();
      await stage.page.getByRole('form').waitFor();
    },
  },
  {
    name: 'employees-abilities',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openHub(stage, 'halden.employeePlatform.center');
      await mainOf(stage)
        .getByRole('region', { name: stage.text('halden.employeePlatform.tools') })
        .waitFor();
    },
  },
  {
    name: 'employees-tasks',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await employ(stage);
      await openHub(stage);
      // The highest key of the set, so the list includes the item that was created last.
      await mainOf(stage)
        .getByRole('button', { name: /BUG-006/ })
        .waitFor();
    },
  },
  {
    name: 'employees-details',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openDetails(stage, 'BUG-001');
    },
  },
  {
    name: 'employees-details-end',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      const details = await openDetails(stage, 'BUG-001');
      // Moves the dialog only if this text is not fully visible yet.
      await details.getByText(stage.text('halden.digitalEmployeeText.text128')).scrollIntoViewIfNeeded();
    },
  },
  {
    name: 'employees-details-blocked',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openDetails(stage, 'BUG-005');
    },
  },
  {
    name: 'employees-edit',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      const details = await openDetails(stage, 'BUG-002');
      await stage.button('halden.digitalEmployeeText.text087', details).click();
      await dialogOf(stage).getByLabel(stage.text('halden.digitalEmployeeText.text132')).waitFor();
    },
  },
  {
    name: 'employees-reopen',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      const details = await openDetails(stage, 'BUG-001');
      await stage.button('halden.employeeTaskActions.reopen', details).click();
      await dialogOf(stage).getByLabel(stage.text('halden.digitalEmployeeText.text141')).waitFor();
    },
  },
  {
    name: 'employees-board',
    user: 'at work',
    chineseFile: true,
    async open(stage) {
      await openDetails(stage, 'BUG-001');
      await stage.page.keyboard.press('Escape');
      // Waits until the dialog has left the document, so that nothing covers the board.
      await stage.page.getByRole('dialog').waitFor({ state: 'detached' });
    },
  },
];
