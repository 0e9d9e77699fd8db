/*
 * Checks how `LocalAppInterface` and `jsonHost` pick an endpoint and shape its answer, and how
 * `resolveAppFile` decodes addresses. The request tests share one interface, filled while the
 * module loads.
 */
import type { LocalRequest } from '@velmor/desktop-shell';
import { expect, test } from 'vitest';
import { resolveAppFile } from '../local-files/appfile-handler.ts';
import { jsonHost, LocalAppInterface, LocalReply } from './local-app-interface.ts';

const local = new LocalAppInterface();
local.addHost(
  'workspace',
  jsonHost({
    'GET /bootstrap': () => ({ workspaces: [] }),
    'POST /select': ({ body }) => JSON.parse(body),
    'POST /create': () => new LocalReply(400, { error: 'path is required' }),
  }),
);
const jsonHeaders = { 'Content-Type': 'application/json', 'Access-Control-Allow-Origin': '*' };

test.for<[address: string, status: number, body: string]>([
  ['GET workspace/bootstrap', 200, '{"workspaces":[]}'],
  ['POST workspace/create', 400, '{"error":"path is required"}'],
  ['GET workspace/select', 404, '{"error":"Not found"}'],
  ['GET workspace/toString', 404, '{"error":"Not found"}'],
  ['GET elsewhere/bootstrap', 404, 'Not Found'],
])('%s answers %d %s', async ([address, status, body]) => {
  // An unknown host answers in plain text without headers, an unknown endpoint of a known host in
  // JSON, so the body tells which headers to expect.
  expect(await local.handle(request(address))).toEqual({
    status,
    headers: body === 'Not Found' ? {} : jsonHeaders,
    body,
  });
});

test('an endpoint that fails answers 500 with the text of its error', async () => {
  // The route's own `JSON.parse` throws here, and `jsonHost` turns that into the answer.
  const { status, body } = await local.handle({ ...request('POST workspace/select'), body: 'not JSON' });
  expect([status, JSON.parse(body).error]).toEqual([500, expect.stringMatching(/^SyntaxError: /)]);
});

test('appfile addresses lead to their files', () => {
  // `a%20b/..` cancels out, and `%23` becomes a `#` in the file name instead of starting a
  // fragment.
  expect(resolveAppFile('appfile:///home/%E7%94%A8%E6%88%B7/a%20b/../c%23.png')).toBe('/home/用户/c#.png');
  expect(() => resolveAppFile('appfile:///home/100%')).toThrow('URI malformed');
});

function request(address: string): LocalRequest {
  // "GET workspace/bootstrap" gives `GET`, `workspace` and `/bootstrap`; the path keeps its slash
  // because the route keys contain it.
  const [, method = '', host = '', path = ''] = /^(\w+) (\w+)(\/.*)$/.exec(address) ?? [];
  return { method, host, path, query: new URLSearchParams(), body: '' };
}
