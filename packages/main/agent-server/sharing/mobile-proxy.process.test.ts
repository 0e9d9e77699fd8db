import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { join } from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import {
  type RunningServer,
  startServer,
  writeTestFile,
} from '../../../../platform/agent-server/testing/running-server.ts';
import { until } from '../../../../shared/testing/until.ts';
import { testHost } from '../../agent-config/testing/test-host.ts';
import { PageAddressing } from '../../core/channel/page-addressing.ts';
import { MobileProxy } from './mobile-proxy.ts';
import { MobileRoutes } from './mobile-routes.ts';
import { PendingRunTracker } from './pending-run-tracker.ts';
import { LargeStream } from './testing/large-stream.ts';
import { ended, Phone } from './testing/phone.ts';

const MiB = 1024 * 1024;

let server: RunningServer;
let other: { workspaceId: string; sessionId: string };

beforeAll(async () => {
  server = await startServer({ files: { 'inside/a.txt': '' } });
  const folderPath = join(server.root, 'other');
  writeTestFile(join(folderPath, 'secret.txt'), 'secret');
  const { workspace } = await server.ok('POST', '/workspaces/local', { folderPath, name: 'Other', preset: 'default' });
  const { id } = await server.ok('POST', `/w/${workspace.id}/zarn/session`, {});
  other = { workspaceId: workspace.id, sessionId: id };
});
afterAll(() => server.dispose());

/** A running proxy, in front of the real agent server unless another address is given. */
async function sharedWorkspace(serverBaseUrl = server.url) {
  const host = testHost();
  const { providers, secrets, settings, window, log } = host;
  const pages = new PageAddressing({ all: () => [window] }, () => window, log);
  const runs = new PendingRunTracker(log);
  const { workspaceID: workspaceId, workspace: directory, tokens } = server;
  const proxy = new MobileProxy(workspaceId, {
    routes: new MobileRoutes({ providers, secrets, settings, pages, log }),
    runs,
    repairIfRefused: async () => {},
    log,
  });
  const connection = { serverBaseUrl, clientToken: tokens.client, workspaceId, directory };
  const port = await proxy.start({ connection, workspaceName: '项目' });
  onTestFinished(() => proxy.stop());
  const info = () => {
    const running = proxy.getInfo();
    if (!running) throw new Error('The proxy has stopped');
    return running;
  };
  return { host, proxy, connection, runs, port, info, phone: new Phone(port, info().mobileToken) };
}

test('without the token nothing but the health and a browser’s advance question is answered', async () => {
  const { port, proxy, phone } = await sharedWorkspace();
  const stranger = new Phone(port, 'guess');
  const health = await stranger.ask('/health');
  expect([health.status, JSON.parse(health.text)]).toEqual([
    200,
    {
      ok: true,
      service: 'velmor-mobile-proxy',
      workspaceId: server.workspaceID,
      workspaceName: '项目',
      zarnConnected: true,
    },
  ]);
  expect(await stranger.ask('/session', { method: 'OPTIONS' })).toMatchObject({
    status: 204,
    headers: { 'access-control-allow-origin': '*', 'access-control-allow-headers': 'Content-Type, Authorization' },
  });

  const { mobileToken } = proxy.getInfo() ?? {};
  for (const Authorization of [
    '',
    'Bearer ',
    `bearer ${mobileToken}`,
    `Bearer ${mobileToken} `.repeat(2),
    `Basic ${mobileToken}`,
  ]) {
    for (const path of ['/session', '/event', '/mobile/providers', '/health?x', `/session?token=${mobileToken}`]) {
      const answer = await stranger.ask(path, { headers: { Authorization } });
      expect([path, Authorization, answer.status]).toEqual([path, Authorization, 401]);
    }
  }

  proxy.updateConnection(null);
  expect((await phone.ask('/session')).status).toBe(503);
});

