import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

/** The folder that an item runs in: its worktree, or outside git the workspace folder. */
export function executionDirectory(item: WorkItem): string | undefined {
  return item.worktreePath || item.executionWorkspaceId || item.workspacePathSnapshot || undefined;
}
