// A delivery publishes the employee's own commits, and none of the user's that origin lacks. The user works in the same
// repository at the same time, so the branches that are there before the employee begins are recorded.
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { hasOrigin, hasRef, LOCAL_BRANCHES, listBranchNames, ORIGIN_BRANCHES } from './branches.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';

/** The branches of all tasks begin with it. */
const TASKS = 'velmor/';
/** Git's setting that marks any other branch as one of an employee. It is deleted with the branch. */
const MARK = 'velmor-employee';

/** Records the user's branches, for a worktree that has just been made. Any branch that is made later is the employee's. */
export async function recordUserBranches(worktree: string): Promise<void> {
  const marks = await runGit(worktree, ['config', '--name-only', '--get-regexp', `\\.${MARK}$`]).catch(() => '');
  const marked = marks.split('\n');
  const names = (await listOtherBranches(worktree)).filter((name) => !marked.includes(`branch.${name}.${MARK}`));
  writeFileSync(await recordOf(worktree), names.join('\n'));
}

/**
 * Checks out the item's branch again. If the employee has committed elsewhere, that becomes the item's branch. Returns false
 * when another branch is the user's, or lacks work of the item.
 */
export async function returnToBranch(
  worktree: string,
  branch: string,
  { branchName, detail }: WorkItem,
): Promise<boolean> {
  const users = await listUserBranches(worktree);
  if (!branchName || users.includes(branch)) return false;
  const own = LOCAL_BRANCHES + branchName;
  const known = [...refsOf(users), ...(detail.baseCommitSha ? [detail.baseCommitSha] : [])];
  const [made] = await listCommits(worktree, 'HEAD', [own, ...known]);
  // Origin may have that work already, and its request would lose it.
  if (made && (await listCommits(worktree, own, ['HEAD', ...known])).length > 0) return false;
  if (made && branch) await runGit(worktree, ['config', `branch.${branch}.${MARK}`, 'true']);
  // The employee may have renamed the item's branch.
  const move = made || !(await hasRef(worktree, own)) ? ['-B'] : [];
  await runGit(worktree, ['checkout', '--quiet', ...move, branchName, '--'], WHOLE_REPOSITORY);
  // Only now, because it would return to where the search began.
  await runGit(worktree, ['bisect', 'reset', 'HEAD']);
  return true;
}

/**
 * The newest commit of the user's that a delivery would publish, although origin lacks it and the user was not asked about it
 * at the start. Without an origin, nothing can be published.
 */
export async function findUnaskedCommit(worktree: string, { detail }: WorkItem): Promise<string | undefined> {
  const { baseCommitSha, startedWithoutOrigin } = detail;
  if (!(await hasOrigin(worktree))) return undefined;
  const base = baseCommitSha ? [baseCommitSha] : [];
  const unpushed = await listCommits(worktree, 'HEAD', startedWithoutOrigin ? [] : base, '--not', '--remotes=origin');
  if (unpushed.length === 0) return undefined;
  const users = refsOf(await listUserBranches(worktree));
  const own = new Set(await listCommits(worktree, 'HEAD', [...base, ...users]));
  return unpushed.find((commit) => !own.has(commit));
}

/** The commits of one ref that the others lack. Refs that don't exist are passed over. */
async function listCommits(worktree: string, ref: string, others: string[], ...options: string[]): Promise<string[]> {
  // There may be too many for the arguments of a program.
  const input = others.map((other) => `^${other}\n`).join('');
  const args = ['rev-list', '--ignore-missing', '--stdin', ref, ...options];
  return (await runGit(worktree, args, { ...WHOLE_REPOSITORY, input })).split('\n').filter(Boolean);
}

/** In a worktree of an earlier version, which has no record, all branches but those of tasks are the user's. */
async function listUserBranches(worktree: string): Promise<string[]> {
  const record = readIfPresent(await recordOf(worktree))?.toString();
  return record?.split('\n').filter(Boolean) ?? listOtherBranches(worktree);
}

async function listOtherBranches(worktree: string): Promise<string[]> {
  return (await listBranchNames(worktree)).filter((name) => !name.startsWith(TASKS));
}

function refsOf(branches: string[]): string[] {
  return branches.flatMap((name) => [LOCAL_BRANCHES + name, ORIGIN_BRANCHES + name]);
}

/** In git's folder of this worktree, which is deleted with it. */
async function recordOf(worktree: string): Promise<string> {
  return resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'velmor-user-branches']));
}
