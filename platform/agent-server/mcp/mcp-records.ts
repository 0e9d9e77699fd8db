import { createHash } from 'node:crypto';
import type { CallToolResult, Tool } from '@modelcontextprotocol/sdk/types.js';
import { withoutTopCombinators } from './input-schema.ts';
import type { McpResult, McpTool } from './mcp-contract.ts';

/** Providers take no longer names. */
const MAX_ID_LENGTH = 64;
const DIGEST_LENGTH = 8;

export function toolOf(server: string, { name, description = '', inputSchema }: Tool): McpTool {
  return {
    id: toolIdOf(`${server}_${name}`),
    server,
    name,
    description,
    inputSchema: withoutTopCombinators(inputSchema),
  };
}

export function resultOf({ content, structuredContent, isError = false }: CallToolResult): McpResult {
  const hasText = content.some((entry) => entry.type === 'text' && entry.text !== '');
  const structured = structuredContent && !hasText ? [JSON.stringify(structuredContent)] : [];
  return {
    text: [...structured, ...content.flatMap(textsOf)].join('\n'),
    images: content.flatMap((entry) => (entry.type === 'image' ? [{ mime: entry.mimeType, base64: entry.data }] : [])),
    isError,
  };
}

function textsOf(entry: CallToolResult['content'][number]): string[] {
  switch (entry.type) {
    case 'text':
      return [entry.text];
    case 'image':
      return [];
    case 'audio':
      return [`[Audio (${entry.mimeType}) cannot be passed on.]`];
    case 'resource_link':
      return [`[Linked resource "${entry.name}": ${entry.uri}]`];
    case 'resource': {
      const { resource } = entry;
      if ('text' in resource) return [`[Resource ${resource.uri}]`, resource.text];
      return [
        `[Resource ${resource.uri} is binary data (${resource.mimeType ?? 'unknown type'}) and cannot be passed on.]`,
      ];
    }
  }
}

function toolIdOf(wholeName: string): string {
  const id = wholeName.replace(/[^\w-]/g, '_');
  // Without a digest, two Chinese names of the same length would get one id, and only one of the tools could be called.
  const isUnique = /^\p{ASCII}*$/u.test(wholeName);
  if (isUnique && id.length <= MAX_ID_LENGTH) return id;
  const digest = createHash('sha256').update(wholeName).digest('hex').slice(0, DIGEST_LENGTH);
  return `${id.slice(0, MAX_ID_LENGTH - DIGEST_LENGTH - 1)}_${digest}`;
}
