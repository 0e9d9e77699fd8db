import { existsSync } from 'node:fs';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import { NEEDS_CONSENT } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem, WorkItemDetail, WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import type { ExecutionPrompts } from '../context/execution-prompt.ts';
import { blockItem } from '../delivery/end-item.ts';
import type { FeedbackLogs } from '../feedback/feedback-logs.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { type AllowedConnections, requireConsent } from '../project/allowed-connections.ts';
import { type BranchStart, chooseStart } from '../project/branch-start.ts';
import { hasOrigin } from '../project/branches.ts';
import { createWorkItemWorktree, readWorktreeStatus } from '../project/git-worktrees.ts';
import { isDigitalEmployeeEnabled, requireProjectEmployeeConfig } from '../project/project-config.ts';
import { assertWorktreeBinding, expectedWorktreeBinding } from '../project/worktree-binding.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import type { EmployeeAgents } from './employee-agent.ts';
import type { EmployeeSkillInstall } from './employee-skill-install.ts';
import type { IntegrationContext } from './integration-context.ts';

/** The statuses of an item that has not run, or whose run was not completed. */
export const STARTABLE: readonly WorkItemStatus[] = ['NEW', 'READY', 'BLOCKED'];

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: EmployeeContexts;
  prompts: Pick<ExecutionPrompts, 'buildWorkItemPrompt'>;
  agents: Pick<EmployeeAgents, 'prepareEmployeeAgent'>;
  skills: Pick<EmployeeSkillInstall, 'ensureEmployeeSkillsInstalled'>;
  allowedConnections: Pick<AllowedConnections, 'requireAllowed'>;
  integrationContext: Pick<IntegrationContext, 'readIntegrationContext'>;
  feedbackLogs: Pick<FeedbackLogs, 'fetchFeedbackLog'>;
  learnings: Pick<CapabilityLearnings, 'applicableLearnings' | 'recordLearningReferences' | 'countLearningUse'>;
  sessions: Pick<SessionApiClient, 'createSession' | 'getSession' | 'sendPrompt'>;
}

/** The agent that runs an item's session, and what it may touch. */
type PreparedAgent = Awaited<ReturnType<EmployeeAgents['prepareEmployeeAgent']>>;

interface BegunRun {
  /** The item. */
  id: string;
  session: AgentSession;
  directory: string;
  agent: PreparedAgent;
}

/** The steps that a first run, a continued one and a reopened one share. */
export class RunPreparation {
  constructor(private readonly needs: Needs) {}

  existing(id: string): WorkItem {
    const item = this.store().findById(id);
    if (!item) throw new Error(`WorkItem not found: ${id}`);
    return item;
  }

  requireAssignment(item: WorkItem): EmployeeRecord {
    const employeeId = this.needs.contexts.employeeIdForWorkItem(item);
    return this.store().employees.requireAssignment(employeeId, item.workspaceId);
  }

  /** Throws when the item's employee or project no longer allows a run. */
  requirePermission(item: WorkItem): void {
    this.requireAssignment(item);
    if (!isEnabledFor(item)) throw new Error('当前项目已停用数字员工');
  }

  async installSkills(item: WorkItem): Promise<void> {
    await this.needs.skills.ensureEmployeeSkillsInstalled(this.requireAssignment(item));
  }

  /** Reads the item again after a wait. Throws when it has changed since the user's action. */
  requireUnchanged(before: WorkItem): WorkItem {
    const item = this.store().findById(before.id);
    const statuses = STARTABLE.includes(before.status) ? STARTABLE : [before.status];
    const isSameRun = item?.currentExecutionId === before.currentExecutionId;
    const isUnchanged = isSameRun && statuses.includes(item.status) && !item.archivedAt;
    if (!item || !isUnchanged || !isEnabledFor(item)) throw new Error('任务状态已变化，请刷新后重试');
    return item;
  }

