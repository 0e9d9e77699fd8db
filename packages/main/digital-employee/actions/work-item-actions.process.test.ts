/*
 * Sends work item actions through a real dispatcher and compares their answers with the state of
 * real git repositories. Each test builds its own project, store and work item, so none depends on
 * another. The first test covers refusals. The others create worktrees, put work into them in ways
 * that git reports, hides or ignores, and check what the clean-up removes and which files
 * `listOnlyCopies` names beforehand.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import type { DigitalEmployeeActions } from '@velmor/shared/actions/digital-employee';
import type { DeliveryRecord } from '@velmor/shared/digital-employee/delivery';
import { expect, it } from 'vitest';
import { writePastedFile } from '../../agent-config/account/pasted-files.ts';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { BoardService } from '../../browser/boards/board-service.ts';
import { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { createWorkItemWorktree } from '../project/git-worktrees.ts';
import { emptyStore } from '../testing/empty-store.ts';
import { ActionGuards } from './action-guards.ts';
import { registerWorkItemActions } from './work-item-actions.ts';

type Name = keyof DigitalEmployeeActions;

/**
 * Passed with each commit, because git refuses to commit without a name and an address and the
 * machine may have none configured.
 */
const IDENTITY = ['-c', 'user.name=Test', '-c', 'user.email=test@example.com'];

