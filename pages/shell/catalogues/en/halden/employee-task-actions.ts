/*
 * Names the actions on an employee's task and warns about files that would be lost with a
 * Worktree.
 */
import type { Translated } from '../../translated.ts';
import type { employeeTaskActions as zh } from '../../zh/halden/employee-task-actions.ts';

/**
 * The line break in onlyCopies starts the file list on its own line, if the display keeps line
 * breaks.
 */
export const employeeTaskActions: Translated<typeof zh> = {
  saveOnly: 'Save task',
  execute: 'Execute task',
  continue: 'Continue execution',
  retry: 'Retry delivery',
  reopen: 'Reopen task',
  ready: 'Mark ready',
  cancelTask: 'Cancel task',
  management: 'Task actions',
  taskExperience: 'Experience from this task',
  noExperience: 'No experience yet',
  description: 'Task description (optional)',
  onlyCopies: 'These files exist only in this Worktree and will be deleted with it:\n{{files}}',
};
