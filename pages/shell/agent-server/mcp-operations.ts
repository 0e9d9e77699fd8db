/*
 * Offers the agent server's routes for a workspace's MCP servers as functions bound to one
 * ServerConnection. `route` percent-encodes workspace ids and server names, so a slash in a name
 * cannot start a new path segment. The functions hand back the server's promise as it is, except
 * reconnectMcp, which chains two requests and turns a negative reply into a translated error.
 */
import { i18n } from '../base/translation.ts';
import { directoryHeader } from './http-request.ts';
import { route, type ServerConnection } from './server-connection.ts';
import type { McpServerInfo, McpServerStatus } from './server-replies.ts';

export const mcpOperations = (server: ServerConnection) => ({
  listMcp: (ws: string) => server.get<{ items: McpServerInfo[] }>(route`/workspace/${ws}/mcp`),
  listMcpStatus: (ws: string, directory?: string) =>
    server.get<{ data: McpServerStatus[] }>(route`/workspace/${ws}/zarn2/api/mcp`, {
      headers: directoryHeader(directory),
    }),
  listMcpToolIds: (ws: string, name: string, directory?: string) =>
    server.post<{ output?: { tools?: string[] } }>(
      route`/workspace/${ws}/zarn2/api/rpc/halden.mcp-readiness/catalog`,
      { input: { server: name } },
      { headers: directoryHeader(directory) },
    ),

  /**
   * Connects, then waits until the server's tools are listed.
   * @param shown The entry as the user saw it. One that has changed since is not connected.
   */
  async reconnectMcp(ws: string, name: string, shown?: McpServerInfo['config']): Promise<true> {
    // Without `shown` the body stays undefined. This limit covers the connect alone: with the 35 s
    // below, a call can take about 125 s before it fails.
    const connected = await server.post(route`/workspace/${ws}/zarn2/mcp/${name}/connect`, shown && { config: shown }, {
      timeoutMs: 90_000,
    });
    if (!connected) throw new Error(i18n.t('halden.mcp.notConnected'));
    const readiness = await server.post<{ output?: { ready?: boolean } } | null>(
      route`/workspace/${ws}/zarn2/api/rpc/halden.mcp-readiness/waitForTools`,
      { input: { server: name } },
      { timeoutMs: 35_000 },
    );
    // A null reply, a missing output and `ready: false` all end here, so the caller gets true or a
    // rejection.
    if (readiness?.output?.ready !== true) throw new Error(i18n.t('halden.mcp.notReady'));
    return true;
  },
  disconnectMcp: (ws: string, name: string) => server.post(route`/workspace/${ws}/zarn2/mcp/${name}/disconnect`),
  addMcp: (ws: string, body: unknown) => server.post(route`/workspace/${ws}/mcp`, body),
  removeMcp: (ws: string, name: string) => server.send('DELETE', route`/workspace/${ws}/mcp/${name}`),
  logoutMcpAuth: (ws: string, name: string) => server.send('DELETE', route`/workspace/${ws}/mcp/${name}/auth`),
});
