import { existsSync } from 'node:fs';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { runGit } from '../project/run-git.ts';

/** Deleting a large checkout takes a while. */
const REMOVAL_LIMIT_MS = 10 * 60_000;

/**
 * Removes an item's worktree and keeps its branch.
 * @param recheck Throws when the item was taken up again while git looked at the folder.
 */
export async function removeWorkItemWorktree(
  { worktreePath: path, workspacePathSnapshot: project }: WorkItem,
  recheck: () => void,
): Promise<{ removed: boolean; path: string }> {
  if (!path) throw new Error('WorkItem 没有绑定 Worktree');
  if (!project) throw new Error('WorkItem 缺少原始工作区路径');
  if (!existsSync(path)) return { removed: false, path };
  const changes = await runGit(path, ['status', '--porcelain']);
  if (changes !== '') throw new Error('Worktree 有未提交修改，请先处理后再清理');
  recheck();
  await runGit(project, ['worktree', 'remove', path], { timeoutMs: REMOVAL_LIMIT_MS });
  if (existsSync(path)) throw new Error(`Worktree 清理失败：${path}`);
  return { removed: true, path };
}
