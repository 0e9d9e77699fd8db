import type { Request } from './action.ts';

/** The records in the answers are typed with the engine that makes them. */
type Ask<Params> = Request<Params, unknown>;
type InWorkspace = { workspaceId: string };
type Item = InWorkspace & { id: string };
type InSession = InWorkspace & { sessionId: string };

export interface DigitalEmployeeActions {
  'digitalEmployee:listCapabilities': Ask<undefined>;
  'digitalEmployee:listEmployees': Ask<{ workspaceIds: string[] }>;
  'digitalEmployee:saveEmployee': Ask<{ input: unknown }>;
  'digitalEmployee:listWorkItems': Ask<InWorkspace & { status?: string }>;
  'digitalEmployee:nextBugKey': Ask<InWorkspace>;
  'digitalEmployee:importBugItems': Ask<unknown>;
  'digitalEmployee:listSessionBindings': Ask<InWorkspace & { workspacePathSnapshot?: string }>;
  'digitalEmployee:getWorkItem': Ask<Item>;
  'digitalEmployee:getWorkItemBySession': Ask<InSession>;
  'digitalEmployee:prepareSessionFollowUp': Ask<InSession>;
  'digitalEmployee:failSessionFollowUp': Ask<{ id: string; sessionId: string; message: string }>;
  'digitalEmployee:listEvents': Ask<InWorkspace & { workItemId: string }>;
  'digitalEmployee:listExecutions': Ask<InWorkspace & { workItemId: string }>;
  'digitalEmployee:listTargetBranches': Ask<Item>;
  'digitalEmployee:reopenWorkItem': Ask<
    Item & { reason: string; sourceBranch?: string; targetBranch?: string; branchMode: string }
  >;
  'digitalEmployee:createWorkItem': Ask<{ input: unknown }>;
  'digitalEmployee:syncFeedback': Ask<InWorkspace>;
  'digitalEmployee:getFeedbackSyncState': Ask<InWorkspace>;
  'digitalEmployee:acceptDelivery': Ask<Item>;
  'digitalEmployee:reviseCapabilityLearning': Ask<Item & { content: unknown }>;
  'digitalEmployee:listCapabilityLearnings': Ask<InWorkspace>;
  'digitalEmployee:reviewCapabilityLearning': Ask<Item & { decision: string }>;
  'digitalEmployee:openFeedbackLog': Ask<Item>;
  'digitalEmployee:updateWorkItem': Ask<Item & { patch: unknown }>;
  'digitalEmployee:deleteWorkItem': Ask<Item>;
  'digitalEmployee:setStatus': Ask<Item & { status: string; payload?: unknown }>;
  'digitalEmployee:startWorkItem': Ask<Item & { directory?: string }>;
  'digitalEmployee:continueWorkItem': Ask<Item>;
  'digitalEmployee:retryMergeRequest': Ask<Item>;
  'digitalEmployee:cleanupWorktree': Ask<Item>;
  'digitalEmployee:getPackageStatus': Ask<InWorkspace>;
  'digitalEmployee:listPackageSchemes': Ask<InWorkspace>;
  'digitalEmployee:savePackageSchemes': Ask<InWorkspace & { schemes: unknown[] }>;
  'digitalEmployee:packageApp': Ask<InWorkspace & { schemeId: string }>;
  'digitalEmployee:openPackageOutput': Ask<InWorkspace>;
  'digitalEmployee:openPackageArtifact': Ask<InWorkspace>;
}

export interface DigitalEmployeeMessages {
  'digitalEmployee:packageProgress': unknown;
}
