import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { loginFailure } from '../merge-requests/git-logins.ts';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import { isCommitOnHead } from '../project/branches.ts';
import { runGit, WHOLE_REPOSITORY } from '../project/run-git.ts';

/** Over a slow line. */
const FETCH_LIMIT_MS = 600_000;

/**
 * Whether a merged request holds the last commit of the item's branch. Most services name the last commit that they have
 * merged. Otherwise the files that the item has changed are compared with the target branch, because a squash leaves no
 * trace in the history.
 */
export async function hasMerged(
  { headCommit }: MergeRequestInfo,
  { worktreePath, targetBranch, detail }: WorkItem,
  commit: string,
): Promise<boolean> {
  if (headCommit === commit) return true;
  if (!worktreePath || !targetBranch) return false;
  if (headCommit && (await isCommitOnHead(worktreePath, headCommit, commit))) return false;
  // Not into a ref, which the deliveries of other tasks would update at the same time.
  const target = 'FETCH_HEAD';
  const fetch = ['fetch', '--no-tags', '--refmap=', 'origin', `refs/heads/${targetBranch}`];
  await runGit(worktreePath, fetch, { timeoutMs: FETCH_LIMIT_MS }).catch(async (error) => {
    throw await loginFailure(worktreePath, error);
  });
  if (await isCommitOnHead(worktreePath, commit, target)) return true;
  const own = [commit, '--not', target, detail.baseCommitSha ?? target];
  const log = ['log', '--no-show-signature', '--format=', '--name-only', '-z', ...own];
  const files = [...new Set((await runGit(worktreePath, log, WHOLE_REPOSITORY)).split('\0').filter(Boolean))];
  // Without any, a second request does less harm than lost work.
  if (files.length === 0) return false;
  const diff = ['diff', '--name-only', '-z', '--no-renames', target, commit];
  const changed = (await runGit(worktreePath, diff, WHOLE_REPOSITORY)).split('\0');
  return !files.some((file) => changed.includes(file));
}
