/*
 * Decides whether a work item may go from one status to another by looking the pair up in a fixed
 * table. `canTransition` answers with a boolean, and `assertTransition` turns a refusal into an
 * exception that names both statuses.
 */
import type { WorkItemStatus } from '@velmor/shared/digital-employee/work-item';

/** The statuses that may follow each status. Staying in the same one is always allowed. */
const WorkItemTransitions: Record<WorkItemStatus, readonly WorkItemStatus[]> = {
  NEW: ['READY', 'RUNNING', 'CANCELLED'],
  READY: ['RUNNING', 'CANCELLED'],
  RUNNING: ['SETTLING', 'BLOCKED', 'CANCELLED'],
  SETTLING: ['MR_PENDING', 'REVIEW_REQUIRED', 'COMPLETED', 'BLOCKED'],
  MR_PENDING: ['REVIEW_REQUIRED', 'MERGED', 'CLOSED', 'BLOCKED'],
  REVIEW_REQUIRED: ['RUNNING', 'MERGED', 'VERIFYING', 'CLOSED', 'BLOCKED'],
  MERGED: ['VERIFYING', 'CLOSED'],
  VERIFYING: ['COMPLETED', 'BLOCKED'],
  COMPLETED: ['RUNNING'],
  CLOSED: [],
  BLOCKED: ['READY', 'RUNNING', 'SETTLING', 'VERIFYING', 'CANCELLED'],
  CANCELLED: [],
};

export function canTransition(from: string, to: string): boolean {
  // Comes before the lookup, so CLOSED to CLOSED passes although its list is empty.
  if (from === to) return true;
  // An unknown `from` matches no entry, which leaves `next` undefined and makes the answer false.
  const next = Object.entries(WorkItemTransitions).find(([status]) => status === from)?.[1];
  return next?.some((status) => status === to) ?? false;
}

export function assertTransition(from: string, to: string): void {
  if (!canTransition(from, to)) throw new Error(`非法 WorkItem 状态迁移: ${from} -> ${to}`);
}
