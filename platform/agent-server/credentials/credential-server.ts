/*
 * Runs a small HTTP server with one password-protected route, which checks a posted JSON
 * credential, adds it to the store and answers with its new id.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { getRequestListener } from '@hono/node-server';
import { Hono } from 'hono';
import { basicAuth } from 'hono/basic-auth';
import { bodyLimit } from 'hono/body-limit';
import * as z from 'zod';
import type { CredentialStore } from './credential-store.ts';

const MAX_BODY_BYTES = 1024 * 1024;

const newCredential = z.object({
  integrationID: z.string().min(1),
  label: z.string().default(''),
  activate: z.boolean().default(false),
  value: z.record(z.string(), z.unknown()),
});

/** Takes the tokens that the host has got in the user's browser. Resolves when it listens. */
export async function serveCredentials(
  store: CredentialStore,
  { hostname, port, password }: { hostname: string; port: number; password: string },
): Promise<Server> {
  const app = new Hono();
  // Registered before the route, because handlers run in order of registration and the password
  // must be checked first.
  app.use(basicAuth({ username: 'zarn', password }));
  app.post('/api/credential', bodyLimit({ maxSize: MAX_BODY_BYTES }), async (c) => {
    // A body that is not JSON becomes undefined, which the schema refuses, so it gets the same 400
    // answer as a wrong shape.
    const credential = newCredential.safeParse(await c.req.json().catch(() => undefined));
    if (!credential.success) return c.json({ code: 'invalid_request', message: 'The body is not a credential' }, 400);
    return c.json({ id: store.add(credential.data) });
  });
  const server = createServer(getRequestListener(app.fetch)).listen(port, hostname);
  // This also rejects on an "error" event, so a port already in use fails the call.
  await once(server, 'listening');
  return server;
}
