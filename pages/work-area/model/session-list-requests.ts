import type { AgentSession } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { digitalEmployeeClient } from '../../digital-employee/model/digital-employee-client.ts';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { isRetriableSessionReadError } from '../../shell/agent-server/session-rules.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { diagnoseWorkspace } from '../../shell/host/workspace-host-client.ts';

/**
 * The sessions of digital employees' work items. They are requested by id, because they run in worktrees outside the
 * workspace's folder.
 */
export async function fetchBoundSessionIds(workspaceId: string, folder: string): Promise<string[]> {
  const { code, data, msg } = await digitalEmployeeClient.listSessionBindings(workspaceId, folder || undefined);
  if (code !== 0) {
    rendererLogger.warn('[SidebarSessions] digital employee session bindings unavailable', { workspaceId, error: msg });
    return [];
  }
  const { sessionIds } = fieldsOf(data);
  return Array.isArray(sessionIds) ? sessionIds.filter((id) => typeof id === 'string' && id.trim() !== '') : [];
}

interface SessionRead {
  workspaceId: string;
  folder: string;
  includeSessionIds: string[];
  signal: AbortSignal;
  /** The user has just chosen the workspace. */
  chosen: boolean;
}

/**
 * Reads the sessions of a workspace. A broken agent configuration makes this fail; if the host can repair it, the read
 * is repeated once.
 */
export async function fetchSessions(
  client: AgentServerClient,
  { workspaceId, folder, includeSessionIds, signal, chosen }: SessionRead,
): Promise<AgentSession[]> {
  const read = async () => (await client.listSessions(workspaceId, { roots: false, includeSessionIds, signal })).items;
  try {
    return await read();
  } catch (error) {
    if (!isRetriableSessionReadError(error) || !folder) throw error;
    if (!(await diagnoseWorkspace(folder, chosen))) throw error;
    return read();
  }
}
