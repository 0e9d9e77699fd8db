import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { requireConsent } from '../project/allowed-connections.ts';
import {
  type BranchStart,
  currentDefaultBranch,
  expectedWorktreeBinding,
  needsWorktree,
} from '../project/git-worktrees.ts';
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
   * @param allowed The reason of an earlier refusal, to which the user has said yes.
   */
  async startWorkItemExecution(id: string, expectedDirectory?: string, allowed?: RefusalReason): Promise<StartedRun> {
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

  private async start(before: WorkItem, expectedDirectory?: string, allowed?: RefusalReason): Promise<StartedRun> {
    const { preparation, getWorkItemStore } = this.needs;
    const { id, workspacePathSnapshot: project, currentExecutionId } = before;
    const isGit = await needsWorktree(project);
    preparation.requireUnchanged(before, STARTABLE);
    if (!currentExecutionId) await preparation.installSkills(before);
    const branch = currentExecutionId ? before.sourceBranch : isGit ? await currentDefaultBranch(project ?? '') : null;
    const start = isGit ? await preparation.chooseStart(before, branch) : null;

    const requested = preparation.requireUnchanged(before, STARTABLE);
    const employeeContext = currentExecutionId ? null : preparation.buildContext(requested, isGit, allowed);
    if (currentExecutionId) preparation.ensureEmployeeContext(requested, allowed);
    // Last, because only the answers to the other questions are stored.
    requireConsent(start?.question, allowed);
    if (employeeContext) {
      const branches = { sourceBranch: branch, targetBranch: branch };
      const detail = { employeeContext, memoryReferences: [] };
      getWorkItemStore().createExecution(id, { status: 'READY', ...branches, detail });
    }
    const item = await preparation.attachFeedbackLog(preparation.existing(id));

    const place = isGit
      ? await this.checkOut(item, expectedDirectory, allowed, start)
      : { directory: workspaceFolder(item, expectedDirectory), branch: null };
    const directory = requireDirectory(place.directory, 'WorkItem Worktree 不存在');
    await preparation.recordPlace(item, { directory, branch: place.branch });

    const agent = await preparation.prepareAgent(id);
    const session = await preparation.createSession(item, directory, agent);
    preparation.beginRun(id, session.id, { sessionId: session.id });
    await preparation.sendExecutionPrompt({ id, session, directory, agent }, 'prompt');
    return { item: getWorkItemStore().findById(id) ?? item, session };
  }

  private async checkOut(
    item: WorkItem,
    expectedDirectory: string | undefined,
    allowed: RefusalReason | undefined,
    start: BranchStart | null,
  ) {
    const expected = expectedWorktreeBinding(item);
    if (expectedDirectory && !isSamePath(expectedDirectory, expected.worktreePath)) {
      throw new Error('拒绝使用非 WorkItem Worktree 目录');
    }
    const { path, branch } = await this.needs.preparation.createWorktree(item, allowed, start);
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
