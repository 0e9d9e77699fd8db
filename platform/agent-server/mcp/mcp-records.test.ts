import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { expect, test } from 'vitest';
import { resultOf, toolOf } from './mcp-records.ts';

test.each<[CallToolResult, string]>([
  [{ content: [{ type: 'resource', resource: { uri: 'a:b', text: 'Inside' } }] }, 'Inside'],
  [{ content: [{ type: 'resource', resource: { uri: 'a:b', blob: 'AA==' } }] }, 'a:b is binary'],
  [{ content: [{ type: 'resource_link', name: 'Plan', uri: 'a:b' }] }, '"Plan": a:b'],
  [{ content: [{ type: 'audio', mimeType: 'audio/wav', data: 'AA==' }] }, 'audio/wav'],
  [{ content: [], structuredContent: { sum: 3 } }, '{"sum":3}'],
])('the result %j does not arrive empty', (result, text) => {
  expect(resultOf(result).text).toContain(text);
});

test('alternatives at the top of a schema become one object', () => {
  const branch = (name: string) => ({ properties: { kind: { const: name }, [name]: {} }, required: ['kind', name] });
  expect(
    toolOf('s', { name: 't', inputSchema: { type: 'object', anyOf: [branch('a'), branch('b')] } }).inputSchema,
  ).toEqual({
    type: 'object',
    properties: { kind: { anyOf: [{ const: 'a' }, { const: 'b' }] }, a: {}, b: {} },
    required: ['kind'],
  });
});

test('every tool gets an id of its own that providers accept', () => {
  const long = 'a'.repeat(80);
  const names = ['read', 'files.list', '查询', '删除', `${long}1`, `${long}2`];
  const ids = names.map((name) => toolOf('s', { name, inputSchema: { type: 'object' } }).id);
  expect(ids.slice(0, 2)).toEqual(['s_read', 's_files_list']);
  expect(new Set(ids).size).toBe(names.length);
  for (const id of ids) expect(id).toMatch(/^[\w-]{1,64}$/);
});
