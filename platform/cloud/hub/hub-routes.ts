import { type Context, Hono } from 'hono';
import { z } from 'zod';
import { Count } from '../http/paging.ts';
import { jsonOf } from '../http/request-content.ts';
import { type Hub, type HubPackage, Listing } from './hub.ts';
import { PackageKind } from './package-formats.ts';

const API = '/api/velmor/v1';
/** The source that the program requests by default. It contains all packages, like a request without a source. */
const SOURCE = 'velmor';

const Paging = z.object({ limit: Count.catch(24), cursor: z.string().default('') });
const Addition = Listing.extend({
  version: z.string(),
  record: z.looseObject({ version: z.string() }),
  content: z.base64(),
  contentType: z.string(),
  checksum: z.string(),
});

/** The hub of skills, MCP servers and agents. */
export function hubRoutes(hub: Hub, apiKey: string): Hono {
  const routes = new Hono();

  routes.use(`${API}/*`, async (c, next) => {
    if (c.req.header('X-API-Key') === apiKey) return next();
    return c.json({ error: { code: 'unauthorized' } }, 401);
  });

  routes.get(`${API}/groups`, (c) => paged(c, hub.published().groups));
  routes.get(`${API}/labels`, (c) => paged(c, hub.published().labels));

  for (const kind of PackageKind.options) {
    const offered = (c: Context) =>
      (c.req.query('source') ?? SOURCE) === SOURCE ? hub.published().packages.filter((each) => each.kind === kind) : [];
    const ofPackage = (path: string, answer: (c: Context, found: HubPackage) => Response | undefined) =>
      routes.get(`${API}/${kind}s/:slug${path}`, (c) => {
        const found = offered(c).find(({ slug }) => slug === c.req.param('slug'));
        // The program shows the code as it stands.
        return (found && answer(c, found)) ?? c.json({ error: { code: '市场中没有这一项或这个版本' } }, 404);
      });

    routes.get(`${API}/${kind}s`, (c) => paged(c, offered(c).filter(searchOf(c)).map(summary)));
    ofPackage('', (c, found) => c.json(summary(found)));
    ofPackage('/versions', (c, { versions }) =>
      paged(c, versions.map(({ version, publishedAt, changelog }) => ({ version, publishedAt, changelog })).reverse()),
    );
    ofPackage('/versions/:version', (c, found) => {
      const version = versionOf(found, c.req.param('version'));
      return version && Response.json(version.record);
    });
    ofPackage('/download', (c, found) => {
      const version = versionOf(found, c.req.query('version'));
      if (!version) return undefined;
      const { content, contentType, checksum } = version;
      const headers = { 'Content-Type': contentType, 'Content-Length': String(content.length) };
      return new Response(content, { headers: checksum ? { ...headers, 'x-checksum-sha256': checksum } : headers });
    });
  }

  routes.get('/v1/mcp/marketplace', (c) => {
    const servers = hub.published().packages.filter(({ kind }) => kind === 'mcp');
    return c.json({ data: servers.map(summary) });
  });

  routes.get('/__dev/hub-key', (c) => c.json({ apiKey }));
  routes.post('/__dev/hub', (c) => {
    const { version, record, content, contentType, checksum, ...listing } = Addition.parse(jsonOf(c));
    hub.add(listing, version, { record, content: Buffer.from(content, 'base64'), contentType, checksum });
    return c.json({ ok: true });
  });
  routes.delete('/__dev/hub', (c) => {
    hub.forgetAdded();
    return c.json({ ok: true });
  });

  function summary({ kind, slug, name = slug, description = '', group, labels, quickPrompts, versions }: HubPackage) {
    const published = hub.published();
    const latest = versions.at(-1);
    return {
      slug,
      name,
      description,
      group: group ? { key: group, name: published.groups.find(({ key }) => key === group)?.name ?? group } : null,
      labels: published.labels.filter(({ key }) => labels.includes(key)).map(({ key, name }) => ({ key, name })),
      latestVersion: latest?.version,
      updatedAt: latest?.publishedAt,
      ...(kind === 'mcp' && { profile: latest?.record.profile, quickPrompts }),
      ...(kind === 'agent' && { agentMode: latest?.record.agentMode }),
    };
  }

  return routes;
}

/** A package matches if it contains the words and has the group and all labels. */
function searchOf(c: Context): (each: HubPackage) => boolean {
  const { q = '', group } = c.req.query();
  const labels = c.req.queries('label') ?? [];
  return (each) =>
    [each.slug, each.name, each.description].some((text) => text?.toLowerCase().includes(q.trim().toLowerCase())) &&
    (!group || group === (each.group ?? 'ungrouped')) &&
    labels.every((label) => each.labels.includes(label));
}

function versionOf({ versions }: HubPackage, version = 'latest') {
  return version === 'latest' ? versions.at(-1) : versions.find((each) => each.version === version);
}

/** The cursor holds the place where the next page begins. */
function paged(c: Context, all: object[]): Response {
  const { limit, cursor } = Paging.parse(c.req.query());
  const start = Number(Buffer.from(cursor, 'base64url').toString());
  if (!Number.isInteger(start) || start < 0) return c.json({ error: { code: '分页游标无效' } }, 400);
  const end = start + limit;
  const nextCursor = end < all.length ? Buffer.from(String(end)).toString('base64url') : null;
  return c.json({ items: all.slice(start, end), nextCursor });
}
