/*
 * Runs real git commands to pin down which branches count as the employee's work and which commit
 * counts as left behind by a run. Each test starts from the same repository, worktree and recorded
 * branches, then acts in two roles: `inWorktree` for the employee and plain `git` for the user or
 * somebody else. The branches must be recorded before a test's own steps, since those steps are
 * what happens during the run.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { expect, onTestFinished, test, vi } from 'vitest';
import { repositoryWithOrigin } from '../merge-requests/testing/repository-with-origin.ts';
import { createWorkItemWorktree } from '../project/git-worktrees.ts';
import { findLeftBranch, recordBranches, takeOverBranch } from './employee-branch.ts';

/** A worktree in which a run begins. The user has a branch with an unpushed commit, and origin has one more branch. */
async function runInWorktree() {
  // `release` is pushed straight to origin without a local branch, so a later `checkout release`
  // in the worktree creates one from origin's.
  const { folder, git, commit } = repositoryWithOrigin('gitlab.test');
  git('push', '--quiet', 'origin', 'main:refs/heads/release');
  git('fetch', '--quiet');
  commit('private.txt', 'develop');
  const { path, branch: branchName } = await createWorkItemWorktree(folder, 'a1', 'A');
  const inWorktree = (...args: string[]) => git('-C', path, ...args);
  const item = {
    branchName,
    targetBranch: 'main',
    detail: { baseCommitSha: inWorktree('rev-parse', 'HEAD') },
  } as WorkItem;
  // Marks the beginning of the run; calling it again in a test stands for the next run.
  await recordBranches(path);
  return { git, path, inWorktree, branchName, takeOver: (branch: string) => takeOverBranch(path, branch, item) };
}

// Each row gives the branch that the steps end on, the steps and whether it may be taken over. The
// row for `develop` needs `--ignore-other-worktrees`, because git otherwise refuses a branch that
// is checked out in another worktree.
test.each([
  ['made on the own one', 'fix', ['checkout', '--quiet', '-b', 'fix'], true],
  ['renamed', 'fix', ['branch', '--move', 'fix'], true],
  ['of the user', 'develop', ['checkout', '--quiet', '--ignore-other-worktrees', 'develop'], false],
  ['made on unpushed work of the user', 'fix', ['checkout', '--quiet', '-b', 'fix', 'develop'], false],
  ['of origin', 'release', ['checkout', '--quiet', 'release'], false],
  ['that has no name', '', ['checkout', '--quiet', '--detach'], false],
])('a branch %s is taken for the work of a run only if the employee has made it', async (_, branch, steps, isTaken) => {
  const { inWorktree, takeOver, branchName } = await runInWorktree();
  inWorktree(...steps);
  // Every case gets a commit by the employee, so the outcome depends on where the branch came from
  // and not on whether it holds new work.
  inWorktree('commit', '--quiet', '--allow-empty', '--message', 'Fix it');
  const commit = inWorktree('rev-parse', 'HEAD');
  expect(await takeOver(branch)).toBe(isTaken);
  // A takeover puts the worktree back on the item's own branch name; a refusal leaves the branch
  // as it was. The current commit stays the same in both cases.
  expect(inWorktree('branch', '--show-current')).toBe(isTaken ? branchName : branch);
  expect(inWorktree('rev-parse', 'HEAD')).toBe(commit);
});

// The steps run outside the worktree. The second case ends by switching back to `develop`, since
// `ada/wip` could not be checked out in the worktree while it is in use elsewhere.
test.each([
  ['made during the run', [['branch', 'ada/wip', 'main']]],
  [
    'made during the run, with a commit,',
    [
      ['switch', '--quiet', '--create', 'ada/wip', 'main'],
      ['commit', '--quiet', '--allow-empty', '--message', 'Private'],
      ['switch', '--quiet', 'develop'],
    ],
  ],
  ['pushed during the run', [['push', '--quiet', 'origin', 'develop:refs/heads/ada/wip']]],
])('a branch that somebody else has %s is never taken over', async (_, steps) => {
  const { git, inWorktree, takeOver } = await runInWorktree();
  // The employee comes to it later.
  vi.stubEnv('GIT_COMMITTER_DATE', '2026-01-01T00:00:00Z');
  // Restores the environment even if one of the steps throws; the call below does so before the
  // employee's commands, which need the real time.
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const step of steps) git(...step);
  vi.unstubAllEnvs();
  inWorktree('checkout', '--quiet', 'ada/wip');
  // A commit by the employee on top does not make the branch theirs.
  inWorktree('commit', '--quiet', '--allow-empty', '--message', 'Fix it');
  expect(await takeOver('ada/wip')).toBe(false);
  expect(inWorktree('branch', '--show-current')).toBe('ada/wip');
});

