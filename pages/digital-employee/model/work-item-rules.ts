import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

const DEFAULT_EMPLOYEE_ID = 'software-bug-fixer';

/** The employee that an item belongs to. Items of older versions name it only in their detail. */
export function workItemEmployeeId({ employeeId, detail }: Pick<WorkItem, 'employeeId' | 'detail'>): string {
  const { employeeContext, employeeInstanceId } = detail ?? {};
  return (
    employeeId ??
    employeeContext?.instance?.id ??
    employeeInstanceId ??
    employeeContext?.employee?.id ??
    DEFAULT_EMPLOYEE_ID
  );
}
