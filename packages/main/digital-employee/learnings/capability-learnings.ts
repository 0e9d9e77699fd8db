import type { CapabilityLearning, LearningKind } from '@velmor/shared/digital-employee/capability-learning';
import type { EmployeeMemory } from '@velmor/shared/digital-employee/employee';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { buildProjectExperienceSkill, learningPromptBlock } from '../context/experience-skill.ts';
import { hasRegression } from '../context/regression-config.ts';
import { DEFAULT_MEMORY } from '../skills/capability-rules.ts';
import type { SkillSnapshots } from '../skills/skill-snapshots.ts';
import { currentStateOf, type WorkItemStore } from '../store/work-item-store.ts';

const MAX_TEXT_LENGTH = 2000;
const KIND_NAMES: Record<LearningKind, string> = { skill: '方法', workflow: '流程', tool: '工具' };

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: Pick<EmployeeContexts, 'employeeIdForWorkItem' | 'workItemEmployeeContext'>;
  snapshots: Pick<SkillSnapshots, 'skillPromptBlock'>;
  log: Logger;
}

/** Keeps what worked in one item for the next ones of the same employee and project. */
export class CapabilityLearnings {
  constructor(private readonly needs: Needs) {}

  /** Stores the method that a finished run reported, and approves it once its delivery is proven. */
  captureCapabilityLearning(workItemId: string): CapabilityLearning | null {
    const store = this.needs.getWorkItemStore();
    const item = store.findById(workItemId);
    if (!item || !isFinished(item)) return null;
    const content = shortened(item.detail.reusableCapability);
    if (!this.employeeMemory(item).enabled) return null;
    return store.transaction(() => {
      const learning = content ? this.storeLearning(item, content) : null;
      store.learnings.rejectReplacedCandidates(item.id, learning?.id);
      if (learning?.status !== 'candidate' || !this.autoApprovalAllowed(item)) return learning;
      const evidence = item.detail.deliveryAcceptedAt ? 'user_accepted' : 'merged_and_verified';
      this.record(item, 'capability.learning_auto_approved', { learningId: learning.id, evidence });
      return store.learnings.reviewCapabilityLearning(learning.id, item.workspaceId, 'approved');
    });
  }

  /** Records that the user accepts what a finished item delivered. */
  acceptDelivery(workItemId: string): WorkItem {
    const store = this.needs.getWorkItemStore();
    const item = store.findById(workItemId);
    if (!item || !isFinished(item)) throw new Error('任务完成后才能验收交付');
    if (!isComplete(item)) throw new Error('交付信息不完整，请先补齐交付结果');
    const isMerged = item.mrStatus === 'merged';
    if (!isMerged && (item.mrUrl || !isReport(item))) throw new Error('代码交付需在 MR 合并并验证后验收');
    if (isMerged && hasRegression(item, this.needs.contexts) && !hasPassedRegression(item))
      throw new Error('配置的回归尚未通过，请先完成回归验证');
    if (item.pipelineStatus === 'failed') throw new Error('CI 验证失败，请先解决后再验收');

    if (!item.detail.deliveryAcceptedAt) {
      store.transaction(() => {
        store.update(item.id, { detail: { ...item.detail, deliveryAcceptedAt: new Date().toISOString() } });
        this.record(item, 'work_item.delivery_accepted', {}, 'user');
      });
    }
    this.captureCapabilityLearning(item.id);
    return store.findById(item.id) ?? item;
  }

  /** The learnings for the item's next prompt, best first. */
  applicableLearnings(item: WorkItem, limit?: number): CapabilityLearning[] {
    const memory = this.employeeMemory(item);
    if (!memory.enabled) return [];
    return this.needs.getWorkItemStore().learnings.listApplicableCapabilityLearnings({
      workspaceId: item.workspaceId,
      employeeId: this.needs.contexts.employeeIdForWorkItem(item),
      query: `${item.title} ${item.description ?? ''}`,
      limit: limit ?? memory.limit,
    });
  }

  learningPromptBlock(learnings: CapabilityLearning[]): string {
    return learningPromptBlock(learnings, this.needs.snapshots);
  }

  /** Stores in the item which learnings its last prompt carried. */
  recordLearningReferences(workItemId: string, learnings: CapabilityLearning[]): void {
    const store = this.needs.getWorkItemStore();
    const item = store.findById(workItemId);
    if (!item) return;
    const memoryReferences = learnings.map(({ id, version }) => ({ id, version }));
    const experienceSkill = buildProjectExperienceSkill(learnings);
    store.update(workItemId, { detail: { ...item.detail, memoryReferences, experienceSkill } });
  }

