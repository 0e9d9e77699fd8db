import { join } from 'node:path';
import { EMPLOYEE_WORKTREES } from '@velmor/shared/digital-employee/worktrees';

/** The folder in which a project's digital employees work, each in a worktree of its own. */
export function employeeWorktreesFolder(project: string): string {
  return join(project, EMPLOYEE_WORKTREES);
}
