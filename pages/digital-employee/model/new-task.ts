/*
 * Defines the form of a new task, its empty state, the employees who can take it and its
 * conversion into the input of `createWorkItem`. The form keeps texts as typed, and trimming
 * happens only in the conversion.
 */
import type { DigitalEmployeeActions } from '@velmor/shared/actions/digital-employee';
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';

/** The form of a new task. Empty texts stand for what is not chosen yet. */
export interface NewTaskDraft {
  workspaceId: string;
  employeeId: string;
  title: string;
  description: string;
  deliveryMode: DeliveryMode;
  regressionCommand: string;
  regressionWorkingDirectory: string;
}

export const EMPTY_TASK: NewTaskDraft = {
  workspaceId: '',
  employeeId: '',
  title: '',
  description: '',
  deliveryMode: 'AUTO',
  regressionCommand: '',
  regressionWorkingDirectory: '',
};

export function assignableEmployees(employees: readonly EmployeeRecord[], workspaceId: string): EmployeeRecord[] {
  // An employee must be both enabled and bound to this workspace. With the empty workspace id of a
  // new form, the list is normally empty.
  return employees.filter(({ enabled, workspaceIds }) => enabled && workspaceIds.includes(workspaceId));
}

export function workItemInputOf(
  draft: NewTaskDraft,
): DigitalEmployeeActions['digitalEmployee:createWorkItem']['params']['input'] {
  // The command decides whether `detail` is sent: " npm test " with a blank directory gives "npm
  // test" in ".", while a directory without a command is dropped.
  const regressionCommand = draft.regressionCommand.trim();
  const regressionWorkingDirectory = draft.regressionWorkingDirectory.trim() || '.';
  return {
    workspaceId: draft.workspaceId,
    employeeId: draft.employeeId,
    title: draft.title.trim(),
    description: draft.description.trim() || null,
    type: 'bug',
    // The host gives the item the workspace's next key.
    sourceKey: '',
    deliveryMode: draft.deliveryMode,
    sourceType: 'manual',
    ...(regressionCommand && { detail: { regressionCommand, regressionWorkingDirectory } }),
  };
}
