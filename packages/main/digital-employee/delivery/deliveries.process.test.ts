/*
 * Runs deliveries from commit to merge against a git repository with a bare origin and a test
 * hosting service, and checks the status, error and request that the item ends with. The helper
 * sets up one item in its own worktree and returns the moves of those involved: the employee
 * commits, a colleague pushes, a run ends with some last words. A test usually changes the
 * worktree, settles it with a run, then changes the service or the repository and lets the
 * follow-up look again. Store, repository and service state carry over between these steps, so
 * their order matters.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BoardService } from '../../browser/boards/board-service.ts';
import { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { repositoryWithOrigin } from '../merge-requests/testing/repository-with-origin.ts';
import { createWorkItemWorktree } from '../project/git-worktrees.ts';
import { AnsweringMcpServer } from '../testing/answering-mcp-server.ts';
import { emptyStore } from '../testing/empty-store.ts';
import { hostedRequests } from '../testing/hosted-requests.ts';
import { MergeRequestFollowUp } from './merge-request-follow-up.ts';
import { MergedRegression } from './merged-regression.ts';
import { startOfNextExecution } from './request-events.ts';
import { Settlement } from './settlement.ts';

const SESSION = 'ses_1';
/**
 * A complete report: the tests expect "a" to "d" as its four sections and "c", the solution, as
 * the summary of the delivery.
 */
const SUMMARY = '问题：a\n根因：b\n解决方案：c\n验证结果：d\n可复用能力：无';

/** An item that runs in its own worktree, and all that delivers it. */
async function runningItem(title = 'A', deliveryMode?: DeliveryMode, config?: object) {
  const { folder, bare, git } = repositoryWithOrigin('gitlab.test');
  // Written before the commit of everything below, so that it does not stay behind as an
  // uncommitted file.
  if (config) {
    mkdirSync(join(folder, '.velmor'));
    writeFileSync(join(folder, '.velmor/digital-employee.json'), JSON.stringify({ version: 1, ...config }));
  }
  const requests = await hostedRequests(bare);
  const { store, contexts } = emptyStore();
  const input = { workspaceId: 'ws', workspacePathSnapshot: folder, type: 'bug', sourceKey: 'A', title, deliveryMode };
  const { id } = store.create(input);
  store.createExecution(id, { targetBranch: 'main' });
  // Committed and pushed before the worktree exists, so that later edits of `a.txt` change a
  // tracked file. The branch develop starts at the same commit and is local only, like a branch
  // that the user has not pushed.
  writeFileSync(join(folder, 'a.txt'), 'none');
  git('add', '--all');
  git('commit', '--quiet', '--message', 'Add a.txt');
  git('push', '--quiet');
  git('branch', 'develop');
  const { path, branch: branchName } = await createWorkItemWorktree(folder, id, 'A');
  const inWorktree = (...args: string[]) => git('-C', path, ...args);
  const item = () => {
    const found = store.findById(id);
    if (!found) throw new Error('The item is gone');
    return found;
  };
  // The project's HEAD at this point, before the item has commits of its own, is the base of its
  // work.
  const detail = { ...item().detail, executionMode: 'worktree' as const, baseCommitSha: git('rev-parse', 'HEAD') };
  store.update(id, { rootSessionId: SESSION, worktreePath: path, branchName, detail });

  // The session below reads both variables when it is asked. The answer is replaced by each run,
  // while presentations pile up and stay visible to later runs.
  let answer = '';
  const presentations: object[] = [];
  const messages = async () => [
    { info: { role: 'assistant' }, parts: [...presentations, { type: 'text', text: answer }] },
  ];
  const silent = () => {};
  // Spread into the regression, the settlement and the follow-up, so that they work on one store
  // and share one set of items in flight.
  const shared = {
    getWorkItemStore: () => store,
    contexts,
    mergeRequests: new MergeRequestProviders({ contexts, env: requests.env }),
    learnings: { captureCapabilityLearning: vi.fn(() => null) },
    inFlight: new Set<string>(),
    log: { info: silent, debug: silent, warn: silent, error: silent },
  };
  // The order is that of the dependencies: the settlement takes the regression, and the follow-up
  // takes both.
  const regression = new MergedRegression(shared);
  const sessions = { getSessionMessages: async () => (await messages()) as unknown as SessionMessage[] };
  const settlement = new Settlement({ ...shared, sessions, regression });
  const followUp = new MergeRequestFollowUp({ ...shared, settlement, regression });
  return {
    item,
    requests,
    project: folder,
    worktree: path,
    /** Restores the worktree, as a continuation of the item does. */
    restoreWorktree: () => createWorkItemWorktree(folder, id, 'A'),
    inWorktree,
    // The argument is only the message. The commit is empty, for tests that need a new commit but
    // no changed file.
    commit: (file: string) => inWorktree('commit', '--quiet', '--allow-empty', '--message', file),
    /** Commits `a.txt` with this text. */
    write(text: string) {
      // The text serves as content and as commit message, which lets later checks find the commit
      // in the log by it.
      writeFileSync(join(path, 'a.txt'), text);
      inWorktree('add', '--all');
      inWorktree('commit', '--quiet', '--message', text);
    },
    /** Pushes a commit with this file to the target branch, as a colleague does. */
    changeTarget(file: string, text: string) {
      // A merge on the origin may have moved the target branch since, and without the pull the
      // push would be refused.
      git('pull', '--quiet');
      writeFileSync(join(folder, file), text);
      git('add', file);
      git('commit', '--quiet', '--message', text);
      git('push', '--quiet');
    },
    /** Presents a file to the user, as the agent does with its tool. */
    present(file: string) {
      // The result is a JSON string with absolute paths, nested in the state of a tool part.
      const output = JSON.stringify({ type: 'present_files_result', version: 1, files: [join(path, file)] });
      presentations.push({ type: 'tool', tool: 'velmor-artifacts_present_files', state: { output } });
    },
    /** A run that ends with these words. */
    async run(lastWords: string) {
      // Has to be set before the settlement starts, since that reads the session's messages.
      answer = lastWords;
      // A prompt withdraws a delivery that waits for its request.
      if (item().status === 'MR_PENDING') store.setStatus(id, 'BLOCKED');
      // Retraces the states of a run, so that the settlement finds the item in SETTLING.
      store.setStatus(id, 'RUNNING');
      store.setStatus(id, 'SETTLING');
      await settlement.settleWorkItem(id, SESSION);
      return item();
    },
    /** Opens a further execution on the same branch. */
    reopen() {
      const { worktreePath, branchName } = item();
      // The spread comes last, so what the start of the next execution returns would win over the
      // mode if both had it.
      const detail = { executionBranchMode: 'reuse', ...startOfNextExecution(store, item()) } as const;
      store.createExecution(id, { targetBranch: 'main', worktreePath, branchName, detail });
    },
    merge: async () => {
      for (const request of await requests.open()) await requests.merge(request);
    },
    followUp: () => followUp.syncMergeRequests(),
    retry: () => followUp.retryMergeRequest(id),
  };
}

