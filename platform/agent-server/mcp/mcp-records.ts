import { createHash } from 'node:crypto';
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import type { McpResult, McpTool } from './mcp-contract.ts';

/** Providers take no longer names. */
const MAX_ID_LENGTH = 64;
const DIGEST_LENGTH = 8;

export function toolOf(server: string, { name, description = '', inputSchema }: Tool): McpTool {
  return { id: toolIdOf(`${server}_${name}`), server, name, description, inputSchema };
}

export function resultOf({ content, isError = false }: CallToolResult): McpResult {
  return {
    text: content.flatMap((entry) => (entry.type === 'text' ? [entry.text] : [])).join('\n'),
    images: content.flatMap((entry) => (entry.type === 'image' ? [{ mime: entry.mimeType, base64: entry.data }] : [])),
    isError,
  };
}

function toolIdOf(wholeName: string): string {
  const id = wholeName.replace(/[^\w-]/g, '_');
  if (id.length <= MAX_ID_LENGTH) return id;
  const digest = createHash('sha256').update(wholeName).digest('hex').slice(0, DIGEST_LENGTH);
  return `${id.slice(0, MAX_ID_LENGTH - DIGEST_LENGTH - 1)}_${digest}`;
}