/** Two workspaces: "ws" is a repository on this machine, "far" is remote. */
function newActions() {
  const project = testFolder();
  execFileSync('git', ['-C', project, 'init', '--quiet', '--initial-branch', 'main']);
  // A worktree starts from a commit, so the repository needs one, even if it is empty.
  execFileSync('git', ['-C', project, ...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message', 'Begin']);
  // Both records point to the same repository. When `far` is refused as not being a git project,
  // the reason can only be its type, not its folder.
  const workspaces: Record<string, { path: string; workspaceType: string }> = {
    ws: { path: project, workspaceType: 'local' },
    far: { path: project, workspaceType: 'remote' },
  };
  const { store } = emptyStore();
  const getWorkItemStore = () => store;
  // The actions read no other field of a workspace's record.
  const getWorkspace = ((id: string) => workspaces[id]) as WorkspaceState['getWorkspace'];
  const guards = new ActionGuards({ workspaces: () => ({ getWorkspace }), getWorkItemStore });
  const actions = new ActionDispatcher();
  registerWorkItemActions(actions, { guards, getWorkItemStore });

  // What a page sends need not have the declared form.
  const ask = async (name: Name, params: object) => (await actions.emitWithReturn(name, params as never))[0];
  const { id } = store.create({
    workspaceId: 'ws',
    workspacePathSnapshot: project,
    type: 'bug',
    sourceKey: 'BUG-001',
    title: 'Title',
  });
  return { project, store, ask, id };
}

// Each row gives the action, its parameters, and the code and message expected. The text "ID"
// stands for the id of the work item, which exists only once the test runs.
it.each<[Name, object, number, string]>([
  ['digitalEmployee:listWorkItems', { workspaceId: ' ' }, 400, 'workspaceId 不能为空'],
  ['digitalEmployee:getWorkItem', { id: 'ID', workspaceId: 'other' }, 403, '无权访问其他工作区的任务'],
  ['digitalEmployee:listEvents', { workItemId: 'unknown' }, 404, 'WorkItem 不存在'],
  ['digitalEmployee:listEvents', { workItemId: 'ID', workspaceId: 'other' }, 403, '无权访问其他工作区的审计记录'],
  ['digitalEmployee:listExecutions', { workItemId: 'ID', workspaceId: 'other' }, 403, '无权访问其他工作区的执行记录'],
  ['digitalEmployee:listTargetBranches', { id: 'ID', workspaceId: 'other' }, 400, '无权访问其他工作区的任务'],
  ['digitalEmployee:createWorkItem', {}, 400, 'workspaceId/type/title 不能为空'],
  [
    'digitalEmployee:createWorkItem',
    { input: { workspaceId: 'unknown', type: 'bug', title: 'T' } },
    500,
    '工作区不存在',
  ],
  [
    'digitalEmployee:createWorkItem',
    { input: { workspaceId: 'far', type: 'bug', title: 'T' } },
    500,
    '当前数字员工仅支持本地工作区执行',
  ],
  ['digitalEmployee:importBugItems', { workspaceId: 'ws', items: {} }, 400, 'items 必须是数组'],
  ['digitalEmployee:updateWorkItem', { id: 'ID', workspaceId: 'ws', patch: { title: ' ' } }, 400, '问题标题不能为空'],
  [
    'digitalEmployee:updateWorkItem',
    { id: 'ID', workspaceId: 'ws', patch: { title: 'T' } },
    400,
    'deliveryMode 必须是 AUTO、RESEARCH 或 CODE',
  ],
  ['digitalEmployee:deleteWorkItem', { id: 'ID' }, 400, 'id/workspaceId 不能为空'],
  [
    'digitalEmployee:setStatus',
    { id: 'ID', workspaceId: 'ws', status: 'MERGED' },
    400,
    '执行与交付状态由实际运行结果更新，请使用对应任务操作',
  ],
  [
    'digitalEmployee:cleanupWorktree',
    { id: 'ID', workspaceId: 'far' },
    400,
    '当前工作区不是 Git 项目，无法使用 Worktree 工具',
  ],
  ['digitalEmployee:cleanupWorktree', { id: 'ID', workspaceId: 'ws' }, 400, '只有已结束任务可以清理 Worktree'],
])('%s refuses %o with %i', async (name, params, code, msg) => {
  const { ask, id } = newActions();
  // The quotes belong to the search, so only a whole value "ID" is replaced and not a part of a
  // longer text. Only the first match is replaced, which suffices because no row has more than
  // one.
  const withId = JSON.parse(JSON.stringify(params).replace('"ID"', JSON.stringify(id)));
  expect(await ask(name, withId)).toEqual({ code, data: null, msg });
});

it('removes a worktree only when nothing in it would be lost, and keeps its branch', async () => {
  const { project, store, ask, id } = newActions();
  const clean = () => ask('digitalEmployee:cleanupWorktree', { id, workspaceId: 'ws' });
  // Clean-up is for ended items. With a completed execution the item passes that check, and the
  // next refusal is about the missing worktree.
  store.createExecution(id, { status: 'COMPLETED' });
  expect(await clean()).toMatchObject({ code: 400, msg: 'WorkItem 没有绑定 Worktree' });

  const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001');
  store.update(id, { worktreePath: path, branchName: branch });
  // With this setting a plain `git status` does not mention untracked files. The clean-up has to
  // find `work.txt` all the same.
  execFileSync('git', ['-C', project, 'config', 'status.showUntrackedFiles', 'no']);
  writeFileSync(join(path, 'work.txt'), '');
  const msg = `Worktree 有未提交修改，请先处理后再清理：work.txt（位于 ${path}）`;
  expect(await clean()).toMatchObject({ code: 400, msg });
  // The item cannot be deleted in this state either.
  expect(await ask('digitalEmployee:deleteWorkItem', { id, workspaceId: 'ws' })).toMatchObject({ code: 400 });
  rmSync(join(path, 'work.txt'));
  expect(await clean()).toMatchObject({ code: 0, data: { removed: true, path, item: { worktreePath: null } } });
  expect(existsSync(path)).toBe(false);
  // The folder is gone but the branch remains, so committed work can still be reached.
  expect(execFileSync('git', ['-C', project, 'branch'], { encoding: 'utf8' })).toContain(branch);

  // The record now names a folder that no longer exists. Cleaning up still succeeds and clears the
  // path, but reports `removed: false`, since there was nothing to delete.
  store.update(id, { worktreePath: path });
  expect(await clean()).toMatchObject({ code: 0, data: { removed: false, path } });
  expect(store.findById(id)?.worktreePath).toBeNull();
  // One event for each successful clean-up, including the one that found no folder. The refused
  // attempts left none.
  expect(store.listEvents(id).filter(({ eventType }) => eventType === 'worktree.cleaned')).toHaveLength(2);
});

it('names the files that would be lost with a worktree, those that git ignores too', async () => {
  const { project, store, ask, id } = newActions();
  const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001');
  mkdirSync(join(path, 'dist'));
  // All three files have the same text, which matters only in `.gitignore`: there it makes git
  // ignore the folder `dist`. The brackets in one name would be a pattern in a git pathspec, and
  // git by default prints names with such characters in escaped form.
  for (const file of ['.gitignore', '说明[1].md', 'dist/报告.md']) writeFileSync(join(path, file), 'dist');
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', path, '-c', 'user.name=T', '-c', 'user.email=t@t', ...args]);
  git('add', '--all');
  // Commits `.gitignore` and `说明[1].md`, but not the report, which lies in the ignored folder.
  git('commit', '--quiet', '--message', 'Add the text');
  writeFileSync(join(path, '对比.md'), 'not committed');
  writeFileSync(join(path, 'dist/earlier.csv'), 'presented before');
  // No record of the item mentions this board, yet the list must name it.
  await new BoardService().create({ path: join(path, 'dist/白板.vboard'), title: 'Plan', actor: { type: 'user' } });
  // The last two must not appear in the list: `dist/gone.md` does not exist and `/elsewhere.md` is
  // not in the worktree.
  const files = ['dist/报告.md', '对比.md', '说明[1].md', 'dist/gone.md', '/elsewhere.md'];
  const artifacts = files.map((file) => ({ path: file }));
  store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });
  // `对比.md` is both an artifact and a presented file, but is expected only once in the list.
  store.update(id, {
    detail: { delivery: { artifacts } as DeliveryRecord, presentedFiles: ['dist/earlier.csv', '对比.md'] },
  });
  const list = () => ask('digitalEmployee:listOnlyCopies', { id, workspaceId: 'ws' });
  // Both marks make git stop reporting changes to a tracked file. `.gitignore` is marked but stays
  // unedited, so it must not be listed; the other file is edited below and must be.
  for (const [file, mark] of Object.entries({ '说明[1].md': 'skip-worktree', '.gitignore': 'assume-unchanged' })) {
    git('update-index', `--${mark}`, file);
  }
  writeFileSync(join(path, '说明[1].md'), 'edited, and git does not tell');
  // The order counts in this comparison: presented files come first, then the remaining artifact,
  // the board, the ignored folder as a whole and the edit that git hides.
  const lost = ['dist/earlier.csv', '对比.md', 'dist/报告.md', 'dist/白板.vboard', 'dist/', '说明[1].md'];
  expect(await list()).toMatchObject({ code: 0, data: { files: lost } });
  // Being listed does not by itself stop a clean-up: this one succeeds with all of those files
  // still in place. Afterwards nothing is left to name.
  expect(await ask('digitalEmployee:cleanupWorktree', { id, workspaceId: 'ws' })).toMatchObject({ code: 0 });
  expect(await list()).toMatchObject({ code: 0, data: { files: [] } });
});

