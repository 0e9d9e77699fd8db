/*
 * Runs one server for the whole suite and checks over HTTP who may call what. The first tests
 * compare callers with no token, with the bearer token alone and with the host token too. The
 * later ones check which folders and workspaces a call can reach, who may set permissions and how
 * unusable bodies are refused. The server is started once, so sessions and workspaces made by one
 * test still exist in the next.
 */
import { once } from 'node:events';
import { mkdirSync, symlinkSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type RunningServer, startServer } from '../testing/running-server.ts';

let server: RunningServer;

beforeAll(async () => {
  // Both names are hard to put in a header: the first is not ASCII, and the "%" of the second is
  // not a valid percent escape.
  server = await startServer({ files: { '工作树/a.txt': '', '50%/a.txt': '' } });
  // Its path begins with the whole path of the workspace, so a plain prefix comparison would take
  // it for a folder inside.
  mkdirSync(`${server.workspace}-neighbour`);
  // The link lies in the workspace but leads to the folder above it, so only resolving it shows
  // that it leaves.
  symlinkSync(server.root, join(server.workspace, 'way-out'));
});

afterAll(() => server.dispose());

// Where the last column is 400, 404 or 501, the tokens were accepted and the refusal came later.
// An unknown path gives 403 to a phone, because the tokens are checked before it is known whether
// a route exists.
test.each([
  ['GET', '/health', [200, 200, 200]],
  ['OPTIONS', '/workspaces/local', [204, 204, 204]],
  ['GET', '/workspaces', [401, 200, 200]],
  ['GET', '/status', [401, 200, 200]],
  ['GET', '/capabilities', [401, 200, 200]],
  ['GET', '/w/{ws}/zarn/agent', [401, 200, 200]],
  ['GET', '/w/ws_unknown/zarn/agent', [401, 404, 404]],
  ['GET', '/workspace/{ws}/zarn-config', [401, 403, 200]],
  ['POST', '/workspaces/{ws}/activate', [401, 403, 200]],
  ['POST', '/workspaces/local', [401, 403, 400]],
  ['GET', '/workspace/{ws}/audit', [401, 403, 501]],
  ['GET', '/nothing', [401, 403, 404]],
])(
  '%s %s answers nobody, a phone and the pages with %j, readable from another origin',
  async (method, path, statuses) => {
    const answers = await Promise.all(
      (['nobody', 'client', 'host'] as const).map((as) =>
        server.call(method, path.replace('{ws}', server.workspaceID), undefined, { as }),
      ),
    );
    expect(answers.map(({ status }) => status)).toEqual(statuses);
    // Refusals need the header too, or a page could not read why its call failed.
    for (const { headers } of answers) expect(headers.get('Access-Control-Allow-Origin')).toBe('*');
  },
);

test('the two tokens cannot replace each other', async () => {
  const { client, host } = server.tokens;
  // The route is neither below "/w/" nor among the client reads, so it needs both tokens. The
  // bearer token is checked first, so the last case gets its code only because the helper still
  // sends a valid one beside the given header.
  const codeWith = async (headers: Record<string, string>) =>
    (await server.call('GET', '/skills/global', undefined, { headers })).body.code;
  expect(await codeWith({ Authorization: `Bearer ${host}` })).toBe('unauthorized');
  expect(await codeWith({ Authorization: `Bearer ${client}x` })).toBe('unauthorized');
  expect(await codeWith({ 'X-Halden-Host-Token': client })).toBe('host_token_required');
});

// Each path starts at "/w", where the bearer token is enough, and climbs out again by another
// spelling of "..".
test.each(['/w/../', '/w/%2e%2e/', '/w/..%2f', '/w\\..\\'])(
  'a phone does not reach a managing route by %s',
  async (way) => {
    const path = `${way}workspace/${server.workspaceID}/zarn-config?scope=global`;
    // The path is given as an option because parsing it as part of a URL would resolve the dots
    // before anything is sent.
    const [response] = await once(get(server.url, { path, headers: server.headers({ as: 'client' }) }), 'response');
    expect(response.resume().statusCode).toBeOneOf([400, 403, 404]);
  },
);

