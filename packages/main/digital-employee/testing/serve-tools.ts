/*
 * Runs an MCP server over HTTP on a free local port for the length of one test. Each POST is
 * parsed first, and a tool call is put to the test's `answer` function. A status other than 200
 * ends the request there; otherwise a new MCP server wraps the result in a protocol reply. The
 * returned connection holds the URL for the client.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { CallToolRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import type { McpConnection } from '@velmor/shared/digital-employee/project-config';
import { fieldsOf } from '@velmor/shared/is-record';
import { onTestFinished } from 'vitest';

interface Answer {
  /** The call fails with any other HTTP status than 200. */
  status: number;
  result: object;
}

/** A remote MCP server that answers each call of a tool as the test says. */
export async function serveTools(answer: (tool: string, input: Record<string, unknown>) => Answer) {
  const http = createServer(async (request, response) => {
    // A client may send GET to open an event stream; 405 tells it that none is offered.
    if (request.method !== 'POST') return response.writeHead(405).end();
    const message = fieldsOf(await json(request));
    const { name, arguments: input } = fieldsOf(message.params);
    // Other messages, such as `initialize`, skip `answer`, so a test can make only tool calls
    // fail.
    const { status, result } =
      message.method === 'tools/call' ? answer(String(name), fieldsOf(input)) : { status: 200, result: {} };
    if (status !== 200) return response.writeHead(status).end();

    const server = new Server({ name: 'project', version: '1' }, { capabilities: { tools: {} } });
    // The handler needs no arguments, because `result` was already worked out for this very
    // request.
    server.setRequestHandler(CallToolRequestSchema, () => ({ content: [], structuredContent: { ...result } }));
    // Without a session id generator the transport is stateless, which fits a server made anew for
    // each request.
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await server.connect(transport);
    // The body stream has been read above, so the parsed message must be passed along.
    return transport.handleRequest(request, response, message);
  });
  await once(http.listen(0, '127.0.0.1'), 'listening');
  // Connections kept alive by the client would otherwise hold the server open.
  onTestFinished(() => void http.close().closeAllConnections());
  const url = `http://127.0.0.1:${(http.address() as AddressInfo).port}/`;
  return { type: 'remote', url } satisfies McpConnection;
}
