import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { loginFailure } from '../merge-requests/git-logins.ts';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import { isCommitOnHead } from '../project/git-worktrees.ts';
import { runGit } from '../project/run-git.ts';

const LIMITS = { maxOutputBytes: 64 * 1024 * 1024 };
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
  const fetch = ['fetch', '--no-tags', '--refmap=', 'origin', `refs/heads/${targetBranch}`];
  await runGit(worktreePath, fetch, { timeoutMs: FETCH_LIMIT_MS }).catch(async (error) => {
    throw await loginFailure(worktreePath, error);
  });
  if (await isCommitOnHead(worktreePath, commit, 'FETCH_HEAD')) return true;
  const own = [commit, '--not', 'FETCH_HEAD', detail.baseCommitSha ?? 'FETCH_HEAD'];
  const log = await runGit(
    worktreePath,
    ['log', '--no-show-signature', '--format=', '--name-only', '-z', ...own],
    LIMITS,
  );
  const files = [...new Set(log.split('\0').filter(Boolean))];
  // Without any, a second request does less harm than lost work.
  if (files.length === 0) return false;
  const diff = ['diff', '--name-only', '-z', '--no-renames', 'FETCH_HEAD', commit];
  const changed = (await runGit(worktreePath, diff, LIMITS)).split('\0');
  return !files.some((file) => changed.includes(file));
}