it('names the files that the user has pasted into the conversation', async () => {
  const { project, store, ask, id } = newActions();
  const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001');
  const { data } = await writePastedFile({ filename: 'shot.png', workspacePath: path, buffer: Buffer.from('png') });
  const filePath = data && 'filePath' in data ? data.filePath : '';
  store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });
  const copies = await ask('digitalEmployee:listOnlyCopies', { id, workspaceId: 'ws' });
  // The list gives paths relative to the worktree, while the paste returned a full one.
  expect(copies).toMatchObject({ data: { files: [relative(path, filePath)] } });
});

it('also removes the worktrees of earlier executions, unless something would be lost', async () => {
  const { project, store, ask, id } = newActions();
  const paths: string[] = [];
  // Each execution gets its own worktree. The item's own `worktreePath` is never set here, so the
  // folders can be found only through the executions.
  for (const executionNumber of [1, 2, 3]) {
    const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001', { executionNumber });
    store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });
    paths.push(path);
  }
  writeFileSync(join(paths[1] ?? '', 'work.txt'), '');
  // Linked worktrees share this file of the main repository, so `run.log` is ignored in all three.
  // Only `work.txt` in the second worktree counts as uncommitted work.
  writeFileSync(join(project, '.git/info/exclude'), '*.log');
  for (const path of paths) writeFileSync(join(path, 'run.log'), '');
  const lost = await ask('digitalEmployee:listOnlyCopies', { id, workspaceId: 'ws' });
  // The log of the latest worktree has a relative path, that of an earlier one a full path. The
  // second worktree is missing from the list because it will be kept and loses nothing.
  expect(lost).toMatchObject({ data: { files: ['run.log', join(paths[0] ?? '', 'run.log')] } });
  const data = { removed: true, path: paths[2], item: { worktreePath: null } };
  expect(await ask('digitalEmployee:cleanupWorktree', { id, workspaceId: 'ws' })).toMatchObject({ code: 0, data });
  // The first and third are removed. The second stays because of `work.txt`, without turning the
  // answer into a failure.
  expect(paths.map((path) => existsSync(path))).toEqual([false, true, false]);
});

