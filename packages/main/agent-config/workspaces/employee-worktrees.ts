import { join } from 'node:path';

/** The folder in which a project's digital employees work, each in a worktree of its own. */
export function employeeWorktreesFolder(project: string): string {
  return join(project, '.velmor', 'worktrees');
}