test.each(['..', '/etc', '{root}/workspace-neighbour', '{root}/workspace/../home', 'way-out', 'way-out/missing'])(
  'no session is made in the folder %s',
  async (wanted) => {
    const folder = encodeURIComponent(wanted.replace('{root}', server.root));
    // The folder can arrive in the query or in the header. Encoded, "/etc" becomes "%2Fetc", which
    // does not look absolute, so the header is decoded before it is checked.
    for (const answer of [
      await server.call('POST', `${server.agent}/session?directory=${folder}`),
      await server.call('POST', `${server.agent}/session`, {}, { headers: { 'x-zarn-directory': folder } }),
    ]) {
      expect(answer).toMatchObject({ status: 403, body: { code: 'directory_outside_workspace' } });
    }
  },
);

// The encoded path starts with "%2F" and is decoded. The plain one starts with "/" and is taken
// literally, since decoding its "50%" would fail.
test.each([
  ['工作树', encodeURIComponent],
  ['50%', String],
])('the folder header names %s', async (name, spell) => {
  const directory = join(server.workspace, name);
  const headers = { 'x-zarn-directory': spell(directory) };
  expect(await server.createSession({}, { headers })).toMatchObject({ directory });
});

test('a session does not exist in another workspace, and its events stay out of that one’s stream', async () => {
  const { workspace } = await server.ok('POST', '/workspaces/local', { folderPath: `${server.workspace}-neighbour` });
  const other = `/w/${workspace.id}/zarn`;
  // Opened before the first session is made, so that an event of that session would show up here.
  const events = await server.events(`${other}/event`);
  const { id } = await server.createSession();
  // The request IDs are made up, yet the code is about the session, because that is looked up
  // first.
  for (const [method, path, body] of [
    ['GET', `${other}/session/${id}/message`],
    ['POST', `${other}/session/${id}/prompt_async`, { parts: [{ type: 'text', text: 'Hello' }] }],
    ['POST', `${other}/session/${id}/permissions/per_1`, { response: 'always' }],
    ['POST', `${other}/question/que_1/reject`, { sessionID: id }],
    ['DELETE', `/workspace/${workspace.id}/sessions/${id}`],
  ] as const) {
    expect(await server.call(method, path, body)).toMatchObject({ status: 404, body: { code: 'session_not_found' } });
  }
  const own = await server.ok('POST', `${other}/session`);
  // An event that had leaked from the first session would have come earlier and carried the other
  // ID.
  expect((await events.next('session.created')).properties.sessionID).toBe(own.id);
  events.close();
});

test('only the host gives a session its permissions', async () => {
  const permission = [{ permission: 'bash', pattern: '*', action: 'deny' }];
  // A phone's rules are dropped, not refused: the session is made with none.
  expect(await server.createSession({ permission }, { as: 'client' })).toMatchObject({ permission: [] });
  const { id } = await server.createSession({ permission });
  const changed = server.ok(
    'PATCH',
    `${server.agent}/session/${id}`,
    { title: 'New', permission: [] },
    { as: 'client' },
  );
  expect(await changed).toMatchObject({ title: 'New', permission });
});

// The last body is a few bytes over the limit of 64 MiB, because the JSON around the text counts
// too.
test.each([
  ['no JSON', () => '{"title": top-secret', 400],
  ['of another form', () => ({ title: ['top-secret'] }), 400],
  ['too large', () => ({ title: 'x'.repeat(64 * 1024 * 1024) }), 413],
])('a body that is %s is refused without being quoted, and the next call works', async (_, body, status) => {
  const answer = await server.call('POST', `${server.agent}/session`, body());
  expect(answer).toMatchObject({ status, body: { message: expect.not.stringContaining('top-secret') } });
  await server.createSession();
});
