import { Hono } from 'hono';
import { z } from 'zod';
import { jsonOf } from '../http/request-content.ts';

const ADDRESS = '/api/v1/mcp';
const METHOD_NOT_FOUND = -32601;
const INVALID_REQUEST = -32600;

const Message = z.object({
  id: z.union([z.string(), z.number()]).optional(),
  method: z.string(),
  params: z.object({ protocolVersion: z.string().optional() }).optional(),
});

/** The remote MCP server "pellum", which is in every agent's configuration. Here it has no tools. */
export function mcpServerRoutes(): Hono {
  const routes = new Hono();

  routes.post(ADDRESS, (c) => {
    const { data: message } = Message.safeParse(jsonOf(c));
    if (!message)
      return c.json({ jsonrpc: '2.0', id: null, error: { code: INVALID_REQUEST, message: 'Invalid request' } }, 400);
    if (message.id === undefined) return c.body(null, 202);
    return c.json({ jsonrpc: '2.0', id: message.id, ...outcomeOf(message) });
  });
  // The client learns from this status that the server has no stream and no session to end.
  routes.on(['GET', 'DELETE'], ADDRESS, (c) => c.body(null, 405, { Allow: 'POST' }));

  return routes;
}

function outcomeOf({ method, params }: z.infer<typeof Message>): object {
  switch (method) {
    case 'initialize': {
      // The few messages of this server are the same in every version of the protocol.
      const protocolVersion = params?.protocolVersion ?? '2025-03-26';
      return {
        result: { protocolVersion, capabilities: { tools: {} }, serverInfo: { name: 'pellum', version: '1.0.0' } },
      };
    }
    case 'tools/list':
      return { result: { tools: [] } };
    case 'ping':
      return { result: {} };
    default:
      return { error: { code: METHOD_NOT_FOUND, message: 'Method not found' } };
  }
}
