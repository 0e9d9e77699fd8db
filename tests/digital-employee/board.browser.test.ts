/*
 * Takes work items through the board as a user would, from a new task to a delivered, blocked or
 * reopened one. A helper sets up the project, the replaced hosting program and the page; the
 * scripted model commits with real Git commands, and the tests play the reviewer on the bare
 * repository and the local cloud. Replies are queued before the click or prompt that uses them,
 * and a gate inside a reply holds a run open while a test acts. Each step waits for a status on
 * the page, because the program works on in the background.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { repositoryWithOrigin } from '../../packages/main/digital-employee/merge-requests/testing/repository-with-origin.ts';
import type { Reply } from '../../platform/agent-server/testing/scripted-provider.ts';
import type { ModelCall } from '../../platform/agent-server/testing/scripted-requests.ts';
import { userAtMarket } from '../extensions/testing/market-user.ts';
import { gate } from '../session/testing/gate.ts';
import { SettingsWindow } from '../testing/settings-window.ts';

/** Replaces GitHub's own program, and connects to the local cloud. */
const GH = join(import.meta.dirname, '../../platform/cloud/hosting/programs');

/**
 * The tests find the session's answer by the first sentence of this report.
 */
const SUMMARY = `## 问题
报表没有合计行。
## 根因
导出时跳过了最后一行。
## 解决方案
导出全部行。
## 验证结果
全部测试通过。
## 可复用能力
[技能] 修改导出时同时检查合计行。`;

/**
 * The commit decides where a run ends: with it the item waits for review at 待审核, while a run that
 * only reports, as after the reopening below, ends at 已完成.
 */
const COMMITTING = {
  call: 'bash',
  input: { command: 'echo total > total.txt && git add . && git commit -qm "Export the total"' },
};

/** A user whose project is on a code-hosting service, with its board open. */
async function userWithBoard() {
  // The folder stands first in PATH, so its program is found before an installed one, and the
  // other commands remain available.
  const user = await userAtMarket({ environment: { PATH: `${GH}${delimiter}${process.env.PATH}` } });
  const { agent, cloud, page, work } = user;
  const project = repositoryWithOrigin('github.com');
  await agent.addWorkspace(project.folder, 'allow');
  await work.reload();
  const settings = new SettingsWindow(page);

  const openHub = () => work.sidebar.getByRole('button', { name: '数字员工', exact: true }).click();

  /** Creates a task without starting it. The board shows its details. */
  async function saveTask(title: string, regression = '') {
    await openHub();
    await page.getByRole('main').getByRole('button', { name: '新建任务' }).click();
    const form = page.getByRole('form', { name: '新建任务' });
    await settings.choose('执行工作区', 'checkout', form);
    await settings.choose('执行员工', '研发问题修复员工', form);
    await form.getByLabel('任务要求').fill(title);
    await form.getByText('高级选项').click();
    await form.getByLabel('本次任务回归命令').fill(regression);
    await form.getByRole('button', { name: '保存任务' }).click();
  }

  // A locator searches anew at each use, so it can be made before the dialog exists. The key fits
  // because each test creates one item in a new project.
  const details = page.getByRole('dialog', { name: 'BUG-001' });
  return {
    ...user,
    project,
    details,
    openHub,
    saveTask,
    reaches: (status: string) => details.locator('.rounded-full').first().getByText(status, { exact: true }).waitFor(),
    /** The buttons that continue the item. */
    offered: () => details.getByRole('region', { name: '任务操作' }).getByRole('button').allInnerTexts(),
    press: (name: string) => details.getByRole('button', { name, exact: true }).click(),
    /** Acts as a reviewer on the service. */
    async merge() {
      // Git prints a hash, a tab and refs/heads/velmor/…, so the second part of the split is the
      // branch name. This holds for a single pushed branch; with two, the next line's hash would
      // be attached.
      const branch = project.git('ls-remote', '--heads', 'origin', 'velmor/*').split('refs/heads/')[1] ?? '';
      // Main moves to the branch without a merge commit. The service's record of the request is
      // separate and is changed next.
      project.git('-C', project.bare, 'update-ref', 'refs/heads/main', `refs/heads/${branch}`);
      await cloud.control('POST', 'merge-requests/1', { state: 'merged', pipeline: 'success' });
    },
  };
}

