import type { AgentSession } from '../agent-server/session.ts';
import type { CapabilityLearning } from '../digital-employee/capability-learning.ts';
import type {
  CatalogSkill,
  EmployeeInput,
  EmployeeRecord,
  EmployeeRole,
  EmployeeTool,
  EmployeeWorkflow,
} from '../digital-employee/employee.ts';
import type { FeedbackSyncConfig, FeedbackSyncResult } from '../digital-employee/feedback.ts';
import type { DeliveryScheme, PackageStatus } from '../digital-employee/packaging.ts';
import type {
  ExecutionAgent,
  WorkItem,
  WorkItemEdit,
  WorkItemEvent,
  WorkItemExecution,
  WorkItemInput,
  WorkItemListing,
} from '../digital-employee/work-item.ts';
import type { RefusalReason } from '../refusal-reason.ts';
import type { Request } from './action.ts';

type InWorkspace = { workspaceId: string };
type Item = InWorkspace & { id: string };
type InSession = InWorkspace & { sessionId: string };
/** The reason of an earlier refusal with the code `NEEDS_CONSENT`, to which the user has said yes. */
type Consent = { allowed?: RefusalReason };

type BranchMode = 'new' | 'reuse';
type SessionWorkItem = WorkItem & { executionAgent: ExecutionAgent };
/** A restarted regression answers only the id and folder of the session. */
type StartedRun = { item: WorkItem; session: AgentSession | { id: string; directory: string | null } };
type Limits = { skillsPerEmployee: number };

/** A role with its skills and tools in full. */
export type RoleListing = Omit<EmployeeRole, 'skills' | 'tools'> & { skills: CatalogSkill[]; tools: EmployeeTool[] };

export interface EmployeeListing {
  items: EmployeeRecord[];
  workspaceCapabilities: Record<string, { isGitRepository: boolean }>;
  roles: RoleListing[];
  skills: CatalogSkill[];
  limits: Limits;
}

export interface DigitalEmployeeActions {
  'digitalEmployee:listEmployees': Request<{ workspaceIds: string[] }, EmployeeListing>;
  'digitalEmployee:saveEmployee': Request<{ input: EmployeeInput }, { item: EmployeeRecord }>;
  'digitalEmployee:listCapabilities': Request<
    undefined,
    { skills: CatalogSkill[]; workflows: EmployeeWorkflow[]; tools: EmployeeTool[]; limits: Limits }
  >;
  /**
   * Without the long parts of the details, which "digitalEmployee:getWorkItem" gives. With the revision of an earlier
   * answer, only what has changed since then. With an `openId`, which may be null, only this item is whole and the others
   * are rows: a page stands still while it takes a message of megabytes.
   */
  'digitalEmployee:listWorkItems': Request<
    InWorkspace & { status?: string; knownRevision?: number; openId?: string | null },
    WorkItemListing
  >;
  'digitalEmployee:nextBugKey': Request<InWorkspace, { sourceKey: string }>;
  'digitalEmployee:listSessionBindings': Request<
    InWorkspace & { workspacePathSnapshot?: string },
    { sessionIds: string[] }
  >;
  'digitalEmployee:getWorkItem': Request<{ id: string; workspaceId?: string }, { item: WorkItem | null }>;
  'digitalEmployee:getWorkItemBySession': Request<InSession, { item: SessionWorkItem | null }>;
  'digitalEmployee:prepareSessionFollowUp': Request<
    InSession,
    { item: SessionWorkItem | null; learningContext: string; agent?: string }
  >;
  'digitalEmployee:failSessionFollowUp': Request<
    { id: string; sessionId: string; message: string },
    { item: WorkItem | null }
  >;
  'digitalEmployee:listEvents': Request<{ workItemId: string; workspaceId?: string }, { items: WorkItemEvent[] }>;
  'digitalEmployee:listExecutions': Request<
    { workItemId: string; workspaceId?: string },
    { items: WorkItemExecution[] }
  >;
  'digitalEmployee:listTargetBranches': Request<Item, { defaultBranch: string; branches: string[] }>;
  'digitalEmployee:reopenWorkItem': Request<
    Item & Consent & { reason: string; sourceBranch?: string; targetBranch?: string; branchMode?: BranchMode },
    StartedRun
  >;
  'digitalEmployee:createWorkItem': Request<
    { input: Omit<WorkItemInput, 'sourceKey' | 'workspacePathSnapshot'> & { sourceKey?: string } },
    { item: WorkItem }
  >;
  /** The entry for lists of bugs; no page calls it. */
  'digitalEmployee:importBugItems': Request<
    InWorkspace & { items: Omit<WorkItemInput, 'workspaceId'>[] },
    { items: WorkItem[]; createdCount: number; updatedCount: number }
  >;
  'digitalEmployee:syncFeedback': Request<InWorkspace & Consent, FeedbackSyncResult>;
  'digitalEmployee:getFeedbackSyncState': Request<
    InWorkspace,
    { available: boolean; sourceId: string | null; config: FeedbackSyncConfig }
  >;
  'digitalEmployee:acceptDelivery': Request<Item, { item: WorkItem }>;
  'digitalEmployee:reviseCapabilityLearning': Request<Item & { content: string }, { item: CapabilityLearning }>;
  'digitalEmployee:listCapabilityLearnings': Request<InWorkspace, { items: CapabilityLearning[] }>;
  'digitalEmployee:reviewCapabilityLearning': Request<
    Item & { decision: 'approved' | 'rejected' },
    { item: CapabilityLearning }
  >;
  'digitalEmployee:openFeedbackLog': Request<Item, { item: WorkItem; path: string; cacheHit: boolean }>;
  'digitalEmployee:updateWorkItem': Request<Item & { patch: WorkItemEdit }, { item: WorkItem }>;
  'digitalEmployee:deleteWorkItem': Request<Item, { item: WorkItem }>;
  'digitalEmployee:setStatus': Request<Item & { status: string; payload?: unknown }, { item: WorkItem }>;
  'digitalEmployee:startWorkItem': Request<Item & Consent & { directory?: string }, StartedRun>;
  'digitalEmployee:continueWorkItem': Request<Item & Consent, StartedRun>;
  'digitalEmployee:retryMergeRequest': Request<Item, { item: WorkItem }>;
  /** The delivered files that would be lost with the item's worktree, because git ignores them. */
  'digitalEmployee:listOnlyCopies': Request<Item, { files: string[] }>;
  'digitalEmployee:cleanupWorktree': Request<Item, { item: WorkItem; removed: boolean; path: string }>;
  'digitalEmployee:getPackageStatus': Request<InWorkspace, PackageStatus>;
  'digitalEmployee:listPackageSchemes': Request<
    InWorkspace,
    { configured: boolean; configPath: string; schemes: DeliveryScheme[] }
  >;
  'digitalEmployee:savePackageSchemes': Request<
    InWorkspace & { schemes: DeliveryScheme[] },
    { configPath: string; schemes: DeliveryScheme[] }
  >;
  /** With `shown`, only if the file still holds this scheme; otherwise the code is `SCHEME_CHANGED`. */
  'digitalEmployee:packageApp': Request<InWorkspace & { schemeId: string; shown?: DeliveryScheme }, PackageStatus>;
  'digitalEmployee:openPackageOutput': Request<InWorkspace, { path: string }>;
  'digitalEmployee:openPackageArtifact': Request<InWorkspace, { path: string }>;
}

export interface DigitalEmployeeMessages {
  'digitalEmployee:packageProgress': PackageStatus;
}
