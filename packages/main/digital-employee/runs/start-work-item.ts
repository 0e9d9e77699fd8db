import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { requireConsent } from '../project/allowed-connections.ts';
import { currentDefaultBranch, expectedWorktreeBinding, needsWorktree } from '../project/git-worktrees.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { isSamePath, type RunPreparation, requireDirectory, STARTABLE } from './run-preparation.ts';

/** The items whose run is being prepared. A second request for one of them is refused. */
export interface PreparingItems {
  startingWorkItems: Set<string>;
  reopeningWorkItems: Set<string>;
}

export interface StartedRun {
  item: WorkItem;
  session: AgentSession;
}

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  preparation: RunPreparation;
  preparing: PreparingItems;
}

/** Starts the first run of an execution. */
export class WorkItemStart {
  constructor(private readonly needs: Needs) {}

  /**
   * @param expectedDirectory The folder in which the caller expects the run. Any other is refused.
   * @param allowed The question of an earlier refusal, to which the user has said yes.
   */
  async startWorkItemExecution(id: string, expectedDirectory?: string, allowed?: string): Promise<StartedRun> {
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
      return await this.start(item, expectedDirectory, allowed);
    } catch (error) {
      // Keep what was created: the next start continues with it.
      preparation.recordError(item, error);
      throw error;
    } finally {
      startingWorkItems.delete(id);
    }
  }

  private async start(before: WorkItem, expectedDirectory?: string, allowed?: string): Promise<StartedRun> {
    const { preparation, getWorkItemStore } = this.needs;
    const { id } = before;
    const isGit = await needsWorktree(before.workspacePathSnapshot);
    const requested = preparation.requireUnchanged(before, STARTABLE);
    const opened = requested.currentExecutionId ? requested : await this.openExecution(requested, isGit, allowed);
    const prepared = preparation.ensureEmployeeContext(opened, allowed);
    const item = await preparation.attachFeedbackLog(prepared);

    const place = isGit
      ? await this.checkOut(item, expectedDirectory, allowed)
      : { directory: workspaceFolder(item, expectedDirectory), branch: null };
    const directory = requireDirectory(place.directory, 'WorkItem Worktree 不存在');
    await preparation.recordPlace(item, { directory, branch: place.branch });

    const agent = await preparation.prepareAgent(id);
    const session = await preparation.createSession(item, directory, agent);
    preparation.beginRun(id, session.id, { sessionId: session.id });
    await preparation.sendExecutionPrompt({ id, session, directory, agent }, 'prompt');
    return { item: getWorkItemStore().findById(id) ?? item, session };
  }

  private async openExecution(requested: WorkItem, isGit: boolean, allowed?: string): Promise<WorkItem> {
    const { preparation, getWorkItemStore } = this.needs;
    await preparation.installSkills(requested);
    const { workspacePathSnapshot } = requested;
    const branch = isGit && workspacePathSnapshot ? await currentDefaultBranch(workspacePathSnapshot) : null;
    const question = branch === null ? '' : await preparation.questionAboutSource(requested, branch);
    const item = preparation.requireUnchanged(requested, STARTABLE);
    const employeeContext = preparation.buildContext(item, isGit, allowed);
    requireConsent(question, allowed);
    getWorkItemStore().createExecution(item.id, {
      status: 'READY',
      sourceBranch: branch,
      targetBranch: branch,
      detail: { employeeContext, memoryReferences: [] },
    });
    return preparation.existing(item.id);
  }

  private async checkOut(item: WorkItem, expectedDirectory?: string, allowed?: string) {
    const { preparation } = this.needs;
    const expected = expectedWorktreeBinding(item);
    if (expectedDirectory && !isSamePath(expectedDirectory, expected.worktreePath)) {
      throw new Error('拒绝使用非 WorkItem Worktree 目录');
    }
    // The user may have committed since the execution was opened, for example after a start that failed.
    const question = await preparation.questionAboutSource(item, item.sourceBranch ?? '', expected.branchName);
    requireConsent(question, allowed);
    const { path, branch } = await preparation.createWorktree(item);
    return { directory: path, branch };
  }
}

function workspaceFolder(item: WorkItem, expectedDirectory: string | undefined): string | null {
  const directory = item.executionWorkspaceId || item.workspacePathSnapshot;
  if (expectedDirectory && !(directory && isSamePath(expectedDirectory, directory))) {
    throw new Error('拒绝使用非任务工作区目录');
  }
  return directory;
}
