import type { ListedWorkspace } from '@velmor/shared/actions/workspace';
import type { ServerWorkspace } from '../../shell/agent-server/server-replies.ts';

/** The agent server's workspace item, completed with the host's record of the same id. */
export type Workspace = ServerWorkspace &
  Pick<
    ListedWorkspace,
    'isNew' | 'presetVersion' | 'presetResourceHash' | 'presetLastPromptedVersion' | 'pinnedSessions'
  >;

/** The result of the sidebar's connection test. */
export interface WorkspaceConnectionState {
  status: 'connecting' | 'connected' | 'error';
  checkedAt?: number;
  message?: string;
}

/** "" for a workspace without a folder. */
export function workspaceFolder(workspace: Pick<Workspace, 'path' | 'directory'> | null | undefined): string {
  return workspace?.path?.trim() || workspace?.directory?.trim() || '';
}
