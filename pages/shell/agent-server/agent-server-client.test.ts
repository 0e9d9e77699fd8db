/*
 * Tests the agent server client against a replaced global `fetch`, without a network. `connect`
 * takes the answers in order and records what the client sends. The cases then check either the
 * exact request or what an operation makes of the reply. The record fills up while the client is
 * used, so a case reads it after awaiting its call.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { type AgentServerClient, createAgentServerClient } from './agent-server-client.ts';

afterEach(() => void vi.unstubAllGlobals());

/** The server gives these answers one after another, then empty ones. */
function connect(...answers: (Response | object | boolean)[]) {
  // Returned before anything is sent; the stub keeps adding to the same array.
  const sent: { line: string; headers: unknown }[] = [];
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', body, headers }: RequestInit) => {
    sent.push({ line: [method, url.replace('http://s', ''), body].join(' ').trim(), headers });
    // When the answers run out, `shift` gives undefined and `JSON.stringify` keeps it undefined,
    // so the response has an empty body and not the text "undefined". The client reads that as
    // null.
    const answer = answers.shift();
    return answer instanceof Response ? answer : new Response(JSON.stringify(answer));
  });
  // The two trailing slashes must be stripped from the address, or the recorded lines would start
  // with "//". The empty host token must add no header.
  const client = createAgentServerClient({ baseUrl: 'http://s//', token: 't', hostToken: '' }) as AgentServerClient;
  return { client, sent };
}

test('there is no client without an address or a token, and one with both has all operations', () => {
  expect(createAgentServerClient({ baseUrl: 'http://s', token: '' })).toBeNull();
  expect(createAgentServerClient({ token: 't' })).toBeNull();
  // Counts the functions only, since the client also carries its address and tokens. The number
  // has to change with each operation added or removed. It also drops when two groups use the same
  // name, because the later spread replaces the earlier one.
  expect(Object.values(connect().client).filter((field) => typeof field === 'function')).toHaveLength(87);
});

// The first column is both the title and the expected request: method, path and JSON body. The
// rows fix what is left out and what is kept: a blank search and blank ids disappear, a catalog
// limit of 0 is dropped, but `start=0` and `since=0` are sent. An id of 8000 characters turns the
// session list into a POST with the ids in its body.
test.each<[string, (client: AgentServerClient) => Promise<unknown>]>([
  ['DELETE /workspace/a%2Fb/sessions/..%2Fc', (client) => client.deleteSession('a/b', '../c')],
  ['POST /workspace/w/sessions/delete {"sessionIds":["1","2"]}', (client) => client.deleteSessions('w', ['1', '2'])],
  ['GET /workspace/w/sessions', (client) => client.listSessions('w', { search: ' ', includeSessionIds: [] })],
  [
    'GET /workspace/w/sessions?roots=false&start=0&search=a+b&includeSessionId=1&includeSessionId=3',
    (client) =>
      client.listSessions('w', { roots: false, start: 0, search: ' a b ', includeSessionIds: ['1', ' ', '3 '] }),
  ],
  [
    `POST /workspace/w/sessions/list?roots=true&search=a {"includeSessionIds":["${'x'.repeat(8000)}","3"]}`,
    (client) =>
      client.listSessions('w', { roots: true, search: 'a', includeSessionIds: ['x'.repeat(8000), ' ', '3 '] }),
  ],
  ['GET /workspace/w/zarn2/api/session?search=a&limit=100', (client) => client.searchNativeSessions('w', 'a')],
  ['GET /workspace/w/zarn2/api/session?search=a&cursor=c', (client) => client.searchNativeSessions('w', 'a', 'c')],
  [
    'GET /w/w/zarn/find/file?query=a%20b&dirs=true&limit=50&directory=s%2Fx',
    (client) => client.searchWorkspaceFiles('w', 'a b', 's/x'),
  ],
  ['GET /w/w/zarn/find/file?query=a&dirs=true&limit=50', (client) => client.searchWorkspaceFiles('w', 'a', 'C:\\x')],
  ['POST /w/w/zarn/session/s/fork {}', (client) => client.forkZarnSession('w', 's')],
  ['POST /workspaces/w/activate', (client) => client.activateWorkspace('w')],
  [
    'POST /w/w/zarn/question/q/reply {"answers":[["a"]],"sessionID":"s"}',
    (client) => client.questionReply('w', 's', 'q', { answers: [['a']] }),
  ],
  ['POST /workspace/w/skills/hub/n {}', (client) => client.installHubSkill('w', 'n', { overwrite: false })],
  ['GET /files/sessions/f/catalog/events?since=0', (client) => client.getCatalogEvents('f', 0)],
  [
    'GET /files/sessions/f/catalog/snapshot?includeDirs=false',
    (client) => client.getCatalogSnapshot('f', { prefix: '', limit: 0, includeDirs: false }),
  ],
])('%s', async (line, call) => {
  const { client, sent } = connect();
  await call(client);
  // Comparing the whole array also proves that the operation sent exactly one request.
  expect(sent).toEqual([{ line, headers: { 'Content-Type': 'application/json', Authorization: 'Bearer t' } }]);
});

