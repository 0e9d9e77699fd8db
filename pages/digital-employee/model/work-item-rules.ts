import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import {
  canCancelWorkItem,
  canReopenWorkItem,
  FINISHED_STATUSES,
  type WorkItem,
  type WorkItemRow,
} from '@velmor/shared/digital-employee/work-item';
import { textOrNone } from '../../shell/base/text-values.ts';

const DEFAULT_EMPLOYEE_ID = 'software-bug-fixer';

/**
 * The actions that the user can start for an item, in the order of the buttons. Their names are also the keys of their
 * texts.
 */
export type WorkItemAction = 'execute' | 'continue' | 'retry' | 'reopen' | 'ready' | 'cancelTask';

/** The employee that an item belongs to. Items of older versions name it only in their detail. */
export function workItemEmployeeId({ employeeId, detail }: Pick<WorkItemRow, 'employeeId' | 'detail'>): string {
  const { employeeContext, employeeInstanceId } = detail ?? {};
  return (
    employeeId ??
    employeeContext?.instance?.id ??
    employeeInstanceId ??
    employeeContext?.employee?.id ??
    DEFAULT_EMPLOYEE_ID
  );
}

/** The employee's name, also if it is no longer listed. Undefined when the item does not contain it either. */
export function workItemEmployeeName(item: WorkItemRow, employees: readonly EmployeeRecord[]): string | undefined {
  const id = workItemEmployeeId(item);
  return employees.find((employee) => employee.id === id)?.name ?? item.detail?.employeeContext?.instance?.name;
}

/** An empty employee or status matches all items. */
export function filterWorkItems(items: readonly WorkItemRow[], employeeId: string, status: string): WorkItemRow[] {
  return items.filter(
    (item) => (!employeeId || workItemEmployeeId(item) === employeeId) && (!status || item.status === status),
  );
}

/** @param isSessionDeleted Whether the user has deleted the session in which a reviewed item would be changed. */
export function workItemActions(item: WorkItem, gitRepository: boolean, isSessionDeleted = false): WorkItemAction[] {
  const { status, rootSessionId } = item;
  const offered: Record<WorkItemAction, boolean> = {
    // Also possible after a start that failed before its session was created: the next start continues that execution.
    execute: (status === 'NEW' || status === 'READY') && !rootSessionId,
    continue: status === 'BLOCKED' || (status === 'REVIEW_REQUIRED' && isSessionDeleted),
    retry: gitRepository && status === 'MR_PENDING',
    reopen: gitRepository && canReopenWorkItem(item),
    ready: canCancelWorkItem(item) && status === 'NEW',
    cancelTask: canCancelWorkItem(item),
  };
  return (Object.keys(offered) as WorkItemAction[]).filter((action) => offered[action]);
}

export function canDeleteWorkItem(item: WorkItem): boolean {
  return (item.status === 'NEW' || hasEnded(item)) && !item.worktreePath;
}

export function canCleanWorktree(item: WorkItem): boolean {
  return hasEnded(item) && Boolean(item.worktreePath);
}

/** Whether the log of the item's feedback has been downloaded. */
export function hasCachedFeedbackLog(item: WorkItem | null | undefined): boolean {
  const { fileKey, feedbackLogFileKey, feedbackLogPath } = item?.detail ?? {};
  return Boolean(textOrNone(fileKey) && feedbackLogFileKey === fileKey && textOrNone(feedbackLogPath));
}

export function hasEnded({ status }: Pick<WorkItem, 'status'>): boolean {
  return FINISHED_STATUSES.includes(status);
}