test('a question about a delivery changes nothing of its record', async () => {
  const { commit, run } = await runningItem();
  commit('fix');
  const delivered = await run(SUMMARY);
  const sections = { problem: 'a', rootCause: 'b', solution: 'c', testResult: 'd' };
  expect(delivered).toMatchObject({ status: 'REVIEW_REQUIRED', detail: { delivery: { sections } } });
  // No commit has been added since the first run, so an answer without section titles leaves
  // summary and sections as they were, and the request stays the same.
  const asked = await run('Because it was slow.');
  expect(asked).toMatchObject({ status: 'REVIEW_REQUIRED', mrUrl: delivered.mrUrl });
  expect(asked.detail.delivery).toMatchObject({ summary: 'c', sections, acceptance: { status: 'passed' } });

  commit('more');
  // With a new commit, a report of one section is enough to replace the summary and that section.
  expect((await run('解决方案：e')).detail.delivery).toMatchObject({ summary: 'e', sections: { solution: 'e' } });
});

test('a correction that is reported in one sentence leaves the delivery complete', async () => {
  const { commit, run } = await runningItem();
  commit('fix');
  await run(SUMMARY);
  // The new commit makes the sentence the new summary, while the four sections of the first report
  // are kept and none counts as missing.
  commit('correction');
  expect((await run('Renamed it.')).detail.delivery).toMatchObject({
    summary: 'Renamed it.',
    sections: { problem: 'a', rootCause: 'b', solution: 'c', testResult: 'd' },
    acceptance: { missingSections: [] },
  });
});

test('a question about a report leaves the report, and a new report replaces it', async () => {
  const { run } = await runningItem('A', 'RESEARCH');
  const report = '# Upgrade\n\n| change | effort |\n|---|---|\n| themes | low |';
  const summaryAfter = async (lastWords: string) => (await run(lastWords)).detail.delivery?.summary;
  // What separates a report from an answer in this test is the heading: the two plain sentences
  // leave the first report in place, and the text that begins with a heading takes over.
  expect(await summaryAfter(report)).toBe(report);
  expect(await summaryAfter('About two days.')).toBe(report);
  expect(await summaryAfter('You are welcome.')).toBe(report);
  expect(await summaryAfter('# Upgrade in short\n\nEasy.')).toBe('# Upgrade in short\n\nEasy.');
});

