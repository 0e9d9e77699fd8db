/*
 * Gathers the MCP requests that the page sends to its host, each a thin wrapper that names an
 * action and shapes its parameters for callHost. The wrappers hand back the reply as it comes and
 * do not look at its code, so a refusal does not throw by itself. Passing the promise to dataOf
 * turns such a reply into either its data or an error.
 */
import type { ActionResult } from '@velmor/shared/action-message';
import type {
  ClassicMcpItem,
  FeishuAppCredentials,
  McpInputTarget,
  McpSource,
  StoredMcpEntry,
} from '@velmor/shared/actions/mcp';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';

type Entry = { name: string; config: StoredMcpEntry };

/** The host's MCP actions. Most are silent, because the MCP views show a refusal themselves. */
export const mcpClient = {
  listGlobalMcp: () => callHost('mcp:listGlobal', {}, SILENT),
  installGlobalMcp: (params: Entry) => callHost('mcp:installGlobal', params, SILENT),
  removeGlobalMcp: (params: { name: string }) => callHost('mcp:removeGlobal', params, SILENT),
  installWorkspaceMcp: (params: Entry & { workspacePath: string }) => callHost('mcp:installWorkspace', params, SILENT),
  removeWorkspaceMcp: (workspacePath: string, name: string) =>
    callHost('mcp:removeWorkspace', { workspacePath, name }, SILENT),
  listMcpConfigNames: (workspacePath: string) => callHost('mcp:listConfigNames', { workspacePath }, SILENT),

  // Sent without SILENT, unlike the calls around it.
  listPendingMcpEntries: (workspacePath: string, scope: McpSource) =>
    callHost('mcp:listPending', { workspacePath, scope }),
  dismissPendingMcpEntry: (params: { workspacePath: string; name: string; source: McpSource }) =>
    callHost('mcp:removePending', params, SILENT),

  listMcpMarket: (cursor?: string) => callHost('mcp:listMarket', { cursor }, SILENT),
  installMarketMcp: (slug: string, version: string) => callHost('mcp:installMarket', { slug, version }, SILENT),

  authorizeMcp: (target: McpInputTarget) => callHost('halden:mcpAuthorize', target, SILENT),
  // Sends just these two fields, so anything else in the target does not reach the host.
  cancelMcpAuthorize: ({ workspacePath, name }: McpInputTarget) =>
    callHost('halden:mcpAuthorizeCancel', { workspacePath, name }, SILENT),
  // The name comes first here but second in removeWorkspaceMcp; both are strings, so the compiler
  // will not notice a swap. Without a scope, the key is left out altogether instead of being sent
  // as undefined.
  revokeMcpAuth: (name: string, workspacePath: string, scope?: McpSource) =>
    callHost('halden:mcpRevoke', { name, workspacePath, ...(scope && { scope }) }, SILENT),

  listMcpInputs: (target: McpInputTarget) => callHost('mcp:listInputs', target, SILENT),
  // The values travel under their own key beside the target's fields, so an input's name cannot
  // collide with one of them.
  saveMcpInputs: (target: McpInputTarget, values: Record<string, string>) =>
    callHost('mcp:saveInputs', { ...target, values }, SILENT),
  clearMcpInputs: (target: McpInputTarget) => callHost('mcp:clearInputs', target, SILENT),
  applyMcpInputs: (target: McpInputTarget) => callHost('mcp:applyInputs', target, SILENT),

  connectMcpCli: (name: string, credentials?: FeishuAppCredentials) =>
    callHost('mcp:connectCli', { name, credentials }, SILENT),
  getMcpCliState: () => callHost('mcp:cliState', {}, SILENT),
  // Carries no name, although connecting does.
  cancelMcpCli: () => callHost('mcp:cancelCli', {}, SILENT),
  disconnectMcpCli: (name: string) => callHost('mcp:disconnectCli', { name }, SILENT),

  // The chat mode's market.
  fetchMyMcpList: () => callHost('getMyMcpList'),
  installMyMcp: (item: ClassicMcpItem) => callHost('installMcp', item),
  removeMyMcp: (item: ClassicMcpItem) => callHost('removeMcp', item),
  fetchMcpSetting: () => callHost('getMcpSetting'),
  // Has no mcpId, in contrast to updateMyMcp: the one status is meant for the whole list.
  updateAllMyMcp: (params: { status: boolean }) => callHost('updateAllMcp', params),
  updateMyMcp: (params: { mcpId: string; status: boolean }) => callHost('updateMcp', params),
};

/**
 * The data of a successful reply. For a refusal, throws an error with the host's message, or `fallback` without one.
 */
export async function dataOf<Reply extends ActionResult<unknown>>(
  request: Promise<Reply>,
  fallback = '',
): Promise<Reply['data']> {
  // A rejected request passes through with its own error; the fallback is used just for a reply
  // whose code is not 0 and whose message is missing or empty.
  const { code, data, msg } = await request;
  if (code !== 0) throw new Error(msg || fallback);
  return data;
}
