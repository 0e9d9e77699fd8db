import { appendFileSync, existsSync, mkdirSync, realpathSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { realPathOf } from '@velmor/shared/real-path';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { type BranchStart, findStart } from './branch-start.ts';
import { hasRef, LOCAL_BRANCHES, listGitBranches, ORIGIN_BRANCHES } from './branches.ts';
import { recordUserBranches } from './employee-branch.ts';
import { requireRepositoryRoot } from './repository-root.ts';
import { runGit, WHOLE_REPOSITORY } from './run-git.ts';
import { hasUncommittedWork } from './uncommitted-work.ts';
import { workItemBranchName, workItemWorktreePath } from './worktree-binding.ts';
import { addWorktree, isEmpty, lacksIndex, separateFromProject } from './worktree-checkout.ts';

/** A checkout of a large project, with the project's own hooks, may take long. This is the longest that a timer can wait. */
const NO_LIMIT_MS = 2 ** 31 - 1;
const LIMITS = { ...WHOLE_REPOSITORY, timeoutMs: NO_LIMIT_MS };
const HIDDEN_FOLDERS = '/.velmor/worktrees/\n/.velmor/verification/\n';

export interface WorktreeOptions {
  executionNumber?: number | null;
  sourceBranch?: string | null;
  /** Where the branch starts, if it is not there yet. Without it, the source branch is read now. */
  start?: BranchStart | null;
  /** These two are given to go on with the worktree of an earlier execution. */
  branchName?: string | null;
  worktreePath?: string | null;
}

export interface WorkItemWorktree {
  path: string;
  branch: string;
  sourceBranch: string;
  /** The commit from which the branch has just started. Undefined for a branch that was there before. */
  startCommit?: string;
}

export interface WorktreeStatus {
  /** Nobody has left uncommitted changes there. */
  clean: boolean;
  /** Empty on a detached HEAD. */
  branch: string;
  commit: string;
  topLevel: string;
}

/** Creates the worktree of an execution, or goes on with the one that is there, which the caller then has to check. */
export async function createWorkItemWorktree(
  repo: string,
  id: string,
  sourceKey: string,
  options: WorktreeOptions = {},
): Promise<WorkItemWorktree> {
  await requireRepositoryRoot(repo);
  const executionNumber = options.executionNumber ?? 1;
  const branch = options.branchName?.trim() || workItemBranchName(id, sourceKey, executionNumber);
  await git(repo, 'check-ref-format', '--branch', branch);
  const path = options.worktreePath?.trim() || workItemWorktreePath(repo, id, executionNumber);
  mkdirSync(dirname(path), { recursive: true });
  separateFromProject(dirname(path));
  await hideWorktrees(repo);
  await clearBrokenWorktrees(repo, path, branch);

  let startCommit: string | undefined;
  if (isEmpty(path)) {
    if (await hasRef(repo, LOCAL_BRANCHES + branch)) {
      await addWorktree(repo, path, [path, branch], LIMITS);
    } else {
      // A project that was cloned anew has the work of its employees only on their pushed branches.
      const pushed = ORIGIN_BRANCHES + branch;
      const isPushed = await hasRef(repo, pushed);
      if (!isPushed) startCommit = (options.start ?? (await findStart(repo, options))).commit;
      try {
        // Tracking the source, a plain "git push" of the agent could go straight to it.
        await addWorktree(repo, path, ['--no-track', '-b', branch, path, startCommit ?? pushed], LIMITS);
      } catch (error) {
        // Git keeps the new branch, and the next start would take it for one with work.
        await git(repo, 'branch', '--delete', '--force', branch).catch(() => {});
        throw error;
      }
    }
    await recordUserBranches(path);
  }
  if (!existsSync(path)) throw new Error(`Git Worktree 创建失败: ${path}`);
  const sourceBranch = options.sourceBranch?.trim() || (await listGitBranches(repo)).defaultBranch;
  return { path, branch, sourceBranch, startCommit };
}

export async function readWorktreeStatus(folder: string): Promise<WorktreeStatus> {
  return {
    clean: !(await hasUncommittedWork(folder)),
    branch: await git(folder, 'branch', '--show-current'),
    commit: await git(folder, 'rev-parse', 'HEAD'),
    topLevel: resolve(await git(folder, 'rev-parse', '--show-toplevel')),
  };
}

/**
 * Keeps worktrees out of the user's `git status`, from which "git add ." would commit them as repositories of their own.
 * The list is the repository's, but no file of the project.
 */
async function hideWorktrees(repo: string): Promise<void> {
  const file = resolve(repo, await git(repo, 'rev-parse', '--git-path', 'info/exclude'));
  if (readIfPresent(file)?.includes(HIDDEN_FOLDERS)) return;
  mkdirSync(dirname(file), { recursive: true });
  appendFileSync(file, `\n# Velmor: folders in which digital employees work\n${HIDDEN_FOLDERS}`);
}

/**
 * Removes what stands in the way of a checkout: git takes the branch of a worktree that was deleted by hand to be in use,
 * and a worktree whose creation was cut off stays half filled. Others are left alone, because other items may start at the
 * same time, and `git worktree prune` would also end those of the user that lie on a drive which is not connected.
 */
async function clearBrokenWorktrees(repo: string, wanted: string, branch: string): Promise<void> {
  const ours = realPathOf(join(repo, '.velmor'));
  const folder = join(realpathSync(dirname(wanted)), basename(wanted));
  const list = await git(repo, 'worktree', 'list', '--porcelain');
  for (const entry of list.split('\n\n')) {
    const path = resolve(/^worktree (.*)$/m.exec(entry)?.[1] ?? repo);
    const isInTheWay = path === folder || entry.split('\n').includes(`branch ${LOCAL_BRANCHES}${branch}`);
    if (!isInTheWay || !pathInside(ours, path)) continue;
    // Git locks a worktree while it creates it.
    const isBroken = isEmpty(path) || (/^locked/m.test(entry) && lacksIndex(path));
    if (!isBroken) continue;
    rmSync(path, { recursive: true, force: true });
    await git(repo, 'worktree', 'remove', '--force', '--force', path);
  }
}

function git(folder: string, ...args: string[]): Promise<string> {
  return runGit(folder, args, LIMITS);
}
