/*
 * Derives the folder and branch of a work item's run from its record, and throws when the item or
 * its session has something else. The same inputs must give the same names each time, since the
 * check computes them anew. Changing how names are built would therefore make items with names
 * already recorded fail, except those that reuse a branch.
 */
import { join } from 'node:path';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { realPathOf } from '@velmor/shared/real-path';
import { employeeWorktreesFolder } from '../../agent-config/workspaces/employee-worktrees.ts';

const MAX_SLUG_LENGTH = 64;

/**
 * For id "A 1", source key "x/y#7" and execution 2 this gives "velmor/A-1-x-y-7-2".
 */
export function workItemBranchName(id: string, sourceKey: string, executionNumber: number): string {
  return `velmor/${workItemSlug(id)}-${workItemSlug(sourceKey)}${suffix(executionNumber)}`;
}

export function workItemWorktreePath(repo: string, id: string, executionNumber: number): string {
  return join(employeeWorktreesFolder(repo), workItemSlug(id) + suffix(executionNumber));
}

/** Where an item has to run, whatever its record and its session say. */
export function expectedWorktreeBinding(item: WorkItem): { worktreePath: string; branchName: string } {
  const { workspacePathSnapshot, id, sourceKey, executionNumber, detail } = item;
  if (!workspacePathSnapshot) throw new Error('WorkItem 缺少 workspacePathSnapshot');
  // In this mode the recorded values are themselves the expected ones, so the check mainly
  // concerns the session. An empty value falls back to the computed name.
  const reused = detail.executionBranchMode === 'reuse' ? item : undefined;
  return {
    worktreePath: reused?.worktreePath || workItemWorktreePath(workspacePathSnapshot, id, executionNumber ?? 1),
    branchName: reused?.branchName || workItemBranchName(id, sourceKey, executionNumber ?? 1),
  };
}

/** Throws when an item, or the session that works on it, has left the item's own worktree or branch. */
export function assertWorktreeBinding(
  item: WorkItem,
  sessionFolder?: string | null,
  sessionBranch?: string | null,
): void {
  const { worktreePath, branchName } = expectedWorktreeBinding(item);
  // Folders are compared after `realPathOf` on both sides, branches as plain text.
  const isExpectedFolder = (folder: string) => realPathOf(folder) === realPathOf(worktreePath);
  const refuse = (what: string, expected: string, actual: string | null): never => {
    throw new Error(`${what}: expected=${expected}, actual=${actual || '(empty)'}`);
  };
  if (!item.worktreePath || !isExpectedFolder(item.worktreePath)) {
    refuse('WorkItem Worktree 绑定异常', worktreePath, item.worktreePath);
  }
  if (item.branchName !== branchName) refuse('WorkItem Branch 绑定异常', branchName, item.branchName);
  // A session value that is missing or empty is passed over, whereas the item must have both of
  // its own.
  if (sessionFolder && !isExpectedFolder(sessionFolder)) refuse('Session 执行目录越界', worktreePath, sessionFolder);
  if (sessionBranch && sessionBranch !== branchName) refuse('Session 执行分支越界', branchName, sessionBranch);
}

/** The folder that a session says it runs in. */
export function requireSessionDirectory(folder: unknown): string {
  const directory = typeof folder === 'string' ? folder.trim() : '';
  if (!directory) throw new Error('Session 未返回实际执行目录，拒绝继续结算');
  return directory;
}

/**
 * `\w` covers only ASCII, so a text wholly in Chinese becomes "item". Different texts can share a
 * slug: "a/b" and "a b" both give "a-b".
 */
function workItemSlug(text: string): string {
  const slug = text.replace(/[^\w.-]+/g, '-').replace(/^-+|-+$/g, '');
  return slug.slice(0, MAX_SLUG_LENGTH) || 'item';
}

/**
 * Added after the slug is cut to its maximum length, so the number is never lost. Execution 1 adds
 * nothing, execution 2 adds "-2".
 */
function suffix(executionNumber: number): string {
  return executionNumber > 1 ? `-${executionNumber}` : '';
}
