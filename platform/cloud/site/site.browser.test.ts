/*
 * Checks the site in a real Chromium against a running local cloud. The cloud and the browser
 * start once and serve all the tests, while each test gets a page of its own. What one test leaves
 * in the cloud is still there for the next, so the test that expects no code yet has to come
 * before those that sign in.
 */
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { chromiumFlags, findChromium } from '../../../scripts/set-up.mjs';
import { until } from '../../../shared/testing/until.ts';
import { CloudUser, type Json, newPhone } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

/** Only ends a test that hangs. The driver's own limit is 30 seconds. */
const PATIENCE = { timeout: 100_000 };

let cloud: RunningCloud;
let browser: Browser;
let page: Page;
beforeAll(async () => {
  cloud = await RunningCloud.start();
  // Splitting an empty string gives [''], and the filter keeps that empty argument from reaching
  // the browser.
  const args = chromiumFlags().split(' ').filter(Boolean);
  browser = await chromium.launch({ executablePath: findChromium(), args, ...PATIENCE });
});
// Vitest runs the returned function after each test. The Chinese locale sets Accept-Language,
// which is why the tests look for Chinese texts.
beforeEach(async () => {
  page = await browser.newPage({ locale: 'zh-CN' });
  page.setDefaultTimeout(PATIENCE.timeout);
  return () => page.close();
});
afterAll(() => Promise.all([browser.close(), cloud.stop()]));

it('shows a code that is sent while the page is open', async () => {
  await page.goto(cloud.origin);
  await page.getByText('还没有验证码').waitFor();
  const phone = newPhone();
  await new CloudUser(cloud).data('POST', 'account/code', { phone });
  // The locator waits until a code appears. The page is not loaded again, so the code must arrive
  // through the page's own script.
  expect(await page.locator('#codes code').textContent()).toBe(await cloud.codeFor(phone));
});

it('shows the balance only to a user whom the program has sent', async () => {
  const user = await CloudUser.signIn(cloud);
  const { token } = await user.data('GET', 'account/plexa/sso-token?name=x');
  await page.goto(`${cloud.origin}/#/sso?token=${encodeURIComponent(token)}&name=x&redirect=/credits`);
  await page.waitForURL(/\/credits\?token=/);
  expect(await page.locator('main').innerText()).toMatch(new RegExp(`${user.phone}\\s+100\\.00`));
  // A session token is genuine too, but it was not issued for the balance page, so no account may
  // be shown.
  await page.goto(`${cloud.origin}/credits?token=${user.session}`);
  expect(await page.locator('main').innerText()).toContain('这个链接已失效');
});

it.each([
  ['/legal/terms', 'zh-CN', '服务协议'],
  ['/legal/privacy', 'en-GB', 'Privacy Policy'],
])('%s is written in %s', async (path, language, title) => {
  // A plain fetch is enough here, since the language depends on the header alone.
  const answer = await fetch(cloud.origin + path, { headers: { 'Accept-Language': language } });
  expect(await answer.text()).toContain(`<h1>${title}</h1>`);
});

it("the tracker sends what the page's hook returns, and nothing else", async () => {
  // A page of another origin, as the program's are.
  await page.goto(`${cloud.origin.replace('127.0.0.1', 'localhost')}/health`);
  // The hook drops the payload named "secret" and writes the kind it was given into `hostname`,
  // where the expectations below can read it. Four calls therefore leave three payloads.
  await page.setContent(`
    <script src="${cloud.origin}/script.js" data-host-url="${cloud.origin}" data-website-id="site"
      data-before-send="__velmorUmamiBeforeSend"></script>
    <script>
      __velmorUmamiBeforeSend = (kind, payload) => (payload.name === 'secret' ? undefined : { ...payload, hostname: kind });
      umami.track('secret');
      umami.identify('device', { os: 'linux' });
      umami.track('chat_new', { a: 1 });
      umami.track((payload) => ({ ...payload, url: '/chat/:id' }));
    </script>`);
  const sent = await until('three payloads', async () => {
    const requests = (await cloud.control<Json[]>('GET', 'requests')).filter(({ path }) => path === '/api/send');
    return requests.length >= 3 && requests.map(({ body }) => body.payload);
  });
  // Each payload must carry the id "device", so the one given to `identify` has to stay in force
  // for the later calls.
  const payload = (fields: object) => expect.objectContaining({ website: 'site', id: 'device', ...fields });
  expect(sent).toHaveLength(3);
  expect(sent).toContainEqual(payload({ hostname: 'identify', data: { os: 'linux' } }));
  expect(sent).toContainEqual(payload({ hostname: 'event', name: 'chat_new', data: { a: 1 } }));
  expect(sent).toContainEqual(payload({ url: '/chat/:id' }));
});