test.each(['RESEARCH', 'AUTO'] as const)(
  'a report (%s) may be new files, and only a task that is no research delivers them once they are committed',
  async (mode) => {
    const { worktree, present, run, inWorktree } = await runningItem('A', mode);
    writeFileSync(join(worktree, '报告.md'), 'a');
    writeFileSync(join(worktree, 'draft.md'), 'a');
    present('报告.md');
    // Only research gets advice on new files. For the other mode this is empty, and the closing
    // anchor of the pattern then demands that the error ends with the file name.
    const advice = mode === 'RESEARCH' ? '。.*将新文件交给用户，无用的请删除' : '';
    const error = expect.stringMatching(new RegExp(`^任务 Worktree 仍有未提交修改：draft.md${advice}$`));
    // The presented report is not named as a leftover; the draft, which was never presented, is.
    expect(await run('解决方案：a')).toMatchObject({ status: 'BLOCKED', error });
    rmSync(join(worktree, 'draft.md'));
    expect(await run('解决方案：a')).toMatchObject({ status: 'COMPLETED', error: null });
    expect(await run('An answer to a question')).toMatchObject({ status: 'COMPLETED' });
    writeFileSync(join(worktree, '表.csv'), 'a');
    present('表.csv');
    const { status, detail } = await run('The table');
    // The delivery lists just the newly presented table, not the report from before.
    expect([status, detail.delivery?.artifacts.map(({ path }) => path)]).toEqual(['COMPLETED', ['表.csv']]);

    // The same files become a delivery once they are committed: AUTO opens a request for them,
    // whereas RESEARCH is blocked and gets none.
    inWorktree('add', '--all');
    inWorktree('commit', '--quiet', '--message', 'Add the report');
    const isDelivered = mode !== 'RESEARCH';
    expect(await run('Committed it.')).toMatchObject({
      status: isDelivered ? 'REVIEW_REQUIRED' : 'BLOCKED',
      mrUrl: isDelivered ? expect.any(String) : null,
    });
  },
);

test('research that goes on to change the code names another task as the way, and keeps its report', async () => {
  const { worktree, present, run, inWorktree } = await runningItem('A', 'RESEARCH');
  writeFileSync(join(worktree, '报告.md'), 'a');
  present('报告.md');
  await run(SUMMARY);
  // A changed tracked file and a new file beside it, because the message treats them differently:
  // the new file can be presented or deleted, the change stays in the worktree for a task of
  // another kind.
  writeFileSync(join(worktree, 'a.txt'), 'fixed');
  writeFileSync(join(worktree, 'draft.md'), 'a');
  const changed = `将新文件交给用户.*。对 a.txt 的修改保留在目录 ${worktree}。.*“代码交付”任务`;
  const error = expect.stringMatching(new RegExp(`^任务 Worktree 仍有未提交修改：draft.md、a.txt。.*${changed}`));
  expect(await run('Changed it.')).toMatchObject({ status: 'BLOCKED', error });

  rmSync(join(worktree, 'draft.md'));
  // `--all` takes only tracked files, so the presented report stays out of the commit.
  inWorktree('commit', '--quiet', '--all', '--message', 'Fix');
  const committed = expect.stringMatching(/^仅调研任务不应产生代码提交。.*“代码交付”任务/);
  expect(await run('Committed it.')).toMatchObject({ status: 'BLOCKED', error: committed });
  // A hard reset drops the commit but leaves untracked files alone, so the report is still there
  // for the last run.
  inWorktree('reset', '--quiet', '--hard', 'HEAD~1');
  expect(await run('Removed it.')).toMatchObject({ status: 'COMPLETED', error: null });
});

test('an edit that is left on a branch of the user is named, and the task ends once it is undone', async () => {
  const { project, worktree, inWorktree, run } = await runningItem('A', 'RESEARCH');
  // The helper already passes the worktree with `-C`; a second `-C` with an absolute path replaces
  // it, so this runs in the project folder.
  inWorktree('-C', project, 'switch', '--quiet', 'develop');
  writeFileSync(join(project, 'a.txt'), 'theirs');
  inWorktree('-C', project, 'commit', '--quiet', '--all', '--message', 'Theirs');
  inWorktree('-C', project, 'push', '--quiet', 'origin', 'develop');
  // Git refuses to check out one branch in two worktrees, so the project has to leave develop
  // before the item's worktree can switch to it.
  inWorktree('-C', project, 'switch', '--quiet', 'main');
  inWorktree('switch', '--quiet', 'develop');
  writeFileSync(join(worktree, 'a.txt'), 'debug');
  const error = expect.stringMatching(/仍有未提交修改：a\.txt。当前不在任务分支上/);
  expect(await run('结论')).toMatchObject({ status: 'BLOCKED', error });
  // Undoing the edit is enough. The worktree is still on develop, and the task ends all the same.
  inWorktree('restore', 'a.txt');
  expect(await run('结论')).toMatchObject({ status: 'COMPLETED' });
});