  /**
   * Reads what the next execution needs: the context that it will store, and where its branch starts. Refuses with each
   * question that the user has to answer first. Until the execution is opened, the user can still edit or delete the item.
   * @param plan Its branch is that of an earlier execution, if this one continues there.
   * @param answered The reason of an earlier refusal, to which the user has said yes.
   */
  async prepareExecution(
    before: WorkItem,
    { isGit, ...branches }: { isGit: boolean; sourceBranch: string | null; branchName?: string | null },
    answered?: RefusalReason,
  ) {
    const start = isGit ? await findBranchStart(before, branches) : null;
    const item = this.requireUnchanged(before);
    const { workspacePathSnapshot: project, workspaceId } = item;
    const { allowedConnections, contexts } = this.needs;
    const employee = this.requireAssignment(item);
    const employeeContext = contexts.buildEmployeeContext(project, employee, workspaceId, { gitRepository: isGit });
    allowedConnections.requireAllowed({ workspaceId, project }, employeeContext.config, answered);
    // Last, because only the answers to the other questions are stored.
    requireConsent(start?.question, answered);
    return { item, employeeContext, start };
  }

  /**
   * Stores the context with which the execution works. Until its first prompt could be made, the user may still have to
   * correct the project's configuration, which is therefore read again. Refuses with the question about what it starts.
   */
  ensureEmployeeContext(item: WorkItem, answered?: RefusalReason): WorkItem {
    const { employeeContext: stored, integrationContextReadAt } = item.detail;
    if (stored && integrationContextReadAt) return item;
    const context = stored ?? this.needs.contexts.workItemEmployeeContext(item);
    const { workflowId } = context.config;
    const config = { ...requireProjectEmployeeConfig(item.workspacePathSnapshot ?? undefined), workflowId };
    const { workspaceId, workspacePathSnapshot: project } = item;
    this.needs.allowedConnections.requireAllowed({ workspaceId, project }, config, answered);
    return this.store().update(item.id, { detail: { ...item.detail, employeeContext: { ...context, config } } });
  }

  async attachFeedbackLog(item: WorkItem): Promise<WorkItem> {
    return (await this.needs.feedbackLogs.fetchFeedbackLog(item))?.item ?? item;
  }

  /**
   * Creates the worktree of the current execution, or finds it again, and stores it with the item. With a new branch, it also
   * stores with what the delivery will be compared, and whether the user was asked about the history up to there.
   * @param allowed The reason of an earlier refusal, to which the user has said yes.
   * @param chosen Where a new branch starts, if that was chosen before.
   */
  async createWorktree(item: WorkItem, allowed?: RefusalReason, chosen?: BranchStart | null): Promise<string> {
    const { workspacePathSnapshot, id, sourceKey, executionNumber, sourceBranch, branchName, worktreePath } = item;
    if (!workspacePathSnapshot) throw new Error('WorkItem 缺少可执行目录');
    const start = chosen ?? (await findBranchStart(item, { ...expectedWorktreeBinding(item), sourceBranch }));
    requireConsent(start?.question, allowed);
    const startedWithoutOrigin = !(await hasOrigin(workspacePathSnapshot)) || undefined;
    const reused = item.detail.executionBranchMode === 'reuse' ? { branchName, worktreePath } : {};
    const options = { executionNumber, sourceBranch, start, ...reused };
    const worktree = await createWorkItemWorktree(workspacePathSnapshot, id, sourceKey, options);
    const { path, branch, startCommit } = worktree;
    const store = this.store();
    if (startCommit) {
      const detail = { ...this.existing(id).detail, baseCommitSha: startCommit, startedWithoutOrigin };
      store.update(id, { detail });
    }
    const status = await readWorktreeStatus(path);
    // A continued run may find another branch there, because only the employee can leave the item's own.
    const expectedOn = item.rootSessionId ? null : status.branch;
    assertWorktreeBinding({ ...item, worktreePath: path, branchName: branch }, status.topLevel, expectedOn);
    const { detail } = this.existing(id);
    const { baseCommitSha = status.commit } = detail;
    // An execution that was opened on a detached HEAD has neither branch.
    const targetBranch = item.targetBranch || worktree.sourceBranch;
    const place = { worktreePath: path, executionWorkspaceId: null, branchName: branch, targetBranch };
    store.transaction(() => {
      store.update(id, { ...place, detail: { ...detail, baseCommitSha, executionMode: 'worktree' } });
      store.updateCurrentExecution(id, { sourceBranch: worktree.sourceBranch, baseCommitSha });
    });
    return path;
  }

