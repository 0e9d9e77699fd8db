/*
 * Imitates three code-hosting services over one shared store of merge requests. Each entry of
 * `SERVICES` supplies an address, a token check, a schema that turns the service's field names
 * into a common proposal, and a converter for the way back. A single handler lists on GET and
 * opens on POST for all of them. Two further routes show a request as a web page and let a test
 * change it.
 */
import { type Context, Hono } from 'hono';
import { html } from 'hono/html';
import { z } from 'zod';
import { originOf } from '../http/listener.ts';
import { Count, pageOf } from '../http/paging.ts';
import { bearer, jsonOf } from '../http/request-content.ts';
import { card, page } from '../site/page.ts';
import type { MergeRequest, MergeRequests, Proposal } from './merge-requests.ts';
import { cnbRecord, githubRecord, gitlabRecord } from './service-records.ts';

const Name = z.string().min(1);
const Text = z.string().default('');
const State = z.enum(['open', 'merged', 'closed']);

/**
 * Accepts the parameter names of the services side by side and ignores unknown ones. "opened" is
 * read as "open", while "all" becomes undefined, which the store takes as no filter on the state.
 */
const Listing = z.object({
  page: Count.default(1),
  page_size: Count.optional(),
  per_page: Count.optional(),
  source_branch: z.string().optional(),
  target_branch: z.string().optional(),
  state: z
    .union([State, z.literal('opened').transform(() => 'open' as const), z.literal('all').transform(() => undefined)])
    .optional(),
});
/**
 * Renames the branches for the store: head "velmor/a" and base "main" become source "velmor/a" and
 * target "main". Extra fields in the body are dropped.
 */
const PullProposal = z
  .object({ head: Name, base: Name, title: Name.max(256), body: Text })
  .transform(({ head, base, title, body }) => ({ source: head, target: base, title, description: body }));
const GitlabProposal = z
  .object({ source_branch: Name, target_branch: Name, title: Name.max(255), description: Text })
  .transform(({ source_branch, target_branch, ...texts }) => ({
    source: source_branch,
    target: target_branch,
    ...texts,
  }));
/**
 * With `partial`, a field that was not sent is absent from the result, so spreading it over a
 * request keeps the old value.
 */
const Change = z
  .object({
    state: State,
    target: Name,
    commit: z.string().nullable(),
    conflict: z.boolean(),
    pipeline: z.enum(['success', 'failed', 'running']).nullable(),
  })
  .partial();

interface Service {
  path: string;
  /** Any token will do, but one must stand where the service looks for it. */
  admits(c: Context): boolean;
  /**
   * Describes only the parsed output, so each service can take a different input. The project is
   * left out because it comes from the address.
   */
  proposal: z.ZodType<Omit<Proposal, 'project'>>;
  record(request: MergeRequest, origin: string): object;
}

const SERVICES: Service[] = [
  { path: '/:project/-/pulls', admits: (c) => bearer(c) !== '', proposal: PullProposal, record: cnbRecord },
  {
    path: '/api/v4/projects/:project/merge_requests',
    // A missing header and an empty one are both turned away.
    admits: (c) => Boolean(c.req.header('PRIVATE-TOKEN')),
    proposal: GitlabProposal,
    record: gitlabRecord,
  },
  // Only the small `gh` in the folder "programs" calls this one.
  { path: '/__dev/github/:project', admits: () => true, proposal: PullProposal, record: githubRecord },
];

/** Merge requests as CNB, GitLab and GitHub list and open them. */
export function hostingRoutes(requests: MergeRequests): Hono {
  const routes = new Hono();

  for (const { path, admits, proposal, record } of SERVICES) {
    routes.on(['GET', 'POST'], path, (c) => {
      if (!admits(c)) return c.json({ message: '401 Unauthorized' }, 401);
      // One segment of the address, so a project such as "group/lab" must arrive as "group%2Flab".
      const project = c.req.param('project') ?? '';
      if (c.req.method !== 'POST') return c.json(listed(c, project).map((each) => record(each, originOf(c))));
      // A body that does not fit makes `parse` throw, so nothing is opened.
      const opened = requests.open({ project, ...proposal.parse(jsonOf(c)) });
      // The store gives undefined while an open request has the same project, source and target.
      // Once that one is merged or closed, the branches can be proposed again.
      if (!opened) return c.json({ message: 'Another open merge request exists for these branches.' }, 409);
      return c.json(record(opened, originOf(c)), 201);
    });
  }

  routes.get('/merge-requests/:number', (c) => {
    const request = requests.get(c.req.param('number'));
    if (!request) return c.notFound();
    const { number, project, source, target, state, title, description } = request;
    const lead = `${project} #${number} · ${source} → ${target} · ${state}`;
    // The `html` template escapes the description, so markup in it appears as text.
    return page(c, title, lead, card(html`<p class="row as-written">${description}</p>`));
  });

  routes.post('/__dev/merge-requests/:number', (c) => {
    const request = requests.get(c.req.param('number'));
    // `save` sets a new `updatedAt`, so a changed request moves to the front of the lists.
    return request ? c.json(requests.save({ ...request, ...Change.parse(jsonOf(c)) })) : c.notFound();
  });

  function listed(c: Context, project: string): MergeRequest[] {
    const query = Listing.parse(c.req.query());
    const found = requests.find(project, {
      source: query.source_branch,
      target: query.target_branch,
      state: query.state,
    });
    // Filtering and sorting come before paging. With three matches, `page=2&page_size=2` gives the
    // third; without a size, a page holds 20.
    return pageOf(found, query.page, query.page_size ?? query.per_page ?? 20).items;
  }

  return routes;
}
