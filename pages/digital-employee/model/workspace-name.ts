import type { ServerWorkspace } from '../../shell/agent-server/server-replies.ts';

/** "" for a workspace without any name. */
export function workspaceName(workspace: Pick<ServerWorkspace, 'displayName' | 'name' | 'path'> | undefined): string {
  return workspace?.displayName || workspace?.name || workspace?.path || '';
}
