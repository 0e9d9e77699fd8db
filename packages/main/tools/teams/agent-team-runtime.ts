import type { StoredMcpEntry } from '@velmor/shared/actions/mcp';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { envReferencesIn, isMcpInput, replaceEnvReferences } from '@velmor/shared/mcp-variables';
import {
  directoryHeader,
  isConfigInvalid,
  requestServer,
  route,
  type ServerAccess,
  sendRepaired,
} from '../../agent-server/service/server-request.ts';
import { HaldenNotReadyError, type SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { RUNTIME } from './package-mcp.ts';
import { canonicalJson } from './package-rules.ts';

/** The first start of an MCP server may download it. */
const MCP_SETUP_TIMEOUT_MS = 75_000;
const MCP_STATUS_TIMEOUT_MS = 15_000;

/** The folder of one version of a team, in the cache of any user. */
const VERSION_FOLDER = /\/[^"]*\/agent-teams\/teams\/([^/"]+)\/[0-9a-f]{64}\/package\//g;

/** The functions of the agent server that a team needs. */
export interface AgentTeamRuntime {
  /**
   * Gives the workspace this MCP entry, connected. One of that name is never switched on, and is overwritten only when
   * it equals one of `replaceable`, in which "{node}" stands for any program. The cache of the teams may be elsewhere: a
   * cloned project brings the entry of its first user.
   */
  ensureMcp(
    workspaceId: string,
    workspacePath: string,
    name: string,
    entry: StoredMcpEntry,
    replaceable: StoredMcpEntry[],
  ): Promise<void>;
  ensureAgent(workspaceId: string, workspacePath: string, agentId: string): Promise<void>;
  createSession(
    workspaceId: string,
    title: string,
    directory: string,
    source: string,
    permission: PermissionRule[],
  ): Promise<AgentSession>;
  sendPrompt(
    workspaceId: string,
    sessionId: string,
    text: string,
    to: { directory: string; agent: string },
  ): Promise<void>;
  mcpStatus(workspaceId: string, workspacePath: string): Promise<{ name: unknown; status: unknown }[]>;
}

interface TeamServer {
  getServiceInfo(): ServerAccess | null;
  /** Returns whether the broken configuration was repaired, so that a refused request can be repeated. */
  repairConfigurationOf(workspaceId: string): Promise<boolean>;
}

export function agentTeamRuntime(service: TeamServer, sessions: SessionApiClient): AgentTeamRuntime {
  const server = () => {
    const running = service.getServiceInfo();
    if (!running) throw new HaldenNotReadyError();
    return running;
  };
  return {
    ensureMcp: async (workspaceId, _workspacePath, ...mcp) =>
      ensureMcp(server, () => service.repairConfigurationOf(workspaceId), workspaceId, ...mcp),
    ensureAgent: (workspaceId, workspacePath, agentId) =>
      sessions.ensureSessionAgent(workspaceId, workspacePath, agentId),
    createSession: (...request) => sessions.createSession(...request),
    sendPrompt: (...request) => sessions.sendPrompt(...request),
    mcpStatus: async (workspaceId, workspacePath) => mcpStatus(server(), workspaceId, workspacePath),
  };
}

async function ensureMcp(
  server: () => ServerAccess,
  repair: () => Promise<boolean>,
  workspaceId: string,
  name: string,
  entry: StoredMcpEntry,
  replaceable: StoredMcpEntry[],
) {
  const ask = async (path: string, body?: object) => {
    const send = () => {
      const request = { body, signal: AbortSignal.timeout(MCP_SETUP_TIMEOUT_MS) };
      return requestServer(server(), route`/workspace/${workspaceId}` + path, request);
    };
    const reply = await sendRepaired(send, repair);
    const { ok, status, text } = reply;
    if (isConfigInvalid(reply)) throw new Error('项目的 Agent 配置有误，请修复后重试');
    if (!ok) throw new Error(`专家配套 MCP ${name} 操作失败（HTTP ${status}），请在当前项目检查连接或授权`);
    return fieldsOf(text && JSON.parse(text));
  };

  const { items } = await ask('/mcp');
  if (!Array.isArray(items)) throw new Error('无法读取当前项目 MCP 配置');
  const existing = items.map(fieldsOf).find((item) => item.name === name);
  const isThere = (wanted: StoredMcpEntry) => existing && isSameEntry(existing.config, wanted);
  const isOwn = (own: StoredMcpEntry) =>
    isSameEntry(withoutVersionFolder(withRuntimeOf(own, existing?.config)), withoutVersionFolder(own));
  if (existing && !isThere(entry) && !replaceable.some(isOwn)) {
    throw new Error(`当前项目存在不同的同名 MCP：${name}，请在项目设置中检查；专家不会覆盖已有连接`);
  }
  if (!isThere(entry)) await ask('/mcp', { name, config: { ...entry, codemode: false } });
  else if (existing?.status === 'connected') return;
  if (entry.enabled === false) throw new Error(`专家配套 MCP ${name} 已禁用，请在当前项目启用`);
  await ask(route`/zarn2/mcp/${name}/connect`, {});
  await ask('/zarn2/api/rpc/halden.mcp-readiness/waitForTools', { input: { server: name } });
}

function withRuntimeOf({ command: own }: StoredMcpEntry, existing: unknown): unknown {
  const entry = fieldsOf(existing);
  if (!Array.isArray(own) || own[0] !== RUNTIME || !Array.isArray(entry.command)) return entry;
  return { ...entry, command: entry.command.with(0, RUNTIME) };
}

/** Only a team's own files lie in such a folder. */
function withoutVersionFolder<Entry>(entry: Entry): Entry {
  return JSON.parse(JSON.stringify(entry).replace(VERSION_FOLDER, '$1/'));
}

/** When the user types a credential for the entry, its reference gets a managed name. That is no change of the entry. */
function isSameEntry(existing: unknown, wanted: StoredMcpEntry): boolean {
  const text = comparable(wanted);
  const names = envReferencesIn(text);
  const restored = replaceEnvReferences(comparable(existing), (name) => {
    const original = names.shift();
    return `{env:${isMcpInput(name) ? original : name}}`;
  });
  return restored === text;
}

function comparable(entry: unknown): string {
  return canonicalJson({ enabled: true, ...fieldsOf(entry), codemode: undefined });
}

async function mcpStatus(server: ServerAccess, workspaceId: string, workspacePath: string) {
  const { ok, status, text } = await requestServer(server, route`/workspace/${workspaceId}/zarn2/api/mcp`, {
    headers: directoryHeader(workspacePath),
    signal: AbortSignal.timeout(MCP_STATUS_TIMEOUT_MS),
  });
  if (!ok) throw new Error(`无法检查Agent MCP 连接 (HTTP ${status})`);
  const { data } = fieldsOf(text && JSON.parse(text));
  if (!Array.isArray(data)) throw new Error('Agent MCP 连接状态响应无效');
  return data.map(fieldsOf).map((item) => ({ name: item.name, status: fieldsOf(item.status).status }));
}
