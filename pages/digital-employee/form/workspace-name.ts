import type { ServerWorkspace } from '../../shell/agent-server/server-replies.ts';
import { isDefaultTaskWorkspace } from '../../work-area/model/workspace-labels.ts';

/** The name that the sidebar shows too. "" for a workspace without any name. */
export function workspaceName(
  workspace: Pick<ServerWorkspace, 'displayName' | 'name' | 'path'> | undefined,
  t: (key: 'sidebar.conversation') => string,
): string {
  if (workspace && isDefaultTaskWorkspace(workspace)) return t('sidebar.conversation');
  return workspace?.displayName || workspace?.name || workspace?.path || '';
}
