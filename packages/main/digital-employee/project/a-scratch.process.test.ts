/*
 * Measures how long `callMcpTool` takes to give up, with a limit of 500 ms, on local servers that
 * stop answering at different points of the exchange. The messages and times are printed, not
 * compared.
 */
import { createServer } from 'node:http';
import { test } from 'vitest';
import { callMcpTool } from './mcp-tool-call.ts';
test('x', async () => {
  // Loaded before the clock starts, so that loading this module does not count in the first
  // measurement.
  await import('./mcp-exchange.ts');
  // Accepts requests and never answers, so even the first one hangs.
  const server = createServer(() => {}); await new Promise<void>((r) => server.listen(0, '127.0.0.1', () => r()));
  const url = `http://127.0.0.1:${(server.address() as any).port}/`;
  let t = Date.now(); await callMcpTool({ connection: { type: 'remote', url }, tool: 'a' }, {}, { timeoutMs: 500 }).catch((e) => console.log(e.message, Date.now() - t));
  server.closeAllConnections(); server.close();
  for (const stuck of ['tools/call', 'notifications/initialized']) {
  // Answers "initialize" and acknowledges notifications with 202, but leaves the `stuck` method
  // without a response.
  const half = createServer((q, r) => { if (q.method !== 'POST') { r.writeHead(405).end(); return; } let b = ''; q.on('data', (d) => (b += d)).on('end', () => { const m = JSON.parse(b); if (m.method === stuck) return; if (m.id === undefined) return void r.writeHead(202).end(); if (m.method === 'initialize') { r.setHeader('content-type', 'application/json'); r.end(JSON.stringify({ jsonrpc: '2.0', id: m.id, result: { protocolVersion: m.params.protocolVersion, capabilities: {}, serverInfo: { name: 'a', version: '1' } } })); } }); });
  await new Promise<void>((r) => half.listen(0, '127.0.0.1', () => r()));
  t = Date.now(); await callMcpTool({ connection: { type: 'remote', url: `http://127.0.0.1:${(half.address() as any).port}/` }, tool: 'a' }, {}, { timeoutMs: 500 }).catch((e) => console.log('hangs at ', stuck, e.message, Date.now() - t));
  half.closeAllConnections(); half.close();
  }
  throw new Error('show');
});
