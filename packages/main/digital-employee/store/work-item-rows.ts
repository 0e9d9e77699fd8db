/*
 * Turns database rows into the objects that the rest of the program uses, and derives reduced or
 * combined forms of these. Items and executions share the columns of a run, which `runStateOf`
 * reads for both. `itemInExecution` lays an execution over its item to show a past run, while
 * `workItemRowOf` and `withoutSkills` cut a detail down. Values of an unexpected type do not
 * throw: they become an empty text, null or an empty detail.
 */
import type {
  WorkItem,
  WorkItemDetail,
  WorkItemEvent,
  WorkItemExecution,
  WorkItemRow,
  WorkItemStatus,
} from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { jsonOf } from '../../core/base/json-texts.ts';
import { DEFAULT_ROLE_ID } from '../skills/role-catalogue.ts';
import type { Row } from './connection.ts';
import { readEventPayload } from './event-payload-limit.ts';

/** Converts the row of an item, which may be joined with the row of its current execution. */
export function workItemOf(row: Row): WorkItem {
  // The execution number, the source and target branch and the reopen reason are columns of the
  // executions table, so they are null unless the row was joined. The result stands for the
  // current execution. `itemInExecution` changes that for another one.
  return {
    ...runStateOf(row),
    id: text(row.id),
    workspaceId: text(row.workspace_id),
    workspacePathSnapshot: textOrNull(row.workspace_path_snapshot),
    employeeId: textOrNull(row.employee_id) ?? DEFAULT_ROLE_ID,
    type: text(row.type),
    sourceType: text(row.source_type),
    sourceKey: text(row.source_key),
    title: text(row.title),
    description: textOrNull(row.description),
    priority: textOrNull(row.priority),
    // The store is the only writer of these columns.
    deliveryMode: (textOrNull(row.delivery_mode) ?? 'AUTO') as WorkItem['deliveryMode'],
    detail: detailOf(row),
    status: text(row.status) as WorkItemStatus,
    executionWorkspaceId: textOrNull(row.execution_workspace_id),
    createdAt: text(row.created_at),
    updatedAt: text(row.updated_at),
    completedAt: textOrNull(row.completed_at),
    archivedAt: textOrNull(row.archived_at),
    currentExecutionId: textOrNull(row.current_execution_id),
    executionNumber: typeof row.execution_number === 'number' ? row.execution_number : null,
    sourceBranch: textOrNull(row.source_branch),
    targetBranch: textOrNull(row.target_branch),
    reopenReason: textOrNull(row.reopen_reason),
    sessionExecutionId: textOrNull(row.current_execution_id),
    isCurrentExecution: true,
  };
}

export function workItemRowOf(item: WorkItemRow): WorkItemRow {
  // Of the detail, just the name of the employee instance survives. Without one the detail is {},
  // with no empty context around it.
  const { id, workspaceId, employeeId, sourceKey, title, status, rootSessionId, createdAt, updatedAt, detail } = item;
  const name = detail.employeeContext?.instance?.name;
  const shown = name === undefined ? {} : { employeeContext: { instance: { name } } };
  return { id, workspaceId, employeeId, sourceKey, title, status, rootSessionId, createdAt, updatedAt, detail: shown };
}

export function executionOf(row: Row): WorkItemExecution {
  // `execution_number` is NOT NULL in its table, so `Number` gets a value. A row without that
  // column would give NaN here, where `workItemOf` gives null.
  return {
    ...runStateOf(row),
    id: text(row.id),
    workItemId: text(row.work_item_id),
    executionNumber: Number(row.execution_number),
    status: text(row.status) as WorkItemStatus,
    sourceBranch: textOrNull(row.source_branch),
    targetBranch: textOrNull(row.target_branch),
    baseCommitSha: textOrNull(row.base_commit_sha),
    reopenReason: textOrNull(row.reopen_reason),
    detail: detailOf(row),
    createdAt: text(row.created_at),
    updatedAt: text(row.updated_at),
    completedAt: textOrNull(row.completed_at),
  };
}

/** The item as it was in one of its executions, which may be a past one. */
export function itemInExecution(item: WorkItem, execution: WorkItemExecution): WorkItem {
  // The fields taken out would replace the item's own id and times or do not belong to an item.
  // The others win over the item's: status, detail, branches, error. Item a with current execution
  // e2, shown in e1, keeps the id a and gets `sessionExecutionId` e1 and `isCurrentExecution`
  // false.
  const { id, workItemId, createdAt, updatedAt, baseCommitSha, ...shown } = execution;
  return { ...item, ...shown, sessionExecutionId: id, isCurrentExecution: id === item.currentExecutionId };
}

/** For the pages, which never read an employee's skills. These may have megabytes, and some pages ask every few seconds. */
export function withoutSkills<Shown extends { detail: WorkItemDetail }>(shown: Shown): Shown {
  const { experienceSkill, employeeContext, ...detail } = shown.detail;
  // A detail without a context stays without one.
  if (!employeeContext) return { ...shown, detail };
  const { workflowSkill, ...context } = employeeContext;
  // The lists are emptied, not left out, so a reader can still loop over them. Copies are changed,
  // never the object that was passed in.
  return { ...shown, detail: { ...detail, employeeContext: { ...context, skills: [], projectSkills: [] } } };
}

export function eventOf(row: Row): WorkItemEvent {
  return {
    id: text(row.id),
    workspaceId: text(row.workspace_id),
    workItemId: text(row.work_item_id),
    eventType: text(row.event_type),
    actorType: text(row.actor_type) as WorkItemEvent['actorType'],
    actorId: textOrNull(row.actor_id),
    fromStatus: textOrNull(row.from_status),
    toStatus: textOrNull(row.to_status),
    payload: readEventPayload(text(row.payload_json)),
    requestId: textOrNull(row.request_id),
    createdAt: text(row.created_at),
    executionId: textOrNull(row.execution_id),
  };
}

/**
 * Both tables name these columns alike. A new column of this kind has to be in both, or it reads
 * as null for one of them.
 */
function runStateOf(row: Row) {
  return {
    rootSessionId: textOrNull(row.root_session_id),
    worktreePath: textOrNull(row.worktree_path),
    branchName: textOrNull(row.branch_name),
    latestCommitSha: textOrNull(row.latest_commit_sha),
    mrId: textOrNull(row.mr_id),
    mrUrl: textOrNull(row.mr_url),
    mrStatus: textOrNull(row.mr_status),
    pipelineStatus: textOrNull(row.pipeline_status),
    reviewStatus: textOrNull(row.review_status),
    error: textOrNull(row.error),
  };
}

/** A damaged detail reads as an empty one. */
function detailOf(row: Row): WorkItemDetail {
  return fieldsOf(jsonOf(text(row.detail_json)));
}

/**
 * For columns that are NOT NULL. Null and numbers also give '', so a numeric column must not be
 * read with this.
 */
function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/**
 * Keeps an empty text as '', so '' and null remain different for the caller.
 */
export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