test('a presented file is not left out of a merge request', async () => {
  const { worktree, present, write, run, reopen, requests, followUp } = await runningItem();
  // The commit makes this a delivery by merge request, where a presented file still counts as an
  // uncommitted change, unlike in the tests of reports above.
  write('fix');
  writeFileSync(join(worktree, 'guide.md'), 'a');
  present('guide.md');
  const heldBack = { status: 'BLOCKED', error: '任务 Worktree 仍有未提交修改：guide.md', mrUrl: null };
  expect(await run(SUMMARY)).toMatchObject(heldBack);
  rmSync(join(worktree, 'guide.md'));
  await run(SUMMARY);
  for (const request of await requests.open()) await requests.close(request);
  await followUp();

  // The next execution begins with the commit that the closed request has not delivered.
  reopen();
  writeFileSync(join(worktree, 'guide.md'), 'a');
  expect(await run(SUMMARY)).toMatchObject(heldBack);
  // Adds everything in the worktree, so this commit takes `guide.md` along.
  write('with the guide');
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', mrUrl: expect.any(String) });
});

test('a board that the user has created beside the session is no change of the employee', async () => {
  const { worktree, run } = await runningItem();
  const boards = new BoardService();
  // The two boards differ in the actor that creates them, and that alone decides whether the file
  // counts as a leftover of the employee.
  const create = (name: string, type: 'user' | 'agent') =>
    boards.create({ path: join(worktree, name), title: 'Plan', actor: { type } });
  await create('白板.vboard', 'user');
  expect(await run(SUMMARY)).toMatchObject({ status: 'COMPLETED', error: null });
  await create('plan.vboard', 'agent');
  const error = '任务 Worktree 仍有未提交修改：plan.vboard';
  expect(await run(SUMMARY)).toMatchObject({ status: 'BLOCKED', error });
});

test('a reopened item delivers what its branch already had, unless the target branch has it', async () => {
  const { write, run, reopen, requests, followUp, item } = await runningItem();
  write('fix');
  await run(SUMMARY);
  // Ends the open requests in the given way, lets the follow-up notice it, and returns the status
  // that results.
  const end = async (how: typeof requests.close) => {
    for (const request of await requests.open()) await how(request);
    await followUp();
    return item().status;
  };
  expect(await end(requests.close)).toBe('CLOSED');
  reopen();
  // The closed request left the fix outside the target branch, so a run without any new commit
  // opens another request for it.
  expect(await run('It is all there.')).toMatchObject({ status: 'REVIEW_REQUIRED', mrUrl: expect.any(String) });

  // After a squash the target branch has the content under a different commit, so the branch's own
  // commit is still absent there by id. The run must nevertheless find nothing to deliver.
  expect(await end((request) => requests.squash(request, null))).toBe('MERGED');
  reopen();
  expect(await run('Nothing to do.')).toMatchObject({ status: 'COMPLETED', mrUrl: null });
});

test('a reopened item delivers its branch in spite of a conflict, unless the last request was merged', async () => {
  const { inWorktree, write, changeTarget, run, reopen, requests, followUp, item } = await runningItem();
  write('fix');
  await run(SUMMARY);
  for (const request of await requests.open()) await requests.close(request);
  await followUp();
  // Changes the same line as the fix, so the branch can no longer be merged without a conflict.
  changeTarget('a.txt', 'something else');
  reopen();
  expect(await run('It is all there.')).toMatchObject({ status: 'REVIEW_REQUIRED', mrUrl: expect.any(String) });

  // The strategy "ours" records the target branch as merged but keeps the content of the item's
  // branch, which removes the conflict without changing the fix.
  inWorktree('merge', '--quiet', '--strategy', 'ours', 'origin/main');
  await run(SUMMARY);
  for (const request of await requests.open()) await requests.squash(request, null);
  await followUp();
  // The target branch moves on after the squash, so its tip no longer holds the text of the fix.
  // Comparing contents alone would take the branch for undelivered.
  changeTarget('a.txt', 'something new');
  reopen();
  expect(await run('Nothing to do.')).toMatchObject({ status: 'COMPLETED', mrUrl: null });
  // One execution from the setup and two from reopening.
  expect(item().executionNumber).toBe(3);
});

test('a worktree that was deleted before the request was made is no dead end', async () => {
  const { commit, run, followUp, worktree, restoreWorktree, item, requests } = await runningItem();
  // The service is down, so the run leaves the item waiting without a request, and the follow-up
  // later needs the worktree that is deleted meanwhile.
  requests.service.state = 'down';
  commit('fix');
  expect((await run(SUMMARY)).status).toBe('MR_PENDING');
  rmSync(worktree, { recursive: true });
  await followUp();
  expect(item()).toMatchObject({ status: 'BLOCKED', error: expect.stringContaining('任务 Worktree 已被删除') });

  requests.service.state = 'normal';
  // The commit lives in the project's repository, not in the deleted folder, so the restored
  // worktree has it again.
  await restoreWorktree();
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
});

