/*
 * Plays through what an employee and a user can do to one repository, then checks what becomes of
 * the task's branch and which commits a delivery would hold back. Two fixtures build the
 * repository, the second on top of the first, and hand out helpers bound to the worktree. The
 * tests run git commands there or in the user's folder, then call settle, which wraps
 * returnToBranch, or findUnaskedCommit. Both functions depend on git's log of the worktree and on
 * the record of the user's branches, so the order of the git commands is part of each case.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { expect, test } from 'vitest';
import { repositoryWithOrigin } from '../merge-requests/testing/repository-with-origin.ts';
import { findUnaskedCommit, recordUserBranches, returnToBranch } from './employee-branch.ts';
import { createWorkItemWorktree } from './git-worktrees.ts';

/**
 * A worktree whose branch has one commit, "Own". The user has the branch "develop" with an unpushed commit, and origin also
 * has "release".
 */
async function employeeAtWork() {
  const { folder, git, commit } = repositoryWithOrigin('gitlab.test');
  git('push', '--quiet', 'origin', 'main:refs/heads/release');
  git('fetch', '--quiet');
  commit('private.txt', 'develop');
  // Kept as a function because some tests remove the worktree and make it again with the same
  // arguments.
  const create = () => createWorkItemWorktree(folder, 'a1', 'A', { sourceBranch: 'main' });
  const { path, branch: branchName, startCommit } = await create();
  const inWorktree = (...args: string[]) => git('-C', path, ...args);
  const make = (message: string) => inWorktree('commit', '--quiet', '--allow-empty', '--message', message);
  // Without a sourceBranch, returnToBranch falls back to the target, so origin/main counts as the
  // branch from which the task started.
  const item = { branchName, targetBranch: 'main', detail: { baseCommitSha: startCommit } } as WorkItem;
  make('Own');
  // The current branch is read at the time of the call, after the steps of a test. With a detached
  // HEAD it is an empty string, and then no branch gets marked as the employee's.
  const settle = () => returnToBranch(path, inWorktree('branch', '--show-current'), item);
  return { folder, path, git, inWorktree, make, item, create, settle, branchName };
}

// The last column is the subject that the task's branch must end with after a successful return,
// or null for a refusal. Having "Own" on origin/release does not help a branch that lacks it: only
// HEAD, the target and the base commit count when returnToBranch looks for work that would be
// lost.
test.each([
  ['a branch of its own', [['checkout', '-b', 'fix']], 'New'],
  [
    'a branch of its own that it has pushed',
    [
      ['checkout', '-b', 'fix'],
      ['push', 'origin', 'HEAD:fix'],
    ],
    'New',
  ],
  ['the renamed branch of the task', [['branch', '--move', 'fix']], 'New'],
  ['no branch', [['checkout', '--detach']], 'New'],
  ['a branch without the earlier work', [['checkout', '--no-track', '-b', 'fix', 'origin/main']], null],
  [
    'a branch without the earlier work, which the user tries out elsewhere',
    [
      ['push', 'origin', 'HEAD:release'],
      ['checkout', '--no-track', '-b', 'fix', 'origin/main'],
    ],
    null,
  ],
  ['a branch of the user', [['checkout', 'develop', '--ignore-other-worktrees']], null],
  ['a branch of origin', [['checkout', 'release']], null],
])(
  'what an employee commits on %s belongs to the task unless that loses or takes something',
  async (_, steps, last) => {
    const { inWorktree, make, settle, branchName } = await employeeAtWork();
    for (const step of steps) inWorktree(...step, '--quiet');
    make('New');
    // After a refusal the worktree must still be on this branch, and the task's branch must still
    // end with "Own".
    const elsewhere = inWorktree('branch', '--show-current');
    expect(await settle()).toBe(last !== null);
    expect(inWorktree('branch', '--show-current')).toBe(last ? branchName : elsewhere);
    expect(inWorktree('log', '-1', '--format=%s', branchName)).toBe(last ?? 'Own');
  },
);

