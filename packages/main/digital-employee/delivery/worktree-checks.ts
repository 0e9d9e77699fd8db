// What the settlement checks in the worktree of a run. Each check returns why the delivery is held back, or nothing.

import { existsSync } from 'node:fs';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { realPathOf } from '@velmor/shared/real-path';
import { isCommitOnHead } from '../project/branches.ts';
import { classifyDelivery, type DeliveryClassification } from '../project/delivery-templates.ts';
import { findUnaskedCommit, returnToBranch } from '../project/employee-branch.ts';
import { runGit } from '../project/run-git.ts';
import { findUncommittedWork, listOfFiles } from '../project/uncommitted-work.ts';
import { presentedFiles } from './delivery-record.ts';

/** Throws while the whole project is out of reach, for example on a drive that is not connected: the delivery waits. */
export function missingWorktree({ workspacePathSnapshot }: WorkItem, worktree: string): string | undefined {
  if (existsSync(worktree)) return undefined;
  if (!existsSync(workspacePathSnapshot ?? '')) throw new Error(`任务执行目录不存在：${worktree}`);
  return `任务 Worktree 已被删除：${worktree}。请继续执行，任务会在原分支上恢复`;
}

export async function foreignFolder(worktree: string): Promise<string | undefined> {
  const topLevel = await runGit(worktree, ['rev-parse', '--show-toplevel']);
  if (realPathOf(topLevel) === realPathOf(worktree)) return undefined;
  return `Worktree 路径不匹配: expected=${worktree}, actual=${topLevel}`;
}

/** Brings what the employee has committed on another branch of its own to the item's branch. */
export async function foreignBranch(item: WorkItem, worktree: string): Promise<string | undefined> {
  const branch = await runGit(worktree, ['branch', '--show-current']);
  if (branch === item.branchName || (await returnToBranch(worktree, branch, item))) return undefined;
  // A copy of the commits, because those of the user would come with a merge.
  return `提交分支不匹配: expected=${item.branchName}, actual=${branch || '(empty)'}。请继续执行，由员工用 git cherry-pick 将本次提交（不含该分支原有的提交）复制到任务分支后自动交付`;
}

/** Judges what the run has left by the item's delivery mode. The message of a block also says the way out. */
export async function classifyWork(item: WorkItem, worktree: string, commit: string): Promise<DeliveryClassification> {
  const { status, deliveryMode, mrUrl, branchName, targetBranch, detail } = item;
  const { baseCommitSha: baseCommit } = detail;
  // The employee may only have updated its branch. Later, the request tells whether its work was merged.
  const isUpdate = () => isCommitOnHead(worktree, commit, `refs/remotes/origin/${targetBranch}`);
  const isUnchanged = commit === baseCommit || (status === 'SETTLING' && !mrUrl && (await isUpdate()));
  // Without commits, presented files are the report, and stay new files. Beside commits they may belong to the request.
  const report = isUnchanged && deliveryMode !== 'CODE' ? presentedFiles(detail) : [];
  // Once a commit was accepted, files that a push hook or a later prompt leaves behind do not hold it back.
  const uncommitted = status === 'SETTLING' ? await findUncommittedWork(worktree, report) : [];
  const clean = uncommitted.length === 0;
  const currentCommit = (isUnchanged && baseCommit) || commit;
  const delivery = classifyDelivery({ deliveryMode, clean, baseCommit, currentCommit });
  if (delivery.kind !== 'BLOCKED') return delivery;

  const isResearch = deliveryMode === 'RESEARCH';
  let wayOut = '';
  if (!clean) {
    wayOut = `：${listOfFiles(uncommitted)}`;
    if (isResearch)
      wayOut += '。调研任务不提交文件：请用 velmor-artifacts_present_files 将新文件交给用户，或删除这些文件';
  } else if (isResearch && baseCommit) {
    wayOut = `。提交 ${commit.slice(0, 8)} 保留在本地分支 ${branchName} 上。如需交付，请新建“代码交付”任务，并在描述中写明该分支。交付后或无需交付时，请让员工撤销该提交，本任务即可结束`;
  }
  return { ...delivery, message: delivery.message + wayOut };
}

/** The delivery waits until the user has pushed the commits, or the employee has removed them. */
export async function unpublishedHistory(item: WorkItem, worktree: string): Promise<string | undefined> {
  const commit = (await findUnaskedCommit(worktree, item))?.slice(0, 8);
  if (!commit) return undefined;
  // A plain rebase would copy these commits, and a copy cannot be told from the employee's own work.
  const removal = `git rebase --onto origin/${item.targetBranch} ${commit}`;
  return `任务分支包含尚未推送到 origin 的提交（如 ${commit}），交付会将其公开。如果可以公开，请先推送这些提交，之后会自动交付；如果不可以公开，请让员工执行 ${removal}，将其移出任务分支`;
}