test.each([
  '/../../../workspaces',
  '/..',
  '/%2e%2e/%2E%2e/../workspaces',
  '/\\..\\..\\..\\workspaces',
  '/..%2f..%2f..%2fworkspaces',
  '/%252e%252e/%252e%252e/%252e%252e/workspaces',
  '//workspaces',
  '/session/../../../{other}/zarn/session',
  '/../../{other}/zarn/session',
  '/../../../w/{other}/zarn/session/{session}',
  '/../../../workspace/{own}/zarn-config?scope=global',
  '/session/{session}',
  '/session/{session}/message',
  'http://127.0.0.1:{port}/workspaces',
  '@127.0.0.1/workspaces',
  '*',
])('no phone gets out of its workspace by the path %s', async (pattern) => {
  const { phone } = await sharedWorkspace();
  const path = pattern
    .replace('{other}', other.workspaceId)
    .replace('{own}', server.workspaceID)
    .replace('{session}', other.sessionId)
    .replace('{port}', String(server.port));
  const answer = await phone.ask(path);
  expect(answer.status).toBeOneOf([400, 403, 404]);
  expect(answer.text).not.toMatch(/"items"|secret/);
});

test('no header, query or body leads out of the workspace either', async () => {
  const { phone } = await sharedWorkspace();
  const elsewhere = join(server.root, 'other');
  const headers = { 'x-zarn-directory': elsewhere, 'X-Halden-Host-Token': server.tokens.host };
  const permission = [{ permission: '*', pattern: '*', action: 'allow' }];
  const made = await phone.ask('/session', { method: 'POST', headers, body: JSON.stringify({ permission }) });
  expect(JSON.parse(made.text)).toMatchObject({ directory: server.workspace, permission: [] });
  const misled = await phone.ask(`/session?directory=${encodeURIComponent(elsewhere)}`, { method: 'POST', body: '{}' });
  expect(misled.status).toBe(403);

  // The second request would carry the host's own token if the server saw one.
  const hidden = `GET /workspaces HTTP/1.1\r\nHost: x\r\n\r\n`;
  const smuggled = await phone.ask('/agent', { headers: { 'Content-Length': hidden.length }, body: hidden });
  expect([smuggled.status, smuggled.text.includes('"items"')]).toEqual([200, false]);
  expect((await phone.ask('/agent')).status).toBe(200);
});

test('the session list holds the sessions of the workspace’s own folder, and a phone’s run is noted', async () => {
  const { phone, runs, info } = await sharedWorkspace();
  const own = await server.createSession({ title: 'Mine' });
  const inside = await server.createSession({}, { headers: { 'x-zarn-directory': join(server.workspace, 'inside') } });
  for (const path of ['/session', '/session?limit=100', '/./session', '/%73ession']) {
    const ids = (await phone.get<AgentSession[]>(path)).map(({ id }) => id);
    expect([ids.includes(own.id), ids.includes(inside.id)]).toEqual([true, false]);
  }

  const headers = { 'x-device-id': 'phone-1', 'x-device-name': encodeURIComponent('我的手机') };
  expect((await phone.ask(`/session/${own.id}/abort`, { method: 'POST', headers, body: '{}' })).text).toBe('true');
  expect(runs.consume(server.workspaceID, own.id)).toMatchObject({ deviceId: 'phone-1' });
  expect(runs.consume(server.workspaceID, own.id)).toBeNull();
  expect(info().connectedDevices).toMatchObject([{ deviceId: 'phone-1', deviceName: '我的手机' }]);
});

test('a phone sees which models there are and chooses one that can answer', async () => {
  const { phone, host } = await sharedWorkspace();
  const choose = async (body: string) => {
    const { status, text } = await phone.ask('/mobile/selected-model', { method: 'POST', body });
    return [status, JSON.parse(text).code];
  };
  const choice = { provider: 'deepseek', model: 'deepseek/chat', displayName: 'Chat' };
  expect(await choose(JSON.stringify(choice))).toEqual([400, 'api_key_missing']);
  host.secrets.setApiKey('deepseek', 'sk-1');
  host.secrets.setApiKey('plexa-cn', 'sk-2');
  expect(await phone.get('/mobile/selected-model')).toEqual({ model: null });
  expect(await choose(JSON.stringify(choice))).toEqual([200, undefined]);
  expect(await phone.get('/mobile/selected-model')).toEqual({ model: choice });
  expect(host.messages()).toEqual([{ action: 'haldenProvidersChanged', params: { source: 'mobile' } }]);
  expect(await phone.get('/mobile/providers')).toMatchObject({
    providers: [{ id: 'plexa-cn' }, { id: 'deepseek', models: [{ id: 'deepseek/chat' }] }],
    configuredProviderIds: ['deepseek', 'plexa-cn'],
  });
  host.settings.saveOpenAICompatibleConfig({ baseUrl: 'http://me:pass@models.test/secret/v1?key=word', models: ['m'] });
  const endpoint = { baseUrl: 'http://models.test', models: [{ id: 'openai-compatible/m' }] };
  expect(await phone.get('/mobile/providers')).toMatchObject({ providers: [{}, endpoint, { id: 'deepseek' }] });

  expect(await choose('{')).toEqual([400, 'invalid_body']);
  expect(await choose('')).toEqual([400, 'invalid_payload']);
  expect(await choose(JSON.stringify({ ...choice, displayName: 'x'.repeat(MiB) }))).toEqual([400, 'invalid_body']);
  expect(await choose('{"provider":"plexa-cn","model":"plexa-cn/auto"}')).toEqual([400, 'model_not_supported']);
  expect((await phone.ask('/mobile/keys')).status).toBe(404);
});

