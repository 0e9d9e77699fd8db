import { existsSync } from 'node:fs';
import {
  type ExecutionAgent,
  STATUSES_WITHOUT_PROMPTS,
  type WorkItem,
  type WorkItemStatus,
} from '@velmor/shared/digital-employee/work-item';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import { type ExecutionPrompts, integrationContextBlock } from '../context/execution-prompt.ts';
import { blockItem } from '../delivery/end-item.ts';
import { failedDeliveryBlock } from '../delivery/failed-delivery.ts';
import type { MergedRegression } from '../delivery/merged-regression.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import { hasEnded } from '../merge-requests/merge-request-provider.ts';
import type { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { readWorktreeStatus } from '../project/git-worktrees.ts';
import { assertWorktreeBinding } from '../project/worktree-binding.ts';
import { withoutSkills } from '../store/work-item-rows.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import type { EmployeeAgents } from './employee-agent.ts';
import type { IntegrationContext } from './integration-context.ts';
import type { RunPreparation } from './run-preparation.ts';

const IN_DELIVERY: readonly WorkItemStatus[] = ['SETTLING', 'MR_PENDING', 'VERIFYING'];
const DELIVERED: readonly WorkItemStatus[] = ['REVIEW_REQUIRED', 'BLOCKED', 'COMPLETED'];

const CHANGED = '任务状态已变化，请刷新后重试';
const MISSING_FOLDER = '数字员工任务的执行目录不存在，请从任务管理中恢复后再继续';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: EmployeeContexts;
  prompts: Pick<ExecutionPrompts, 'buildEmployeeSkillPrompt'>;
  agents: Pick<EmployeeAgents, 'prepareEmployeeAgent'>;
  integrationContext: Pick<IntegrationContext, 'readIntegrationContext'>;
  mergeRequests: Pick<MergeRequestProviders, 'mergeRequestProviderFor'>;
  regression: Pick<MergedRegression, 'endWithRequest'>;
  learnings: Pick<CapabilityLearnings, 'applicableLearnings' | 'recordLearningReferences' | 'learningPromptBlock'>;
  preparation: Pick<RunPreparation, 'requireAssignment' | 'createWorktree'>;
}

type SessionWorkItem = WorkItem & { executionAgent: ExecutionAgent };

/** What a page needs to send the user's prompt into a session. */
interface FollowUp {
  item: SessionWorkItem | null;
  /** For the prompt's system text. */
  learningContext: string;
  agent?: string;
}

/** Prompts that the user writes into the session of a work item after its run. The page sends them itself. */
export class SessionFollowUps {
  constructor(private readonly needs: Needs) {}

  /** The item that the session works on, or worked on in an earlier execution. */
  findWorkItem(sessionId: string): SessionWorkItem | null {
    const item = this.needs.getWorkItemStore().findBySessionId(sessionId);
    return item && withoutSkills(this.withAgent(item));
  }

  async prepareSessionFollowUp(workspaceId: string, sessionId: string): Promise<FollowUp> {
    const { learnings, prompts, getWorkItemStore } = this.needs;
    const prepared = await this.prepareFollowUpItem(workspaceId, sessionId);
    if (!prepared) return { item: null, learningContext: '' };
    const applicable = learnings.applicableLearnings(prepared);
    learnings.recordLearningReferences(prepared.id, applicable);
    const item = this.withAgent(getWorkItemStore().findById(prepared.id) ?? prepared);
    const blocks = [
      prompts.buildEmployeeSkillPrompt(item),
      learnings.learningPromptBlock(applicable),
      integrationContextBlock(item),
    ];
    const failure = failedDeliveryBlock(getWorkItemStore(), item);
    if (failure) blocks.push(failure);
    return { item: withoutSkills(item), learningContext: blocks.join('\n'), agent: item.executionAgent.id };
  }

  /** Sets the session's item to running, ready for the prompt. Null when the session belongs to no item. */
  async prepareFollowUpItem(workspaceId: string, sessionId: string): Promise<WorkItem | null> {
    const { integrationContext, agents, preparation } = this.needs;
    const found = this.needs.getWorkItemStore().findBySessionId(sessionId);
    if (!found) return null;
    if (found.workspaceId !== workspaceId) throw new Error('数字员工任务与当前工作区不匹配');
    if (!found.isCurrentExecution) {
      throw new Error('这是该任务的历史执行会话，仅支持查看；请打开当前执行会话继续处理');
    }
    await this.restoreWorktree(found);
    await assertPlace(found);
    preparation.requireAssignment(found);
    if (STATUSES_WITHOUT_PROMPTS.includes(found.status)) throw new Error('该任务已经结束；继续修改请创建后续任务');
    // A delivery that waits with a reason gets a new request if the earlier one was merged, and may need this prompt.
    if (found.mrUrl && !hasFailedRequest(found)) await this.refuseEndedRequest(found, sessionId);

    this.current(found, sessionId);
    await integrationContext.readIntegrationContext(found);
    await agents.prepareEmployeeAgent(this.current(found, sessionId));
    return this.beginRun(this.current(found, sessionId), sessionId);
  }