test('a branch of the employee is taken over with the updates that it got from the target branch', async () => {
  const { git, inWorktree, takeOver } = await runInWorktree();
  inWorktree('checkout', '--quiet', '-b', 'fix');
  for (const message of ['One', 'Two']) inWorktree('commit', '--quiet', '--allow-empty', '--message', message);
  // The user's commit reaches the target branch, so after the rebase `fix` contains work that the
  // employee did not write. Worktrees share their remote refs, so `origin/main` is up to date
  // there without a fetch.
  git('push', '--quiet', 'origin', 'develop:main');
  inWorktree('rebase', '--quiet', 'origin/main');
  inWorktree('commit', '--quiet', '--allow-empty', '--amend', '--message', 'Three');
  expect(await takeOver('fix')).toBe(true);
});

test('a branch of the employee stays one when the run breaks off, and a pushed one can be pushed again', async () => {
  const { path, inWorktree, takeOver, branchName } = await runInWorktree();
  inWorktree('push', '--quiet', '--set-upstream', 'origin', branchName);
  inWorktree('checkout', '--quiet', '-b', 'fix');
  inWorktree('push', '--quiet', '--set-upstream', 'origin', 'fix');
  // A second recording without a takeover in between imitates a run that broke off; `fix` existed
  // before it and must still count as the employee's.
  await recordBranches(path);
  expect(await takeOver('fix')).toBe(true);
  inWorktree('push', '--quiet', '--set-upstream', 'origin', branchName);
  // `--get-all` prints every value, so an upstream left over from `fix` would show up as a second
  // line.
  expect(inWorktree('config', '--get-all', `branch.${branchName}.merge`)).toBe(`refs/heads/${branchName}`);
});

test('only the last commit of a run counts as left behind, and only until the next run', async () => {
  const { path, inWorktree } = await runInWorktree();
  // Gives each commit a second of its own, so that the latest one is unambiguous. The date has
  // room for a single digit, which allows nine commits.
  let second = 0;
  const commit = (message: string) => {
    // Git logs whole seconds.
    second += 1;
    vi.stubEnv('GIT_COMMITTER_DATE', `2026-01-01T00:00:0${second}Z`);
    inWorktree('commit', '--quiet', '--allow-empty', '--message', message);
    vi.unstubAllEnvs();
  };
  onTestFinished(() => void vi.unstubAllEnvs());
  commit('Put aside for a moment');
  // The commit is dropped from the only branch that had it, so there is no branch to report.
  inWorktree('reset', '--quiet', 'HEAD~1');
  expect(await findLeftBranch(path)).toBeUndefined();
  inWorktree('checkout', '--quiet', '-b', 'attempt');
  commit('Attempt');
  // `-` returns to the branch that was checked out before, which leaves the newest commit on
  // `attempt`.
  inWorktree('checkout', '--quiet', '-');
  expect(await findLeftBranch(path)).toBe('attempt');
  // Now the newest commit is on the current branch, so the older one on `attempt` no longer
  // counts.
  commit('Better');
  expect(await findLeftBranch(path)).toBeUndefined();

  inWorktree('checkout', '--quiet', 'attempt');
  commit('Attempt again');
  inWorktree('checkout', '--quiet', '-');
  expect(await findLeftBranch(path)).toBe('attempt');
  // The same commit is still the newest, but it now belongs to an earlier run.
  await recordBranches(path);
  expect(await findLeftBranch(path)).toBeUndefined();
});
