/*
 * Starts one built cloud for the whole run and drives it over HTTP. `fail` plants a fault through
 * the test controls, then plain requests show what a client would see of it. Faults and the
 * request log live in that one process, so they pass from test to test until they are used up or
 * deleted.
 */
import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { CloudUser, type Json } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

const fail = (fault: object) => cloud.control('POST', 'fault', fault);
const health = (request?: RequestInit) => fetch(`${cloud.origin}/health`, request);

// `%5F` is an escaped underscore: this path misses the plain prefix test in `watch`, yet must
// still meet the header check.
it.each(['/__dev/codes', '/__dev/hub-key', '/%5F_dev/codes', '/__dev/github/x'])(
  '%s wants its header',
  async (path) => {
    expect((await fetch(cloud.origin + path)).status).toBe(403);
    const preflight = await fetch(cloud.origin + path, {
      method: 'OPTIONS',
      headers: { Origin: 'https://evil.example' },
    });
    expect(preflight.headers.has('Access-Control-Allow-Origin')).toBe(false);
  },
);

it('makes the given number of matching requests fail, and no others', async () => {
  await fail({
    method: 'get',
    path: '/heal*',
    times: 2,
    status: 503,
    headers: { 'Retry-After': '5' },
    body: { error: {} },
  });
  // The fault names GET, so this POST passes by it and uses up neither of its two times.
  expect((await health({ method: 'POST' })).status).toBe(404);
  const first = await health();
  expect([first.status, first.headers.get('Retry-After'), await first.json()]).toEqual([503, '5', { error: {} }]);
  expect([(await health()).status, (await health()).status]).toEqual([503, 200]);
  // `control` throws with the status and the text of the answer, and the pattern looks for both.
  await expect(fail({ times: 1 })).rejects.toThrow(/400.*path/s);
});

it('delays, hangs or cuts an answer', async () => {
  await fail({ path: '/health', delayMs: 200 });
  const before = performance.now();
  expect(await (await health()).json()).toEqual({ ok: true });
  expect(performance.now() - before).toBeGreaterThan(190);

  await fail({ path: '/health', cut: true });
  await expect(health()).rejects.toThrow('fetch failed');
  await fail({ path: '/health', hang: true });
  await expect(health({ signal: AbortSignal.timeout(200) })).rejects.toMatchObject({ name: 'TimeoutError' });
  await cloud.control('DELETE', 'fault');
});

it.each(['hang', 'cut'])('sends the beginning of a download before it does "%s"', async (fault) => {
  await cloud.control('POST', 'release', {
    platform: 'win',
    arch: 'x64',
    version: '1',
    file: 'a',
    content: btoa('0123456789'),
  });
  await fail({ path: '/release/win/x64/a', [fault]: true, afterBytes: 4 });
  const asking = get(`${cloud.origin}/release/win/x64/a`);
  const answer: IncomingMessage = (await once(asking, 'response'))[0];
  // Awaited only at the end but registered now, because an error event without a listener would be
  // thrown.
  const broken = once(answer, 'error');
  expect([answer.headers['content-length'], String(await once(answer, 'data'))]).toEqual(['10', '0123']);
  if (fault === 'hang') {
    // A full round trip gives the server time to end the download, which a hang must not do.
    await health();
    expect(answer.destroyed).toBe(false);
    asking.destroy();
  }
  await broken;
});

it('logs requests without their secrets', async () => {
  // Drops what earlier tests have logged. Calls below `/__dev/` are not logged, so the five
  // entries expected below are all there is.
  await cloud.control('DELETE', 'requests');
  const user = await CloudUser.signIn(cloud);
  await user.share('ws_1');
  await fetch(`${cloud.origin}/console/api/sso/external?token=${user.session}`, { redirect: 'manual' });
  await fetch(`${cloud.origin}/api/velmor/v1/skills?q=a`, { headers: { 'X-API-Key': 'hub-secret', Cookie: 'a=b' } });
  expect(await cloud.control<Json>('GET', 'requests')).toMatchObject([
    { method: 'POST', path: '/api/v1/account/code', body: { phone: user.phone } },
    { body: { code: '***', source: 'terminal' } },
    { headers: { authorization: '***' }, body: { workspaceId: 'ws_1', mobileToken: '***' } },
    { query: { token: '***' } },
    { query: { q: 'a' }, headers: { 'x-api-key': '***', cookie: '***' } },
  ]);
});
