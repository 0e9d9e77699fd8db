import type { McpConfigNames } from '@velmor/shared/actions/mcp';
import { useCallback } from 'react';
import { isServerUnavailable } from '../../../shell/agent-server/api-error.ts';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';
import { ensureHaldenStarted } from '../../../shell/host/workspace-host-client.ts';
import { mcpClient } from '../../model/mcp/mcp-client.ts';
import { useMcpWorkspace } from '../entries/use-mcp-workspace.ts';
import { useReloadable } from '../entries/use-reloadable.ts';

interface Listing {
  items: McpServerInfo[];
  names: McpConfigNames;
  /** The servers can be shown although the configuration files could not be read. */
  namesError?: string;
}

const NOTHING: Listing = { items: [], names: { workspace: [], global: [] } };

/** The servers that the selected workspace has loaded, and the names in its two configuration files. */
export function useLoadedMcps(wanted = true) {
  const { client, workspaceId, workspacePath, isLocal } = useMcpWorkspace();
  const load = useCallback(async (): Promise<Listing> => {
    if (!client || !wanted) return NOTHING;
    const listServers = () => client.listMcp(workspaceId);
    const [{ items = [] }, names] = await Promise.all([
      listServers().catch(async (error) => {
        if (!isServerUnavailable(error)) throw error;
        // The server restarts after a repair. Wait for it, so that no error is shown meanwhile.
        await ensureHaldenStarted();
        return listServers();
      }),
      isLocal ? mcpClient.listMcpConfigNames(workspacePath) : undefined,
    ]);
    const namesError = names && names.code !== 0 ? names.msg || 'Load failed' : undefined;
    return { items, names: names?.data ?? NOTHING.names, namesError };
  }, [client, workspaceId, workspacePath, isLocal, wanted]);
  const { data, loading, error, reload } = useReloadable(load, NOTHING);
  return { items: data.items, names: data.names, loading, error: error || data.namesError, reload };
}
