/*
 * Answers what the server is and can do, and hands connections over to the event streams. Health
 * is registered apart from the rest because it goes in ahead of the token check and so answers
 * without a token.
 */
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { version } from '../package.json';
import type { Routes } from './call.ts';
import type { ServerParts } from './server-parts.ts';

export function addHealthRoute(routes: Routes): void {
  routes.get('/health', (call) => call.json({ ok: true, version }));
}

/** What the server says about itself, and its event streams. */
export function addServerRoutes(routes: Routes, { settings, workspaces, streams, journal }: ServerParts): void {
  // The port is read from the connection itself, so it is the one in actual use. Uptime comes in
  // seconds: 12.3456 is reported as 12346.
  routes.get('/status', (call) =>
    call.json({
      version,
      uptimeMs: Math.round(process.uptime() * 1000),
      server: { host: settings.host, port: call.env.incoming.socket.localPort },
      readOnly: false,
      approval: settings.approval,
      workspaceCount: workspaces.list().length,
      tokenSource: { client: 'env', host: 'env' },
    }),
  );

  routes.get('/capabilities', (call) =>
    call.json({
      skills: { read: true, write: false },
      plugins: { read: false, write: true },
      mcp: { read: true, write: true },
      commands: { read: true, write: false },
      config: { read: true, write: true },
      session: { deleteMessage: true },
    }),
  );

  // The stream writes to the raw Node.js response. The returned marker keeps the adapter from
  // sending a second answer on it.
  routes.get('/zarn/global/event', (call) => {
    streams.open(call.env.outgoing);
    return RESPONSE_ALREADY_SENT;
  });

  routes.get('/w/:ws/zarn/event', (call) => {
    const { id } = call.var.workspace;
    // The host opens this stream after its prompt, and a quick run is over by then.
    streams.open(call.env.outgoing, id, journal.recentlyEnded(id));
    return RESPONSE_ALREADY_SENT;
  });
}
