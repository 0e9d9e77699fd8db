// What the settlement checks in the worktree of a run. Each check returns why the delivery is held back, or nothing.

import { existsSync } from 'node:fs';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { realPathOf } from '@velmor/shared/real-path';
import { isCommitOnHead } from '../project/branches.ts';
import { classifyDelivery, type DeliveryClassification } from '../project/delivery-templates.ts';
import { findUnaskedCommit, returnToBranch } from '../project/employee-branch.ts';
import { runGit, WHOLE_REPOSITORY } from '../project/run-git.ts';
import { ProgramFailure } from '../project/run-program.ts';
import { findUncommittedWork, listOfFiles } from '../project/uncommitted-work.ts';
import { presentedFiles } from './delivery-record.ts';

const DELIVER_ELSEWHERE =
  '如需交付，请新建“代码交付”任务，并在描述中写明该位置。交付后或无需交付时，请让员工撤销，并保留已交给用户的文件，本任务即可结束';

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
  try {
    if (branch === item.branchName || (await returnToBranch(worktree, branch, item))) return undefined;
  } catch (error) {
    // Git does not switch when that would overwrite an edit.
    const uncommitted =
      error instanceof ProgramFailure && error.exitCode === 1 ? await findUncommittedWork(worktree) : [];
    if (uncommitted.length === 0) throw error;
    return `任务 Worktree 仍有未提交修改：${listOfFiles(uncommitted)}。当前不在任务分支上，请勿在此提交：无用的修改请撤销，需要的修改请切换到任务分支 ${item.branchName} 后完成`;
  }
  // A copy of the commits, because those of the user would come with a merge.
  return `提交分支不匹配: expected=${item.branchName}, actual=${branch || '(empty)'}。请继续执行，由员工用 git cherry-pick 将本次提交（不含该分支原有的提交，冲突时也不带入该分支原有的内容）复制到任务分支后自动交付；如果没有需要交付的提交，只需切换回任务分支`;
}

/** Judges what the run has left by the item's delivery mode. The message of a block also says the way out. */
export async function classifyWork(item: WorkItem, worktree: string, commit: string): Promise<DeliveryClassification> {
  const { status, deliveryMode, mrUrl, targetBranch, detail } = item;
  const { baseCommitSha: baseCommit } = detail;
  // The employee may only have updated its branch. Later, the request tells whether its work was merged.
  const isUpdate = () => isCommitOnHead(worktree, commit, `refs/remotes/origin/${targetBranch}`);
  const isUnchanged = commit === baseCommit || (status === 'SETTLING' && !mrUrl && (await isUpdate()));
  const isResearch = deliveryMode === 'RESEARCH';
  // Without commits, presented files are the report, and stay new files. Beside commits they may belong to the request,
  // which research never has.
  const report = isResearch || (isUnchanged && deliveryMode !== 'CODE') ? presentedFiles(detail) : [];
  // Once a commit was accepted, files that a push hook or a later prompt leaves behind do not hold it back.
  const uncommitted = status === 'SETTLING' ? await findUncommittedWork(worktree, report) : [];
  const clean = uncommitted.length === 0;
  const currentCommit = (isUnchanged && baseCommit) || commit;
  const delivery = classifyDelivery({ deliveryMode, clean, baseCommit, currentCommit });
  if (delivery.kind !== 'BLOCKED') return delivery;

  let wayOut = clean ? '' : `：${listOfFiles(uncommitted)}`;
  if (isResearch && baseCommit) wayOut += await wayOutOfResearch(item, worktree, commit, uncommitted);
  return { ...delivery, message: delivery.message + wayOut };
}

/** Research delivers only new files. Any other work stays where it is until another task has taken it over. */
async function wayOutOfResearch(
  { branchName }: WorkItem,
  worktree: string,
  commit: string,
  uncommitted: string[],
): Promise<string> {
  const listed = await runGit(worktree, ['ls-files', '--others', '--exclude-standard', '-z'], WHOLE_REPOSITORY);
  const untracked = new Set(listed.split('\0'));
  const changed = uncommitted.filter((file) => !untracked.has(file));
  const advice: string[] = [];
  if (changed.length < uncommitted.length)
    advice.push('调研任务不提交文件：请用 velmor-artifacts_present_files 将新文件交给用户，无用的请删除');
  if (changed.length > 0) advice.push(`对 ${listOfFiles(changed)} 的修改保留在目录 ${worktree}`, DELIVER_ELSEWHERE);
  if (uncommitted.length === 0)
    advice.push(`提交 ${commit.slice(0, 8)} 保留在本地分支 ${branchName}`, DELIVER_ELSEWHERE);
  return advice.map((sentence) => `。${sentence}`).join('');
}

/** The delivery waits until the user has pushed the commits, or the employee has removed them. */
export async function unpublishedHistory(item: WorkItem, worktree: string): Promise<string | undefined> {
  const commit = (await findUnaskedCommit(worktree, item))?.slice(0, 8);
  if (!commit) return undefined;
  // A rebase may copy other commits of the user, and the copies are held back, too. "--hard" would delete edits.
  const removal = `git reset --keep origin/${item.targetBranch}`;
  return `任务分支包含尚未推送到 origin 的提交（如 ${commit}），交付会将其公开。如果可以公开，请先推送这些提交，之后会自动交付；如果不可以公开，请让员工执行 ${removal}，再用 git cherry-pick 将员工自己的提交（不含合并提交）从旧到新复制回来`;
}
