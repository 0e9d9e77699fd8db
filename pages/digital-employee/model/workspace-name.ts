import type { Workspace } from '../../work-area/model/workspace.ts';

/** "" for a workspace without any name. */
export function workspaceName(workspace: Pick<Workspace, 'displayName' | 'name' | 'path'> | undefined): string {
  return workspace?.displayName || workspace?.name || workspace?.path || '';
}