// None of these steps commits in the worktree, so returnToBranch finds no work and checks out the
// branch without -B. With -B, the branch would move to the commit looked at and lose "Own".
test.each([
  [
    'another commit',
    [
      ['push', 'origin', 'develop:main'],
      ['checkout', 'origin/main'],
    ],
  ],
  ['a branch of the user', [['checkout', 'develop', '--ignore-other-worktrees']]],
  [
    'a commit that the user then removes',
    [
      ['checkout', '--detach', 'develop'],
      ['update-ref', 'refs/heads/develop', 'main'],
    ],
  ],
])('an employee that has only looked at %s returns to the branch as it was', async (_, steps) => {
  const { inWorktree, settle, branchName } = await employeeAtWork();
  for (const step of steps) inWorktree(...step);
  expect(await settle()).toBe(true);
  expect([inWorktree('branch', '--show-current'), inWorktree('log', '-1', '--format=%s')]).toEqual([branchName, 'Own']);
});

/** The task has no commits yet. A colleague has pushed "feature" since it began, and the user has made "notes" for themselves. */
async function employeeAmongOthers() {
  const employee = await employeeAtWork();
  const { git, inWorktree } = employee;
  // Takes "Own" off again, so the task's branch stands at main and any commit that gets onto it
  // shows up.
  inWorktree('reset', '--quiet', '--keep', 'main');
  for (const branch of ['feature', 'notes']) {
    git('switch', '--quiet', '--create', branch, 'main');
    git('rm', '--quiet', 'README.md');
    git('-c', 'user.name=Colleague', 'commit', '--quiet', '--message', branch);
  }
  // Leaves "notes", as git refuses to check out a branch in the worktree while the user's folder
  // has it checked out.
  git('switch', '--quiet', 'develop');
  git('tag', 'v1', 'feature');
  git('push', '--quiet', 'origin', 'feature', 'feature:refs/merge-requests/1/head');
  // From here on the colleague's commit can be reached through origin/feature, the tag v1 and the
  // merge request's ref, but not through a local branch.
  git('branch', '--quiet', '--delete', '--force', 'feature');
  const run = (commands: string) => {
    // Splits at each space, so no argument may contain one.
    for (const command of commands.split('; ')) inWorktree(...command.split(' '));
  };
  /** Changes what git has logged in the worktree into the words of another version or another command. */
  const relog = (entry: string | RegExp, words: string) => {
    const log = resolve(employee.path, inWorktree('rev-parse', '--git-path', 'logs/HEAD'));
    const text = readFileSync(log, 'utf8');
    const changed = text.replace(entry, words);
    // Fails if git's log lacks the expected entry; otherwise the test would go on with the
    // unchanged log and prove nothing.
    expect(changed).not.toBe(text);
    writeFileSync(log, changed);
  };
  return { ...employee, run, relog };
}

test('what others have made since the task began is not delivered after a look at it', async () => {
  const { run, settle, inWorktree, branchName } = await employeeAmongOthers();
  for (const look of [
    'checkout --quiet feature',
    'checkout --quiet notes',
    'checkout --quiet v1',
    'fetch --quiet origin refs/merge-requests/1/head; checkout --quiet FETCH_HEAD',
  ]) {
    run(look);
    expect(await settle(), look).toBe(true);
    // The asterisk stands before the branch that is checked out, so one line proves both that the
    // worktree is back on it and that it has not moved from main.
    const found = inWorktree('for-each-ref', '--format=%(HEAD) %(objectname)', `refs/heads/${branchName}`);
    expect(found, look).toBe(`* ${inWorktree('rev-parse', 'main')}`);
  }
});

test('a commit of a reviewer on the branch of the task does not keep an employee from going on beside it', async () => {
  const { git, run, settle, inWorktree, branchName } = await employeeAmongOthers();
  git('push', '--quiet', 'origin', `notes:refs/heads/${branchName}`);
  // "fix" has the reviewer's commit below "New". That commit is not the employee's, but it is on
  // origin's copy of the task's branch, which returnToBranch leaves out before it asks whether the
  // rest was made here.
  run(`checkout --quiet -b fix origin/${branchName}; commit --quiet --allow-empty --message New`);
  expect(await settle()).toBe(true);
  expect(inWorktree('log', '--format=%s', `main..${branchName}`)).toBe('New\nnotes');
});