test('an item goes from new to completed, after a failed start and a failed regression', async () => {
  const { page, model, project, details, saveTask, reaches, offered, press, merge } = await userWithBoard();
  const released = join(project.folder, '..', 'released');
  // Ten characters repeated 50 times give a title of 500, for the height check at the end. The
  // regression command reads a file that does not exist yet, so it fails until the test writes it.
  await saveTask('导出的报表缺少合计行'.repeat(50), `cat '${released}'`);
  await reaches('新建');
  await expect.poll(offered).toEqual(['执行任务', '标记待处理', '取消任务']);

  // A file with the name of the worktrees' folder makes the start fail after its execution was opened.
  const worktrees = join(project.folder, '.velmor/worktrees');
  // This throws if the folder exists already, so it must run before the first start.
  mkdirSync(dirname(worktrees));
  writeFileSync(worktrees, '');
  await press('执行任务');
  await details.getByRole('alert').waitFor();
  await reaches('待处理');
  await expect.poll(offered).toEqual(['执行任务']);

  // With the obstacle gone, the same item can be started again, and the worktrees' folder can be
  // created.
  rmSync(worktrees);
  const midway = gate();
  // The first call commits and the second waits at the gate. Without it the run could be over
  // before 处理中 is seen.
  model.reply([COMMITTING], [midway, { text: SUMMARY }]);
  await press('执行任务');
  await reaches('处理中');
  midway.open();
  await reaches('待审核');

  // Nothing is pressed after the merge: the program has to notice it and run the regression by
  // itself.
  await merge();
  await reaches('已阻塞');
  await details.getByText('回归验证失败', { exact: true }).waitFor();
  await details.getByText('No such file or directory').waitFor();
  await expect.poll(offered).toEqual(['继续执行', '重新开启']);
  // An empty file is enough, since cat then succeeds. The item completes with the same command
  // that blocked it.
  writeFileSync(released, '');
  await press('继续执行');
  await reaches('已完成');
  await press('验收交付');
  await details.getByText('交付已验收').waitFor();
  // The long title leaves the whole dialog on the screen.
  expect(await details.evaluate((dialog) => dialog.clientHeight < dialog.ownerDocument.body.clientHeight)).toBe(true);

  // Escape closes only the details.
  await page.keyboard.press('Escape');
  await details.waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /BUG-001.*已完成/ }).waitFor();
});

test('an item whose request was closed while it was blocked is reopened with a new session', async () => {
  const user = await userWithBoard();
  const { page, cloud, model, view, details, openHub, saveTask, reaches, offered, press } = user;
  await saveTask('导出的报表缺少合计行');
  model.reply([COMMITTING], SUMMARY);
  await press('执行任务');
  await reaches('待审核');

  // The employee forgets to commit, which the session says.
  await press('查看任务会话');
  await view.says('报表没有合计行。');
  // The new file is left uncommitted, so the run ends well but its result cannot be delivered.
  model.reply([{ call: 'bash', input: { command: 'touch left.txt' } }], '已修改。');
  await view.send('改一下标题');
  await view.main.getByRole('alert').getByText('本次成果尚未交付：任务 Worktree 仍有未提交修改').waitFor();

  // The user sends another prompt, and its run fails.
  model.reply({ status: 400, body: { error: { message: 'The context is too long' } } });
  await view.send('再加一行');
  await view.main.getByText('The context is too long').first().waitFor();
  // The text is typed but not sent. It must still be there when this session is opened again as
  // history.
  await view.editor.fill('还要加图例');
  await openHub();
  await page.getByRole('button', { name: /BUG-001.*已阻塞/ }).click();
  await reaches('已阻塞');
  // While the request is open, the item can just be continued. Reopening is offered after
  // continuing has found the request closed.
  await expect.poll(offered).toEqual(['继续执行']);
  await cloud.control('POST', 'merge-requests/1', { state: 'closed' });
  await press('继续执行');
  await details.getByRole('alert').getByText('MR 已关闭，请重新开启任务').waitFor();
  await expect.poll(offered).toEqual(['继续执行', '重新开启']);

  await press('重新开启');
  const form = page.getByRole('dialog', { name: '重新开启 BUG-001' });
  await form.getByLabel('重新开启原因').fill('请求被关闭');
  // A reply without a commit: the second execution has nothing to review and completes at once.
  model.reply('问题：需要重新提交。');
  await form.getByRole('button', { name: '重新开启并执行' }).click();
  await view.says('需要重新提交。');
  await view.idle();
  await openHub();
  await page.getByRole('button', { name: /BUG-001.*已完成/ }).click();
  await details.getByText('第 2 次').waitFor();
  await details.getByText('请求被关闭').waitFor();

  // The session of the first execution can only be read, and says so for as long as it is open.
  await details.getByRole('listitem').filter({ hasText: '第 1 次' }).getByRole('button', { name: '查看会话' }).click();
  await view.says('再加一行');
  await view.main.getByText('这是该任务的历史执行会话').waitFor();
  expect(await view.editor.getAttribute('contenteditable')).toBe('false');
  // What the user had typed there can still be copied.
  await view.editor.click({ clickCount: 3, force: true });
  // The triple click has selected the line. The selection becomes a string within the page,
  // because the object itself cannot be handed over to the test.
  expect(await page.evaluate('String(getSelection())')).toBe('还要加图例');
  // The last run of this session failed, but a session that can only be read must not offer to
  // send the prompt again.
  await expect.poll(() => view.button('重新发送').count()).toBe(0);
});