  /** Outside git, the item runs in the project itself. */
  enterWorkspace(item: WorkItem, missing: string): string {
    const directory = workspaceFolderOf(item);
    if (!directory) throw new Error('WorkItem 缺少可执行目录');
    if (!existsSync(directory)) throw new Error(`${missing}: ${directory}`);
    const detail: WorkItemDetail = { ...this.existing(item.id).detail, executionMode: 'workspace' };
    this.store().update(item.id, { worktreePath: null, executionWorkspaceId: directory, branchName: null, detail });
    return directory;
  }

  prepareAgent(id: string): Promise<PreparedAgent> {
    return this.needs.agents.prepareEmployeeAgent(this.existing(id));
  }

  /** The item's session, unless it has none that the agent server knows. */
  async findSession({ workspaceId, rootSessionId }: WorkItem, directory: string): Promise<AgentSession | null> {
    return rootSessionId ? this.needs.sessions.getSession(workspaceId, rootSessionId, directory) : null;
  }

  createSession(item: WorkItem, directory: string, { permission }: PreparedAgent): Promise<AgentSession> {
    const title = `[${item.sourceKey}] ${item.title}`;
    return this.needs.sessions.createSession(item.workspaceId, title, directory, 'digital-employee', permission);
  }

  /** Uses one transaction: an item with a session that is not running could not be started again. */
  beginRun(id: string, sessionId: string, payload: Record<string, unknown>): void {
    const store = this.store();
    store.transaction(() => {
      store.update(id, { rootSessionId: sessionId, error: null });
      store.setStatus(id, 'RUNNING', 'system', sessionId, payload);
    });
  }

  /** Collects what the prompt needs and sends it. A failure blocks the item, because its run has already begun. */
  async sendExecutionPrompt(run: BegunRun, phase: string, addition = ''): Promise<void> {
    try {
      await this.send(run, addition);
    } catch (error) {
      const { id, session } = run;
      const store = this.store();
      const item = store.findById(id);
      // An item with a later status has been run in spite of the failure.
      if (item?.status === 'RUNNING' && item.rootSessionId === session.id) {
        blockItem(store, item, messageOf(error), { actorId: session.id, reason: { phase } });
      }
      throw error;
    }
  }

  /** Records a failure from before the run, but no question to the user. An item that was reopened meanwhile is left alone. */
  recordError(before: WorkItem, error: unknown): void {
    if (error instanceof Refusal && error.code === NEEDS_CONSENT) return;
    const item = this.store().findById(before.id);
    const isSameRun = !before.currentExecutionId || before.currentExecutionId === item?.currentExecutionId;
    if (item && isSameRun && STARTABLE.includes(item.status)) {
      this.store().update(before.id, { error: messageOf(error) });
    }
  }

  private async send({ id, session, directory, agent }: BegunRun, addition: string): Promise<void> {
    const { integrationContext, learnings, prompts, sessions } = this.needs;
    this.requireAssignment(this.existing(id));
    const item = await integrationContext.readIntegrationContext(this.existing(id));
    const applicable = learnings.applicableLearnings(item);
    learnings.recordLearningReferences(id, applicable);
    const text = prompts.buildWorkItemPrompt(this.existing(id), applicable) + addition;
    await sessions.sendPrompt(item.workspaceId, session.id, text, { directory, agent: agent.id });
    learnings.countLearningUse(applicable);
  }

  private store(): WorkItemStore {
    return this.needs.getWorkItemStore();
  }
}

export function workspaceFolderOf({ executionWorkspaceId, workspacePathSnapshot }: WorkItem): string | null {
  return executionWorkspaceId || workspacePathSnapshot;
}

/** Null when the branch is there already. Research publishes nothing, and asks nothing. */
function findBranchStart(
  { workspacePathSnapshot, deliveryMode }: WorkItem,
  { sourceBranch, branchName = null }: { sourceBranch: string | null; branchName?: string | null },
): Promise<BranchStart | null> {
  return chooseStart(workspacePathSnapshot ?? '', branchName, {
    sourceBranch,
    staysLocal: deliveryMode === 'RESEARCH',
  });
}

function isEnabledFor({ workspacePathSnapshot }: WorkItem): boolean {
  return isDigitalEmployeeEnabled(workspacePathSnapshot ?? undefined);
}