test('a delivery goes on when the drive of its project is connected again', async () => {
  const { commit, run, followUp, project, item, requests } = await runningItem();
  requests.service.state = 'down';
  commit('fix');
  await run(SUMMARY);
  requests.service.state = 'normal';
  // Renaming the folder makes it vanish for a while. The item keeps waiting instead of going back
  // to the employee, because the delivery can go on by itself once the folder is back.
  renameSync(project, `${project}.away`);
  await followUp();
  expect(item()).toMatchObject({ status: 'MR_PENDING', error: expect.stringContaining('目录不存在') });

  renameSync(`${project}.away`, project);
  await followUp();
  expect(item()).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
});

test('a branch to which somebody else has pushed goes back to the employee', async () => {
  const { inWorktree, commit, run, retry, item, requests } = await runningItem();
  requests.service.state = 'down';
  commit('fix');
  const { branchName } = await run(SUMMARY);
  // Puts a commit on the origin's copy of the item's branch that the worktree has never seen, so a
  // plain push would not be a fast-forward.
  const theirs = requests.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'From somebody else');
  requests.git('update-ref', `refs/heads/${branchName}`, theirs);
  requests.service.state = 'normal';
  await expect(retry()).rejects.toThrow('有本地没有的提交，无法推送');
  expect(item().status).toBe('BLOCKED');

  // Nothing in the test fetches before this merge; it relies on the refused retry having brought
  // the other commit in.
  inWorktree('merge', '--quiet', `origin/${branchName}`);
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
});

test('a commit that the employee has amended replaces the earlier one in the request', async () => {
  const { inWorktree, worktree, write, run, requests } = await runningItem();
  write('password');
  const { branchName, mrUrl } = await run(SUMMARY);
  writeFileSync(join(worktree, 'a.txt'), 'no password');
  // Amending gives the commit a new id, so local and pushed branch diverge. The tip on the origin
  // is the item's own earlier commit, which may be replaced, and the request stays the same.
  inWorktree('commit', '--quiet', '--all', '--amend', '--message', 'Without the password');
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', mrUrl, error: null });
  expect(requests.git('log', '--format=%s', `main..${branchName}`)).toBe('Without the password');

  // Now the tip on the origin belongs to somebody else. The next amended commit must not overwrite
  // it, which the last check confirms on the origin itself.
  const theirs = requests.git('commit-tree', `${branchName}^{tree}`, '-p', `${branchName}`, '-m', 'From a reviewer');
  requests.git('update-ref', `refs/heads/${branchName}`, theirs);
  inWorktree('commit', '--quiet', '--amend', '--message', 'Amended again');
  expect(await run(SUMMARY)).toMatchObject({ status: 'BLOCKED', error: expect.stringContaining('有本地没有的提交') });
  expect(requests.git('rev-parse', `refs/heads/${branchName}`)).toBe(theirs);
});

/**
 * Each row has the word that completes a test title and the git arguments that bring the user's
 * local branches into the item's branch.
 */
const TAKING_OVER = [
  ['merged', ['merge', '--quiet', '--no-edit', 'main', 'develop']],
  ['rebased onto', ['rebase', '--quiet', 'main']],
] as const;

test.each(TAKING_OVER)(
  'a delivery waits while the employee has %s a branch of the user with unpushed commits',
  async (_, step) => {
    const { project, inWorktree, write, run, followUp, item, requests } = await runningItem();
    // A commit on the user's main that is not pushed; the error has to name it by the eight digits
    // read next.
    inWorktree('-C', project, 'commit', '--quiet', '--allow-empty', '--message', 'Private');
    const commit = inWorktree('rev-parse', '--short=8', 'main');
    write('fix');
    inWorktree(...step);
    const error = expect.stringContaining(`尚未推送到 origin 的提交（如 ${commit}）`);
    expect(await run(SUMMARY)).toMatchObject({ status: 'MR_PENDING', error, mrUrl: null });
    // The origin still has no branch but main, so the private commit has not left the machine with
    // the task branch.
    expect(requests.git('branch', '--format=%(refname:short)')).toBe('main');
    // Once the user has pushed main, the commit is no longer private, and the waiting delivery
    // goes through without another run.
    inWorktree('push', '--quiet', 'origin', 'main');
    await followUp();
    expect(item()).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
  },
);