test('what an employee makes of the work of others is not delivered, nor what git has no record of', async () => {
  const { run, settle, inWorktree, branchName } = await employeeAmongOthers();
  // An amended or reworded commit of others must still count as work in the log, but not as the
  // employee's own. If it were missing there, it would pass for a mere look and settle would
  // return true. The two cases that expire the log are refused because commits are found while the
  // log is emptied.
  for (const work of [
    'checkout --quiet notes; commit --quiet --allow-empty --message New',
    'checkout --quiet feature; commit --quiet --amend --allow-empty --message Changed',
    'checkout --quiet v1; rebase --quiet develop',
    'checkout --quiet v1; -c sequence.editor=sed$IFS-i$IFS/^pick/s//reword/ -c core.editor=true rebase -i v1~',
    'checkout --quiet -b fix; commit --quiet --allow-empty --message New; merge --quiet origin/feature',
    'checkout --quiet notes; reflog expire --expire=now HEAD',
    'checkout --quiet -b other; commit --quiet --allow-empty --message New; reflog expire --expire=now --all',
  ]) {
    run(work);
    expect(await settle(), work).toBe(false);
    expect(inWorktree('rev-parse', branchName), work).toBe(inWorktree('rev-parse', 'main'));
    // A refusal leaves the worktree where it was, so the next case needs this to start from the
    // task's branch.
    run(`checkout --quiet ${branchName}`);
  }
});

test('what an employee has rebased is still its own, also if the user keeps no logs', async () => {
  const { path, git, create, run, settle, inWorktree } = await employeeAmongOthers();
  git('worktree', 'remove', path);
  // Set before the worktree is made again, so the new one has to get its log in spite of this
  // setting.
  git('config', 'core.logAllRefUpdates', 'false');
  await create();
  run('checkout --quiet -b fix; commit --quiet --allow-empty --message New');
  git('push', '--quiet', 'origin', 'notes:main');
  run('pull --quiet --rebase origin main');
  expect(await settle()).toBe(true);
  // The user's local main has not moved, so the range also lists "notes", which only origin/main
  // has gained.
  expect(inWorktree('log', '--format=%s', 'main..')).toBe('New\nnotes');
});

test.each([
  'rebase (skip) (pick)',
  'rebase (continue) (pick)',
  'rebase',
  'pull --rebase https://git.test/group/project.git main (pick)',
])('what an employee has rebased is its own, also if git has logged it as "%s: New"', async (words) => {
  const { git, run, settle, inWorktree, relog } = await employeeAmongOthers();
  run('checkout --quiet -b fix; commit --quiet --allow-empty --message New');
  git('push', '--quiet', 'origin', 'notes:main');
  // Rebasing onto "notes" gives "New" another id, so the commit is known as the employee's only
  // through the log entry that is reworded next.
  run('fetch --quiet; rebase --quiet origin/main');
  relog('rebase (pick): New', `${words}: New`);
  expect(await settle()).toBe(true);
  expect(inWorktree('log', '--format=%s', 'main..')).toBe('New\nnotes');
});

test.each(['rebase (skip) (finish): returning to refs/heads/fix', 'rebase: checkout v1', 'rebase: updating HEAD'])(
  'what git has logged as "%s" has made no commit',
  async (words) => {
    const { run, settle, relog } = await employeeAmongOthers();
    run('checkout --quiet v1');
    // The entry leads to the colleague's commit. Read as the making of a commit, it would turn a
    // look into work.
    relog(/checkout: .* to v1/, words);
    expect(await settle()).toBe(true);
  },
);

test('a hook of the project that fails after a checkout runs, and does not keep an employee from its branch', async () => {
  const { folder, inWorktree, make, settle, branchName } = await employeeAtWork();
  inWorktree('checkout', '--quiet', '-b', 'fix');
  make('New');
  // Started before the hook is written, so that the hook's runs all come from settle.
  inWorktree('bisect', 'start');
  const hooks = join(folder, '.git/hooks');
  const runs = join(hooks, 'runs');
  writeFileSync(join(hooks, 'post-checkout'), `#!/bin/sh\necho run >> '${runs}'\nexit 1`, { mode: 0o755 });
  expect(await settle()).toBe(true);
  expect(inWorktree('log', '-1', '--format=%s', branchName)).toBe('New');
  expect(inWorktree('branch', '--show-current')).toBe(branchName);
  // One run, from the checkout of the branch. The reset of the bisect afterwards has hooks turned
  // off, or there would be a second line.
  expect(readFileSync(runs, 'utf8')).toBe('run\n');
  expect(() => inWorktree('bisect', 'log')).toThrow('not bisecting');
});

