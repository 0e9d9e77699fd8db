import type { ProjectExperienceSkill } from './capability-learning.ts';
import type { DeliveryMode, DeliveryRecord, RegressionResult } from './delivery.ts';
import type { EmployeeContextSnapshot } from './employee-context.ts';

export type WorkItemStatus =
  /** Created, never run. */
  | 'NEW'
  /** Waits to be run. */
  | 'READY'
  /** An agent session is working on it. */
  | 'RUNNING'
  /** The session went idle; its result is being read. */
  | 'SETTLING'
  /** A commit was delivered; its merge request is being pushed or created. */
  | 'MR_PENDING'
  /** A merge request is open and waits for review. */
  | 'REVIEW_REQUIRED'
  | 'MERGED'
  /** The regression after the merge runs. */
  | 'VERIFYING'
  | 'COMPLETED'
  /** The merge request was closed without a merge. */
  | 'CLOSED'
  /** Stopped by a failure; `error` says why. */
  | 'BLOCKED'
  | 'CANCELLED';

/** The work on the item is over. The user may reopen or delete it. */
export const FINISHED_STATUSES: readonly WorkItemStatus[] = ['MERGED', 'COMPLETED', 'CLOSED', 'CANCELLED'];

/** The item's session takes no more prompts. After a report, the user may still write one. */
export const STATUSES_WITHOUT_PROMPTS: readonly WorkItemStatus[] = ['MERGED', 'CLOSED', 'CANCELLED'];

/** The free-form part of a work item and of each execution. Unknown keys stay as they are. */
export interface WorkItemDetail {
  employeeInstanceId?: string;
  employeeContext?: EmployeeContextSnapshot;
  /** The learnings that the last prompt carried. */
  memoryReferences?: { id: string; version: number }[];
  experienceSkill?: ProjectExperienceSkill | null;
  /** Whether a reopened execution keeps the previous branch. */
  executionBranchMode?: 'new' | 'reuse';
  previousExecutionId?: string;
  /** "workspace": outside git, in the workspace folder itself. */
  executionMode?: 'worktree' | 'workspace';
  /** Where the item's branch has started, or after a merge, the last merged commit. Any other `HEAD` is to be delivered. */
  baseCommitSha?: string;
  /** The project had no origin at the start, so nobody was asked whether the commits up to the base may be published. */
  startedWithoutOrigin?: boolean;
  regressionCommand?: string;
  regressionWorkingDirectory?: string;
  manuallyEditedFields?: string[];
  manuallyEditedAt?: string;

  feedbackId?: number;
  feedbackType?: number;
  questionId?: number | null;
  fileKey?: string | null;
  deviceInfo?: string | null;
  appVersion?: string | null;
  processStatus?: number;
  feedbackCreateTime?: string | null;
  feedbackUpdateTime?: string | null;
  feedbackLogFileKey?: string;
  feedbackLogUrl?: string;
  feedbackLogPath?: string;
  feedbackLogDownloadedAt?: string;
  feedbackLogSize?: number;

  integrationContext?: { label: string; content: unknown }[];
  integrationContextReadAt?: string;

  /** From here on: what the agent reported at the end of a run. */
  assistantSummary?: string | null;
  problem?: string | null;
  rootCause?: string | null;
  solution?: string | null;
  testResult?: string | null;
  reportedCommitSha?: string | null;
  reportedMrUrl?: string | null;
  reusableCapability?: string | null;
  reusableCapabilityKind?: string | null;
  resultType?: 'report';
  delivery?: DeliveryRecord;
  /** Every file that the agent has presented; `delivery` has those of the last presentation. Paths as there. */
  presentedFiles?: string[];
  regressionResult?: RegressionResult & { finishedAt: string };
  remoteRegressionJob?: { id: string; key: string; name: string; status: string };
  regressionAttempt?: number;
  deliveryAcceptedAt?: string | null;
  [key: string]: unknown;
}

/** What a work item shows of its current execution, and an execution of itself. */
interface RunState {
  rootSessionId: string | null;
  worktreePath: string | null;
  branchName: string | null;
  /** The commit that the execution delivered. */
  latestCommitSha: string | null;
  mrId: string | null;
  mrUrl: string | null;
  mrStatus: string | null;
  pipelineStatus: string | null;
  reviewStatus: string | null;
  /** The last failure, for the user. */
  error: string | null;
}

