/*
 * Runs the hub client against a real HTTP server on this machine that answers from a scripted list
 * of replies. The server keeps the requests and the client's pause function notes its durations
 * without sleeping, so a test can compare attempts, pauses and the message for the user. Address
 * and key lookup are tested directly, without a server.
 */
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { AgentTeamVersion } from '@velmor/shared/hub';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { sha256 } from './digest.ts';
import { ostrelApiKey, ostrelBaseUrl } from './hub-access.ts';
import { OstrelClient } from './hub-client.ts';
import { ostrelError } from './hub-errors.ts';

/**
 * An object is sent as an answer, "cut" destroys the connection, and "hang" leaves the request
 * open.
 */
type Reply = { status?: number; headers?: Record<string, string>; body?: string | object } | 'cut' | 'hang';

function installation(folder = testFolder(), packaged = false) {
  return {
    packaged,
    version: '1.0.0',
    paths: { app: join(folder, 'app'), userData: folder, home: folder, executable: '' },
  };
}

/** A hub that gives these replies in turn, and the last one from then on. The client notes its pauses and skips them. */
async function hubWith(...replies: Reply[]) {
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    // `push` returns the new length, so the third request takes `replies[2]`. A hub without any
    // replies gives an empty answer with status 200.
    const reply = replies[requests.push(request) - 1] ?? replies.at(-1) ?? {};
    if (reply === 'cut') request.socket.destroy();
    if (typeof reply === 'string') return;
    const { status = 200, headers, body = '' } = reply;
    response.writeHead(status, headers).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Closing alone would wait for requests that are still open, such as those of "hang".
  onTestFinished(() => server.close().closeAllConnections());
  const env = { SKILL_API_KEY: 'key', VELMOR_HUB_ORIGIN: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
  const pauses: number[] = [];
  const wait = async (ms: number) => pauses.push(ms);
  // It writes to the same `requests` and `pauses` as the other client, but gives up after 20
  // milliseconds of silence.
  const impatientHub = new OstrelClient(installation(), env, wait, 20);
  return { requests, pauses, hub: new OstrelClient(installation(), env, wait), impatientHub };
}

// The second address already holds the API path, in other letter case, and must not get it twice.
test.each([
  ['http://localhost:81/', 'http://localhost:81/api/velmor/v1'],
  ['https://hub.example/API/velmor/V1/', 'https://hub.example/api/velmor/v1'],
])('accepts the address %s', (address, root) => {
  expect(ostrelBaseUrl({ VELMOR_HUB_ORIGIN: address })).toBe(root);
});

// In turn: plain HTTP to another machine, a path of its own, a user name and a query.
test.each(['http://hub.example', 'https://hub.example/x', 'https://me@hub.example', 'https://hub.example?a=1'])(
  'refuses the address %s',
  (address) => {
    expect(() => ostrelBaseUrl({ VELMOR_HUB_ORIGIN: address })).toThrow(
      '技能市场地址必须为 HTTPS origin 或本机开发地址',
    );
  },
);

test('takes the key from the variable, else from the first key file that exists', () => {
  // The files are expected to hold their own relative path as text, so the returned key shows
  // which one was read.
  const folder = testFolder(['app/.local/desktop-api-key.txt', 'app/resouces/ostrel-api-key.txt']);
  expect(ostrelApiKey(installation(folder), {})).toBe('app/.local/desktop-api-key.txt');
  expect(ostrelApiKey(installation(folder, true), {})).toBe('app/resouces/ostrel-api-key.txt');
  // From here on the user's own file exists and goes before the one in the application folder. A
  // blank variable counts as not set.
  writeFileSync(join(folder, 'ostrel-api-key.txt'), ' own\n');
  expect(ostrelApiKey(installation(folder), { SKILL_API_KEY: ' ' })).toBe('own');
  expect(ostrelApiKey(installation(folder), { SKILL_API_KEY: ' given ' })).toBe('given');
  mkdirSync(join(folder, 'keys'));
  writeFileSync(join(folder, 'keys/empty'), '');
  // The file named by the variable is empty, and the error shows that the filled one in the user
  // folder does not step in.
  const env = { SKILL_API_KEY_FILE: join(folder, 'keys/empty') };
  expect(() => ostrelApiKey(installation(folder), env)).toThrow('技能市场未配置 API Key，请联系管理员');
});

test('sends the filter and the key, and shares identical requests while they run', async () => {
  const { hub, requests } = await hubWith({ body: { items: [{ slug: 'a' }, null], nextCursor: '' } });
  // Six labels, but two distinct ones, so the filter stays within the limit of five. The six
  // different letters further down do not.
  const filter = { keyword: '周 报', labels: ['x', 'y', 'x', 'x', 'x', 'x'] };
  const [first, second] = await Promise.all([hub.listOstrelSkills(filter), hub.listOstrelSkills(filter)]);
  expect(first).toEqual({ code: 0, msg: 'success', data: [{ slug: 'a' }], nextCursor: null });
  expect(second).toEqual(first);
  // A source of null leaves the parameter out of the query, while an omitted source sends
  // "velmor". The slash in the slug must be encoded, or it would split the path.
  await Promise.all([hub.getOstrelSkill('a/b', { source: null }), hub.getOstrelSkill('a/b')]);
  expect((await hub.listOstrelSkills({ labels: [...'abcdef'] })).msg).toBe('最多选择 5 个技能标签');

  // Five calls lead to three requests: the identical lists share one, and the refused filter sends
  // none. The addresses are sorted because the two parallel requests can arrive in either order.
  expect(requests.map(({ url }) => url).sort()).toEqual([
    '/api/velmor/v1/skills/a%2Fb',
    '/api/velmor/v1/skills/a%2Fb?source=velmor',
    '/api/velmor/v1/skills?q=%E5%91%A8+%E6%8A%A5&label=x&label=y&limit=24&source=velmor',
  ]);
  expect(requests[0]?.headers).toMatchObject({ 'x-api-key': 'key', accept: 'application/json' });
});

const busy = (retryAfter: string): Reply => ({ status: 503, headers: { 'Retry-After': retryAfter } });

// The second column also fixes the number of attempts. A wait of 5 seconds is kept twice before
// giving up, whereas one of 60 is passed on to the user at once. The 500 with an error code, the
// 403, the redirect and the answer that is not JSON are expected to end after one attempt.
test.each<[Reply, pauses: number[], msg: string]>([
  [busy('5'), [5000, 5000], '技能市场暂时繁忙，请 5 秒后重试'],
  [busy('60'), [], '技能市场暂时繁忙，请 60 秒后重试'],
  [busy('Wed, 21 Oct 2026 07:28:00 GMT'), [], '技能市场暂时繁忙，请稍后重试'],
  [{ status: 429 }, [1000, 2000], '技能市场暂时繁忙，请稍后重试'],
  [{ status: 502, body: '<html>' }, [1000, 2000], 'Ostrel API request failed (502)'],
  [{ status: 500, body: { error: { code: '库已关闭' } } }, [], '库已关闭'],
  [{ status: 403, body: { error: { code: 'unauthorized' } } }, [], '技能市场连接配置无效，请联系管理员'],
  [{ status: 302, headers: { Location: '/elsewhere' } }, [], 'Ostrel API request failed (302)'],
  [{ body: '<html>' }, [], '技能市场响应不是有效的 JSON'],
  ['cut', [1000], 'other side closed'],
])('after %j waits %j and says "%s"', async (reply, expectedPauses, msg) => {
  const { hub, pauses, requests } = await hubWith(reply);
  expect(await hub.listOstrelGroups()).toMatchObject({ code: -1, data: null, msg });
  expect(pauses).toEqual(expectedPauses);
  // One request at first, and one more after each pause.
  expect(requests).toHaveLength(expectedPauses.length + 1);
});

test('stops waiting for a hub that does not answer, and refuses a body above the limit', async () => {
  const silent = await hubWith('hang');
  // `ostrelRequest` throws, so the test turns the exception into a result itself. The single pause
  // shows one further attempt after the timeout.
  const timedOut = await silent.hub.ostrelRequest({ url: '/mcps', timeout: 20 }).catch(ostrelError);
  expect([timedOut, silent.pauses]).toEqual([{ code: -1, data: null, msg: '技能市场响应超时，请稍后重试' }, [1000]]);

  // No timeout is passed here, so the client's own limit on silence has to end the call.
  const impatient = (await hubWith('hang')).impatientHub;
  const manifest = await impatient.agentMarketClient.nativeManifest('agent', 'a', 'latest');
  expect(manifest.msg).toBe('技能市场响应超时，请稍后重试');

  // The padding alone fills 1 MiB, and the JSON around it takes the body beyond that.
  const { hub } = await hubWith({ body: { items: [], padding: 'x'.repeat(1024 * 1024) } });
  expect((await hub.agentMarketClient.listAgents()).msg).toContain('大小限制');
});

// A digest in capitals is accepted, a missing one is not, and a correct digest does not make up
// for the wrong content type.
test.each([
  [{ 'x-checksum-sha256': sha256('zip').toUpperCase() }, 'success'],
  [{}, '技能 ZIP 摘要缺失或校验失败'],
  [{ 'x-checksum-sha256': sha256('zip'), 'Content-Type': 'text/html' }, '技能下载响应不是 ZIP 文件'],
])('answers a skill download with the headers %j by "%s"', async (headers, msg) => {
  const { hub } = await hubWith({ body: 'zip', headers: { 'Content-Type': 'Application/Zip', ...headers } });
  expect((await hub.downloadOstrelSkill('a', '1.0.0')).msg).toBe(msg);
});

/**
 * Size and digest both match the body "{}" that the hub sends below.
 */
const FILE = { path: 'a.json', size: 2, sha256: sha256('{}') };

// The hub's answer is the same in all rows and fits the unchanged record, so a failure comes from
// the changed field alone.
test.each<[Partial<AgentTeamVersion>, string]>([
  [{}, 'success'],
  [{ files: [FILE, FILE] }, '原生资源清单必须且只能包含一个文件'],
  [{ format: 'zip' }, '只有 Agent 资源支持 ZIP'],
  [{ files: [{ ...FILE, size: 0 }] }, '资源下载清单无效'],
  [{ files: [{ ...FILE, sha256: sha256('[]') }] }, 'MCP 下载内容与版本清单不一致'],
  [{ format: 'markdown' }, 'MCP 下载内容与版本清单不一致'],
])('answers a native download for a record with %j by "%s"', async (changes, msg) => {
  const headers = { 'Content-Type': 'application/json', 'x-checksum-sha256': FILE.sha256 };
  const { hub } = await hubWith({ body: '{}', headers });
  const record: AgentTeamVersion = {
    version: '1.0.0',
    profile: 'zarn-v1',
    format: 'json',
    files: [FILE],
    dependencies: [],
    ...changes,
  };
  expect((await hub.agentMarketClient.nativeDownload('mcp', 'a', record)).msg).toBe(msg);
});

test("asks once for an agent's name, and takes only that of the asked agent", async () => {
  const { hub, requests } = await hubWith({ status: 503 }, { body: { slug: 'a', name: ' 甲 ' } });
  const { agentDisplayName } = hub.agentMarketClient;
  // The array awaits its calls in turn, which matches them to the replies: the 503 gives no name,
  // the second reply gives the trimmed one, and the third call asks for "b" but is answered with
  // "a".
  expect([await agentDisplayName('a'), await agentDisplayName('a'), await agentDisplayName('b')]).toEqual([
    undefined,
    '甲',
    undefined,
  ]);
  // Three calls make three requests, so the 503 was not tried again and the name found was not
  // kept for later.
  expect(requests).toHaveLength(3);
});
