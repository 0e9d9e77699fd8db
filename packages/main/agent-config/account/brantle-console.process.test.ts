/*
 * Drives the console through its registered actions against a running cloud, so that token
 * handling, requests and the results for the page are tested together. Each call of `consoleWith`
 * gives a new host with nobody signed in and a console without tokens. The environment passed to
 * it decides which ways of signing in are open.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { testHost } from '../testing/test-host.ts';
import { registerBrantleActions } from './brantle-actions.ts';
import { BrantleConsole } from './brantle-console.ts';

/**
 * Given to the cloud as its account and to the console as its environment, so both agree. The
 * password is not ASCII, which also tests how it is encoded.
 */
const ACCOUNT = { BRANTLE_EMAIL: 'me@example.com', BRANTLE_PASSWORD: '密码' };
const SIGN_IN_FIRST = '无法获取 Brantle token，请先登录Velmor账号';

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start(ACCOUNT);
});
afterAll(() => cloud.stop());

function consoleWith(env: NodeJS.ProcessEnv = {}) {
  const { users, log } = testHost({ cloud: cloud.origin });
  const actions = new ActionDispatcher();
  registerBrantleActions(actions, new BrantleConsole({ origin: cloud.origin, users, env, log }), log);
  return {
    users,
    log,
    list: async (ssoToken?: string) => (await actions.emitWithReturn('brantle:listPublishedApps', { ssoToken }))[0],
    addressOf: async (appId = '', mode?: string) =>
      (await actions.emitWithReturn('brantle:getWebAppUrl', { appId, mode }))[0],
  };
}

test("the user's session opens the console, and nothing of it outlives the sign-out", async () => {
  const { users, list, log } = consoleWith();
  const phone = '13800138000';
  expect(await list()).toEqual({ code: 500, data: null, msg: SIGN_IN_FIRST });
  await users.getVerifyCode({ phone });
  await users.verifyCode({ phone, code: await cloud.codeFor(phone) });
  const token = users.getCurrentUserToken();
  expect((await list())?.data?.data?.length).toBeGreaterThan(0);

  // Not awaited before the sign-out, so its answer belongs to a session that has ended and must be
  // turned down.
  const askedBefore = list();
  users.clearUserInfo('logout');
  expect(await askedBefore).toMatchObject({ code: 500, data: null });
  expect((await list())?.msg).toBe(SIGN_IN_FIRST);
  expect(log.text).not.toContain(token);
});

test('a configured account signs in by password, and a refused token is replaced once', async () => {
  const { list, addressOf } = consoleWith(ACCOUNT);
  const id = (await list())?.data?.data?.[0]?.id;
  // One refusal is covered by the repeated request, so the next call succeeds.
  await cloud.control('POST', 'fault', { path: '/console/api/apps/*', status: 401, times: 1 });
  expect((await addressOf(id, 'completion'))?.data).toBe(`${cloud.origin}/workflow/${id}`);
  expect((await addressOf(id, 'chat'))?.data).toBe(`${cloud.origin}/chat/${id}`);
  // Two refusals also hit the repeated request. There is no third, and the page gets the error.
  await cloud.control('POST', 'fault', { path: '/console/api/apps/*', status: 401, times: 2 });
  expect((await addressOf(id))?.msg).toContain(`GET /console/api/apps/${id} -> HTTP 401`);
  // Nobody is signed in and there is no refresh token, so the wrong password is the one way tried,
  // and its failure is reported.
  expect((await consoleWith({ ...ACCOUNT, BRANTLE_PASSWORD: 'x' }).list())?.msg).toBe('密码登录失败 HTTP 401');
});

test('an invalid console address does not cause the session token to be logged', async () => {
  // The address has no scheme, so it cannot be parsed as a URL, and the request fails before it is
  // sent.
  const { list, log } = consoleWith({ BRANTLE_BASE_URL: 'console.example' });
  await list('the-session');
  expect(log.text).toContain('SSO login failed');
  expect(log.text).not.toContain('the-session');
});

test('the refresh token replaces a refused token when the other ways in are closed', async () => {
  // The console keeps this very object and reads it at each use. Emptying the password later
  // therefore closes that way in, after the first call has already brought a refresh token.
  const env: NodeJS.ProcessEnv = { ...ACCOUNT };
  const { list } = consoleWith(env);
  await list();
  env.BRANTLE_PASSWORD = '';
  const refuseToken = () => cloud.control('POST', 'fault', { path: '/console/api/apps', status: 401, times: 1 });
  await refuseToken();
  expect((await list())?.code).toBe(0);

  // Now the refresh fails as well. With no session and no password left, the message asks the user
  // to sign in.
  await refuseToken();
  await cloud.control('POST', 'fault', { path: '/console/api/refresh-token', status: 500, times: 1 });
  expect((await list())?.msg).toBe(SIGN_IN_FIRST);
});