it('removes no worktree whose HEAD has commits that are on no branch', async () => {
  const { project, store, ask, id } = newActions();
  const clean = () => ask('digitalEmployee:cleanupWorktree', { id, workspaceId: 'ws' });
  const paths: string[] = [];
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=T', '-c', 'user.email=t@t', ...args], { encoding: 'utf8' });
  for (const executionNumber of [1, 2]) {
    const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001', { executionNumber });
    store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });
    // On a detached HEAD the next commit moves no branch, so removing the worktree would leave
    // nothing that points to it.
    git(path, 'checkout', '--quiet', '--detach');
    git(path, 'commit', '--quiet', '--allow-empty', '--message', `Work ${executionNumber}`);
    paths.push(path);
  }
  const last = paths[1] ?? '';
  const commit = git(last, 'log', '-1', '--format=%h %s').trim();
  // The message must end with a line for the commit, its short hash followed by its subject, here
  // `Work 2`.
  expect(await clean()).toMatchObject({ code: 400, msg: expect.stringMatching(`不属于任何分支的提交.*\n${commit}$`) });
  // A branch at this commit is enough to let the latest worktree go. The first one still has a
  // commit on no branch, so it stays, but as an earlier worktree it does not make the clean-up
  // fail.
  git(last, 'branch', 'kept');
  expect(await clean()).toMatchObject({ code: 0, data: { removed: true, path: last } });
  expect(paths.map((path) => existsSync(path))).toEqual([true, false]);
});

it('names the folder to delete when git could delete only a part of a worktree', async () => {
  const { project, store, ask, id } = newActions();
  const clean = () => ask('digitalEmployee:cleanupWorktree', { id, workspaceId: 'ws' });
  const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001');
  store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });
  // What git leaves of a folder with files of another user.
  execFileSync('git', ['-C', project, 'worktree', 'remove', path]);
  // Git no longer knows this folder as a worktree, but it exists again at the recorded path, with
  // a folder inside.
  mkdirSync(join(path, 'out'), { recursive: true });
  const msg = `Worktree 中有无法删除的文件，请手动删除该文件夹后再清理：${path}`;
  expect(await clean()).toMatchObject({ code: 400, msg });
  // Once the user has deleted the folder by hand, the same action succeeds and clears the path.
  rmSync(path, { recursive: true });
  expect(await clean()).toMatchObject({ code: 0, data: { item: { worktreePath: null } } });
});