// The same folder is written in two ways. The query has "+" for a space, while the header keeps
// "/a b" as it is and percent-encodes the whole path, slashes included, once it has a character
// outside ASCII. A blank folder appears in neither.
test.each([
  [' /a b ', '?directory=%2Fa+b', '/a b'],
  ['/项 目', '?directory=%2F%E9%A1%B9+%E7%9B%AE', '%2F%E9%A1%B9%20%E7%9B%AE'],
  [' ', '', undefined],
])('a prompt for the folder %j names it in query and header', async (directory, query, header) => {
  const { client, sent } = connect();
  await client.sessionPromptAsync('w', 's', { parts: [] }, { directory });
  expect(sent[0]?.line).toBe(`POST /w/w/zarn/session/s/prompt_async${query} {"parts":[]}`);
  expect(Object(sent[0]?.headers)['x-zarn-directory']).toBe(header);
});

const file = new File(['abc'], 'a.txt');
/**
 * Only the first may remain: the second has a slash in its name, the third a mode that is not in
 * the list.
 */
const agents = [
  { name: 'a', mode: 'all' },
  { name: 'team/b', mode: 'primary' },
  { name: 'c', mode: 'system' },
];

// Columns: title, server answers in order, call, expected value or error fields. Reconnecting
// takes two answers, first the connection and then the tools.
test.each<[string, (Response | object | boolean)[], (client: AgentServerClient) => Promise<unknown>, unknown]>([
  ['agents', [agents], (client) => client.listAgents('w'), agents.slice(0, 1)],
  ['paths', [{ data: ['a', { path: 'b' }, {}] }], (client) => client.searchWorkspaceFiles('w', ''), ['a', 'b']],
  ['no connection', [false], (client) => client.reconnectMcp('w', 'm'), { message: 'MCP 连接未完成' }],
  [
    'no tools',
    [true, { output: {} }],
    (client) => client.reconnectMcp('w', 'm'),
    { message: 'MCP 工具尚未就绪，请重试连接' },
  ],
  ['tools', [true, { output: { ready: true } }], (client) => client.reconnectMcp('w', 'm'), true],
  [
    'a plain upload answer',
    [new Response('ok')],
    (client) => client.uploadInbox('w', file),
    { path: 'a.txt', bytes: 3 },
  ],
  [
    'a refused upload',
    [new Response('{"code":"big","message":"Too large"}', { status: 413 })],
    (client) => client.uploadInbox('w', file),
    { status: 413, code: 'request_failed', message: 'Too large' },
  ],
  [
    'a refused stream',
    [new Response('', { status: 401, statusText: 'No' })],
    (client) => client.subscribeEvents('w'),
    { status: 401, code: 'subscribe_failed', message: 'No' },
  ],
])('reading %s', async (_, answers, call, expected) => {
  // A failure is turned into a value so that one assertion serves both outcomes. The array around
  // it lets `toMatchObject` compare a bare `true` as well.
  expect([await call(connect(...answers).client).catch((error) => error)]).toMatchObject([expected]);
});
