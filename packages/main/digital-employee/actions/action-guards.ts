/*
 * Turns the unchecked workspace and work item ids of an action into the records they name, or
 * throws an error. The stricter workspace guards build on `requireWorkspace`, so an empty or
 * unknown id fails there before the kind of workspace is judged. Work items take a separate path:
 * they are found by id and then compared with the workspace that the caller claims.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { isGitRepositoryRoot } from '../project/repository-root.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';

export interface GuardedWorkspace {
  id: string;
  path: string;
  workspaceType: string;
}

export const NO_GIT_PROJECT = '当前工作区不是 Git 项目，无法使用 Worktree 工具';
export const ONLY_LOCAL = '当前数字员工仅支持本地工作区执行';
export const FOREIGN_ITEM = '无权访问其他工作区的任务';

interface Needs {
  workspaces: () => Pick<WorkspaceState, 'getWorkspace'>;
  getWorkItemStore: () => WorkItemStore;
}

/**
 * Checks the parameters of an action and finds the records that they name. Every refusal has a message for the user.
 */
export class ActionGuards {
  constructor(private readonly needs: Needs) {}

  requireWorkspace(workspaceId: unknown): GuardedWorkspace {
    const id = trimmedText(workspaceId);
    if (!id) throw new Error('workspaceId 不能为空');
    const workspace = this.needs.workspaces().getWorkspace(id);
    if (!workspace) throw new Error('工作区不存在');
    // The id is the trimmed one. A record without a type counts as local and so passes
    // `requireLocalWorkspace`.
    return { id, path: workspace.path, workspaceType: workspace.workspaceType || 'local' };
  }

  requireLocalWorkspace(workspaceId: unknown): GuardedWorkspace {
    const workspace = this.requireWorkspace(workspaceId);
    if (workspace.workspaceType !== 'local') throw new Error(ONLY_LOCAL);
    return workspace;
  }

  requireGitWorkspace(workspaceId: unknown): GuardedWorkspace {
    const workspace = this.requireWorkspace(workspaceId);
    if (!isGitWorkspace(workspace)) throw new Error(NO_GIT_PROJECT);
    return workspace;
  }

  /**
   * Only compares ids and does not look up the workspace itself. A caller that depends on its path
   * or type must call a workspace guard too.
   */
  requireOwnedWorkItem(itemId: unknown, workspaceId: unknown): { id: string; item: WorkItem } {
    const [id, owner] = [trimmedText(itemId), trimmedText(workspaceId)];
    if (!id || !owner) throw new Error('id/workspaceId 不能为空');
    const item = this.needs.getWorkItemStore().findById(id);
    if (!item) throw new Error('WorkItem 不存在');
    if (item.workspaceId !== owner) throw new Error(FOREIGN_ITEM);
    return { id, item };
  }
}

export function isGitWorkspace({ workspaceType, path }: GuardedWorkspace): boolean {
  // The type is tested first, so the path of a workspace that is not local is not examined for
  // git.
  return workspaceType === 'local' && isGitRepositoryRoot(path);
}