test.each(TAKING_OVER)('the commands in the reason remove what the employee has %s', async (_, step) => {
  const { project, inWorktree, write, run, requests } = await runningItem();
  write('fix');
  const fix = inWorktree('rev-parse', 'HEAD');
  // Both branches get a private commit with a file of its own. Main comes last, so the project
  // ends on it.
  for (const branch of ['develop', 'main']) {
    inWorktree('-C', project, 'switch', '--quiet', branch);
    writeFileSync(join(project, branch), 'private');
    inWorktree('-C', project, 'add', branch);
    inWorktree('-C', project, 'commit', '--quiet', '--message', branch);
  }
  // Moves main on the origin beyond the commit that the private work started from, so the local
  // and the remote main have diverged.
  const newest = requests.git('commit-tree', 'main^{tree}', '-p', 'main', '-m', 'Newest');
  requests.git('update-ref', 'refs/heads/main', newest);
  inWorktree('fetch', '--quiet');
  inWorktree(...step);
  const { error, branchName } = await run(SUMMARY);
  // Takes the command out of the reason shown to the user, between "git" and the advice to
  // cherry-pick, and runs it literally. Without a match the text is empty and the git call below
  // gets no usable command.
  const [, reset = ''] = /请让员工执行 git (.*?)，再用 git cherry-pick /.exec(error ?? '') ?? [];
  inWorktree(...reset.split(' '));
  // Uses the id noted before the step, because a rebase gives the fix a new one.
  inWorktree('cherry-pick', fix);
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
  // Only the fix is left above the target branch; a private commit that survived would show up in
  // this log.
  expect(requests.git('log', '--format=%s', `main..${branchName}`)).toBe('fix');
});

test('an update from the target branch alone is no delivery', async () => {
  const { inWorktree, changeTarget, run } = await runningItem('A', 'RESEARCH');
  changeTarget('changes.txt', 'one');
  // The branch moves past its base commit, but only with a colleague's work. Research may not
  // deliver commits of its own, so COMPLETED shows that these are not taken for such.
  inWorktree('pull', '--quiet', 'origin', 'main');
  expect(await run(SUMMARY)).toMatchObject({ status: 'COMPLETED', mrUrl: null });
});

test('a commit of a reviewer does not stop further work after a squash that has deleted the branch', async () => {
  const { inWorktree, write, run, requests } = await runningItem();
  write('fix');
  const { branchName, mrUrl } = await run(SUMMARY);
  // Gives the reviewer's commit a fixed committer date; passing undefined afterwards restores the
  // normal clock for the commits that follow.
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-01-01T00:00:00Z');
  const theirs = requests.git('commit-tree', `${branchName}^{tree}`, '-p', `${branchName}`, '-m', 'From a reviewer');
  vi.stubEnv('GIT_COMMITTER_DATE', undefined);
  requests.git('update-ref', `refs/heads/${branchName}`, theirs);
  inWorktree('pull', '--quiet', 'origin', `${branchName}`);
  for (const request of await requests.open()) await requests.squash(request, null);
  // Deleting the branch on the origin and pruning leaves no remote-tracking branch to tell what
  // had been pushed before the squash.
  requests.git('update-ref', '-d', `refs/heads/${branchName}`);
  inWorktree('fetch', '--quiet', '--prune');
  write('more');
  const delivered = await run(SUMMARY);
  expect(delivered).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
  // The first request is merged, so further work needs one of its own.
  expect(delivered.mrUrl).not.toBe(mrUrl);
});

test('a commit that the checks of the project refuse goes back to the employee', async () => {
  const { commit, run, followUp, project, item } = await runningItem();
  // Worktrees share the hooks of their repository, so this one also runs for a push from the
  // item's worktree.
  const hook = join(project, '.git/hooks/pre-push');
  writeFileSync(hook, '#!/bin/sh\necho "2 tests failed"; exit 1', { mode: 0o755 });
  commit('fix');
  // The first refusal only leaves the item waiting. The follow-up tries again, and the second one
  // blocks the item with the hook's output in the error.
  expect(await run(SUMMARY)).toMatchObject({ status: 'MR_PENDING', error: expect.stringContaining('2 tests failed') });
  await followUp();
  expect(item()).toMatchObject({
    status: 'BLOCKED',
    error: expect.stringMatching(/^推送被拒绝。.*\n2 tests failed\n/),
  });

  rmSync(hook);
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
});

test('a title that is too long for the service is cut', async () => {
  const { commit, run, requests } = await runningItem('长'.repeat(500));
  commit('fix');
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
  // The title keeps its source key in front and ends with an ellipsis; at least 200 of the 500
  // characters survive.
  expect(await requests.open()).toMatchObject([{ title: expect.stringMatching(/^\[A\] 长{200,}…$/) }]);
});

