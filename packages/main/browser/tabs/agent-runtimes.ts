import { join } from 'node:path';
import { employeeWorktreesFolder } from '../../agent-config/workspaces/employee-worktrees.ts';
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { namesIn } from '../../core/base/names-in.ts';
import { browserRuntimeId } from './runtime-id.ts';
import type { BrowserRuntime, BrowserRuntimeRegistry } from './runtime-registry.ts';

/** How many results of digital employees wait for their user. Each keeps a page running. */
const MAX_UNSEEN_RESULTS = 8;

/** The agent also browses where no page has been: in the workspace of a scheduled job, in a digital employee's worktree. */
export function agentRuntimes(
  registry: BrowserRuntimeRegistry,
  workspaces: () => Pick<WorkspaceState, 'listWorkspaces'>,
): Pick<BrowserRuntimeRegistry, 'get'> {
  /** Every work item has a worktree. Without this, each would keep its last pages until the program ends. */
  const closeOldPages = (): void => {
    for (const { viewManager } of registry.list()) viewManager.closeForgottenWork();
    const projects = new Set(
      workspaces()
        .listWorkspaces()
        .map(({ path }) => path && browserRuntimeId(path)),
    );
    const unseen = registry
      .list()
      .filter(({ runtimeId }) => !projects.has(runtimeId))
      .flatMap(({ viewManager }) => viewManager.unseenResults().map((tabId) => ({ viewManager, tabId })));
    for (const { viewManager, tabId } of unseen.slice(0, -MAX_UNSEEN_RESULTS)) {
      viewManager.closeTab(tabId, { autoActivate: false });
    }
  };
  const open = (runtimeId: string): BrowserRuntime | null => {
    for (const { id, path } of workspaces().listWorkspaces()) {
      const folder = foldersOf(path).find((each) => browserRuntimeId(each) === runtimeId);
      if (!folder) continue;
      closeOldPages();
      return registry.ensure(folder, id);
    }
    return null;
  };
  return { get: (runtimeId) => registry.get(runtimeId) ?? open(runtimeId) };
}

function foldersOf(workspace: string): string[] {
  if (!workspace) return [];
  const worktrees = employeeWorktreesFolder(workspace);
  return [workspace, ...namesIn(worktrees).map((name) => join(worktrees, name))];
}
