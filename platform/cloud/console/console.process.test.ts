/*
 * Plays a client of the console against a real cloud process with a configured password login.
 * Tests sign on through a user's session, turn the returned cookies into the headers of later
 * calls, and follow the apps to their pages. One cloud serves the whole file, so each test makes a
 * sign-on of its own and does not rely on cookies from another.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { CloudUser, jsonOf } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

type Cookies = Record<string, string>;

let cloud: RunningCloud;
beforeAll(async () => {
  // The password is not ASCII, so signing in also proves that the base64 is decoded as UTF-8.
  cloud = await RunningCloud.start({ BRANTLE_EMAIL: 'me@example.com', BRANTLE_PASSWORD: '密码' });
});
afterAll(() => cloud.stop());

/**
 * Redirects are not followed, because the cookies and the Location are on the redirect itself.
 */
const call = (path: string, request?: RequestInit) =>
  fetch(`${cloud.origin}/console/api/${path}`, { redirect: 'manual', ...request });
/**
 * "access_token=abc; Path=/console" splits into the name, the value and further parts, and
 * fromEntries reads only the first two.
 */
const cookiesOf = (answer: Response): Cookies =>
  Object.fromEntries(answer.headers.getSetCookie().map((line) => line.split(/[=;]/)));

/**
 * The header repeats the cookie's CSRF value unless the caller passes another one to force a
 * mismatch.
 */
function authorised(path: string, { access_token, csrf_token = '' }: Cookies, csrfHeader = csrf_token) {
  const Cookie = `csrf_token=${csrf_token}; access_token=${access_token}`;
  return call(path, { headers: { Authorization: `Bearer ${access_token}`, 'X-CSRF-Token': csrfHeader, Cookie } });
}

async function signOn(redirect = '/apps'): Promise<Response> {
  return call(`sso/external?token=${(await CloudUser.signIn(cloud)).session}&redirect=${encodeURIComponent(redirect)}`);
}

it("leads from the user's session to the page of every app", async () => {
  const cookies = cookiesOf(await signOn());
  // The middle part of the token holds its claims; exp is in seconds, and the token must stay
  // valid for more than two minutes.
  const { exp } = JSON.parse(Buffer.from(cookies.access_token?.split('.')[1] ?? '', 'base64url').toString());
  expect(exp).toBeGreaterThan(Date.now() / 1000 + 120);

  const { data: apps } = await jsonOf(authorised('apps?page=1&limit=100', cookies));
  expect(Object.keys(apps[0])).toEqual(['id', 'name', 'description', 'mode', 'icon_type', 'icon', 'icon_background']);
  // Page 2 with a limit of 2 starts at index 2. It equals the whole rest only while there are at
  // most four sample apps.
  expect((await jsonOf(authorised('apps?page=2&limit=2', cookies))).data).toEqual(apps.slice(2));
  for (const { id, name } of apps) {
    const { enable_site, mode, site } = await jsonOf(authorised(`apps/${id}`, cookies));
    const page = await fetch(`${cloud.origin}/${mode === 'workflow' ? 'workflow' : 'chat'}/${site.access_token}`);
    expect([enable_site, await page.text()]).toEqual([true, expect.stringContaining(name)]);
  }
  expect((await authorised('apps/unknown', cookies)).status).toBe(404);
});

it.each([
  ['/explore/apps', '/explore/apps'],
  ['//evil.example', '/apps'],
])('sends a browser that asks for %s to %s', async (asked, location) => {
  // A browser reads "//evil.example" as another host, so this row must end on the default page.
  const answer = await signOn(asked);
  expect([answer.status, answer.headers.get('Location')]).toEqual([302, location]);
  expect((await fetch(cloud.origin + location)).status).toBe(200);
});

it('returns new tokens for a refresh token or the password, and accepts no other token in their place', async () => {
  const cookies = cookiesOf(await signOn());
  const refresh = (token?: string) =>
    call('refresh-token', { method: 'POST', headers: { Cookie: `refresh_token=${token}` }, body: '{}' });
  const login = (password: string) =>
    call('login', {
      method: 'POST',
      body: JSON.stringify({ email: 'me@example.com', password: Buffer.from(password).toString('base64') }),
    });

  for (const answer of [await refresh(cookies.refresh_token), await login('密码')]) {
    expect(await answer.json()).toEqual({ result: 'success' });
    expect((await authorised('apps', cookiesOf(answer))).status).toBe(200);
  }
  // Each case breaks one thing: an unknown session, a wrong password, an access token used for
  // refreshing, a refresh token used for access, a replaced signature, and a CSRF header unlike
  // its cookie.
  const refused = await Promise.all([
    call('sso/external?token=unknown'),
    login('wrong'),
    refresh(cookies.access_token),
    authorised('apps', { ...cookies, access_token: String(cookies.refresh_token) }),
    authorised('apps', { ...cookies, access_token: String(cookies.access_token).replace(/[^.]+$/, 'AAAA') }),
    authorised('apps', cookies, 'other'),
  ]);
  expect(refused.map(({ status }) => status)).toEqual(Array(6).fill(401));
});
