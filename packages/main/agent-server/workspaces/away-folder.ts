import { isFolder } from '../../agent-config/workspaces/workspace-folder.ts';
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
  service: Pick<HaldenService, 'lacksDrive'>,
): AwayFolderOf {
  return async (path) => {
    const holders = workspaces()
      .listWorkspaces()
      .filter((workspace) => workspace.path && pathInside(workspace.path, path) !== null);
    for (const { id, path: folder } of holders) {
      // Only the server remembers drives. Without one, a folder that exists counts as the workspace.
      if (!isFolder(folder) || (await service.lacksDrive(id).catch(() => false))) return folder;
    }
    return null;
  };
}
