/** The folder in a project in which its digital employees work, each task in a worktree of its own. */
export const EMPLOYEE_WORKTREES = '.velmor/worktrees';
