import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { BranchStart } from '../project/branch-start.ts';
import { currentDefaultBranch } from '../project/branches.ts';
import { needsWorktree } from '../project/repository-root.ts';
import { findUncommittedWork, listOfFiles } from '../project/uncommitted-work.ts';
import { expectedWorktreeBinding } from '../project/worktree-binding.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { type RunPreparation, STARTABLE, workspaceFolderOf } from './run-preparation.ts';

/** The items whose run is being prepared. A second request for one of them is refused. */
export interface PreparingItems {
  startingWorkItems: Set<string>;
  reopeningWorkItems: Set<string>;
}

export interface StartedRun {
  item: WorkItem;
  session: AgentSession;
}

interface StartOptions {
  /** The folder in which the caller expects the run. Any other is refused. */
  expectedDirectory?: string;
  /** The reason of an earlier refusal, to which the user has said yes. */
  allowed?: RefusalReason;
  /** Where the branch starts, if that was chosen when the execution was opened. */
  branchStart?: BranchStart | null;
}

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  preparation: RunPreparation;
  preparing: PreparingItems;
}

/** Starts the first run of an execution. */
export class WorkItemStart {
  constructor(private readonly needs: Needs) {}

  async startWorkItemExecution(id: string, options: StartOptions): Promise<StartedRun> {
    const { preparation, preparing } = this.needs;
    const { startingWorkItems, reopeningWorkItems } = preparing;
    if (startingWorkItems.has(id) || reopeningWorkItems.has(id)) {
      throw new Error('WorkItem 正在启动中，请勿重复提交');
    }
    const item = preparation.existing(id);
    if (!STARTABLE.includes(item.status)) {
      throw new Error('当前任务状态不支持首次执行，请使用继续执行或重新开启');
    }
    preparation.requirePermission(item);
    if (item.rootSessionId) throw new Error(`WorkItem 已绑定 root session: ${item.rootSessionId}`);

    startingWorkItems.add(id);
    try {
      return await this.start(item, options);
    } catch (error) {
      // Keep what was created: the next start continues with it.
      preparation.recordError(item, error);
      throw error;
    } finally {
      startingWorkItems.delete(id);
    }
  }

  private async start(before: WorkItem, options: StartOptions): Promise<StartedRun> {
    const { expectedDirectory, allowed } = options;
    const { preparation, getWorkItemStore } = this.needs;
    const { id } = before;
    const isGit = await needsWorktree(before.workspacePathSnapshot);
    const requested = preparation.requireUnchanged(before);
    const start = requested.currentExecutionId
      ? options.branchStart
      : await this.openExecution(requested, isGit, allowed);
    const prepared = preparation.ensureEmployeeContext(preparation.existing(id), allowed);
    const item = await preparation.attachFeedbackLog(prepared);

    if (expectedDirectory) assertExpected(item, isGit, expectedDirectory);
    const directory = isGit
      ? await preparation.createWorktree(item, allowed, start)
      : preparation.enterWorkspace(item, 'WorkItem Worktree 不存在');

    const addition = await this.unfinishedWork(item, directory);
    const agent = await preparation.prepareAgent(id);
    const session = await preparation.createSession(item, directory, agent);
    preparation.beginRun(id, session.id, { sessionId: session.id });
    await preparation.sendExecutionPrompt({ id, session, directory, agent }, 'prompt', addition);
    return { item: getWorkItemStore().findById(id) ?? item, session };
  }

  /** For the prompt: the files that the last execution has left uncommitted in a worktree of its own. */
  private async unfinishedWork({ detail }: WorkItem, directory: string): Promise<string> {
    const { previousExecutionId: id } = detail;
    const folder = id && this.needs.getWorkItemStore().findExecutionById(id)?.worktreePath;
    if (!folder || folder === directory || !existsSync(folder)) return '';
    // The run does not need a worktree that git can no longer read.
    const files = await findUncommittedWork(folder).catch(() => []);
    if (files.length === 0) return '';
    return `\n上一次执行在 ${folder} 中留有未提交的文件：${listOfFiles(files)}。请先查看，不要丢失已有成果。`;
  }

  /** Returns where its branch starts. */
  private async openExecution(
    requested: WorkItem,
    isGit: boolean,
    allowed?: RefusalReason,
  ): Promise<BranchStart | null> {
    const { preparation, getWorkItemStore } = this.needs;
    await preparation.installSkills(requested);
    const branch = isGit ? await currentDefaultBranch(requested.workspacePathSnapshot ?? '') : null;
    const plan = { isGit, sourceBranch: branch };
    const { employeeContext, start } = await preparation.prepareExecution(requested, plan, allowed);
    getWorkItemStore().createExecution(requested.id, {
      status: 'READY',
      sourceBranch: branch,
      targetBranch: branch,
      detail: { employeeContext, memoryReferences: [] },
    });
    return start;
  }
}

function assertExpected(item: WorkItem, isGit: boolean, expectedDirectory: string): void {
  const directory = isGit ? expectedWorktreeBinding(item).worktreePath : workspaceFolderOf(item);
  if (directory && resolve(directory) === resolve(expectedDirectory)) return;
  throw new Error(isGit ? '拒绝使用非 WorkItem Worktree 目录' : '拒绝使用非任务工作区目录');
}
