/*
 * Checks how a server's answers and tool lists become what a model is given: content of several
 * kinds has to leave readable text, and an odd schema, tool or name may not spoil the others. The
 * inputs are literal objects, so no process or connection is involved.
 */
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { expect, test } from 'vitest';
import { resultOf, toolsOf } from './mcp-records.ts';

test.each<[CallToolResult, string]>([
  [{ content: [{ type: 'resource', resource: { uri: 'a:b', text: 'Inside' } }] }, 'Inside'],
  [{ content: [{ type: 'resource', resource: { uri: 'a:b', blob: 'AA==' } }] }, 'a:b is binary'],
  [{ content: [{ type: 'resource_link', name: 'Plan', uri: 'a:b' }] }, '"Plan": a:b'],
  [{ content: [{ type: 'audio', mimeType: 'audio/wav', data: 'AA==' }] }, 'audio/wav'],
  [{ content: [], structuredContent: { sum: 3 } }, '{"sum":3}'],
])('the result %j does not arrive empty', (result, text) => {
  expect(resultOf(result).text).toContain(text);
});

const object = { type: 'object' };

// `kind` differs between the branches, so both forms survive under `anyOf`. Both branches require
// it, while `a` and `b` are each required by one branch and so become optional.
test('alternatives at the top of a schema become one object', () => {
  const branch = (name: string) => ({ properties: { kind: { const: name }, [name]: {} }, required: ['kind', name] });
  const [tool] = toolsOf('s', [{ name: 't', inputSchema: { ...object, anyOf: [branch('a'), branch('b')] } }]);
  expect(tool?.inputSchema).toEqual({
    type: 'object',
    properties: { kind: { anyOf: [{ const: 'a' }, { const: 'b' }] }, a: {}, b: {} },
    required: ['kind'],
  });
});

test('an odd tool does not take the others away', () => {
  const anything = { ...object, properties: { value: true, never: false } };
  const list = [{ name: 'anything', inputSchema: anything }, { name: 'broken', inputSchema: { type: 'text' } }, null];
  const tools = toolsOf('s', [...list, { name: 'plain', inputSchema: object }]);
  expect(tools.map(({ name }) => name)).toEqual(['anything', 'plain']);
  // Not every provider takes the short forms.
  expect(tools[0]?.inputSchema).toEqual({ ...object, properties: { value: {}, never: { not: {} } } });
});

test('every tool gets an id of its own that providers accept', () => {
  const long = 'a'.repeat(80);
  const names = ['read', 'files.list', 'a.b', 'a_b', 'a/b', '查询', '删除', `${long}1`, `${long}2`];
  const ids = toolsOf(
    's',
    names.map((name) => ({ name, inputSchema: object })),
  ).map(({ id }) => id);
  // "s_a.b", "s_a/b" and "s_a_b" share one plain id, and the name that already equals it keeps it.
  // The two long names are cut to 55 characters, then "_" and 8 digest characters make 64.
  expect(ids.slice(0, 2)).toEqual(['s_read', 's_files_list']);
  expect(ids[3]).toBe('s_a_b');
  expect(new Set(ids).size).toBe(names.length);
  for (const id of ids) expect(id).toMatch(/^[\w-]{1,64}$/);
});
