/*
 * Gives each host action for digital employees a typed method that packs its arguments into one
 * object, passes it to `callHost` and returns the result as it is. Nothing is cached or checked
 * here, so callers look at the answer's code themselves, as `ListedWorkItems` does, or unwrap it
 * with `dataOf`. The methods differ mainly in whether they pass `SILENT`, which decides if a
 * failure is shown to the user.
 */
import type { DigitalEmployeeActions } from '@velmor/shared/actions/digital-employee';
import type { DeliveryScheme } from '@velmor/shared/digital-employee/packaging';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';

/**
 * Looks up the parameters by action name, so a change to the shared action type reaches the
 * methods below without a second declaration.
 */
type ParamsOf<Name extends keyof DigitalEmployeeActions> = DigitalEmployeeActions[Name]['params'];

/** The host's digital employees. Reads that the user did not ask for fail without a toast. */
export const digitalEmployeeClient = {
  listCapabilities: () => callHost('digitalEmployee:listCapabilities', {}, SILENT),
  listEmployees: (workspaceIds: string[]) => callHost('digitalEmployee:listEmployees', { workspaceIds }, SILENT),
  saveEmployee: (input: ParamsOf<'digitalEmployee:saveEmployee'>['input']) =>
    callHost('digitalEmployee:saveEmployee', { input }),
  // `ListedWorkItems` passes the revision of the list it holds, and `undefined` before its first
  // successful read. An answer with `removedIds` is then merged into that list, and one without
  // replaces it.
  listWorkItems: (workspaceId: string, openId: string | null, knownRevision?: number) =>
    callHost('digitalEmployee:listWorkItems', { workspaceId, openId, knownRevision }, SILENT),
  nextBugKey: (workspaceId: string) => callHost('digitalEmployee:nextBugKey', { workspaceId }, SILENT),
  listSessionBindings: (workspaceId: string, workspacePathSnapshot?: string) =>
    callHost('digitalEmployee:listSessionBindings', { workspaceId, workspacePathSnapshot }, SILENT),
  // Not silent, unlike the lookup by session below: a failure here is reported to the user.
  getWorkItem: (id: string, workspaceId: string) => callHost('digitalEmployee:getWorkItem', { id, workspaceId }),
  getWorkItemBySession: (workspaceId: string, sessionId: string) =>
    callHost('digitalEmployee:getWorkItemBySession', { workspaceId, sessionId }, SILENT),
  prepareSessionFollowUp: (workspaceId: string, sessionId: string) =>
    callHost('digitalEmployee:prepareSessionFollowUp', { workspaceId, sessionId }, SILENT),
  // Silent although it is not a read, so the caller has to handle a failure itself. It is also
  // identified by item and session, without a workspace.
  failSessionFollowUp: (id: string, sessionId: string, message: string) =>
    callHost('digitalEmployee:failSessionFollowUp', { id, sessionId, message }, SILENT),
  listEvents: (workItemId: string, workspaceId: string) =>
    callHost('digitalEmployee:listEvents', { workItemId, workspaceId }, SILENT),
  listExecutions: (workItemId: string, workspaceId: string) =>
    callHost('digitalEmployee:listExecutions', { workItemId, workspaceId }, SILENT),
  listTargetBranches: (id: string, workspaceId: string) =>
    callHost('digitalEmployee:listTargetBranches', { id, workspaceId }),
  // The order of the optional arguments matters: to pass `allowed`, a caller must also fill the
  // places before it. `undefined` for `branchMode` still gives "new".
  reopenWorkItem: (
    id: string,
    workspaceId: string,
    reason: string,
    sourceBranch?: string,
    targetBranch?: string,
    branchMode: 'new' | 'reuse' = 'new',
    allowed?: RefusalReason,
  ) => {
    const how = { reason, sourceBranch, targetBranch, branchMode };
    return callHost('digitalEmployee:reopenWorkItem', { id, workspaceId, ...how, allowed });
  },
  createWorkItem: (input: ParamsOf<'digitalEmployee:createWorkItem'>['input']) =>
    callHost('digitalEmployee:createWorkItem', { input }),
  // Starting a sync reports its failure, while asking for its state below is silent.
  syncFeedback: (workspaceId: string, allowed?: RefusalReason) =>
    callHost('digitalEmployee:syncFeedback', { workspaceId, allowed }),
  getFeedbackSyncState: (workspaceId: string) =>
    callHost('digitalEmployee:getFeedbackSyncState', { workspaceId }, SILENT),
  // Here the workspace comes first, while `getWorkItem`, `startWorkItem` and others take the
  // item's id first. Both are strings, so the compiler does not notice when they are swapped.
  acceptDelivery: (workspaceId: string, id: string) => callHost('digitalEmployee:acceptDelivery', { workspaceId, id }),
  reviseCapabilityLearning: (workspaceId: string, id: string, content: string) =>
    callHost('digitalEmployee:reviseCapabilityLearning', { workspaceId, id, content }),
  listCapabilityLearnings: (workspaceId: string) =>
    callHost('digitalEmployee:listCapabilityLearnings', { workspaceId }, SILENT),
  reviewCapabilityLearning: (workspaceId: string, id: string, decision: 'approved' | 'rejected') =>
    callHost('digitalEmployee:reviewCapabilityLearning', { workspaceId, id, decision }),
  openFeedbackLog: (id: string, workspaceId: string) =>
    callHost('digitalEmployee:openFeedbackLog', { id, workspaceId }),
  updateWorkItem: (id: string, workspaceId: string, patch: ParamsOf<'digitalEmployee:updateWorkItem'>['patch']) =>
    callHost('digitalEmployee:updateWorkItem', { id, workspaceId, patch }),
  deleteWorkItem: (id: string, workspaceId: string) => callHost('digitalEmployee:deleteWorkItem', { id, workspaceId }),
  // The status is a plain string here, so a misspelt one passes this signature without a type
  // error.
  setStatus: (id: string, workspaceId: string, status: string, payload?: unknown) =>
    callHost('digitalEmployee:setStatus', { id, workspaceId, status, payload }),
  // `allowed` is left `undefined` on an ordinary call and names one refusal reason otherwise.
  // `continueWorkItem`, `reopenWorkItem` and `syncFeedback` take it in the same way.
  startWorkItem: (id: string, workspaceId: string, allowed?: RefusalReason) =>
    callHost('digitalEmployee:startWorkItem', { id, workspaceId, allowed }),
  continueWorkItem: (id: string, workspaceId: string, allowed?: RefusalReason) =>
    callHost('digitalEmployee:continueWorkItem', { id, workspaceId, allowed }),
  retryMergeRequest: (id: string, workspaceId: string) =>
    callHost('digitalEmployee:retryMergeRequest', { id, workspaceId }),
  listOnlyCopies: (id: string, workspaceId: string) => callHost('digitalEmployee:listOnlyCopies', { id, workspaceId }),
  cleanupWorktree: (id: string, workspaceId: string) =>
    callHost('digitalEmployee:cleanupWorktree', { id, workspaceId }),
  getPackageStatus: (workspaceId: string) => callHost('digitalEmployee:getPackageStatus', { workspaceId }, SILENT),
  listPackageSchemes: (workspaceId: string) => callHost('digitalEmployee:listPackageSchemes', { workspaceId }, SILENT),
  savePackageSchemes: (workspaceId: string, schemes: DeliveryScheme[]) =>
    callHost('digitalEmployee:savePackageSchemes', { workspaceId, schemes }),
  // Sends the id and also the complete scheme as the caller has it, so the host receives the
  // values as well as the reference.
  packageApp: (workspaceId: string, scheme: DeliveryScheme) =>
    callHost('digitalEmployee:packageApp', { workspaceId, schemeId: scheme.id, shown: scheme }),
  openPackageOutput: (workspaceId: string) => callHost('digitalEmployee:openPackageOutput', { workspaceId }),
  openPackageArtifact: (workspaceId: string) => callHost('digitalEmployee:openPackageArtifact', { workspaceId }),
};