/** One task of a digital employee. All times are ISO-8601 texts. */
export interface WorkItem extends RunState {
  id: string;
  workspaceId: string;
  /** The workspace's folder when the item was created. */
  workspacePathSnapshot: string | null;
  employeeId: string;
  type: string;
  /** "manual", "import" or "feedback". */
  sourceType: string;
  /** Unique within the workspace, type and source type. */
  sourceKey: string;
  title: string;
  description: string | null;
  priority: string | null;
  deliveryMode: DeliveryMode;
  detail: WorkItemDetail;
  status: WorkItemStatus;
  /** The folder of a run outside git. */
  executionWorkspaceId: string | null;
  createdAt: string;
  updatedAt: string;
  completedAt: string | null;
  /** Deleted items are hidden, not removed. */
  archivedAt: string | null;
  currentExecutionId: string | null;
  executionNumber: number | null;
  sourceBranch: string | null;
  targetBranch: string | null;
  reopenReason: string | null;
  /** The execution that this record shows. */
  sessionExecutionId: string | null;
  /** False only when a read by session id found a past execution. */
  isCurrentExecution: boolean;
}

/** What a list of thousands of items needs of each. Every whole item is one, too. */
export type WorkItemRow = Pick<
  WorkItem,
  'id' | 'workspaceId' | 'employeeId' | 'sourceKey' | 'title' | 'status' | 'rootSessionId' | 'createdAt' | 'updatedAt'
> & {
  detail: {
    employeeInstanceId?: string;
    employeeContext?: { instance?: { id?: string; name: string }; employee?: { id: string } };
  };
};

/** The items of a workspace, or their changes since an earlier list. */
export interface WorkItemListing {
  /** Newest first, except in a list of changes. */
  items: WorkItemRow[];
  /** Identifies this state of the list in the next request. */
  revision?: number;
  /** The items that have left the list. Set only if `items` contains just the changes. */
  removedIds?: string[];
  /** The item that the caller wants to have whole; null when it is not listed. */
  openItem?: WorkItem | null;
}

/** One run of a work item. */
export interface WorkItemExecution extends RunState {
  id: string;
  workItemId: string;
  /** From 1. */
  executionNumber: number;
  status: WorkItemStatus;
  sourceBranch: string | null;
  targetBranch: string | null;
  baseCommitSha: string | null;
  reopenReason: string | null;
  detail: WorkItemDetail;
  createdAt: string;
  updatedAt: string;
  completedAt: string | null;
}

/** An entry of a work item's history. */
export interface WorkItemEvent {
  id: string;
  workspaceId: string;
  workItemId: string;
  eventType: string;
  actorType: 'system' | 'user' | 'integration';
  actorId: string | null;
  fromStatus: string | null;
  toStatus: string | null;
  payload: Record<string, unknown>;
  requestId: string | null;
  createdAt: string;
  executionId: string | null;
}

/** The agent that runs a work item's session. */
export interface ExecutionAgent {
  id: string;
  name: string;
}

export interface WorkItemInput {
  workspaceId: string;
  workspacePathSnapshot?: string | null;
  employeeId?: string;
  type: string;
  sourceType?: string;
  sourceKey: string;
  title: string;
  description?: string | null;
  priority?: string | null;
  deliveryMode?: DeliveryMode;
  detail?: WorkItemDetail;
}

/** The user's edit of an item that never ran. */
export interface WorkItemEdit {
  title: string;
  description?: string | null;
  priority?: string | null;
  deliveryMode: DeliveryMode;
}

/** Nothing has been prepared for a run yet. The user can then also mark the item as ready. */
export function canCancelWorkItem({ status, currentExecutionId, rootSessionId, worktreePath }: WorkItem): boolean {
  return (status === 'NEW' || status === 'READY') && !currentExecutionId && !rootSessionId && !worktreePath;
}

export function canEditWorkItem(item: WorkItem): boolean {
  return canCancelWorkItem(item) && !item.branchName;
}

/** Counts a blocked item whose merge request has ended. After a closed one, nothing else is left to the user. */
export function canReopenWorkItem({ status, mrStatus }: WorkItem): boolean {
  const hasRequestEnded = mrStatus === 'merged' || mrStatus === 'closed';
  return FINISHED_STATUSES.includes(status) || (status === 'BLOCKED' && hasRequestEnded);
}
