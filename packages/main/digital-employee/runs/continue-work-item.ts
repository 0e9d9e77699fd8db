import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { hasRegression } from '../context/regression-config.ts';
import { failedDeliveryBlock } from '../delivery/failed-delivery.ts';
import type { MergedRegression } from '../delivery/merged-regression.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import { hasEnded, readRequestState } from '../merge-requests/merge-request-provider.ts';
import type { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { needsWorktree } from '../project/repository-root.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import type { RunPreparation } from './run-preparation.ts';
import { isRootSessionDeleted } from './session-state.ts';
import type { PreparingItems, StartedRun } from './start-work-item.ts';

const CONTINUATION =
  '\n这是一次继续执行。请先检查当前任务目录中的已有改动和提交，再从上次中断处继续，不要丢失已有成果。';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  preparation: RunPreparation;
  preparing: PreparingItems;
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  mergeRequests: Pick<MergeRequestProviders, 'mergeRequestProviderFor'>;
  regression: Pick<MergedRegression, 'runMergedRegression'>;
}

interface RestartedRegression {
  item: WorkItem;
  session: { id: string; directory: string | null };
}

/** Continues a blocked item where it stopped, and one under review whose session was deleted. */
export class WorkItemContinuation {
  constructor(private readonly needs: Needs) {}

  /** @param allowed The reason of an earlier refusal, to which the user has said yes. */
  async continueWorkItemExecution(id: string, allowed?: RefusalReason): Promise<StartedRun | RestartedRegression> {
    const { preparation, preparing } = this.needs;
    const { startingWorkItems, reopeningWorkItems } = preparing;
    if (startingWorkItems.has(id) || reopeningWorkItems.has(id)) throw new Error('WorkItem 正在启动中，请勿重复提交');
    const item = preparation.existing(id);
    if (!this.canContinue(item)) throw new Error(`只有 BLOCKED 任务可以继续执行，当前状态：${item.status}`);
    preparation.requirePermission(item);

    startingWorkItems.add(id);
    try {
      const prepared = preparation.ensureEmployeeContext(item, allowed);
      return (await this.retryRegression(prepared)) ?? (await this.resume(prepared, allowed));
    } catch (error) {
      preparation.recordError(item, error);
      throw error;
    } finally {
      startingWorkItems.delete(id);
    }
  }

  /** Changes to work under review are asked for in its session. Without one, only a new run can make them. */
  private canContinue(item: WorkItem): boolean {
    const { status } = item;
    if (status === 'REVIEW_REQUIRED') return isRootSessionDeleted(this.needs.getWorkItemStore(), item);
    return status === 'BLOCKED';
  }

  /** Runs the regression again when the item's merge request was merged. Null when the employee has to go on. */
  private async retryRegression(blocked: WorkItem): Promise<RestartedRegression | null> {
    const { contexts, mergeRequests, regression, preparation } = this.needs;
    if (!blocked.mrUrl) return null;
    const request = await readRequestState(mergeRequests.mergeRequestProviderFor(blocked), blocked);
    if (!request || !hasEnded(request.status)) return null;
    // The follow-up of the request is about to end the item.
    if (blocked.status === 'REVIEW_REQUIRED') throw new Error('任务状态已变化，请刷新后重试');

    const store = this.needs.getWorkItemStore();
    preparation.requireUnchanged(blocked);
    // Store the state before refusing: it is what lets the user reopen the item.
    const item = store.update(blocked.id, mergeRequestFields(request));
    if (request.status === 'closed') throw new Error('MR 已关闭，请重新开启任务');
    const { id, rootSessionId, worktreePath, detail } = item;
    if (!rootSessionId || !hasRegression(item, contexts)) throw new Error('MR 已合并，请重新开启任务');

    const hasFailedJob = detail.remoteRegressionJob?.status === 'failed';
    const regressionAttempt = (detail.regressionAttempt ?? 0) + (hasFailedJob ? 1 : 0);
    store.transaction(() => {
      store.update(id, { error: null, detail: { ...detail, regressionAttempt } });
      store.setStatus(id, 'VERIFYING', 'user', rootSessionId, { reason: 'retry_merged_regression' });
    });
    void regression.runMergedRegression(id, rootSessionId);
    return { item: preparation.existing(id), session: { id: rootSessionId, directory: worktreePath } };
  }

  private async resume(blocked: WorkItem, allowed?: RefusalReason): Promise<StartedRun> {
    const { preparation } = this.needs;
    const item = await preparation.attachFeedbackLog(blocked);
    const { id } = item;
    // The session stays in its folder, although the employee may have made a repository of a plain one.
    const { executionMode } = item.detail;
    const isGit = executionMode ? executionMode === 'worktree' : await needsWorktree(item.workspacePathSnapshot);
    const directory = isGit
      ? await preparation.createWorktree(item, allowed)
      : preparation.enterWorkspace(item, '任务执行目录不存在');

    const agent = await preparation.prepareAgent(id);
    const session =
      (await preparation.findSession(item, directory)) ?? (await preparation.createSession(item, directory, agent));
    // A follow-up prompt in the session may have restarted the item meanwhile.
    preparation.requireUnchanged(blocked);
    preparation.beginRun(id, session.id, { sessionId: session.id, resumed: true });
    const failure = failedDeliveryBlock(this.needs.getWorkItemStore(), blocked);
    const addition = [CONTINUATION, failure].filter(Boolean).join('\n');
    await preparation.sendExecutionPrompt({ id, session, directory, agent }, 'resume', addition);
    return { item: preparation.existing(id), session };
  }
}
