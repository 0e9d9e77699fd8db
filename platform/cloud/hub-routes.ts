import { Hono } from 'hono';
import { z } from 'zod';
import { type HubPackage, type HubVersion, type PackageKind, sha256 } from './hub-packages.ts';

/** The names behind the keys that packages carry, in the order in which the program offers them. */
const GROUPS = [
  { key: 'digital-employee', name: '数字员工', sortOrder: 1 },
  { key: 'writing', name: '写作 / Writing', sortOrder: 2 },
  { key: 'connections', name: '连接 / Connections', sortOrder: 3 },
];
const LABELS = [
  { key: 'development', name: '研发', sortOrder: 1 },
  { key: 'report', name: '汇报', sortOrder: 2 },
  { key: 'english', name: 'English', sortOrder: 3 },
];
/** All packages stand in the catalogue that the program asks by default; a request without a source asks for all. */
const SOURCE = 'velmor';
const FAMILIES: Record<string, PackageKind> = { skills: 'skill', mcps: 'mcp', agents: 'agent' };

const Listing = z.object({
  q: z.string().default(''),
  group: z.string().optional(),
  source: z.string().optional(),
  limit: z.coerce.number().int().positive().max(100).catch(24),
  cursor: z.string().optional(),
});

/** The hub of skills, MCP servers and agents. */
export function hubRoutes(packages: () => HubPackage[], apiKey: string): Hono {
  const hub = new Hono();

  hub.use(async (c, next) => {
    if (c.req.header('X-API-Key') === apiKey) return next();
    return c.json({ error: { code: 'unauthorized' } }, 401);
  });

  hub.get('/groups', (c) => c.json(pageOf(GROUPS, Listing.parse(c.req.query()))));
  hub.get('/labels', (c) => c.json(pageOf(LABELS, Listing.parse(c.req.query()))));

  hub.get('/:family{skills|mcps|agents}', (c) => {
    const query = Listing.parse(c.req.query());
    const labels = c.req.queries('label') ?? [];
    const found = packages().filter(
      (each) =>
        each.kind === FAMILIES[c.req.param('family')] &&
        (query.source === undefined || query.source === SOURCE) &&
        (query.group === undefined || query.group === (each.group ?? 'ungrouped')) &&
        labels.every((label) => each.labels?.includes(label)) &&
        [each.slug, each.name, each.description].some((text) => text.toLowerCase().includes(query.q.toLowerCase())),
    );
    return c.json(pageOf(found.map(summary), query));
  });

  hub.get('/:family{skills|mcps|agents}/:slug', (c) => {
    const found = find(c.req.param('family'), c.req.param('slug'));
    return found ? c.json(summary(found)) : missing();
  });

  hub.get('/:family{skills|mcps|agents}/:slug/versions', (c) => {
    const found = find(c.req.param('family'), c.req.param('slug'));
    if (!found) return missing();
    const versions = found.versions.map(({ version, publishedAt, changelog }) => ({ version, publishedAt, changelog }));
    return c.json(pageOf(versions.reverse(), Listing.parse(c.req.query())));
  });

  hub.get('/:family{skills|mcps|agents}/:slug/versions/:version', (c) => {
    const found = versionOf(find(c.req.param('family'), c.req.param('slug')), c.req.param('version'));
    return found ? c.json(found.record) : missing();
  });

  hub.get('/:family{skills|mcps|agents}/:slug/download', (c) => {
    const found = versionOf(find(c.req.param('family'), c.req.param('slug')), c.req.query('version'));
    if (!found) return missing();
    return c.body(new Uint8Array(found.content), 200, {
      'Content-Type': found.contentType,
      'Content-Length': String(found.content.length),
      'x-checksum-sha256': found.checksum ?? sha256(found.content),
    });
  });

  function find(family: string, slug: string): HubPackage | undefined {
    return packages().find((each) => each.kind === FAMILIES[family] && each.slug === slug);
  }

  return new Hono().route('/api/velmor/v1', hub);
}

/** The program shows the code as it stands. */
function missing(): Response {
  return Response.json({ error: { code: '技能市场中没有这一项' } }, { status: 404 });
}

function versionOf(found: HubPackage | undefined, version = 'latest'): HubVersion | undefined {
  if (version === 'latest') return found?.versions.at(-1);
  return found?.versions.find((each) => each.version === version);
}

function summary({ kind, slug, name, description, group, labels = [], quickPrompts = [], versions }: HubPackage) {
  const latest = versions.at(-1);
  const groupName = GROUPS.find(({ key }) => key === group)?.name;
  return {
    slug,
    name,
    description,
    group: group ? { key: group, name: groupName ?? group } : null,
    labels: LABELS.filter(({ key }) => labels.includes(key)).map(({ key, name }) => ({ key, name })),
    latestVersion: latest?.version,
    updatedAt: latest?.publishedAt,
    ...(kind === 'mcp' && { profile: latest?.record.profile, quickPrompts }),
    ...(kind === 'agent' && { agentMode: latest?.record.agentMode }),
  };
}

/** The cursor holds the place where the next page begins. */
function pageOf<T>(all: T[], { limit, cursor }: z.infer<typeof Listing>): { items: T[]; nextCursor: string | null } {
  const start = cursor ? Number.parseInt(Buffer.from(cursor, 'base64url').toString(), 10) || 0 : 0;
  const end = start + limit;
  return {
    items: all.slice(start, end),
    nextCursor: end < all.length ? Buffer.from(String(end)).toString('base64url') : null,
  };
}
