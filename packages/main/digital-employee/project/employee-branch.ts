// A delivery publishes the employee's own commits, and none of the user's that origin lacks. The user works in the same
// repository at the same time, so the branches that are there before the employee begins are recorded.
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { hasOrigin } from './origin-branches.ts';
import { runGit } from './run-git.ts';

const LIMITS = { timeoutMs: 120_000, maxOutputBytes: 64 * 1024 * 1024 };
const LOCAL = 'refs/heads/';
/** The branches of all tasks begin with it. */
const TASKS = 'velmor/';
/** Git's setting that marks any other branch as one of an employee. It is deleted with the branch. */
const MARK = 'velmor-employee';

/** Records the user's branches, for a worktree that has just been made. Any branch that is made later is the employee's. */
export async function recordUserBranches(worktree: string): Promise<void> {
  const marks = await runGit(worktree, ['config', '--name-only', '--get-regexp', `\\.${MARK}$`]).catch(() => '');
  const marked = new Set(marks.split('\n'));
  const names = (await listBranches(worktree)).map(nameOf);
  const others = names.filter((name) => !name.startsWith(TASKS) && !marked.has(`branch.${name}.${MARK}`));
  writeFileSync(await recordOf(worktree), others.join('\n'));
}

/**
 * Checks out the item's branch again. If the employee has committed elsewhere, that becomes the item's branch. Returns false
 * when another branch is the user's, or lacks work of the item.
 */
export async function returnToBranch(worktree: string, branch: string, item: WorkItem): Promise<boolean> {
  const own = LOCAL + item.branchName;
  const [branches, users] = [await listBranches(worktree), await listUserBranches(worktree)];
  if (!item.branchName || users.includes(LOCAL + branch)) return false;
  const known = [item.detail.baseCommitSha ?? '', ...users].filter(Boolean);
  // The employee may have renamed it.
  const isThere = branches.includes(own);
  const [made] = await listCommits(worktree, 'HEAD', isThere ? [own, ...known] : known);
  // Origin may have that work already, and its request would lose it.
  if (made && isThere && (await listCommits(worktree, own, ['HEAD', ...known])).length > 0) return false;
  if (made && branch) await runGit(worktree, ['config', `branch.${branch}.${MARK}`, 'true']);
  const move = made || !isThere ? ['-B'] : [];
  await runGit(worktree, ['checkout', '--quiet', ...move, item.branchName, '--'], LIMITS);
  // Only now, because it would return to where the search began.
  await runGit(worktree, ['bisect', 'reset', 'HEAD']);
  return true;
}

/**
 * A commit of the user's that a delivery would publish, although origin lacks it and the user was not asked about it at the
 * start. Without an origin, nothing can be published.
 */
export async function findUnaskedCommit(worktree: string, { detail }: WorkItem): Promise<string | undefined> {
  const { baseCommitSha, startedWithoutOrigin } = detail;
  if (!(await hasOrigin(worktree))) return undefined;
  const base = baseCommitSha ? [baseCommitSha] : [];
  const unpushed = await listCommits(worktree, 'HEAD', startedWithoutOrigin ? [] : base, '--not', '--remotes=origin');
  if (unpushed.length === 0) return undefined;
  const own = new Set(await listCommits(worktree, 'HEAD', [...base, ...(await listUserBranches(worktree))]));
  return unpushed.find((commit) => !own.has(commit));
}

/** The commits of one ref that the others lack. There may be too many refs for the arguments of a program. */
async function listCommits(worktree: string, ref: string, others: string[], ...options: string[]): Promise<string[]> {
  const input = others.map((other) => `^${other}\n`).join('');
  const list = await runGit(worktree, ['rev-list', '--ignore-missing', '--stdin', ref, ...options], {
    ...LIMITS,
    input,
  });
  return list.split('\n').filter(Boolean);
}

/** Full names. In a worktree of an earlier version, which has no record, all branches but those of tasks are the user's. */
async function listUserBranches(worktree: string): Promise<string[]> {
  const record = readIfPresent(await recordOf(worktree))?.toString();
  const users = record === undefined ? null : new Set(record.split('\n'));
  const branches = await listBranches(worktree);
  return branches.filter((ref) => (users ? users.has(nameOf(ref)) : !nameOf(ref).startsWith(TASKS)));
}

async function listBranches(worktree: string): Promise<string[]> {
  const refs = ['for-each-ref', '--format=%(refname)', LOCAL, 'refs/remotes/origin/'];
  return (await runGit(worktree, refs, LIMITS)).split('\n').filter(Boolean);
}

function nameOf(ref: string): string {
  return ref.replace(/^refs\/(?:heads|remotes\/origin)\//, '');
}

/** In git's folder of this worktree, which is deleted with it. */
async function recordOf(worktree: string): Promise<string> {
  return resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'velmor-user-branches']));
}