  /** Records that the page could not send the prompt. A late report does not stop an item that has changed since. */
  blockFailedFollowUp(id: string, sessionId: string, message: string): WorkItem | null {
    const store = this.needs.getWorkItemStore();
    const item = store.findById(id);
    if (item?.rootSessionId !== sessionId || item.status !== 'RUNNING') return item;
    blockItem(store, item, message, { actorId: sessionId, reason: { reason: 'follow_up_dispatch_failed', message } });
    return store.findById(id);
  }

  /** While an item is in review, nothing but a prompt can restore a worktree that the user has deleted by hand. */
  private async restoreWorktree(item: WorkItem): Promise<void> {
    const { status, worktreePath, workspacePathSnapshot } = item;
    if (status !== 'REVIEW_REQUIRED' || !worktreePath || existsSync(worktreePath)) return;
    if (existsSync(workspacePathSnapshot ?? '')) await this.needs.preparation.createWorktree(item);
  }

  /**
   * Throws when the item's merge request has ended, because it takes no more commits. Its state is stored, and ends the
   * item if possible.
   */
  private async refuseEndedRequest(found: WorkItem, sessionId: string): Promise<void> {
    const store = this.needs.getWorkItemStore();
    const request = await this.needs.mergeRequests.mergeRequestProviderFor(found).sync(found);
    if (!request) return;
    // If the item was reopened meanwhile, it must not get the request of its earlier execution.
    if (store.findById(found.id)?.rootSessionId !== sessionId) throw new Error(CHANGED);
    const item = store.update(found.id, mergeRequestFields(request));
    const { id, url, status } = request;
    if (!hasEnded(status)) return;

    // A pending item has a newer commit, which the ended request may lack. Its delivery checks that.
    if (item.status === 'REVIEW_REQUIRED') {
      const reason = { reason: 'follow_up_rejected_terminal_mr', mrId: id, mrUrl: url };
      await this.needs.regression.endWithRequest(item, request, { actorId: sessionId, reason });
    }
    throw new Error(`该任务的 MR 已${status === 'merged' ? '合并' : '关闭'}；继续修改请创建后续任务`);
  }

  /** The item, read again after a wait. Throws when its delivery has begun meanwhile. */
  private current(before: WorkItem, sessionId: string): WorkItem {
    const item = this.needs.getWorkItemStore().findById(before.id);
    if (item?.rootSessionId !== sessionId) throw new Error(CHANGED);
    this.needs.preparation.requireAssignment(item);
    if (STATUSES_WITHOUT_PROMPTS.includes(item.status)) throw new Error('该任务已经结束；继续修改请创建后续任务');
    if (IN_DELIVERY.includes(item.status) && !hasFailedRequest(item))
      throw new Error('该任务正在交付处理中，请稍后再继续');
    return item;
  }

  private beginRun(item: WorkItem, sessionId: string): WorkItem {
    // The prompt withdraws a delivery.
    if (!DELIVERED.includes(item.status) && !hasFailedRequest(item)) return item;
    const store = this.needs.getWorkItemStore();
    // What was learned from the item stays: the prompt may only be a question.
    const { deliveryAcceptedAt, ...detail } = item.detail;
    return store.transaction(() => {
      store.update(item.id, { error: null, detail });
      const reason = { reason: 'session_follow_up', managedDelivery: true };
      // No run may begin while a merge request is pending: its retries would deliver half of the work.
      if (item.status === 'MR_PENDING') store.setStatus(item.id, 'BLOCKED', 'user', sessionId, reason);
      return store.setStatus(item.id, 'RUNNING', 'user', sessionId, reason);
    });
  }

  private withAgent(item: WorkItem): SessionWorkItem {
    return { ...item, executionAgent: this.needs.contexts.workItemExecutionAgent(item) };
  }
}

/** The merge request could not be opened, for example because the repository has no origin. It may never be. */
function hasFailedRequest({ status, error }: WorkItem): boolean {
  return status === 'MR_PENDING' && error !== null;
}

async function assertPlace(item: WorkItem): Promise<void> {
  const directory = executionDirectory(item);
  // Without its worktree, the item would run in the user's own checkout.
  const isCleanedUp = item.detail.executionMode === 'worktree' && !item.worktreePath;
  if (!directory || !existsSync(directory) || isCleanedUp) throw new Error(MISSING_FOLDER);
  if (!item.worktreePath || !item.branchName) return;
  const { topLevel } = await readWorktreeStatus(item.worktreePath);
  assertWorktreeBinding(item, topLevel);
}
