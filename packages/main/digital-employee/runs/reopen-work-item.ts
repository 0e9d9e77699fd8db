/*
 * Gives an ended work item a further execution and starts it, either on a new branch or on the
 * branch of the last execution. The request is checked first, then skills, branches and worktree
 * are prepared, and only then does one transaction write the execution and its event. While this
 * goes on, the id stands in a set shared with the normal start, which keeps a second request out.
 * The start comes last and receives the point from which the branch begins.
 */
import { existsSync } from 'node:fs';
import { canReopenWorkItem, type WorkItem, type WorkItemExecution } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { startOfNextExecution } from '../delivery/request-events.ts';
import type { BranchStart } from '../project/branch-start.ts';
import { listGitBranches } from '../project/branches.ts';
import { readWorktreeStatus } from '../project/git-worktrees.ts';
import { needsWorktree } from '../project/repository-root.ts';
import { findUncommittedWork, listOfFiles } from '../project/uncommitted-work.ts';
import { subjectOf, type WorkItemStore } from '../store/work-item-store.ts';
import type { RunPreparation } from './run-preparation.ts';
import type { PreparingItems, StartedRun, WorkItemStart } from './start-work-item.ts';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  preparation: RunPreparation;
  preparing: PreparingItems;
  start: Pick<WorkItemStart, 'startWorkItemExecution'>;
}

/** How the next execution begins. */
export interface Reopening {
  reason: string;
  sourceBranch: string;
  targetBranch: string;
  /** "reuse" continues on the branch of the last execution, and in its worktree if that still exists. */
  branchMode: string;
}

interface Reused {
  branchName: string | null;
  worktreePath: string | null;
}

/** Opens a new execution for an ended item and starts it. */
export class WorkItemReopening {
  constructor(private readonly needs: Needs) {}

  /** @param allowed The reason of an earlier refusal, to which the user has said yes. */
  async reopenEndedWorkItem(id: string, reopening: Reopening, allowed?: RefusalReason): Promise<StartedRun> {
    const { preparation, preparing, start } = this.needs;
    const { startingWorkItems, reopeningWorkItems } = preparing;
    const isGit = await needsWorktree(preparation.existing(id).workspacePathSnapshot);
    // Read again after the wait above, so that the checks see the present status.
    const item = preparation.existing(id);
    if (!canReopenWorkItem(item)) throw new Error(`只有已结束任务可以重新开启，当前状态：${item.status}`);
    preparation.requirePermission(item);
    const wanted = trimmed(reopening);
    assertComplete(item, wanted, isGit);
    // Nothing is awaited between this check and the add below, so two requests in this process
    // cannot both get through.
    if (startingWorkItems.has(id) || reopeningWorkItems.has(id)) throw new Error('任务正在准备中，请勿重复提交');

    reopeningWorkItems.add(id);
    let branchStart: BranchStart | null;
    try {
      branchStart = await this.openExecution(item, wanted, isGit, allowed);
    } finally {
      // Runs after a failure too. Otherwise the item would be refused as being prepared until the
      // process ended.
      reopeningWorkItems.delete(id);
    }
    // The execution is already stored as READY here. If the start fails, the item stays reopened.
    return start.startWorkItemExecution(id, { allowed, branchStart });
  }

