import { createServer, type IncomingMessage, type Server } from 'node:http';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { getRequestListener } from '@hono/node-server';
import { Hono } from 'hono';
import { Refusal, shuttingDown } from '../refusal.ts';
import { allowOtherOrigins, requireTokens } from './access.ts';
import { addAgentRoutes } from './agent-routes.ts';
import type { Call, Routes } from './call.ts';
import { addConfigurationRoutes } from './configuration-routes.ts';
import { addFileRoutes } from './file-routes.ts';
import { addMcpRoutes } from './mcp-routes.ts';
import type { ServerParts } from './server-parts.ts';
import { addHealthRoute, addServerRoutes } from './server-routes.ts';
import { addSessionRoutes } from './session-routes.ts';
import { addUnservedRoutes } from './unserved-routes.ts';
import { addWorkspaceRoutes } from './workspace-routes.ts';

/** The server with all its routes, not yet listening. */
export function createHttpServer(parts: ServerParts): Server {
  // The MCP client and the providers share this process and must keep the real `Request` and `Response`.
  const answer = getRequestListener(routesOf(parts).fetch, { overrideGlobalObjects: false });
  // The client closes idle connections. If the server did it, a request might already be on its way.
  return createServer({ keepAliveTimeout: 0 }, async (request, response) => {
    if (allowOtherOrigins(request, response)) return;
    // Otherwise the browser of the pages writes every list and conversation to its disk, and keeps them when they are
    // deleted here.
    response.setHeader('Cache-Control', 'no-store');
    if (request.method === 'GET' || !(await isGivenUp(request))) void answer(request, response);
  });
}

/**
 * A process that was blocked for a while finds requests whose callers have already reported a failure. The user may have
 * repeated them, so they must not be carried out. The connection has ended, but Node.js notices that two turns later.
 */
async function isGivenUp({ socket }: IncomingMessage): Promise<boolean> {
  await nextTurn();
  await nextTurn();
  return socket.destroyed;
}

function routesOf(parts: ServerParts): Routes {
  const routes: Routes = new Hono();
  routes.use((_, next) => {
    if (parts.stopping.aborted) throw shuttingDown();
    return next();
  });
  addHealthRoute(routes);

  routes.use(requireTokens(parts.settings.tokens));
  for (const prefix of ['/w/:ws/*', '/workspace/:ws/*', '/workspaces/:ws/:action']) {
    routes.use(prefix, (call, next) => {
      call.set('workspace', parts.workspaces.get(call.req.param('ws') ?? ''));
      return next();
    });
  }
  addServerRoutes(routes, parts);
  addWorkspaceRoutes(routes, parts);
  addSessionRoutes(routes, parts);
  addAgentRoutes(routes, parts);
  addConfigurationRoutes(routes, parts);
  addMcpRoutes(routes, parts);
  addFileRoutes(routes, parts);
  addUnservedRoutes(routes);

  routes.notFound((call) => refuse(call, new Refusal('not_found', 'There is no such route')));
  routes.onError((error, call) => {
    if (error instanceof Refusal) return refuse(call, error);
    // A caller that hangs up in the middle of its request is no fault of the server.
    if (!call.env.outgoing.destroyed) parts.log.error('http', `${call.req.method} ${call.req.path}: ${error.stack}`);
    return refuse(call, new Refusal('internal_error', parts.log.withoutSecrets(error.message)));
  });
  return routes;
}

function refuse(call: Call, { code, message, details, status }: Refusal): Response {
  return call.json({ code, message, details }, status);
}