test('a new token and a stop shut the phones out at once, and end their open streams', async () => {
  const { phone, proxy, port, info } = await sharedWorkspace();
  const stream = await phone.stream({ 'x-device-id': 'phone-1' });
  expect(info()).toMatchObject({ connectedClients: 1, connectedDevices: [{ deviceId: 'phone-1' }] });

  const newcomer = new Phone(port, proxy.regenerateToken());
  await ended(stream);
  await until('the stream to be forgotten', () => info().connectedClients === 0);
  expect(info().connectedDevices).toEqual([]);
  expect([(await phone.ask('/agent')).status, (await newcomer.ask('/agent')).status]).toEqual([401, 200]);

  const last = await newcomer.stream();
  proxy.stop();
  await ended(last);
  await expect(newcomer.ask('/health')).rejects.toThrow('ECONNREFUSED');
  expect(proxy.getInfo()).toBeNull();
});

test('a server that is gone is reported, also for a request with a body, and the connection stays usable', async () => {
  const { phone, proxy, connection } = await sharedWorkspace();
  proxy.updateConnection({ ...connection, serverBaseUrl: 'http://127.0.0.1:2' });
  const answer = await phone.ask('/session', { method: 'POST', body: 'x'.repeat(5 * MiB) });
  expect(answer.status).toBe(502);
  expect(JSON.parse(answer.text)).toMatchObject({
    code: 'proxy_error',
    message: expect.stringContaining('Failed to connect to halden-server: connect ECONNREFUSED'),
  });
});

test('a phone that stops reading holds the server up instead of filling the memory', async () => {
  const large = new LargeStream();
  let response: ServerResponse | undefined;
  const source = createServer((_, answer) => {
    response = answer;
    large.answer(answer);
  }).listen(0, '127.0.0.1');
  await once(source, 'listening');
  onTestFinished(() => void source.close().closeAllConnections());
  const { phone } = await sharedWorkspace(`http://127.0.0.1:${(source.address() as AddressInfo).port}`);

  const stream = await phone.stream();
  await large.heldUp();
  expect(large.sent).toBeLessThan(LargeStream.TOTAL / 4);
  stream.destroy();
  await until('the server to be let go', () => response?.destroyed);
});

test('a thousand dropped connections leave nothing behind', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc');
  const { phone, info, port } = await sharedWorkspace();
  const drop = async (count: number) => {
    for (let dropped = 0; dropped < count; dropped += 50) {
      const streams = await Promise.all(
        Array.from({ length: 50 }, (_, number) => phone.stream({ 'x-device-id': `${number}` })),
      );
      for (const stream of streams) stream.destroy();
      // One that has only begun to send its request.
      const half = connect(port).on('error', () => {});
      half.write('POST /session HTTP/1.1\r\nContent-Length: 9\r\n', () => half.destroy());
    }
    await until('the streams to end', () => info().connectedClients === 0);
  };
  const heapUsed = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  await drop(200);
  const before = heapUsed();
  await drop(1000);
  // The last connections may still be closing.
  await expect.poll(heapUsed).toBeLessThan(before + 2 * MiB);
  expect((await phone.ask('/agent')).status).toBe(200);
});