it('removes a worktree with submodules, unless one has commits of its own', async () => {
  const { project, store, ask, id } = newActions();
  const clean = () => ask('digitalEmployee:cleanupWorktree', { id, workspaceId: 'ws' });
  const git = (folder: string, ...args: string[]) => {
    // Git does not clone submodules from a local path by default; the last setting allows it for
    // these commands.
    const settings = ['user.name=Test', 'user.email=test@example.com', 'protocol.file.allow=always'];
    execFileSync('git', ['-C', folder, ...settings.flatMap((setting) => ['-c', setting]), ...args], { stdio: 'pipe' });
  };
  const library = testFolder();
  git(library, 'init', '--quiet');
  git(library, 'commit', '--quiet', '--allow-empty', '--message', 'Begin');
  git(project, 'submodule', '--quiet', 'add', library, 'library');
  git(project, 'commit', '--quiet', '--message', 'Add the library');
  const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001');
  // In a new worktree the folder of a submodule stays empty until this command fills it.
  git(path, 'submodule', '--quiet', 'update', '--init');
  store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });

  const site = join(path, 'site');
  git(path, 'init', '--quiet', site);
  // This repository has no remote, so its commit would vanish with the worktree. Adding `site` to
  // the outer repository records only the commit's hash, not its content.
  git(site, 'commit', '--quiet', '--allow-empty', '--message', 'Only here');
  git(path, 'add', 'site');
  git(path, 'commit', '--quiet', '--message', 'Add a site');
  expect(await clean()).toMatchObject({ code: 400, msg: expect.stringContaining(`${site} 是子模块`) });
  rmSync(site, { recursive: true });
  // One that exists elsewhere too does not hold up the clean-up.
  git(path, 'clone', '--quiet', library, site);
  // Records the commit of the clone in place of the old one, so the worktree has no uncommitted
  // change that could cause a refusal by itself.
  git(path, 'commit', '--quiet', '--all', '--message', 'Use a copy');

  git(join(path, 'library'), 'commit', '--quiet', '--allow-empty', '--message', 'Only here');
  // With the new hash committed, the outer worktree is clean again. What remains to be refused is
  // the commit inside `library`, which its origin does not have.
  git(path, 'commit', '--quiet', '--all', '--message', 'Use it');
  expect(await clean()).toMatchObject({ code: 400, msg: expect.stringContaining('有未推送的提交') });
  // The submodule's HEAD is on no branch, so the target needs its full name. A new branch also
  // avoids a push to the one checked out in the origin, which git rejects by default.
  git(join(path, 'library'), 'push', '--quiet', 'origin', 'HEAD:refs/heads/fix');

  // The git folder of a submodule in a linked worktree lies below that worktree's entry in the
  // main repository. The rule therefore ignores logs only inside this `library`.
  writeFileSync(join(project, '.git/worktrees', basename(path), 'modules/library/info/exclude'), '*.log');
  writeFileSync(join(path, 'library/run.log'), '');
  const copies = await ask('digitalEmployee:listOnlyCopies', { id, workspaceId: 'ws' });
  // The ignored log is named with the submodule's folder before it. It does not hold up the
  // clean-up that follows.
  expect(copies).toMatchObject({ data: { files: ['library/run.log'] } });
  expect(await clean()).toMatchObject({ code: 0, data: { removed: true } });
  expect(existsSync(path)).toBe(false);
});

it('removes a worktree in which git has linked a submodule to an empty repository', async () => {
  const { project, store, ask, id } = newActions();
  const git = (folder: string, ...args: string[]) => execFileSync('git', ['-C', folder, ...args], { stdio: 'pipe' });
  const library = testFolder();
  git(library, 'init', '--quiet');
  git(library, ...IDENTITY, 'commit', '--quiet', '--allow-empty', '--message', 'Begin');
  git(project, '-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', library, 'library');
  git(project, ...IDENTITY, 'commit', '--quiet', '--message', 'Add the library');
  const { path, branch } = await createWorkItemWorktree(project, id, 'BUG-001');
  store.createExecution(id, { status: 'COMPLETED', worktreePath: path, branchName: branch });
  // The failing command is the setup. The submodule was never filled in this worktree, and
  // restoring with recursion leaves it linked to a repository that git cannot use. Git's own
  // complaint is part of the error's message because its output is piped.
  expect(() => git(path, '-c', 'submodule.recurse=true', 'restore', '.')).toThrow('not a git repository');
  const params = { id, workspaceId: 'ws' };
  // The broken link must neither make the listing fail nor appear as a file that would be lost.
  expect(await ask('digitalEmployee:listOnlyCopies', params)).toMatchObject({ code: 0, data: { files: [] } });
  expect(await ask('digitalEmployee:cleanupWorktree', params)).toMatchObject({ code: 0, data: { removed: true } });
});