test('a request that the service refuses twice in a row is no longer tried, and the item can be continued', async () => {
  const { commit, run, followUp, item, requests } = await runningItem();
  const pending = (error: string) => ({ status: 'MR_PENDING', error: expect.stringContaining(error) });
  commit('fix');
  // The answers in order are 503, 403, 503, 403, 403. The outage in the middle breaks the row, so
  // the second 403 still leaves the item waiting, and only the third, directly after another 403,
  // ends the attempts.
  requests.service.state = 'down';
  expect(await run(SUMMARY)).toMatchObject(pending('HTTP 503'));
  requests.service.state = 'refusing';
  await followUp();
  expect(item()).toMatchObject(pending('HTTP 403'));
  requests.service.state = 'down';
  await followUp();
  requests.service.state = 'refusing';
  await followUp();
  expect(item()).toMatchObject(pending('HTTP 403'));
  await followUp();
  expect(item()).toMatchObject({
    status: 'BLOCKED',
    error: expect.stringMatching(/^代码托管服务拒绝创建 MR。.*继续执行.*\n.*Not allowed/),
  });

  requests.service.state = 'normal';
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
});

/**
 * How the last commit of a squashed request changes `a.txt`, and whether the service names what it has merged. The item does
 * not know a request of a forgetful service, as after a kill between the request and its record.
 */
test.each([
  ['two', 'before the merge', true, 'normal'],
  ['two', 'before the merge', false, 'normal'],
  ['two', 'after the merge', true, 'normal'],
  ['two', 'after the merge', false, 'normal'],
  ['none', 'after the merge', true, 'normal'],
  ['none', 'after the merge', false, 'normal'],
  ['two', 'before the merge', true, 'forgetful'],
  ['two', 'before the merge', false, 'forgetful'],
  ['two', 'after the merge', true, 'forgetful'],
  ['two', 'after the merge', false, 'forgetful'],
] as const)('a commit with "%s" that is pushed %s is delivered once (named: %s, service: %s)', async (...way) => {
  // "none" is the text that `a.txt` had at the start, so a second commit with it undoes the first
  // and the branch as a whole changes nothing.
  const [text, pushed, isNamed, service] = way;
  const { inWorktree, write, run, followUp, item, requests } = await runningItem();
  write('one');
  requests.service.state = service;
  // This report has just the solution, which is why the delivery later lacks rootCause and
  // testResult and asks for a manual review.
  const first = await run('解决方案：c');
  // In both cases the service has one open request. With the forgetful one the item does not learn
  // of it and keeps waiting.
  expect([first.status, await requests.open()]).toMatchObject([
    service === 'normal' ? 'REVIEW_REQUIRED' : 'MR_PENDING',
    [{}],
  ]);
  requests.service.state = 'down';
  write(text);
  const { latestCommitSha, branchName } = await run('解决方案：c');
  // The connection breaks right after the push.
  const isIncluded = pushed === 'before the merge';
  // Pushes by hand what the run could not deliver, so that the squash includes the second commit.
  // Otherwise the origin still has only the first.
  if (isIncluded) inWorktree('push', '--quiet', 'origin', branchName ?? '');
  // The commit at the tip of the request when it is squashed; the service names it only in the
  // rows that say so.
  const merged = isIncluded ? latestCommitSha : first.latestCommitSha;
  for (const request of await requests.open()) await requests.squash(request, isNamed ? merged : null);

  requests.service.state = 'normal';
  await followUp();
  const delivery = { acceptance: { status: 'manual_review', missingSections: ['rootCause', 'testResult'] } };
  // If the squash had the second commit, the item is done and no request is open. If not, that
  // commit gets exactly one new request.
  const status = isIncluded ? 'MERGED' : 'REVIEW_REQUIRED';
  expect(item()).toMatchObject({ status, error: null, detail: { delivery } });
  expect(await requests.open()).toHaveLength(isIncluded ? 0 : 1);
});

test('a tool of the project opens a new request after a merged one that the item does not know', async () => {
  const server = new AnsweringMcpServer({});
  const mergeRequest = { connection: server.connection, findTool: 'find', createTool: 'create' };
  const { write, run, item } = await runningItem('A', 'AUTO', { mrProvider: 'mcp', integrations: { mergeRequest } });
  // The requests that the tool answers with carry the item's own branches, so the merged one
  // counts as a former request of this branch.
  const branches = { sourceBranch: item().branchName, targetBranch: 'main' };
  const request = (id: string, status: string) => ({ id, url: `https://x.test/${id}`, status, ...branches });
  // Finding gives only the merged request 7, so the delivery has to go on to create, which answers
  // with 8.
  server.answer({ find: [request('7', 'merged')], create: [request('8', 'open')] });
  write('two');
  expect(await run(SUMMARY)).toMatchObject({ status: 'REVIEW_REQUIRED', mrId: '8', error: null });
  // With the key of the former request, the tool would answer with that one.
  expect(server.calls().at(-1)?.input.idempotencyKey).toMatch(/:7$/);
});

