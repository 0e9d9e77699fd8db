import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { browserRuntimeId } from './runtime-id.ts';
import type { BrowserRuntimeRegistry } from './runtime-registry.ts';

/** The agent also browses in a workspace that no page has opened yet, as a scheduled job does. */
export function agentRuntimes(
  registry: BrowserRuntimeRegistry,
  workspaces: () => Pick<WorkspaceState, 'listWorkspaces'>,
): Pick<BrowserRuntimeRegistry, 'get'> {
  const openListed = (runtimeId: string) => {
    const listed = workspaces().listWorkspaces();
    const workspace = listed.find(({ path }) => path && browserRuntimeId(path) === runtimeId);
    return workspace ? registry.ensure(workspace.path, workspace.id) : null;
  };
  return { get: (runtimeId) => registry.get(runtimeId) ?? openListed(runtimeId) };
}