test('prompts that were queued while the employee works go out one by one, each after the delivery', async () => {
  const { page, model, project, view, details, openHub, saveTask, reaches, press } = await userWithBoard();
  await saveTask('导出的报表缺少合计行');
  const midway = gate();
  const more = { call: 'bash', input: { command: 'git commit --quiet --allow-empty --message More' } };
  // Six calls in three runs: 0 and 1 for the task, 2 and 3 for the first queued prompt, 4 and 5
  // for the second. Each run commits, so that each has something to deliver.
  model.reply([COMMITTING], [midway, { text: SUMMARY }], [more], SUMMARY, [more], SUMMARY);
  await press('执行任务');
  await reaches('处理中');
  await press('查看任务会话');
  await view.send('再加一行');
  await view.send('再加一列');
  midway.open();
  await view.main.getByText('数字员工正在交付，完成后自动发送').waitFor();
  await expect.poll(() => model.calls.length).toBe(6);
  await openHub();
  await page.getByRole('button', { name: /BUG-001.*待审核/ }).click();
  await details.waitFor();
  // Calls 2 and 4 open the two queued runs. Their last prompts show that the texts were sent
  // separately and in order.
  expect([2, 4].map((call) => model.calls[call]?.prompts.at(-1))).toEqual([
    expect.stringContaining('再加一行'),
    expect.stringContaining('再加一列'),
  ]);
  const branch = project.git('ls-remote', '--heads', 'origin', 'velmor/*').split('refs/heads/')[1] ?? '';
  // The log starts with the newest commit: the two follow-ups, then the task's own.
  expect(project.git('-C', project.bare, 'log', '--format=%s', '-3', branch).split('\n')).toEqual([
    'More',
    'More',
    'Export the total',
  ]);
});

test('an item whose branch has a commit of a reviewer is continued, and its employee learns what to merge', async () => {
  const { page, model, project, view, openHub, saveTask, reaches, press } = await userWithBoard();
  await saveTask('导出的报表缺少合计行');
  model.reply([COMMITTING], SUMMARY);
  await press('执行任务');
  await reaches('待审核');
  const branch = project.git('ls-remote', '--heads', 'origin', 'velmor/*').split('refs/heads/')[1] ?? '';
  const hosted = (...args: string[]) => project.git('-C', project.bare, ...args);
  const identity = ['-c', 'user.name=Reviewer', '-c', 'user.email=reviewer@example.com'];
  // A bare repository has no working tree, so the commit is made directly from the branch's tree,
  // with the branch as its parent. It changes no file, and the command prints the hash that the
  // branch is then moved to.
  const suggestion = hosted(...identity, 'commit-tree', `${branch}^{tree}`, '-p', branch, '-m', 'Apply a suggestion');
  hosted('update-ref', `refs/heads/${branch}`, suggestion);

  await press('查看任务会话');
  await view.says('报表没有合计行。');
  // This commit and the reviewer's have the same parent, so the branches diverge and a plain push
  // is refused.
  model.reply([{ call: 'bash', input: { command: 'git commit --quiet --allow-empty --message More' } }], SUMMARY);
  await view.send('再加一行');
  await openHub();
  await page.getByRole('button', { name: /BUG-001.*已阻塞/ }).click();
  await reaches('已阻塞');

  const merge = ({ prompts }: ModelCall): Reply => {
    // The name to merge is taken from the prompt itself. If the prompt did not give the reason in
    // this form, the command would merge "undefined" and fail, and the item would not get back to
    // review.
    const [, named] = /上次未能交付的原因：.*合并 (\S+) 后/.exec(prompts.at(-1) ?? '') ?? [];
    // Without --no-edit, Git could open an editor for the merge message and wait.
    return [{ call: 'bash', input: { command: `git merge --no-edit ${named}` } }];
  };
  model.reply(merge, SUMMARY);
  await press('继续执行');
  await reaches('待审核');
  expect(hosted('log', '--format=%s', branch).split('\n')).toEqual(
    expect.arrayContaining(['More', 'Apply a suggestion']),
  );
});