test('the copy of a private commit is held back until its original is pushed or when the user has agreed to it', async () => {
  const { path, git, run, item, inWorktree } = await employeeAmongOthers();
  git('push', '--quiet', 'origin', 'notes:main');
  // The merge only moves the branch forward to the private commit. The rebase then copies that
  // commit and "New" onto "notes", so HEAD~ is the copy, with an id that no branch of the user
  // has.
  run('merge --quiet develop; commit --quiet --allow-empty --message New; pull --quiet --rebase origin main');
  const agreed = { ...item, detail: { baseCommitSha: git('rev-parse', 'develop') } } as WorkItem;
  expect(await findUnaskedCommit(path, agreed)).toBeUndefined();
  expect(await findUnaskedCommit(path, item)).toBe(inWorktree('rev-parse', 'HEAD~'));
  git('push', '--quiet', 'origin', 'develop');
  // Origin now has the original, though not the copy. That is enough, because listOriginals leaves
  // out what origin has and the copy no longer matches a private commit.
  expect(await findUnaskedCommit(path, item)).toBeUndefined();
});

test('a new private commit that an employee has merged is held back, unlike what it has made on another branch', async () => {
  const { path, git, run, item } = await employeeAmongOthers();
  const commit = git('rev-parse', 'notes');
  run('checkout --quiet -b fix; commit --quiet --allow-empty --message New; checkout --quiet -; merge --quiet fix');
  // "fix" has no mark yet, so it is recorded among the later branches. "New" passes all the same,
  // because the log shows that it was made here.
  expect(await findUnaskedCommit(path, item)).toBeUndefined();
  run('merge --quiet notes');
  expect(await findUnaskedCommit(path, item)).toBe(commit);
  git('branch', '--quiet', '--delete', '--force', 'notes');
  // The earlier calls have recorded where "notes" stood, so deleting the branch does not make its
  // commit look like the employee's.
  expect(await findUnaskedCommit(path, item)).toBe(commit);
});

test('the branch of an employee is not taken for one of the user after the worktree was made anew', async () => {
  const { path, inWorktree, make, item, create, settle } = await employeeAtWork();
  inWorktree('checkout', '--quiet', '-b', 'fix');
  make('New');
  // Marks "fix" in the repository's configuration, which outlives the worktree. Without the mark,
  // a record made anew would count "fix" as the user's and "New" could be held back.
  await settle();
  rmSync(path, { recursive: true });
  await create();
  expect(await findUnaskedCommit(path, item)).toBeUndefined();
  inWorktree('merge', '--quiet', '--no-edit', 'develop');
  expect(await findUnaskedCommit(path, item)).toBe(inWorktree('rev-parse', 'develop'));
});

// The flag tells whether the commit is still held. After a rebase alone, origin lacks the change.
// After the push, origin/main has a copy with the same change, which --cherry-pick matches, so
// nothing is missing there.
test.each([
  ['deletes the branch', [['branch', '-D', 'develop']], true],
  ['renames the branch', [['branch', '--move', 'develop', 'mine']], true],
  ['takes it off the branch', [['update-ref', 'refs/heads/develop', 'main']], true],
  ['rebases it', [['rebase', '--quiet', 'main', 'develop']], true],
  [
    'rebases and pushes it',
    [
      ['rebase', '--quiet', 'main', 'develop'],
      ['push', '--quiet', 'origin', 'develop:main'],
    ],
    false,
  ],
])('a private commit that an employee has merged is held back when the user %s', async (_, steps, isHeld) => {
  const { path, git, inWorktree, item } = await employeeAtWork();
  const commit = inWorktree('rev-parse', 'develop');
  inWorktree('merge', '--quiet', '--no-edit', 'develop');
  git('checkout', '--quiet', 'main');
  // Moves main on, so that rebasing "develop" really copies its commit; otherwise the branch would
  // already be up to date. The checkout before it is needed too, since git does not delete a
  // branch that is checked out.
  git('commit', '--quiet', '--allow-empty', '--message', 'Newest');
  for (const step of steps) git(...step);
  // Records the branches after the user's change. The commits recorded earlier must stay, as the
  // old one may no longer be on any branch of the user.
  await recordUserBranches(path);
  expect(await findUnaskedCommit(path, item)).toBe(isHeld ? commit : undefined);
});
