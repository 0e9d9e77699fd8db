import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import type { McpConnection, McpEnvironmentRefs } from '@velmor/shared/digital-employee/project-config';
import { replaceEnvReferences } from '@velmor/shared/mcp-variables';
import { isSingleLine } from '../../tools/mcp/entry-values.ts';
import { McpCallFailure } from './mcp-call-failure.ts';

const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_RESULT_CHARACTERS = 64_000;

export interface McpTool {
  connection: McpConnection;
  tool: string;
}

export interface McpToolCallOptions {
  /** The working folder of a local server. */
  cwd?: string | null;
  /** The limit of each step: connecting, finding the tool, calling it. */
  timeoutMs?: number;
  /** Refuses a tool that does not declare itself read-only. */
  readOnly?: boolean;
}

/**
 * Calls one tool of a project's MCP server over a connection of its own. Errors have a message for the user, and repeat
 * nothing that the server said, because that may contain a credential.
 */
export async function callMcpTool(
  { connection, tool }: McpTool,
  parameters: Record<string, unknown>,
  { cwd, timeoutMs = DEFAULT_TIMEOUT_MS, readOnly = false }: McpToolCallOptions = {},
): Promise<unknown> {
  const expanded = withVariables(connection);
  let result: CallToolResult | null;
  try {
    // Loaded on first use, because it brings the MCP library.
    const { requestTool } = await import('./mcp-exchange.ts');
    result = await requestTool(expanded, tool, parameters, { cwd: cwd ?? undefined, timeoutMs, readOnly });
  } catch (error) {
    throw error instanceof McpCallFailure ? error : new McpCallFailure('refused');
  }
  if (!result) throw new Error('上下文工具必须声明 readOnlyHint=true');
  return contentOf(result);
}

function withVariables(connection: McpConnection): McpConnection {
  return connection.type === 'local'
    ? { ...connection, environment: expand(connection.environment) }
    : { ...connection, headers: expand(connection.headers) };
}

function expand(references: McpEnvironmentRefs = {}): Record<string, string> {
  const entries = Object.entries(references).map(([key, text]) => [key, replaceEnvReferences(text, hostVariable)]);
  return Object.fromEntries(entries);
}

function hostVariable(name: string): string {
  const value = process.env[name];
  if (!value || !isSingleLine(value)) throw new Error(`MCP 环境变量缺失或不合法：${name}`);
  return value;
}

function contentOf({ isError, structuredContent, content }: CallToolResult): unknown {
  if (isError) throw new Error('MCP 工具返回失败');
  if (structuredContent) {
    if (JSON.stringify(structuredContent).length > MAX_RESULT_CHARACTERS) throw new Error('MCP 结果超过 64000 字符');
    return structuredContent;
  }
  const text = content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
  if (!text || text.length > MAX_RESULT_CHARACTERS) throw new Error('MCP 结果为空或超过 64000 字符');
  try {
    return JSON.parse(text);
  } catch {
    throw new Error('MCP 结果必须是 JSON 对象或 null');
  }
}