test('a delivery opens one password dialog, and a closed one gives the item back', async () => {
  const { project, inWorktree, commit, run, followUp, item, requests } = await runningItem();
  const file = (name: string) => join(project, '.git', name);
  // The command already configured for reaching the test origin; the wrapper below hands over to
  // it once the key is unlocked.
  const ssh = inWorktree('config', 'core.sshCommand');
  // As ssh does with a locked key.
  const locked = `[ "$SSH_ASKPASS" ] && [ "$("$SSH_ASKPASS")" = key ] || { echo 'git@gitlab.test: Permission denied (publickey).' >&2; exit 255; }`;
  writeFileSync(file('locked-ssh'), `#!/bin/sh\n${locked}\nexec ${ssh} "$@"`, { mode: 0o755 });
  // Each opening adds one line break to a file, then prints the key file. That file does not exist
  // at first, so the dialog answers with nothing, as when the user closes it.
  writeFileSync(file('dialog'), `#!/bin/sh\necho >> '${file('opened')}'\ncat '${file('key')}'`, { mode: 0o755 });
  inWorktree('config', 'core.sshCommand', `'${file('locked-ssh')}'`);
  vi.stubEnv('SSH_ASKPASS', file('dialog'));
  onTestFinished(() => void vi.unstubAllEnvs());
  // The number of characters equals the number of dialogs, one line break each.
  const opened = () => readFileSync(file('opened'), 'utf8').length;

  commit('fix');
  expect(await run(SUMMARY)).toMatchObject({
    status: 'BLOCKED',
    error: expect.stringMatching(/^代码托管服务的登录未完成.*Permission denied/s),
  });
  await followUp();
  // The follow-up after the failed login must not open a second dialog for an item that is already
  // back with the employee.
  expect(opened()).toBe(1);

  // From here the dialog gives the right answer. The service refuses the request first, so the
  // delivery needs a second attempt, and that one must do without another dialog: two in total,
  // one for each run.
  writeFileSync(file('key'), 'key');
  requests.service.state = 'refusing';
  expect(await run(SUMMARY)).toMatchObject({ status: 'MR_PENDING' });
  requests.service.state = 'normal';
  await followUp();
  expect(item()).toMatchObject({ status: 'REVIEW_REQUIRED', error: null });
  expect(opened()).toBe(2);
});

test('a commit of a reviewer that the user has pulled does not stop a task after a squash', async () => {
  const { write, inWorktree, run, followUp, item, requests } = await runningItem();
  write('fix');
  const { branchName, latestCommitSha } = await run(SUMMARY);
  // Committed and pushed without a run, so the item's record still ends at the first commit while
  // local and remote branch are both one further.
  write('better');
  inWorktree('push', '--quiet', 'origin', `HEAD:refs/heads/${branchName}`);
  for (const request of await requests.open()) await requests.squash(request, null);
  await followUp();
  // The merge is accepted although the service names no commit, and the recorded commit stays the
  // one that the run delivered.
  expect(item()).toMatchObject({ status: 'MERGED', error: null, latestCommitSha });
});

test('a prompt after a correction of the user leaves the record of the delivery, and a merge is still noticed', async () => {
  const { worktree, write, run, merge, followUp, item } = await runningItem();
  write('fix');
  const { mrUrl, latestCommitSha } = await run(SUMMARY);
  // An uncommitted edit after the delivery. It blocks the item at the next prompt, but summary,
  // commit and request of the delivery have to stay in the record.
  writeFileSync(join(worktree, 'a.txt'), 'corrected');
  const error = '任务 Worktree 仍有未提交修改：a.txt';
  const references = expect.arrayContaining([
    { kind: 'commit', value: latestCommitSha },
    { kind: 'mr', value: mrUrl },
  ]);
  const record = { status: 'BLOCKED', summary: 'c', references };
  expect(await run('You are welcome.')).toMatchObject({ status: 'BLOCKED', error, detail: { delivery: record } });
  await merge();
  await followUp();
  // The merge shows in mrStatus alone; the item stays blocked because the edit is still in the
  // worktree.
  expect(item()).toMatchObject({ status: 'BLOCKED', error, mrStatus: 'merged' });
});

test('a merge is noticed after the worktree was deleted by hand', async () => {
  const { commit, run, merge, followUp, worktree, item } = await runningItem();
  commit('fix');
  await run(SUMMARY);
  // Unlike the deletion before a request exists, this one does no harm: the request is already
  // open, and the item can be closed as merged without the folder.
  rmSync(worktree, { recursive: true });
  await merge();
  await followUp();
  expect(item()).toMatchObject({ status: 'MERGED', error: null, detail: { delivery: { status: 'COMPLETED' } } });
});
