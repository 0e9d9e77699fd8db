import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import type { HaldenService } from '../service/halden-service.ts';

export type AwayFolderOf = (path: string) => Promise<string | null>;

/**
 * The folder of the workspace that a path belongs to, if that folder is away. A file or folder that is created there then
 * would be in the way of the folder when it comes back.
 */
export function awayFolders(
  workspaces: () => Pick<WorkspaceState, 'listWorkspaces'>,
  service: Pick<HaldenService, 'isAway' | 'waitForReady'>,
): AwayFolderOf {
  return async (path) => {
    // A server that cannot start has nothing to say about drives.
    await service.waitForReady().catch(() => null);
    const holders = workspaces()
      .listWorkspaces()
      .filter((workspace) => workspace.path && pathInside(workspace.path, path) !== null);
    return holders.find((workspace) => service.isAway(workspace.path))?.path ?? null;
  };
}
