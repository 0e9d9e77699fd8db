import { createHash, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { MiddlewareHandler } from 'hono';
import type { ServerSettings } from '../environment/server-settings.ts';
import { Refusal } from '../refusal.ts';
import type { CallScope } from './call.ts';

/** The paths that can be read with the bearer token alone, in addition to everything below "/w/". */
const CLIENT_READS = new Set(['/workspaces', '/status', '/capabilities', '/zarn/global/event']);

/**
 * Lets the pages, which have another origin, read whatever is answered. True when the request was only a browser's
 * advance question and is answered with that.
 */
export function allowOtherOrigins(request: IncomingMessage, response: ServerResponse): boolean {
  response.setHeader('Access-Control-Allow-Origin', '*');
  response.setHeader('Access-Control-Expose-Headers', 'Content-Disposition');
  if (request.method !== 'OPTIONS') return false;
  if (request.headers['access-control-request-private-network']) {
    response.setHeader('Access-Control-Allow-Private-Network', 'true');
  }
  response.writeHead(204, {
    'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE, OPTIONS',
    'Access-Control-Allow-Headers': 'Authorization, Content-Type, Accept, X-Halden-Host-Token, x-zarn-directory',
    // Without it the browser asks again before nearly every call.
    'Access-Control-Max-Age': '7200',
  });
  response.end();
  return true;
}

/** Every route behind this needs the bearer token, and the host token too unless it is known not to. */
export function requireTokens(tokens: ServerSettings['tokens']): MiddlewareHandler<CallScope> {
  const client = digest(tokens.client);
  const host = digest(tokens.host);
  return (call, next) => {
    const { req: request } = call;
    const bearer = /^Bearer +(.+)$/i.exec(request.header('Authorization') ?? '')?.[1] ?? '';
    if (!timingSafeEqual(digest(bearer), client)) throw new Refusal('unauthorized', 'Invalid bearer token');
    const trusted = timingSafeEqual(digest(request.header('X-Halden-Host-Token') ?? ''), host);
    const forClients = request.path.startsWith('/w/') || (request.method === 'GET' && CLIENT_READS.has(request.path));
    if (!trusted && !forClients) throw new Refusal('host_token_required', 'This call needs the host token');
    call.set('trusted', trusted);
    return next();
  };
}

/** Compares digests, which all have the same length, so that the time reveals nothing about the token's length. */
function digest(token: string): Buffer {
  return createHash('sha256').update(token).digest();
}