  /** Returns where its branch starts. */
  private async openExecution(
    requested: WorkItem,
    wanted: Reopening,
    isGit: boolean,
    allowed: RefusalReason | undefined,
  ): Promise<BranchStart | null> {
    const { preparation } = this.needs;
    const store = this.needs.getWorkItemStore();
    // The steps that can fail from outside come before the transaction, so a failure in them
    // leaves no new execution behind.
    await preparation.installSkills(requested);
    if (isGit) await assertBranches(requested, wanted);

    const { currentExecutionId } = requested;
    const previous = currentExecutionId ? store.findExecutionById(currentExecutionId) : null;
    const isReused = wanted.branchMode === 'reuse';
    const reused = isReused ? await reusedBranch(previous) : { branchName: null, worktreePath: null };
    // A reused branch keeps the source it was made from. If the last execution came from "develop"
    // and the request says "main", "develop" is used. The requested branch counts if none was
    // recorded.
    const sourceBranch = (isReused && previous?.sourceBranch) || wanted.sourceBranch;

    const plan = { isGit, sourceBranch, branchName: reused.branchName };
    const { item, employeeContext, start } = await preparation.prepareExecution(requested, plan, allowed);
    // Earlier learnings, the new execution and the event change together or not at all.
    store.transaction(() => {
      store.learnings.invalidateTaskLearnings(item.id);
      // Outside git the branches are null, and spreading false adds no branch or worktree. For
      // "reuse" in git, the branch name and any worktree that still exists are taken over.
      const { id: executionId, executionNumber } = store.createExecution(item.id, {
        status: 'READY',
        sourceBranch: isGit ? sourceBranch : null,
        targetBranch: isGit ? wanted.targetBranch : null,
        reopenReason: wanted.reason,
        ...(isGit && reused),
        detail: {
          employeeContext,
          memoryReferences: [],
          executionBranchMode: isReused ? 'reuse' : 'new',
          ...(isReused && startOfNextExecution(store, item)),
          ...(previous && { previousExecutionId: previous.id }),
        },
      });
      // Records the branches as requested even outside git, where the execution itself holds null.
      store.appendEvent({
        ...subjectOf(item),
        eventType: 'work_item.reopened',
        actorType: 'user',
        fromStatus: item.status,
        toStatus: 'READY',
        executionId,
        payload: {
          previousExecutionId: previous?.id ?? null,
          executionNumber,
          reason: wanted.reason,
          sourceBranch,
          targetBranch: wanted.targetBranch,
          branchMode: wanted.branchMode,
          branchName: reused.branchName,
        },
      });
    });
    return start;
  }
}

/**
 * Text of blanks alone becomes empty here, so assertComplete refuses it. The branch mode is left
 * as it is and must match exactly.
 */
function trimmed({ reason, sourceBranch, targetBranch, branchMode }: Reopening): Reopening {
  return {
    reason: reason.trim(),
    sourceBranch: sourceBranch.trim(),
    targetBranch: targetBranch.trim(),
    branchMode,
  };
}

function assertComplete(item: WorkItem, wanted: Reopening, isGit: boolean): void {
  const { reason, sourceBranch, targetBranch, branchMode } = wanted;
  if (!reason) throw new Error('重新开启原因不能为空');
  // "reuse" needs no source branch, since it continues on a branch that exists. The target is
  // required in both modes.
  if (isGit && branchMode === 'new' && !sourceBranch) throw new Error('检出源分支不能为空');
  if (isGit && !targetBranch) throw new Error('MR 目标分支不能为空');
  if (branchMode !== 'new' && branchMode !== 'reuse') throw new Error('执行分支方式必须是 new 或 reuse');
  if (!item.workspacePathSnapshot) throw new Error('WorkItem 缺少原始工作区路径');
}

async function assertBranches({ workspacePathSnapshot }: WorkItem, wanted: Reopening): Promise<void> {
  // assertComplete has already refused an item without a path, so the fallback only satisfies the
  // type.
  const { branches } = await listGitBranches(workspacePathSnapshot ?? '');
  const { sourceBranch, targetBranch, branchMode } = wanted;
  // Checked for a new branch only. With "reuse" the source may have been deleted since, and the
  // target must still exist.
  if (branchMode === 'new' && !branches.includes(sourceBranch)) throw new Error(`检出源分支不存在：${sourceBranch}`);
  if (!branches.includes(targetBranch)) throw new Error(`MR 目标分支不存在：${targetBranch}`);
}

async function reusedBranch(previous: WorkItemExecution | null): Promise<Reused> {
  const branchName = previous?.branchName?.trim();
  if (!branchName) throw new Error('上一次执行没有可沿用的分支');
  const worktreePath = previous?.worktreePath;
  // A worktree that was removed is no error. The branch name alone is passed on, without a path.
  if (!worktreePath || !existsSync(worktreePath)) return { branchName, worktreePath: null };
  const { branch, clean } = await readWorktreeStatus(worktreePath);
  // Somebody may have checked out another branch there, and the next execution would then commit
  // to the wrong one.
  if (branch !== branchName) throw new Error(`原 Worktree 分支不匹配：${branch}`);
  // Uncommitted changes would mix with the work of the next execution, so the user has to settle
  // them first. The message names the files and the folder.
  if (!clean) {
    const files = listOfFiles(await findUncommittedWork(worktreePath));
    throw new Error(`原 Worktree 有未提交修改，不能直接沿用：${files}。请先在 ${worktreePath} 中提交或撤销这些修改`);
  }
  return { branchName, worktreePath };
}
