import { randomBytes, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { CloudUser, jsonOf } from '../testing/cloud-user.ts';
import { RelayDesktop } from '../testing/relay-desktop.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

const base64 = (text: string) => Buffer.from(text).toString('base64');

async function sharedWorkspace() {
  const user = await CloudUser.signIn(cloud);
  const id = `ws_${randomUUID()}`;
  const { relayWsUrl: address } = (await jsonOf(user.share(id))).data;
  const desktop = new RelayDesktop(address);
  expect(await desktop.next()).toEqual({ type: 'connected', role: 'desktop', workspaceId: id });
  const phone = (path: string, request?: RequestInit) => fetch(`${cloud.origin}/relay/phone/${id}${path}`, request);
  return { user, id, address, desktop, phone };
}
type Shared = Awaited<ReturnType<typeof sharedWorkspace>>;

/** An event stream whose first piece has reached the phone. */
async function openStream({ desktop, phone }: Shared) {
  const asking = phone('/event');
  const { id } = await desktop.next();
  desktop.send({ type: 'resp_head', id, status: 200, headers: { 'content-type': 'text/event-stream' } });
  const reader = (await asking).body?.pipeThrough(new TextDecoderStream()).getReader();
  desktop.send({ type: 'resp_chunk', id, chunk: base64('data: 一\n\n') });
  expect((await reader?.read())?.value).toBe('data: 一\n\n');
  return { id, reader };
}

describe('a phone', () => {
  it('reaches the desktop, gets its whole answer, and is listed', async () => {
    const { user, id, desktop, phone } = await sharedWorkspace();
    const headers = {
      authorization: 'Bearer mobile-secret',
      'x-device-id': 'p1',
      'x-device-name': encodeURIComponent('我的手机'),
    };
    const asking = phone('/mobile/a%2Fb?q=%20', { method: 'POST', headers, body: '问' });
    const request = await desktop.next();
    expect(request).toMatchObject({
      type: 'req',
      method: 'POST',
      path: '/mobile/a%2Fb?q=%20',
      headers,
      body: base64('问'),
      deviceId: 'p1',
    });
    expect(request.headers).not.toHaveProperty('host');

    const content = randomBytes(30_000_000);
    const answerHeaders = { 'content-type': 'image/png', 'content-length': '1', 'set-cookie': 'a=b' };
    desktop.send({
      type: 'resp',
      id: request.id,
      status: 201,
      headers: answerHeaders,
      body: content.toString('base64'),
    });
    const answer = await asking;
    expect([answer.status, answer.headers.get('content-type'), answer.headers.has('set-cookie')]).toEqual([
      201,
      'image/png',
      false,
    ]);
    expect(content.equals(Buffer.from(await answer.arrayBuffer()))).toBe(true);

    expect(await user.data('GET', `workspace-remote/${id}/devices`)).toEqual([
      { deviceId: 'p1', deviceName: '我的手机', connectedAt: expect.any(Number), lastActiveAt: expect.any(Number) },
    ]);
    const notice = { workspaceId: id, sessionId: 's', eventType: 'task_complete', payload: {} };
    expect(await user.data('POST', 'workspace-remote/notify', notice)).toEqual({ pushed: 1 });
  });

  it('is refused a body that would be too large for the desktop', async () => {
    const { phone, desktop } = await sharedWorkspace();
    expect((await phone('/session', { method: 'POST', body: Buffer.alloc(48 * 1024 * 1024) })).status).toBe(413);
    desktop.send({ type: 'ping' });
    expect(await desktop.next()).toEqual({ type: 'pong' });
  });

  it('reads an event stream piece by piece to its end', async () => {
    const shared = await sharedWorkspace();
    const { id, reader } = await openStream(shared);
    shared.desktop.send({ type: 'resp_end', id });
    expect((await reader?.read())?.done).toBe(true);
  });

  it('cancels its request by hanging up, before the answer or in the middle of it', async () => {
    const shared = await sharedWorkspace();
    const caller = new AbortController();
    const asking = shared.phone('', { signal: caller.signal });
    const waiting = await shared.desktop.next();
    expect(waiting.path).toBe('/');
    caller.abort();
    await expect(asking).rejects.toThrow();
    expect(await shared.desktop.next()).toEqual({ type: 'cancel', id: waiting.id });

    const { id, reader } = await openStream(shared);
    await reader?.cancel();
    expect(await shared.desktop.next()).toEqual({ type: 'cancel', id });
  });

  it.each([
    ['proxy_error', { type: 'error', code: 'proxy_error', message: 'refused' }],
    ['bad_frame', { type: 'resp', status: 99 }],
    ['bad_frame', { type: 'resp', status: 200, headers: { 'content-type': 'a\r\nb' } }],
    ['bad_frame', { type: 'resp_chunk', chunk: '' }],
  ])('gets "%s" for the frame %j', async (code, frame) => {
    const { desktop, phone } = await sharedWorkspace();
    const asking = phone('/health');
    desktop.send({ ...frame, id: (await desktop.next()).id });
    expect([(await asking).status, (await jsonOf(asking)).error.code]).toEqual([502, code]);
  });

  it('waits for nothing once the desktop is gone, and is served again when it is back', async () => {
    const shared = await sharedWorkspace();
    const { reader } = await openStream(shared);
    const asking = shared.phone('/health');
    await shared.desktop.next();
    await cloud.control('POST', `relay/${shared.id}`, { close: 1006 });
    expect((await shared.desktop.closed).code).toBe(1006);
    await expect(reader?.read()).rejects.toThrow();
    expect([(await asking).status, (await shared.phone('/health')).status]).toEqual([502, 503]);

    const desktop = new RelayDesktop(shared.address);
    await desktop.next();
    await openStream({ ...shared, desktop });
  });
});

describe('a registration', () => {
  it.each<[string, (shared: Shared) => Promise<unknown>]>([
    ['revoked', ({ user, id }) => user.data('POST', `workspace-remote/${id}/revoke`)],
    ['deleted', ({ user, id }) => user.data('DELETE', `workspace-remote/${id}`)],
    ['replaced', ({ user, id }) => user.share(id)],
  ])('that is %s closes with 1008, now and at the next try', async (_, end) => {
    const shared = await sharedWorkspace();
    await end(shared);
    expect(await shared.desktop.closed).toEqual({ code: 1008, reason: expect.stringContaining('远程访问') });
    expect((await new RelayDesktop(shared.address).closed).code).toBe(1008);
  });

  it('belongs to its token, its computer and its account', async () => {
    const { user, id, address, desktop } = await sharedWorkspace();
    const other = await CloudUser.signIn(cloud);
    const beat = (who: CloudUser, desktopFingerprint: string) =>
      who.call('POST', 'workspace-remote/heartbeat', { workspaceId: id, desktopFingerprint });
    expect((await new RelayDesktop(address.replace(/token=.*/, 'token=')).closed).code).toBe(1008);
    expect((await user.share(id, 'laptop')).status).toBe(409);
    expect((await user.request('POST', 'workspace-remote/register', {})).status).toBe(400);
    const laptop = await CloudUser.signIn(cloud, user.phone);
    for (const who of [other, laptop]) await who.data('POST', `workspace-remote/${id}/revoke`);
    await other.data('DELETE', 'workspace-remote/unknown');
    const beats = [await beat(user, 'desk'), await beat(user, 'laptop'), await beat(other, 'desk')];
    expect(beats.map(({ code }) => code)).toEqual([0, 1011, 1011]);

    desktop.send({ type: 'ping' });
    expect(await desktop.next()).toEqual({ type: 'pong' });
  });

  it('moves to its newest connection', async () => {
    const shared = await sharedWorkspace();
    const desktop = new RelayDesktop(shared.address);
    await desktop.next();
    expect((await shared.desktop.closed).code).toBe(1000);
    await openStream({ ...shared, desktop });
  });
});

it('lets a test send any frame, read the received ones, and close with any code', async () => {
  const { id, desktop } = await sharedWorkspace();
  const frame = { type: 'req', id: 'r', method: 'GET', path: '@other.host/x' };
  await cloud.control('POST', `relay/${id}`, { frame });
  expect(await desktop.next()).toEqual(frame);

  for (const junk of ['no JSON', '{"type":1}', 'null']) desktop.socket.send(junk);
  desktop.send({ type: 'error', id: 'r', code: 'proxy_error' });
  desktop.send({ type: 'ping' });
  await desktop.next();
  expect(await cloud.control('GET', `relay/${id}`)).toEqual([
    { type: 'error', id: 'r', code: 'proxy_error' },
    { type: 'ping' },
  ]);

  await cloud.control('POST', `relay/${id}`, { close: 1011, reason: '故障' });
  expect(await desktop.closed).toEqual({ code: 1011, reason: '故障' });
});
