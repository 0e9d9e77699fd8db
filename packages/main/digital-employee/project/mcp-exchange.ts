// One exchange with an MCP server. Import this file on first use: it brings the MCP library.
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { type CallToolResult, CallToolResultSchema, ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import type { McpConnection } from '@velmor/shared/digital-employee/project-config';
import { fieldsOf } from '@velmor/shared/is-record';
import { hostEnvironment, withoutSecrets } from '../../tools/mcp/mcp-environment.ts';
import { fetchWithoutRedirects, ProcessTreeTransport } from '../../tools/mcp/mcp-transport.ts';
import { untilAborted } from '../../tools/mcp/until-aborted.ts';
import { McpCallFailure } from './mcp-call-failure.ts';
import { withToolFolders } from './program-environment.ts';

const CLIENT = { name: 'velmor-digital-employee', version: '1.0.0' };
const MAX_PAGES = 16;
const CLOSE_LIMIT_MS = 2000;

interface ExchangeOptions {
  cwd: string | undefined;
  /** The limit of each step: connecting, finding the tool, calling it. */
  timeoutMs: number;
  readOnly: boolean;
}

/**
 * Connects to the server and calls one tool. Null when a read-only tool is required and this one does not declare
 * itself so. Throws a `McpCallFailure` when there is no result.
 * @param connection With the values of its environment references.
 */
export async function requestTool(
  connection: McpConnection,
  name: string,
  parameters: Record<string, unknown>,
  { cwd, timeoutMs, readOnly }: ExchangeOptions,
): Promise<CallToolResult | null> {
  const transport = transportOf(connection, cwd);
  const client = new Client(CLIENT);
  const limit = { timeout: timeoutMs };
  // The library's own limit starts only once the server has accepted the message.
  const limited = <Result>(step: Promise<Result>) => untilAborted(step, AbortSignal.timeout(timeoutMs));
  let called = false;
  try {
    await limited(client.connect(transport, limit));
    if (readOnly && !(await limited(isReadOnly(client, name, limit)))) return null;
    const call = { method: 'tools/call', params: { name, arguments: parameters } };
    called = true;
    return await limited(client.request(call, CallToolResultSchema, limit));
  } catch (error) {
    throw McpCallFailure.from(error, called);
  } finally {
    // The result counts, even if the connection does not close cleanly.
    await endSession(transport).catch(() => {});
    await transport.close().catch(() => {});
  }
}

function transportOf(connection: McpConnection, cwd: string | undefined): Transport {
  if (connection.type === 'remote') {
    const { url, headers } = connection;
    return new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers }, fetch: fetchWithoutRedirects });
  }
  const [command = '', ...args] = connection.command;
  const env = { ...withToolFolders(withoutSecrets(hostEnvironment())), ...connection.environment };
  return new ProcessTreeTransport({ command, args, env, cwd, stderr: 'ignore' });
}

/** A remote server may keep a session until it is told to end it, and every call opens one. */
async function endSession(transport: Transport): Promise<void> {
  if (!(transport instanceof StreamableHTTPClientTransport)) return;
  await untilAborted(transport.terminateSession(), AbortSignal.timeout(CLOSE_LIMIT_MS));
}

/** Reads the list without the library's schema, which would refuse all tools because of one invalid entry. */
async function isReadOnly(client: Client, name: string, limit: RequestOptions): Promise<boolean> {
  let cursor: string | undefined;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const { tools, nextCursor } = await client.request(
      { method: 'tools/list', params: { cursor } },
      ResultSchema,
      limit,
    );
    const tool = Array.isArray(tools) && tools.map(fieldsOf).find((each) => each.name === name);
    if (tool) return fieldsOf(tool.annotations).readOnlyHint === true;
    if (typeof nextCursor !== 'string' || !nextCursor || nextCursor === cursor) break;
    cursor = nextCursor;
  }
  return false;
}
