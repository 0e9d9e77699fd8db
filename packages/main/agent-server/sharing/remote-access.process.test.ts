import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, createServer as createTcpServer } from 'node:net';
import { pipeline } from 'node:stream';
import { getGlobalDispatcher, setGlobalDispatcher } from 'undici';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { CloudUser } from '../../../../platform/cloud/testing/cloud-user.ts';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../../../shared/testing/until.ts';
import { CloudApi } from '../../agent-config/cloud/cloud-api.ts';
import { testLog } from '../../agent-config/testing/test-host.ts';
import { applySystemProxy } from '../../core/life-cycle/system-proxy.ts';
import { NetworkReadiness } from './network-readiness.ts';
import { RegistryClient } from './registry-client.ts';
import { RelayClient } from './relay-client.ts';
import type { RemoteAccessConfig } from './remote-access.ts';
import { RemoteAccessManager } from './remote-access-manager.ts';
import { LargeStream } from './testing/large-stream.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

let lastWorkspace = 0;

/** Listens in place of the phone proxy. */
async function proxyAnswering(answer: (request: IncomingMessage, response: ServerResponse) => void): Promise<number> {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

/** A signed-in desktop with a workspace that it can make reachable. */
async function desktop({ fingerprint = 'desk', workspaceId = `ws_${++lastWorkspace}`, port = 1 } = {}) {
  const user = await CloudUser.signIn(cloud);
  const log = testLog();
  const cloudApi = new CloudApi(cloud.origin, log);
  cloudApi.setSession({ token: () => user.session, expired() {} });
  const watcher = { start: vi.fn(), stop: vi.fn() };
  const network = new NetworkReadiness();
  const manager = new RemoteAccessManager({
    registry: new RegistryClient(cloudApi, log),
    registryOrigin: cloud.origin,
    network,
    desktop: { name: () => '书房', fingerprint: async () => fingerprint },
    watcher,
    sessionToken: () => user.session,
    log,
  });
  onTestFinished(() => manager.disableAll());
  const config: RemoteAccessConfig = {
    mobileProxyPort: port,
    mobileToken: 'mobile-secret',
    workspaceName: '项目',
    directory: '/home/me/project',
    lanEndpoints: [],
  };
  const reaches = (status: string) =>
    until(`the status "${status}"`, () => {
      const found = manager.getStatus(workspaceId);
      return found.status === status && found;
    });
  const phone = (path: string, init?: RequestInit) => fetch(`${cloud.origin}/relay/phone/${workspaceId}${path}`, init);
  const calls = async () => {
    const requests = await cloud.control<{ method: string; path: string }[]>('GET', 'requests');
    return requests
      .filter(({ path, method }) => path.includes(workspaceId) && method !== 'GET' && !path.includes('__dev'))
      .map(({ method, path }) => `${method} ${path.split('/').at(-1)}`);
  };
  return { manager, workspaceId, config, reaches, phone, watcher, network, log, calls };
}

test('a phone’s requests go to the proxy and nowhere else, and only harmless headers come back', async () => {
  const seen: string[] = [];
  const port = await proxyAnswering((request, response) => {
    seen.push(`${request.method} ${request.url} ${request.headers.authorization}`);
    response.writeHead(200, { 'set-cookie': 'a=b', 'x-request-id': '7', 'content-type': 'text/plain' });
    request.pipe(response);
  });
  const { manager, workspaceId, config, reaches, phone, log } = await desktop({ port });
  await manager.enable(workspaceId, config);
  await reaches('connected');

  const headers = { Authorization: 'Bearer mobile-secret', 'x-device-id': 'phone-1' };
  const answer = await phone('/session?limit=1', { method: 'POST', headers, body: '你好' });
  expect([answer.status, await answer.text()]).toEqual([200, '你好']);
  expect([answer.headers.get('x-request-id'), answer.headers.get('set-cookie')]).toEqual(['7', null]);
  expect(seen).toEqual(['POST /session?limit=1 Bearer mobile-secret']);
  await until('the device to be listed', () => manager.getStatus(workspaceId).connectedDeviceList.length === 1);

  const frames = () => cloud.control<{ type: string; id: string }[]>('GET', `relay/${workspaceId}`);
  const send = (frame: unknown) => cloud.control('POST', `relay/${workspaceId}`, { frame });
  const hostile = ['@127.0.0.1:2/x', '1/x', '//127.0.0.1:2/x', '', null, 'http://127.0.0.1:2/'];
  for (const [id, path] of hostile.entries()) await send({ type: 'req', id: `path-${id}`, method: 'GET', path });
  const malformed = [
    ...['', 'no JSON', 'null', '[]', '{"type":1}', { type: 'unknown' }, { type: 'cancel' }, { type: 'req' }],
    { type: 'req', id: 'bad-method', method: 'G\r\nT', path: '/' },
    { type: 'req', id: 'bad-header', method: 'GET', path: '/', headers: { 'a\r\nb': 'c' } },
    { type: 'req', id: 'bad-headers', method: 'GET', path: '/fine', headers: 'x', body: 7 },
  ];
  for (const frame of malformed) await send(frame);
  const answered = await until('the last answer', async () => {
    const all = await frames();
    return all.some(({ id }) => id === 'bad-headers') && all;
  });
  const outcomes = Object.fromEntries(answered.map(({ id, type }) => [id, type]));
  expect(outcomes).toMatchObject({ 'path-0': 'error', 'path-1': 'error', 'path-3': 'error', 'path-4': 'error' });
  expect(outcomes).toMatchObject({ 'path-5': 'error', 'bad-method': 'error', 'bad-header': 'error' });
  expect(outcomes['bad-headers']).toBe('resp');
  // A path with two slashes is one of the proxy's own, which refuses it.
  expect(seen.slice(1)).toEqual(['GET //127.0.0.1:2/x undefined', 'GET /fine undefined']);
  expect(manager.getStatus(workspaceId).status).toBe('connected');
  expect(log.text).not.toMatch(/mobile-secret|token=/);
});

test('a lost connection comes back with the same registration, a void one with a new one', async () => {
  const { manager, workspaceId, config, reaches, calls, log } = await desktop();
  await manager.enable(workspaceId, config);
  await reaches('connected');
  const registrations = () => log.text.match(/relay=127/g)?.length;

  // The program reconnects after three seconds, in which the cloud's answer to the test may not have come yet.
  const lose = async (close: number, reason: string) => {
    const closing = cloud.control('POST', `relay/${workspaceId}`, { close, reason });
    const status = await reaches('reconnecting');
    await closing;
    return status;
  };
  await lose(1011, '故障');
  await reaches('connected');
  expect([registrations(), await calls()]).toEqual([1, []]);

  expect((await lose(1008, '已失效')).lastError).toBe('已失效');
  await reaches('connected');
  expect(manager.getStatus(workspaceId).lastError).toBeNull();
  expect([registrations(), await calls()]).toEqual([2, ['POST revoke', `DELETE ${workspaceId}`]]);
});

test('a changed network gets a new connection, and the old one stays while none can be made', async () => {
  const { manager, workspaceId, config, reaches, phone, network, log } = await desktop();
  await manager.enable(workspaceId, config);
  await reaches('connected');
  const connections = () => log.text.match(/relay_confirmed/g)?.length;

  vi.spyOn(network, 'waitForNetwork').mockRejectedValueOnce(new Error('Network unavailable for cloud'));
  await manager.forceReconnectAll();
  expect(manager.getStatus(workspaceId)).toMatchObject({
    status: 'connected',
    lastError: 'Network unavailable for cloud',
  });
  expect([connections(), (await phone('/health')).status]).toEqual([1, 502]);

  await manager.forceReconnectAll();
  await reaches('connected');
  expect([connections(), (await phone('/health')).status]).toEqual([2, 502]);
  expect(manager.getStatus(workspaceId).lastError).toBeNull();
});

test('switched off it stays off, whatever was under way, and the registry forgets it', async () => {
  const { manager, workspaceId, config, reaches, phone, watcher } = await desktop();
  const [first, second] = [manager.enable(workspaceId, config), manager.enable(workspaceId, config)];
  await Promise.all([first, second]);
  await reaches('connected');
  expect(watcher.start).toHaveBeenCalledTimes(1);

  await cloud.control('POST', 'fault', { path: '/api/v1/workspace-remote/register', delayMs: 600_000 });
  const enabling = manager.enable(workspaceId, config);
  await until('the registration', () => manager.getStatus(workspaceId).status === 'registering');
  const disabling = manager.disable(workspaceId);
  await cloud.control('DELETE', 'fault');
  await disabling;
  expect(await enabling).toMatchObject({ enabled: false, status: 'idle' });
  expect((await phone('/session')).status).toBe(503);
  // Another computer can take the workspace now.
  const laptop = await desktop({ fingerprint: 'laptop', workspaceId });
  expect((await laptop.manager.enable(workspaceId, config)).lastError).toBeNull();
});

test('a refusal for good ends the attempts, and leaves the other computer’s sharing alone', async () => {
  const first = await desktop();
  await first.manager.enable(first.workspaceId, first.config);
  await first.reaches('connected');
  const second = await desktop({ fingerprint: 'laptop', workspaceId: first.workspaceId });
  expect(await second.manager.enable(first.workspaceId, second.config)).toMatchObject({
    enabled: true,
    status: 'error',
    lastError: '远程服务不可用（HTTP 409），已停止重试',
  });
  await second.manager.forceReconnectAll();
  await second.manager.disableAll();
  expect(await first.calls()).toEqual([]);
  expect(first.manager.getStatus(first.workspaceId).status).toBe('connected');
});

test('an unreachable registry is tried again with growing pauses, and given up after five', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { manager, workspaceId, config, log } = await desktop();
  await cloud.control('POST', 'fault', { path: '/api/v1/workspace-remote/register', status: 500, times: 6 });
  expect(await manager.enable(workspaceId, config)).toMatchObject({
    status: 'reconnecting',
    lastError: '网络不可达：无法连接Velmor远程服务（请检查网络/DNS）',
  });
  for (const [attempt, delay] of [3000, 6000, 12_000, 24_000, 48_000].entries()) {
    expect(log.text).toContain(`in ${delay}ms (attempt ${attempt + 1})`);
    await vi.advanceTimersByTimeAsync(delay);
    await vi.waitFor(() => expect(log.text.match(/Reconnect failed for/g)).toHaveLength(attempt + 1));
  }
  expect(manager.getStatus(workspaceId)).toMatchObject({
    status: 'error',
    lastError: '网络不可达，已重试 5 次仍失败，停止重试',
  });
  await manager.ensureConnected(workspaceId);
  await vi.waitFor(() => expect(manager.getStatus(workspaceId).status).toBe('connected'));
});

