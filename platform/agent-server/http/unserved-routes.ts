/*
 * Registers a handler for each listed operation that refuses it as not implemented. The table is
 * walked prefix by prefix, and the thrown refusal reaches the common error handler, which turns it
 * into JSON. A caller can thus tell a known operation that is not offered from an address that
 * does not exist.
 */
import { Refusal } from '../refusal.ts';
import type { Routes } from './call.ts';

/** Operations that the pages' client knows and nothing calls: methods and path, by prefix. */
const UNSERVED: Record<string, [methods: string, path: string][]> = {
  '': [
    ['GET', '/runtime/versions'],
    ['POST', '/share/bundles/publish'],
    ['POST', '/share/bundles/fetch'],
    ['GET', '/hub/skills'],
    ['GET', '/files/sessions/:fs/catalog/snapshot'],
    ['GET', '/files/sessions/:fs/catalog/events'],
  ],
  '/workspace/:ws': [
    ['GET', '/export'],
    ['POST', '/import'],
    ['POST', '/blueprint/sessions/materialize'],
    ['GET PATCH', '/config'],
    ['GET', '/events'],
    ['GET', '/plugins'],
    ['DELETE', '/plugins/:name'],
    ['POST', '/skills'],
    ['GET DELETE', '/skills/:name'],
    ['POST', '/skills/hub/:name'],
    ['POST', '/commands'],
    ['DELETE', '/commands/:name'],
    ['GET', '/audit'],
    ['GET', '/scheduler/jobs'],
    ['DELETE', '/scheduler/jobs/:id'],
    ['DELETE', '/mcp/:name'],
    ['DELETE', '/mcp/:name/auth'],
    ['GET POST', '/inbox'],
    ['GET', '/inbox/:item'],
    ['GET POST', '/files/content'],
    ['POST', '/files/raw'],
    ['GET', '/artifacts'],
    ['GET', '/artifacts/:id'],
  ],
  '/w/:ws/zarn': [
    ['GET', '/config/providers'],
    ['GET', '/auth'],
    ['PUT DELETE', '/auth/:provider'],
  ],
};

/**
 * Has to be called after the routes that do the work: Hono tries handlers in the order of
 * registration, so one entered here first would hide a real one.
 */
export function addUnservedRoutes(routes: Routes): void {
  for (const [prefix, operations] of Object.entries(UNSERVED)) {
    for (const [methods, path] of operations) {
      // The entry "GET PATCH" with "/config" under "/workspace/:ws" refuses both methods on
      // "/workspace/:ws/config".
      routes.on(methods.split(' '), prefix + path, () => {
        throw new Refusal('not_implemented', 'This agent server does not offer the operation');
      });
    }
  }
}