  /** Never throws, because the prompt has already been sent. */
  countLearningUse(learnings: CapabilityLearning[]): void {
    try {
      this.needs.getWorkItemStore().learnings.markCapabilityLearningsUsed(learnings.map(({ id }) => id));
    } catch (error) {
      this.needs.log.warn('[DigitalEmployee] learning reference statistics failed', error);
    }
  }

  private storeLearning(item: WorkItem, content: string): CapabilityLearning {
    const { workspaceId, workspacePathSnapshot, type, sourceKey, detail } = item;
    const reportedKind = detail.reusableCapabilityKind;
    const kind = reportedKind === 'workflow' || reportedKind === 'tool' ? reportedKind : 'skill';
    const title = `${KIND_NAMES[kind]}沉淀 · ${sourceKey}`;
    const { learning, created } = this.needs.getWorkItemStore().learnings.upsertCapabilityLearning({
      workspaceId,
      workspacePathSnapshot,
      employeeId: this.needs.contexts.employeeIdForWorkItem(item),
      taskType: type,
      kind,
      title,
      content,
      sourceWorkItemId: item.id,
      sourceExecutionId: item.currentExecutionId,
      evidence: evidenceOf(item),
    });
    if (created) this.record(item, 'capability.learning_proposed', { learningId: learning.id, kind, title });
    return learning;
  }

  private autoApprovalAllowed(item: WorkItem): boolean {
    if (!isComplete(item)) return false;
    const { mrUrl, mrStatus, latestCommitSha, pipelineStatus, reviewStatus } = item;
    const isAccepted = Boolean(item.detail.deliveryAcceptedAt);
    if (pipelineStatus === 'failed' || reviewStatus === 'changes_requested') return false;
    if (isAccepted && !mrUrl && isReport(item)) return true;
    if (mrStatus !== 'merged' || !latestCommitSha) return false;
    if (hasRegression(item, this.needs.contexts)) return hasPassedRegression(item);
    return pipelineStatus === 'passed' || isAccepted;
  }

  private employeeMemory(item: WorkItem): EmployeeMemory {
    const { getWorkItemStore, contexts } = this.needs;
    const employee = getWorkItemStore().employees.find(contexts.employeeIdForWorkItem(item));
    // Snapshots of earlier versions have no capabilities.
    const frozen = item.detail.employeeContext?.capabilities as { memory?: EmployeeMemory } | undefined;
    return employee?.capabilities.memory ?? frozen?.memory ?? DEFAULT_MEMORY;
  }

  private record(
    item: WorkItem,
    eventType: string,
    payload: Record<string, unknown>,
    actorType: 'system' | 'user' = 'system',
  ): void {
    this.needs.getWorkItemStore().appendEvent({
      ...currentStateOf(item),
      eventType,
      actorType,
      actorId: actorType === 'system' ? item.rootSessionId : null,
      payload,
    });
  }
}

function isFinished({ status }: WorkItem): boolean {
  return status === 'COMPLETED' || status === 'MERGED';
}

/** Whether the delivery says everything that its kind of task asks for. */
function isComplete({ detail }: WorkItem): boolean {
  return detail.delivery?.acceptance?.missingSections?.length === 0;
}

function hasPassedRegression({ detail }: WorkItem): boolean {
  return detail.regressionResult?.status === 'passed';
}

function isReport({ deliveryMode, detail }: WorkItem): boolean {
  return detail.resultType === 'report' || deliveryMode === 'RESEARCH';
}

function evidenceOf({ sourceKey, latestCommitSha, mrUrl, detail }: WorkItem): Record<string, unknown> {
  const evidence = {
    sourceKey,
    problem: shortened(detail.problem),
    rootCause: shortened(detail.rootCause),
    solution: shortened(detail.solution),
    testResult: shortened(detail.testResult),
    commit: latestCommitSha,
    mrUrl,
    verifiedCommit: shortened(detail.regressionResult?.verifiedCommit),
  };
  return Object.fromEntries(Object.entries(evidence).filter(([, value]) => value));
}

/** From the agent's summary, which can be of any length. */
function shortened(value: unknown): string {
  return trimmedText(value).slice(0, MAX_TEXT_LENGTH);
}
