// Agents often begin with a branch of their own, such as "fix/login". Such work is delivered under the item's branch, but
// a branch of the user's never is, because its unpushed commits would be published with it.
import { rmSync, writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { isCommitOnHead } from '../project/git-worktrees.ts';
import { runGit } from '../project/run-git.ts';
import { runProgram } from '../project/run-program.ts';

const LIMITS = { timeoutMs: 120_000, maxOutputBytes: 64 * 1024 * 1024 };
const LOCAL = 'refs/heads/';

/** The commits of the branches that were there when the run began, by their full names. */
type KnownBranches = Map<string, string>;

/** Records the branches that a run finds. Called before each run. */
export async function recordBranches(worktree: string): Promise<void> {
  const former = await knownBranches(worktree);
  const current = await runGit(worktree, ['branch', '--show-current']);
  const refs = await runGit(
    worktree,
    ['for-each-ref', '--format=%(refname) %(objectname)', LOCAL, 'refs/remotes/'],
    LIMITS,
  );
  // A run that broke off may have left the employee on a branch of its own.
  const isOwn = former && current !== '' && !hasBranch(former, current);
  const others = refs.split('\n').filter((line) => !isOwn || branchOf(line.split(' ')[0] ?? '') !== current);
  writeFileSync(await recordOf(worktree), others.join('\n'));
}

/**
 * Renames the checked-out branch to that of the item if the employee has made it in this run, on top of the item's own.
 * Returns whether it did.
 */
export async function takeOverBranch(worktree: string, branch: string, item: WorkItem): Promise<boolean> {
  const known = await knownBranches(worktree);
  if (!known || !branch || !item.branchName || hasBranch(known, branch)) return false;
  const own = `${LOCAL}${item.branchName}`;
  // The employee may have renamed the item's branch.
  const isRenamed = await runGit(worktree, ['show-ref', '--verify', '--quiet', own]).then(
    () => false,
    () => true,
  );
  const start = isRenamed ? item.detail.baseCommitSha : own;
  if (!start || !(await isCommitOnHead(worktree, start)) || (await hasPrivateCommits(worktree, start, known)))
    return false;
  // Its settings would be added to those of the item's branch, and git then does not know where to push.
  await runGit(worktree, ['config', '--remove-section', `branch.${branch}`]).catch(() => {});
  await runGit(worktree, ['branch', '--move', '--force', branch, item.branchName]);
  return true;
}

/** After the end of a run, whatever branch is checked out next is not the employee's. */
export async function forgetBranches(worktree: string): Promise<void> {
  rmSync(await recordOf(worktree), { force: true });
}

/** Whether HEAD has commits, besides those of `start`, that another local branch had before the run and no remote has. */
async function hasPrivateCommits(worktree: string, start: string, known: KnownBranches): Promise<boolean> {
  const count = (...excluded: string[]) => {
    const args = ['rev-list', '--count', '--ignore-missing', '--stdin', 'HEAD', `^${start}`, '--not', '--remotes'];
    return runProgram('git', ['-C', worktree, ...args], { ...LIMITS, input: excluded.join('\n') });
  };
  const local = [...known].filter(([name]) => name.startsWith(LOCAL)).map(([, commit]) => `^${commit}`);
  return (await count()) !== (await count(...local));
}

async function knownBranches(worktree: string): Promise<KnownBranches | null> {
  const record = readIfPresent(await recordOf(worktree))?.toString();
  if (record === undefined) return null;
  return new Map(record.split('\n').map((line) => line.split(' ') as [string, string]));
}

function hasBranch(known: KnownBranches, branch: string): boolean {
  return [...known.keys()].some((name) => branchOf(name) === branch);
}

/** The name under which the user knows a local branch or one of a remote. */
function branchOf(ref: string): string {
  return ref.replace(/^refs\/(?:heads|remotes\/[^/]+)\//, '');
}

/** In git's folder of this worktree, which is deleted with it. */
async function recordOf(worktree: string): Promise<string> {
  return resolve(worktree, await runGit(worktree, ['rev-parse', '--git-path', 'velmor-branches']));
}