test('a relay that takes nothing more holds up the stream of the proxy', async () => {
  const large = new LargeStream();
  const port = await proxyAnswering((_, response) => large.answer(response));
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(relay, 'listening');
  onTestFinished(() => void relay.close());
  const client = new RelayClient(testLog());
  onTestFinished(() => client.stop());
  const connected = once(relay, 'connection');
  await client.start({
    relayWsUrl: `ws://127.0.0.1:${(relay.address() as AddressInfo).port}`,
    mobileProxyUrl: `http://127.0.0.1:${port}`,
    workspaceId: 'ws_a',
    connectionGeneration: 1,
  });
  const [socket] = await connected;
  socket.send(JSON.stringify({ type: 'req', id: '1', method: 'GET', path: '/event' }));
  socket.pause();
  await large.heldUp();
  expect(large.sent).toBeLessThan(LargeStream.TOTAL / 4);
  socket.terminate();
});

test('the relay is reached through a tunnel of the user’s proxy, and a plain address without one', async () => {
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await once(relay, 'listening');
  const proxy = createServer((request, response) => response.writeHead(404).end(request.url)).listen(0, '127.0.0.1');
  proxy.on('connect', (request, socket) => {
    socket.write(`HTTP/1.1 ${request.url === 'relay.invalid:81' ? 200 : 502} \r\n\r\n`);
    pipeline(socket, connect((relay.address() as AddressInfo).port, '127.0.0.1'), socket, () => {});
  });
  await once(proxy, 'listening');
  const direct = getGlobalDispatcher();
  vi.stubEnv('http_proxy', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  vi.stubEnv('no_proxy', '');
  await applySystemProxy();
  const client = new RelayClient(testLog());
  onTestFinished(() => {
    vi.unstubAllEnvs();
    setGlobalDispatcher(direct);
    client.stop();
    relay.close();
    proxy.close();
  });
  relay.on('connection', (socket) => socket.send('{"type":"connected"}'));
  const target = { mobileProxyUrl: 'http://127.0.0.1:1', workspaceId: 'ws_a', connectionGeneration: 1 };
  await client.start({ ...target, relayWsUrl: 'ws://relay.invalid:81' });
  await until('the confirmation', () => client.isConnected);

  const answer = await fetch('http://plain.invalid/page', { method: 'POST', body: 'x' });
  expect([answer.status, answer.statusText, await answer.text()]).toEqual([404, '', 'http://plain.invalid/page']);
});

test('a host that does not answer is asked three times, and its callers share the outcome', async () => {
  const silent = createTcpServer((socket) => socket.destroy()).listen(0, '127.0.0.1');
  await once(silent, 'listening');
  onTestFinished(() => void silent.close());
  const network = new NetworkReadiness();
  const address = `ws://127.0.0.1:${(silent.address() as AddressInfo).port}/relay`;
  let asked = 0;
  silent.on('connection', () => (asked += 1));
  const waits = [network.waitForNetwork(address), network.waitForNetwork(address)];
  const outcomes = await Promise.allSettled(waits);
  expect(outcomes.map((outcome) => String(outcome.status === 'rejected' && outcome.reason))).toEqual([
    expect.stringContaining('Network unavailable for 127.0.0.1: '),
    expect.stringContaining('Network unavailable for 127.0.0.1: '),
  ]);
  expect(asked).toBe(3);
});
