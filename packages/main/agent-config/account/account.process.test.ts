/*
 * Runs the account code of a test host against a cloud started once for the whole file, and checks
 * what ends up in the user, the secure storage, the files and the messages to the page. Tests
 * steer the cloud through `control`: they plant faults for a path and read the log of requests.
 * Both are cleared after each test, while accounts stay in the cloud, so a test takes a new phone
 * unless it means to return to an account. A second host on the same home folder plays the part of
 * a restart.
 */
import { existsSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../../../shared/testing/until.ts';
import { NO_NETWORK, readJson, readText, type TestHost, testHost, writeFiles } from '../testing/test-host.ts';

const PROFILE = '/api/v1/account/getUserInfo';
const KEYS = '/api/v1/account/plexa/keys';
/**
 * The message that the page is expected to get once when a session expires. A sign-out sends
 * `auth:loggedOut` instead.
 */
const EXPIRED = { action: 'auth:sessionExpired', params: {} };

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
// The cloud outlives the single test, so a fault left behind would hit the next one, and old
// requests would distort its counts.
afterEach(async () => {
  await cloud.control('DELETE', 'fault');
  await cloud.control('DELETE', 'requests');
});
afterAll(() => cloud.stop());

let lastPhone = 13_800_000_000;
/**
 * Counts up before use, so the first phone is 13800000001 and no two calls in this file return the
 * same one.
 */
const newPhone = () => String(++lastPhone);
/**
 * Without `home` the host starts with nothing stored. With the `home` of another host it finds
 * that host's files and secrets.
 */
const newHost = (home?: string) => testHost({ cloud: cloud.origin, home });
/**
 * The body is null unless the fault brings its own, since the spread comes last: `{ status: 401 }`
 * is sent with `body: null`, `{ status: 200, body: '<html>' }` keeps its body.
 */
const fail = (path: string, fault: object) => cloud.control('POST', 'fault', { path, body: null, ...fault });
const userOf = ({ users }: TestHost) => users.getCurrentUser().data?.userInfo ?? null;
const keyOf = ({ secrets }: TestHost) => secrets.getApiKey('plexa-cn');

/**
 * Compares the whole path, and the log reaches back to the last clearing, so the requests of a
 * sign-in count too.
 */
async function requestsTo(path: string) {
  const all = await cloud.control<{ path: string; headers: Record<string, string> }[]>('GET', 'requests');
  return all.filter((request) => request.path === path);
}
/**
 * The element is undefined until a matching request is in the log, which keeps `until` waiting.
 */
const arrivalAt = (path: string) => until(`a request to ${path}`, async () => (await requestsTo(path))[0]);

/**
 * Takes the code from the cloud in place of a text message. The check for code 0 makes a broken
 * login fail here and not in a later assertion. Pass a phone to come back to an existing account.
 */
async function signIn(host: TestHost, phone = newPhone()): Promise<TestHost> {
  await host.users.getVerifyCode({ phone });
  expect((await host.users.verifyCode({ phone, code: await cloud.codeFor(phone) })).code).toBe(0);
  return host;
}

/**
 * Ends the session the way the cloud would, by refusing an ordinary request. The host reacts
 * inside `cloudApi`, so no method of the user manager is called here.
 */
async function expire(host: TestHost): Promise<void> {
  await fail(PROFILE, { status: 401 });
  await host.cloudApi.get(PROFILE);
}

describe('signing in', () => {
  test('lasts over a restart, also without a network', async () => {
    const host = await signIn(newHost());
    // This host is given no cloud, so the user and the token can come only from what the first
    // host stored in the shared home folder.
    const offline = testHost({ home: host.home });
    await offline.users.loadUserInfo();
    expect(userOf(offline)).toEqual(userOf(host));
    expect(userOf(offline)?.token).toBeTruthy();
  });

  test('fails with a wrong code, with one that was spent, and with one guessed at too often', async () => {
    const host = newHost();
    const phone = newPhone();
    const refused = { code: 1003, msg: '验证码错误或已过期', data: null };
    await host.users.getVerifyCode({ phone });
    const code = await cloud.codeFor(phone);
    expect(await host.users.verifyCode({ phone, code: 'wrong!' })).toEqual(refused);
    // Another host spends the code, which shows that the cloud keeps track of it and not the host
    // that asked for it.
    await newHost().users.verifyCode({ phone, code });
    expect(await host.users.verifyCode({ phone, code })).toEqual(refused);

    await host.users.getVerifyCode({ phone });
    const next = await cloud.codeFor(phone);
    // Five wrong guesses use up the code, so the sixth attempt is refused although its code is
    // right.
    for (let tries = 0; tries < 5; tries += 1) await host.users.verifyCode({ phone, code: 'wrong!' });
    expect(await host.users.verifyCode({ phone, code: next })).toEqual(refused);
    // Failed logins must leave nothing on disk, not even the folder.
    expect([userOf(host), existsSync(host.userDataFolder)]).toEqual([null, false]);
  });

  test('fails without a message when there is no network', async () => {
    const host = testHost({ cloud: NO_NETWORK });
    // The empty message leaves the wording to the page. The cause is found in the log alone.
    expect(await host.users.verifyCode({ phone: newPhone(), code: '123456' })).toEqual({
      code: -1,
      msg: '',
      data: null,
    });
    expect(host.log.text).toContain('[request] Network error (ECONNREFUSED)');
  });

  // One answer lacks the phone, the other the session, and a user needs both. The answer itself is
  // passed on unchanged with code 0, but no user is stored and no router key is asked for.
  test.each([{ session_id: 'token' }, { phone: '13800000000' }])('signs nobody in at the answer %j', async (data) => {
    const host = newHost();
    await fail('/api/v1/account/msg_login', { status: 200, body: { code: 0, data } });
    expect(await host.users.verifyCode({ phone: '1', code: '2' })).toEqual({ code: 0, data });
    expect([userOf(host), await requestsTo(KEYS)]).toEqual([null, []]);
  });

  test('moves the token of an earlier version out of the plain file', async () => {
    const host = testHost();
    // The token lies in plain text next to the profile. Loading must move it to the secure storage
    // and rewrite the file without it.
    writeFiles(host.userDataFolder, { 'userInfo.json': { phone: '1', username: 'A', avatar: '', token: 'early' } });
    await host.users.loadUserInfo();
    expect(readText(host.userDataFolder, 'userInfo.json')).not.toContain('early');
    expect(host.secrets.loadSecureObject('account-session')).toEqual({ token: 'early' });
  });

  // The first file is readable but has no token, the second is not JSON. Loading must survive both
  // and leave a visitor.
  test.each([{ phone: '1' }, '{ damaged'])('is over with the file %j and no token', async (file) => {
    const host = testHost();
    writeFiles(host.userDataFolder, { 'userInfo.json': file });
    await host.users.loadUserInfo();
    expect(host.users.getCurrentUser().data).toEqual({ userInfo: null, isVisitor: true });
  });
});

describe('the client', () => {
  test('sends the token with everything but the two calls of the login', async () => {
    const { cloudApi } = await signIn(newHost());
    // `codes` begins like `code` but must carry the token, so the exception may not be a prefix
    // match. The query `?a=b` added below must not hide the two exempt paths either.
    const paths = ['code', 'msg_login', 'codes'].map((name) => `/api/v1/account/${name}`);
    // The sign-in has already called `code` and `msg_login`. Without clearing the log, `arrivalAt`
    // would return those earlier requests.
    await cloud.control('DELETE', 'requests');
    for (const path of paths) await cloudApi.post(`${path}?a=b`, {});
    const sent = await Promise.all(paths.map(arrivalAt));
    expect(sent.map(({ headers }) => 'authorization' in headers)).toEqual([false, false, true]);
  });

  // Another status than 200 gives code -1 even if the body says 0, and so does a body that is not
  // JSON. With a status of 500 the message of the body is dropped. A code other than 0 under HTTP
  // 200 is an answer of the service and comes through as it is, without `httpStatus`.
  test.each([
    [
      { status: 500, body: { code: 7, msg: 'lost' } },
      { code: -1, msg: '', data: null, httpStatus: 500 },
    ],
    [
      { status: 201, body: { code: 0 } },
      { code: -1, msg: '未知错误', data: null, httpStatus: 201 },
    ],
    [
      { status: 200, body: '<html>' },
      { code: -1, msg: '未知错误', data: null, httpStatus: 200 },
    ],
    [
      { status: 200, body: { code: 7, msg: 'no' } },
      { code: 7, msg: 'no' },
    ],
  ])('makes a result of the answer %j, and keeps the user', async (fault, result) => {
    const host = await signIn(newHost());
    await fail(PROFILE, fault);
    expect(await host.cloudApi.get(PROFILE)).toEqual(result);
    // None of these answers is a 401, so the session must go on.
    expect(userOf(host)).not.toBeNull();
  });

  test('stops waiting for a service that does not answer', async () => {
    const { cloudApi, log } = newHost();
    await fail('/health', { hang: true });
    // The service hangs, so the limit of 50 ms ends the request. It is reported like a network
    // failure, with code -1.
    expect((await cloudApi.get('/health', { timeout: 50 })).code).toBe(-1);
    expect(log.text).toContain('Network error (ETIMEDOUT)');
  });
});

describe('the end of a session', () => {
  // The cloud can refuse a session by the HTTP status or by the code in a body sent with HTTP 200.
  // Both must have the same effect.
  test.each([{ status: 401 }, { status: 200, body: { code: 401 } }])('comes with the answer %j', async (fault) => {
    const host = await signIn(newHost());
    // Two requests are refused at the same time, hence `times: 2`. The page must still get a
    // single message.
    await fail(PROFILE, { ...fault, times: 2 });
    await Promise.all([host.cloudApi.get(PROFILE), host.cloudApi.get(PROFILE)]);
    expect([userOf(host), host.messages(), host.window.size]).toEqual([null, [EXPIRED], { width: 280, height: 440 }]);
    // It works without a user, and nothing would enlarge it again.
    expect(host.previewWindow).toMatchObject({ size: { width: 0, height: 0 }, resizable: true });
    // The profile file stays, with its fields emptied, while the token is removed from the secure
    // storage.
    expect(readJson(host.userDataFolder, 'userInfo.json')).toEqual({ phone: null, username: '', avatar: '' });
    expect(host.secrets.loadSecureObject('account-session')).toBeNull();
  });

  test('does not come with a 401 to an earlier token', async () => {
    const host = await signIn(newHost());
    await fail(PROFILE, { status: 401 });
    const late = host.cloudApi.get(PROFILE);
    // The request is under way with the old token when a newer one is saved. Its 401 then speaks
    // of a token no longer in use and must not sign out the new session.
    host.users.saveUserInfo({ phone: '2', username: '', avatar: '', token: 'newer' });
    await late;
    expect([userOf(host)?.token, host.messages()]).toEqual(['newer', []]);
  });

  test('is not undone by a profile that was asked for before it', async () => {
    const host = await signIn(newHost());
    // Not awaited, so the sign-out on the next line comes before the answer. The edit still
    // reports success, but its profile must not bring the user back in memory or on disk.
    const change = host.users.editUserInfo({ username: 'Late' });
    host.users.clearUserInfo('logout');
    expect((await change).code).toBe(0);
    expect([userOf(host), readJson(host.userDataFolder, 'userInfo.json').phone]).toEqual([null, null]);
  });

  test('by a sign-out reaches the cloud', async () => {
    const host = await signIn(newHost());
    // Taken before the sign-out, because the host has no token afterwards. With it the test can
    // ask the cloud whether the old session is still accepted.
    const headers = { Authorization: `Bearer ${host.users.getCurrentUserToken()}` };
    await host.users.logout();
    // Polled, since the cloud may learn of the sign-out later than `logout` returns.
    await until('the session to end', async () => (await host.cloudApi.get(PROFILE, { headers })).httpStatus === 401);
    expect(host.messages()).toEqual([{ action: 'auth:loggedOut', params: {} }]);
  });
});

describe('the router key', () => {
  // Replaces the account's list of keys by the given records. With no arguments the account has no
  // keys.
  const recordsAre = (...records: object[]) => fail(KEYS, { status: 200, body: { code: 0, data: { records } } });

  test('is there when the login answers, with a model, and goes with the sign-out', async () => {
    const host = await signIn(newHost());
    expect(keyOf(host)).toBe((await host.call('plexa:keys')).data?.records[0]?.apiKey);
    expect(host.settings.loadSelectedModel()?.model).toBe('plexa-cn/deepseek-v4-flash');
    await host.users.logout();
    expect([keyOf(host), host.routerKey.isPlexaKeyAutoProvisioned()]).toEqual([null, false]);
  });

  // The first usable record wins, and its key is trimmed. In the first row `off` is disabled, the
  // next key is masked, the third record has none, so ` good ` is stored as `good` and `b` is not
  // reached. If no record is usable, nothing is stored and the flag stays false.
  test.each([
    [
      [{ apiKey: 'off', disabled: true }, { apiKey: 'sk-1****1234' }, {}, { apiKey: ' good ' }, { apiKey: 'b' }],
      'good',
    ],
    [[{ apiKey: 'sk-1****1234' }], null],
    [[{ apiKey: ' ' }], null],
    [[], null],
  ])('of the records %j is %s', async (records, key) => {
    await recordsAre(...records);
    const host = await signIn(newHost());
    expect([keyOf(host), host.routerKey.isPlexaKeyAutoProvisioned()]).toEqual([key, key !== null]);
  });

  test('stays with its account over an expired session', async () => {
    const phone = newPhone();
    const host = await signIn(newHost(), phone);
    const key = keyOf(host);
    await expire(host);
    expect(host.users.getCurrentUser().data).toEqual({ userInfo: null, isVisitor: true, sessionExpired: true });
    // An expired session leaves the key in place, unlike a sign-out. The same phone finds it again
    // after a restart, and the count of one shows that the key service was not asked a second
    // time.
    expect(keyOf(await signIn(newHost(host.home), phone))).toBe(key);
    expect(await requestsTo(KEYS)).toHaveLength(1);
  });

  test('of an expired session never serves another phone, not even one that gets no key of its own', async () => {
    const host = await signIn(newHost());
    const first = keyOf(host);
    await expire(host);
    // The other phone signs in on the same home folder, where the key of the first account still
    // lies.
    const next = await signIn(newHost(host.home));
    expect(keyOf(next)).toBe((await next.call('plexa:keys')).data?.records[0]?.apiKey);
    expect(keyOf(next)).not.toBe(first);

    await expire(next);
    // With the key service failing, no new key can replace the old one. The old key must be
    // removed all the same, or the second account would be served by it.
    await fail(KEYS, { status: 500 });
    expect(keyOf(await signIn(next))).toBeNull();
  });

  test.each(['a sign-out', 'an expired session'])(
    'whose flags are damaged serves its own account until %s, and then nobody',
    async (end) => {
      const phone = newPhone();
      const first = await signIn(newHost(), phone);
      const key = keyOf(first);
      // As an earlier version left it.
      first.secrets.deleteSecureObject('plexa-cn-key-owner');
      await first.routerKey.autoProvisionPlexaKey();
      // Cut off in the middle of a string, so the file does not parse and the next host cannot
      // learn from it where the key came from.
      writeFiles(first.userDataFolder, { 'auto-provision-dev.json': '{ "half' });

      const host = newHost(first.home);
      await host.users.loadUserInfo();
      // The stored key must survive this call while its own account is signed in, despite the
      // damaged flags.
      await host.routerKey.autoProvisionPlexaKey();
      expect(keyOf(host)).toBe(key);
      if (end === 'a sign-out') await host.users.logout();
      else await expire(host);
      // No new key can come from the service now, so a key found after the next sign-in could only
      // be the one left over.
      await fail(KEYS, { status: 500 });
      expect(keyOf(await signIn(host))).toBeNull();
    },
  );

  test('follows by itself when the key service has failed at the login', async () => {
    // Fakes only the two functions of the delayed retry. The other timers stay real.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    // Registered before anything can fail, so later tests get real timers back even if this one
    // breaks off.
    onTestFinished(() => void vi.useRealTimers());
    await fail(KEYS, { status: 500 });
    const host = newHost();
    // The listener is in place before the sign-in, so the late key cannot slip by unnoticed.
    const late = new Promise<void>((resolve) => host.routerKey.onLateKey(resolve));
    await signIn(host);
    expect(keyOf(host)).toBeNull();
    await cloud.control('DELETE', 'fault');
    // Fires the waiting retry at once. The fault is gone by then, so this attempt gets a key, and
    // a model is selected as after an ordinary login.
    vi.runOnlyPendingTimers();
    await late;
    expect([keyOf(host), host.settings.loadSelectedModel()?.provider]).toEqual([expect.any(String), 'plexa-cn']);
  });

  test('entered by hand outlasts sign-outs and other phones, from the moment it is stored', async () => {
    const host = await signIn(newHost());
    // Saving is started but not awaited, so the sign-out runs into it. The sign-out must already
    // see the key as entered by hand and leave it.
    const saving = host.call('work:saveApiKey', { provider: 'plexa-cn', apiKey: 'by hand' });
    await host.users.logout();
    await saving;
    expect(keyOf(await signIn(host))).toBe('by hand');
    // Even without readable flags a key entered by hand must not be mistaken for a provisioned one
    // and removed.
    writeFiles(host.userDataFolder, { 'auto-provision-dev.json': '{ "half' });
    await host.users.logout();
    expect(keyOf(await signIn(host))).toBe('by hand');

    await host.call('work:deleteApiKey', { provider: 'plexa-cn' });
    // With the key entered by hand gone, provisioning may fill the place again, which `true`
    // confirms.
    expect(await host.routerKey.autoProvisionPlexaKey()).toBe(true);
  });

  // Such a key is saved through the same action as one entered by hand, but it belongs to the
  // account. It comes back for the same phone after a sign-out and must be gone for another one,
  // even if that phone gets no key.
  test('that the user has created and saved stays with the account through sign-outs, and serves no other', async () => {
    const phone = newPhone();
    const host = await signIn(newHost(), phone);
    const apiKey = (await host.call('plexa:create-key', { name: 'mine' })).data?.apiKey ?? '';
    await host.call('work:saveApiKey', { provider: 'plexa-cn', apiKey });
    await host.users.logout();
    expect(keyOf(await signIn(newHost(host.home), phone))).toBe(apiKey);

    await host.users.logout();
    await fail(KEYS, { status: 500 });
    expect(keyOf(await signIn(newHost(host.home)))).toBeNull();
  });

  test('makes room for another when the user deletes it from the account', async () => {
    const host = await signIn(newHost());
    const keys = async () => (await host.call('plexa:keys')).data?.records ?? [];
    const apiKey = (await host.call('plexa:create-key', { name: 'mine' })).data?.apiKey ?? '';
    const [standard, created] = await keys();
    await host.call('work:saveApiKey', { provider: 'plexa-cn', apiKey });
    // Deletes a key that the host does not use, so the stored one must stay.
    await host.call('plexa:delete-key', { id: standard?.id ?? '' });
    expect(keyOf(host)).toBe(apiKey);

    // Earlier steps may have refreshed the server already. Only the refresh caused by the next
    // deletion should count.
    host.server.refreshEnvironment.mockClear();
    await host.call('plexa:delete-key', { id: created?.id ?? '' });
    // The stored key was the deleted one, so the host moves to the first key that the account
    // lists now, and the server gets its new environment in one refresh.
    expect(keyOf(host)).toBe((await keys())[0]?.apiKey);
    expect(host.server.refreshEnvironment).toHaveBeenCalledOnce();
  });

  test.each<[string, (host: TestHost) => void, string | null]>([
    ['a sign-out', (host) => host.users.clearUserInfo('logout'), null],
    ['a key entered by hand', (host) => host.secrets.setApiKey('plexa-cn', 'by hand'), 'by hand'],
  ])('is dropped when it arrives after %s', async (_, meanwhile, key) => {
    // The sign-in finds no records, so the host holds no key when the second provisioning starts.
    await recordsAre();
    const host = await signIn(newHost());
    const provisioning = host.routerKey.autoProvisionPlexaKey();
    // Runs before the provisioning can get its answer. A key that arrives afterwards must neither
    // come back after a sign-out nor overwrite the one entered by hand.
    meanwhile(host);
    expect([await provisioning, keyOf(host)]).toEqual([false, key]);
  });

  test('has company that the pages create, list masked and delete', async () => {
    const { call } = await signIn(newHost());
    // The name mixes Chinese characters, spaces, `&` and `=`, which would be damaged if they were
    // sent without proper encoding.
    const name = '测试 & more=1';
    const created = await call('plexa:create-key', { name });
    const listed = (await call('plexa:keys')).data?.records.find((record) => record.name === name);
    // The full key appears in the answer to its creation. The list shows four asterisks and the
    // last four characters, enough to tell keys apart.
    expect(listed?.apiKey).toContain(`****${created.data?.apiKey.slice(-4)}`);
    await call('plexa:delete-key', { id: listed?.id ?? '' });
    // What remains is the key that the account had before this test created one.
    expect((await call('plexa:keys')).data?.records).toHaveLength(1);
    expect((await call('plexa:balance')).data?.availableBalance).toBeTypeOf('number');
  });
});

test('a sign-out takes effect even when the provisioned key cannot be removed', async () => {
  const host = await signIn(newHost());
  // Stands for a storage that cannot write. The call count below proves that the sign-out reached
  // the removal and went on after the error.
  const remove = vi.spyOn(host.secrets, 'removeApiKey').mockImplementation(() => {
    throw new Error('ENOSPC');
  });
  expect((await host.users.logout()).code).toBe(0);
  expect([userOf(host), remove.mock.calls.length]).toEqual([null, 1]);
});

test('a download that is refused with HTTP 200 is a failure, but a file with the same content is a file', async () => {
  const host = await signIn(newHost());
  const path = '/api/v1/file/view/key';
  // The `Content-Disposition` header marks the body as a file, so its content is not read as a
  // result, even though it looks like a refusal.
  await fail(path, { status: 200, body: { code: 401 }, headers: { 'Content-Disposition': 'attachment' } });
  expect(await host.cloudApi.getBytes(path)).toBeInstanceOf(Uint8Array);
  // The same body without the header is an answer of the service. Its code 401 ends the session
  // like any other.
  await fail(path, { status: 200, body: { code: 401 } });
  expect(await host.cloudApi.getBytes(path)).toEqual({ code: 401, msg: '', data: null });
  expect(userOf(host)).toBeNull();
});
