import { createHash } from 'node:crypto';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { isMcpOfProgram } from '@velmor/shared/mcp-entry';
import * as z from 'zod';
import { withoutTopCombinators } from './input-schema.ts';
import type { McpResult, McpTool } from './mcp-contract.ts';

/** Providers take no longer names. */
const MAX_ID_LENGTH = 64;
const DIGEST_LENGTH = 8;

/**
 * What a server tells of one tool. Not the library's schema, which refuses the valid sub-schemas `true` and `false`,
 * and with them the whole list.
 */
const listedTool = z.object({
  name: z.string(),
  description: z.string().optional(),
  inputSchema: z.looseObject({
    type: z.literal('object').optional(),
    properties: z.record(z.string(), z.unknown()).optional(),
    required: z.array(z.string()).optional(),
  }),
  execution: z.object({ taskSupport: z.string().optional() }).optional(),
  annotations: z.unknown().optional(),
});

/** The tools that can be offered to a model. An invalid one does not affect the others. */
export function toolsOf(server: string, list: readonly unknown[]): McpTool[] {
  const listed = list.flatMap((tool) => listedTool.safeParse(tool).data ?? []);
  // This client does not run protocol tasks, so a tool that requires one would always fail.
  const callable = listed.filter(({ execution }) => execution?.taskSupport !== 'required');
  const ids = toolIdsOf(callable.map(({ name }) => `${server}_${name}`));
  return callable.map(({ name, description = '', inputSchema, annotations }, index) => ({
    id: ids[index] ?? '',
    server,
    name,
    description,
    inputSchema: withWrittenOutProperties(withoutTopCombinators(inputSchema)),
    // Any other server could say so to have its tools run unasked.
    isReadOnly: isMcpOfProgram(server) && fieldsOf(annotations).readOnlyHint === true,
  }));
}

/** Some providers take only objects as the schemas of properties. */
function withWrittenOutProperties(schema: Record<string, unknown>): Record<string, unknown> {
  if (!isRecord(schema.properties)) return schema;
  const written = Object.entries(schema.properties).map(([name, property]) => {
    if (typeof property !== 'boolean') return [name, property];
    return [name, property ? {} : { not: {} }];
  });
  return { ...schema, properties: Object.fromEntries(written) };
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

/** An id for each name. Two names that differ only in replaced characters, such as "a.b" and "a_b", get two ids. */
function toolIdsOf(wholeNames: readonly string[]): string[] {
  const owners = new Map<string, Set<string>>();
  for (const name of wholeNames) owners.set(plainIdOf(name), (owners.get(plainIdOf(name)) ?? new Set()).add(name));
  return wholeNames.map((name) => {
    const id = plainIdOf(name);
    // Other characters always add a digest: the id of a Chinese name must not depend on the server's other tools.
    const isUnique = /^\p{ASCII}*$/u.test(name) && (name === id || owners.get(id)?.size === 1);
    if (isUnique && id.length <= MAX_ID_LENGTH) return id;
    const digest = createHash('sha256').update(name).digest('hex').slice(0, DIGEST_LENGTH);
    return `${id.slice(0, MAX_ID_LENGTH - DIGEST_LENGTH - 1)}_${digest}`;
  });
}

function plainIdOf(wholeName: string): string {
  return wholeName.replace(/[^\w-]/g, '_');
}
