// A delivery publishes the employee's own commits, and none of the user's that origin lacks. The user and others work in the
// same repository at the same time, so the branches are recorded, and git's log of the worktree tells what was made there.
import { devNull } from 'node:os';
import { resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { hasOrigin, hasRef, LOCAL_BRANCHES, listBranches, ORIGIN_BRANCHES } from './branches.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';
import { ProgramFailure } from './run-program.ts';
import { readWorktreeLog } from './worktree-log.ts';

/** The branches of all tasks begin with it. */
const TASKS = 'velmor/';
/** Git's setting that marks any other branch as one of an employee. It is deleted with the branch. */
const MARK = 'velmor-employee';
/** Stands in the record for all later branches, some of which may be the employee's. Git allows no branch of this name. */
const LATER = '*';

/** The user's branches by name, each with the commits at which it has stood. A record of an earlier version has only names. */
type UserBranches = Map<string, string[]>;

/** Records the user's branches for a worktree that has just been made, and later, where all branches stand by then. */
export async function recordUserBranches(worktree: string): Promise<void> {
  const users = await readUserBranches(worktree);
  const branches = await listBranches(worktree);
  const later = (await listOtherBranches(worktree)).filter((name) => !users.has(name));
  users.set(LATER, [...(users.get(LATER) ?? []), ...later.flatMap((name) => branches.get(name) ?? [])]);
  const lines = [...users].map(([name, commits]) =>
    [name, ...new Set([...commits, ...(branches.get(name) ?? [])])].join(' '),
  );
  replaceFile(await recordOf(worktree), lines.join('\n'));
}

/**
 * Checks out the item's branch again. If the employee has committed elsewhere, that becomes the item's branch. Returns false
 * when the other branch is the user's, has work of others, or lacks work of the item.
 */
export async function returnToBranch(
  worktree: string,
  branch: string,
  { branchName, sourceBranch, targetBranch, detail }: WorkItem,
): Promise<boolean> {
  if (!branchName) return false;
  const own = LOCAL_BRANCHES + branchName;
  const isThere = await hasRef(worktree, own);
  const known = [ORIGIN_BRANCHES + targetBranch, ...(detail.baseCommitSha ? [detail.baseCommitSha] : [])];
  const found = await listCommits(worktree, 'HEAD', [own, ...known]);
  const { made, isEmptied } = await readWorktreeLog(worktree);
  if (found.length > 0 && isEmptied) return false;
  // An employee that has made nothing of this has only looked at the work of others.
  const isWork = found.some((commit) => made.has(commit));
  if (isWork || !isThere) {
    const users = await readUserBranches(worktree);
    // A reviewer may have pushed to the item's branch, and the branch from which it has started may have gone on.
    const shared = [branchName, sourceBranch ?? targetBranch].map((name) => ORIGIN_BRANCHES + name);
    const others = await listCommits(worktree, 'HEAD', [own, ...known, ...shared]);
    if (users.has(branch) || !others.every((commit) => made.get(commit))) return false;
    // Origin may have that work already, and its request would lose it.
    if ((await listCommits(worktree, own, ['HEAD', ...known])).length > 0) return false;
  }
  if (isWork && branch) await runGit(worktree, ['config', `branch.${branch}.${MARK}`, 'true']);
  // The employee may have renamed the item's branch.
  const move = isWork || !isThere ? ['-B'] : [];
  await checkOut(worktree, branchName, move);
  // Only now, because it would return to where the search began. It checks out the same commit again, so no hook has to run.
  await runGit(worktree, ['-c', `core.hooksPath=${devNull}`, 'bisect', 'reset', 'HEAD']);
  return true;
}

/** Git also fails when only the project's own hook has failed, which it runs after a complete checkout. */
async function checkOut(worktree: string, branch: string, options: string[]): Promise<void> {
  try {
    await runGit(worktree, ['checkout', '--quiet', ...options, branch, '--'], WHOLE_REPOSITORY);
  } catch (error) {
    if (!(error instanceof ProgramFailure) || (await runGit(worktree, ['branch', '--show-current'])) !== branch)
      throw error;
  }
}

/**
 * The newest commit of the user's, or a copy of it, that a delivery would publish, although origin lacks it and the user was
 * not asked about it at the start. Without an origin, nothing can be published. If anything can, this also records where the
 * user's branches stand.
 */
export async function findUnaskedCommit(
  worktree: string,
  { targetBranch, detail }: WorkItem,
): Promise<string | undefined> {
  const { baseCommitSha, startedWithoutOrigin } = detail;
  if (!(await hasOrigin(worktree))) return undefined;
  const base = baseCommitSha ? [baseCommitSha] : [];
  const agreed = startedWithoutOrigin ? [] : base;
  const unpushed = await listCommits(worktree, 'HEAD', agreed, '--not', '--remotes=origin');
  if (unpushed.length === 0) return undefined;
  // The user may move or delete a branch while the delivery waits.
  await recordUserBranches(worktree);
  const theirs = [...base, ...commitsOf(await readUserBranches(worktree))];
  const own = new Set(await listCommits(worktree, 'HEAD', theirs));
  const { made, copies } = await readWorktreeLog(worktree);
  const privateWork = await listOriginals(worktree, theirs, agreed);
  const isOwn = (commit: string) => made.get(commit) || (own.has(commit) && !privateWork.has(copies.get(commit) ?? ''));
  const unasked = unpushed.filter((commit) => !isOwn(commit));
  const target = `${ORIGIN_BRANCHES}${targetBranch}`;
  if (unasked.length === 0 || !(await hasRef(worktree, target))) return unasked[0];
  // The user may have rebased them before the push. Origin then has the same changes.
  const missing = await listCommits(worktree, `${target}...HEAD`, [], '--cherry-pick', '--right-only');
  return unasked.find((commit) => missing.includes(commit));
}

/** The commits of one ref that the others lack. Refs that don't exist are passed over. */
async function listCommits(worktree: string, ref: string, others: string[], ...options: string[]): Promise<string[]> {
  // There may be too many for the arguments of a program.
  const input = others.map((other) => `^${other}\n`).join('');
  const args = ['rev-list', '--ignore-missing', '--stdin', ref, ...options];
  return (await runGit(worktree, args, { ...WHOLE_REPOSITORY, input })).split('\n').filter(Boolean);
}

/** What a copy would keep of each commit of these refs that neither origin nor the others have: the author's time and the subject. */
async function listOriginals(worktree: string, refs: string[], others: string[]): Promise<Set<string>> {
  const input = [...refs, ...others.map((other) => `^${other}`)].join('\n');
  const args = ['log', '--no-show-signature', '--ignore-missing', '--stdin', '--format=%at %s'];
  const output = await runGit(worktree, [...args, '--not', '--remotes=origin'], { ...WHOLE_REPOSITORY, input });
  return new Set(output.split('\n').filter(Boolean));
}

async function readUserBranches(worktree: string): Promise<UserBranches> {
  const record = readIfPresent(await recordOf(worktree))?.toString();
  const lines = record?.split('\n').filter(Boolean) ?? (await listOtherBranches(worktree));
  return new Map(lines.map((line) => line.split(' ')).map(([name = '', ...commits]) => [name, commits]));
}

/** Without a record, in a new worktree or one of an earlier version, all branches but those of employees are the user's. */
async function listOtherBranches(worktree: string): Promise<string[]> {
  const marks = await runGit(worktree, ['config', '--name-only', '--get-regexp', `\\.${MARK}$`]).catch(() => '');
  const marked = marks.split('\n');
  const names = [...(await listBranches(worktree)).keys()];
  return names.filter((name) => !name.startsWith(TASKS) && !marked.includes(`branch.${name}.${MARK}`));
}

/** Where the branches stand, and where they stood: the user may have moved or deleted one after the employee has used it. */
function commitsOf(branches: UserBranches): string[] {
  return [...branches].flatMap(([name, commits]) => [LOCAL_BRANCHES + name, ORIGIN_BRANCHES + name, ...commits]);
}

/** In git's folder of this worktree, which is deleted with it. */
async function recordOf(worktree: string): Promise<string> {
  return resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'velmor-user-branches']));
}
