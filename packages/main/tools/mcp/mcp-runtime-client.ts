// The host's own short connections to MCP servers. Import this file only when it is needed, because it loads the MCP
// library.
import { UnauthorizedError } from '@modelcontextprotocol/sdk/client/auth.js';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { SseError } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import { CallToolResultSchema, ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import type { McpInspection, McpToolInfo, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import { supportsMcpOAuth } from './mcp-oauth-store.ts';
import { createMcpTransport } from './mcp-transport.ts';
import { untilAborted } from './until-aborted.ts';

export interface McpCallOptions {
  /** The working folder of a local server. */
  cwd?: string;
  /** The result of `buildMcpRuntimeEnv`. */
  zarnEnv?: Environment;
  /** The limit for the whole exchange. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

const DEFAULT_TIMEOUT_MS = 15_000;
const MAX_PAGES = 16;
const MAX_TOOLS = 200;
const MAX_RESULT_CHARACTERS = 64_000;
const CANCELLED = '已取消 MCP 连接';

/** Connects and lists the server's tools, cut to a size that a misbehaving server cannot exceed. */
export function inspectMcpServer(
  name: string,
  entry: StoredMcpEntry,
  options: McpCallOptions = {},
): Promise<McpInspection> {
  return withMcpClient(name, entry, options, async (client, limit) => {
    const tools = await listTools(client, limit);
    const server = client.getServerVersion();
    const serverInfo = server && { name: server.name, version: server.version };
    return { name, serverInfo, tools, toolCount: tools.length, checkedAt: new Date().toISOString() };
  });
}

/** The tool's structured content, else its text, parsed when it is JSON. */
export async function callMcpServerTool(
  name: string,
  entry: StoredMcpEntry,
  tool: string,
  args: Record<string, unknown>,
  options: McpCallOptions = {},
): Promise<unknown> {
  if (typeof tool !== 'string' || !/^[\w.-]{1,128}$/.test(tool)) throw new Error('MCP 工具名称不合法');
  const { isError, structuredContent, content } = await withMcpClient(name, entry, options, (client, limit) =>
    client.request({ method: 'tools/call', params: { name: tool, arguments: args } }, CallToolResultSchema, limit),
  );
  if (isError) throw new Error('MCP 工具返回失败，请检查参数和账号权限');
  const text = structuredContent
    ? JSON.stringify(structuredContent)
    : content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
  if (!text || text.length > MAX_RESULT_CHARACTERS) throw new Error('MCP 结果为空或超过 64000 字符');
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

async function withMcpClient<Result>(
  name: string,
  entry: StoredMcpEntry,
  { cwd, zarnEnv, timeoutMs = DEFAULT_TIMEOUT_MS, signal }: McpCallOptions,
  step: (client: Client, limit: RequestOptions) => Promise<Result>,
): Promise<Result> {
  if (signal?.aborted) throw new Error(CANCELLED);
  let transport = await createMcpTransport(name, entry, cwd, zarnEnv);
  const limit = { timeout: timeoutMs };
  const timeLimit = new AbortController();
  const timer = setTimeout(() => timeLimit.abort(), timeoutMs);
  const ended = signal ? AbortSignal.any([signal, timeLimit.signal]) : timeLimit.signal;

  async function connect(): Promise<Client> {
    ended.throwIfAborted();
    const client = new Client({ name: 'velmor-mcp-runtime', version: '1.0.0' });
    await client.connect(transport, limit);
    return client;
  }

  async function connectOverSse(refusal: unknown): Promise<Client> {
    const status = httpStatusOf(refusal);
    if (status !== 404 && status !== 405) throw refusal;
    await transport.close();
    transport = await createMcpTransport(name, entry, cwd, zarnEnv, true);
    return connect();
  }

  try {
    const client = await untilAborted(connect().catch(connectOverSse), ended);
    return await untilAborted(step(client, limit), ended);
  } catch (error) {
    // The server's own message is left out, because it may contain a credential and callers log failures.
    if (signal?.aborted) throw new Error(CANCELLED);
    throw new Error(ended.aborted ? 'MCP 连接超时，请检查服务后重试' : failureText(error, entry));
  } finally {
    clearTimeout(timer);
    // The outcome stands, whether or not the connection closes cleanly.
    const closed = transport.close().catch(() => {});
    // A hanging server takes seconds to end, and the caller has waited long enough.
    if (!ended.aborted) await closed;
  }
}

/** Read without the library's schema, which refuses a whole server for one odd tool. */
async function listTools(client: Client, limit: RequestOptions): Promise<McpToolInfo[]> {
  const tools: McpToolInfo[] = [];
  let cursor: string | undefined;
  for (let pages = 0; pages < MAX_PAGES && tools.length < MAX_TOOLS; pages += 1) {
    const page = await client.request({ method: 'tools/list', params: { cursor } }, ResultSchema, limit);
    if (Array.isArray(page.tools)) tools.push(...page.tools.slice(0, MAX_TOOLS - tools.length).map(toolInfoOf));
    if (typeof page.nextCursor !== 'string' || !page.nextCursor || page.nextCursor === cursor) break;
    cursor = page.nextCursor;
  }
  return tools;
}

function toolInfoOf(tool: unknown): McpToolInfo {
  const { name, title, description, inputSchema, outputSchema, annotations } = fieldsOf(tool);
  return {
    name: cut(name, 128) ?? 'unknown',
    title: cut(title, 200),
    description: cut(description, 2000),
    inputSchema,
    outputSchema,
    annotations: isRecord(annotations) ? annotations : undefined,
  };
}

function cut(value: unknown, length: number): string | undefined {
  return typeof value === 'string' ? value.slice(0, length) : undefined;
}

function failureText(error: unknown, entry: StoredMcpEntry): string {
  if (!(error instanceof UnauthorizedError) && httpStatusOf(error) !== 401) return 'MCP 连接失败，请检查配置或授权状态';
  return supportsMcpOAuth(entry)
    ? '此 MCP 需要授权或授权已失效，请先连接账号'
    : 'MCP 凭据无效，请检查 API Key 或 Token';
}

function httpStatusOf(error: unknown): number | undefined {
  return error instanceof StreamableHTTPError || error instanceof SseError ? error.code : undefined;
}
