import { existsSync } from 'node:fs';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { loginFailure } from '../merge-requests/git-logins.ts';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import { isCommitOnHead, readWorktreeStatus } from '../project/git-worktrees.ts';
import { runGit } from '../project/run-git.ts';
import { findEditedFiles, listOfFiles } from '../project/uncommitted-work.ts';
import { isCompleteWorktree } from '../project/worktree-checkout.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { ENDED } from '../store/work-item-transitions.ts';
import { failedDeliveryBlock } from './failed-delivery.ts';
import { commitInRequest } from './request-events.ts';

/** Over a slow line. */
const FETCH_LIMIT_MS = 600_000;

type MergedCommit = Pick<MergeRequestInfo, 'headCommit'>;

/** Whether a run or the user has left something in the item's worktree that its merged request lacks. */
export async function hasUndeliveredWork(
  store: WorkItemStore,
  item: WorkItem,
  request: MergeRequestInfo,
): Promise<boolean> {
  const { id, status, worktreePath } = item;
  // Everything was delivered before a regression. Only corrections count since, because its command may leave new files.
  const isVerified = store.findLastEvent(id, 'status.changed')?.payload.regression === 'failed';
  if (status !== 'BLOCKED' || isVerified) return (await describeCorrection(item, request)) !== '';
  if (!worktreePath || !existsSync(worktreePath)) return false;
  // The user may have put it right meanwhile. Then the next run only ends the item.
  if (failedDeliveryBlock(store, item)) return true;
  const { clean, commit } = await readWorktreeStatus(worktreePath);
  return !clean || commit !== commitInRequest(store, item);
}

/**
 * For the user: how the worktree of a delivered item has been corrected since, if the merged request lacks that. Otherwise
 * empty.
 */
export async function describeCorrection(item: WorkItem, request: MergedCommit): Promise<string> {
  const { status, worktreePath, latestCommitSha } = item;
  // An ended item cannot be continued.
  const isEnded = ENDED.includes(status);
  if (!worktreePath || !isCompleteWorktree(worktreePath)) return '';
  const edited = await findEditedFiles(worktreePath);
  if (edited.length > 0) {
    const advice = isEnded
      ? `请先在 ${worktreePath} 中提交这些修改，再选择“沿用上次分支”重新开启，通过新的 MR 交付；如不需要，请先撤销这些修改`
      : '请继续执行，由员工提交并合并目标分支后，通过新的 MR 交付';
    return `任务 Worktree 中未提交的修改不在已合并的 MR 中：${listOfFiles(edited)}。${advice}`;
  }
  const commit = await runGit(worktreePath, ['rev-parse', 'HEAD']);
  if (!latestCommitSha || commit === latestCommitSha) return '';
  // When git cannot tell, a needless continuation does less harm than a lost correction.
  const search = { earlier: latestCommitSha, isSilent: true };
  const isMerged = await hasMerged(request, item, commit, search).catch(() => false);
  if (isMerged) return '';
  const advice = isEnded
    ? '请选择“沿用上次分支”重新开启，通过新的 MR 交付；如不需要该提交，请先清理 Worktree'
    : '请继续执行，由员工合并目标分支后，通过新的 MR 交付';
  return `任务 Worktree 中的提交 ${commit.slice(0, 8)} 不在已合并的 MR 中。${advice}`;
}

interface MergeSearch {
  /** A commit that the request is known to hold. */
  earlier?: string;
  /** Fails where git would open a password dialog. */
  isSilent?: boolean;
}

/** Whether a merged request has brought the commit into the target branch. After a squash, the history does not tell. */
export async function hasMerged(
  { headCommit }: MergedCommit,
  { worktreePath, targetBranch, detail }: WorkItem,
  commit: string,
  { earlier = detail.baseCommitSha, isSilent }: MergeSearch = {},
): Promise<boolean> {
  if (headCommit === commit) return true;
  if (!worktreePath || !targetBranch) return false;
  const fetch = ['fetch', '--no-tags', '--refmap=', 'origin', `refs/heads/${targetBranch}`];
  await runGit(worktreePath, fetch, { timeoutMs: FETCH_LIMIT_MS, isSilent }).catch(async (error) => {
    throw await loginFailure(worktreePath, error);
  });
  if (await isCommitOnHead(worktreePath, commit, 'FETCH_HEAD')) return true;
  const isHeadEarlier = headCommit !== undefined && (await isCommitOnHead(worktreePath, headCommit, commit));
  const known = isHeadEarlier ? headCommit : earlier;
  // A conflict proves nothing, and then a second request does less harm than lost work.
  return known !== undefined && hasChangesSince(worktreePath, known, commit).catch(() => false);
}

/** Whether the fetched branch has all that was changed between the two commits. Throws at a conflict. */
async function hasChangesSince(worktree: string, known: string, commit: string): Promise<boolean> {
  const tree = await runGit(worktree, ['rev-parse', 'FETCH_HEAD^{tree}']);
  // Git compares with the last common commits. This makes the known one such a commit, also after a squash, beside what the
  // user or the employee has merged from the target branch. No branch contains the new commit.
  const author = ['-c', 'user.name=Velmor', '-c', 'user.email=velmor@localhost'];
  const parents = ['-p', known, '-p', 'FETCH_HEAD'];
  const fetched = await runGit(worktree, [...author, 'commit-tree', tree, ...parents, '-m', 'Comparison']);
  return (await runGit(worktree, ['merge-tree', '--write-tree', fetched, commit])) === tree;
}
