/*
 * Builds work items, events and a listing answer for tests. Each builder fills in complete
 * defaults, so a test names only the fields it is about.
 */
import type { WorkItem, WorkItemEvent } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { success } from '../../../shell/testing/test-host.ts';

/** An item that was created and never run. */
export function workItem(changes: Partial<WorkItem> = {}): WorkItem {
  // The changes are spread last and replace whole fields: a detail passed in takes the place of
  // the empty one and is not merged with it.
  return {
    id: 'item',
    workspaceId: 'ws',
    workspacePathSnapshot: '/project',
    employeeId: 'software-bug-fixer',
    type: 'bug',
    sourceType: 'manual',
    sourceKey: 'BUG-001',
    title: '缺少合计行',
    description: null,
    priority: null,
    deliveryMode: 'AUTO',
    detail: {},
    status: 'NEW',
    executionWorkspaceId: null,
    rootSessionId: null,
    worktreePath: null,
    branchName: null,
    latestCommitSha: null,
    mrId: null,
    mrUrl: null,
    mrStatus: null,
    pipelineStatus: null,
    reviewStatus: null,
    error: null,
    createdAt: '2026-03-02T01:02:03.000Z',
    updatedAt: '2026-03-02T01:02:03.000Z',
    completedAt: null,
    archivedAt: null,
    currentExecutionId: null,
    executionNumber: null,
    sourceBranch: null,
    targetBranch: null,
    reopenReason: null,
    sessionExecutionId: null,
    isCurrentExecution: true,
    ...changes,
  };
}

/**
 * Shared by all tests that use the same instance of this module, so ids stay unique but their
 * numbers depend on earlier calls.
 */
let lastEvent = 0;

/**
 * The first call yields event-1, the next event-2, unless changes contains an id. The counter
 * advances even then.
 */
export function workItemEvent(eventType: string, changes: Partial<WorkItemEvent> = {}): WorkItemEvent {
  return {
    id: `event-${++lastEvent}`,
    workspaceId: 'ws',
    workItemId: 'item',
    eventType,
    actorType: 'system',
    actorId: null,
    fromStatus: null,
    toStatus: null,
    payload: {},
    requestId: null,
    createdAt: '2026-03-02T01:02:03.000Z',
    executionId: null,
    ...changes,
  };
}

/** A host's answer to "digitalEmployee:listWorkItems" with these items, of which the page may want one whole. */
export function listingOf(items: { id: string }[], params: unknown) {
  // openItem is undefined when no item has the requested id.
  return success({ items, openItem: items.find(({ id }) => id === fieldsOf(params).openId) });
}
