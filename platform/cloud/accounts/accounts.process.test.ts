/*
 * Tests a running cloud over HTTP: login, sessions, the profile, router keys, the balance and keys
 * for other programs. One cloud serves the whole file, so tests keep apart by using new phone
 * numbers or users of their own. `call` gives the whole envelope, `data` its content, and
 * `request` the raw response for checks of the HTTP status.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { until } from '../../../shared/testing/until.ts';
import { CloudUser, complete, newPhone } from '../testing/cloud-user.ts';
import { RunningCloud } from '../testing/running-cloud.ts';

const WRONG_CODE = { code: 1003, msg: '验证码错误或已过期', data: null };

let cloud: RunningCloud;
beforeAll(async () => {
  cloud = await RunningCloud.start();
});
afterAll(() => cloud.stop());

/**
 * A new user object that has not signed in, so each call made through it starts without a session.
 */
const visitor = () => new CloudUser(cloud);
const sendCode = (phone: string) => visitor().call('POST', 'account/code', { phone, type: 'login' });
const login = (phone: string, code: string) => visitor().call('POST', 'account/msg_login', { phone, code });

describe('signing in', () => {
  it('shows the code in the terminal and on both pages, and takes it once', async () => {
    const phone = newPhone();
    expect(await sendCode(phone)).toEqual({ code: 0, msg: 'success', data: null });
    // Looks for six digits after the phone on one output line; the skipped first element is the
    // whole match.
    const [, code = ''] = await until('the code', () => new RegExp(`${phone}.*\\b(\\d{6})\\b`).exec(cloud.output));
    // The angle brackets require the code to be the whole text of an element.
    for (const page of ['/', '/sms']) expect(await (await fetch(cloud.origin + page)).text()).toContain(`>${code}<`);

    // The refused repeat leaves the first code valid, as the login below shows.
    expect(await sendCode(phone)).toEqual({ code: 1002, msg: '操作过于频繁，请稍后再试', data: null });
    const { data } = await login(phone, code);
    expect(data).toEqual({ phone, username: `用户${phone.slice(-4)}`, session_id: expect.any(String), avatar: '' });
    expect(await login(phone, code)).toEqual(WRONG_CODE);
    expect(await (await fetch(`${cloud.origin}/sms`)).text()).not.toContain(phone);
  });

  // In turn: a wrong second digit, ten digits instead of eleven, a path, and nothing.
  it.each(['12800138000', '1380013800', '../accounts/x', ''])('refuses the number "%s"', async (phone) => {
    const refusal = { code: 1001, msg: '请输入正确的手机号', data: null };
    expect([await sendCode(phone), await login(phone, '123456')]).toEqual([refusal, refusal]);
  });

  it.each([
    [4, 0],
    [5, 1003],
  ])('after %i wrong tries answers the right code with %i', async (tries, outcome) => {
    const phone = newPhone();
    await sendCode(phone);
    const code = await cloud.codeFor(phone);
    // Codes consist of digits, so this try cannot be right by chance. After the fifth, even the
    // right code gets 1003.
    for (let done = 0; done < tries; done += 1) expect(await login(phone, 'abcdef')).toEqual(WRONG_CODE);
    expect((await login(phone, code)).code).toBe(outcome);
  });

  it('ends one session at the sign-out and leaves the others', async () => {
    const first = await CloudUser.signIn(cloud);
    // The same phone, so both sessions belong to one account.
    const second = await CloudUser.signIn(cloud, first.phone);
    await first.data('POST', 'account/logout');
    expect((await first.request('GET', 'account/getUserInfo')).status).toBe(401);
    expect((await second.request('GET', 'account/getUserInfo')).status).toBe(200);
  });

  it('lists the chat models to a visitor, and nothing else', async () => {
    expect(await visitor().data('GET', 'model/list')).toContainEqual(
      expect.objectContaining({ model: 'z-ai/glm-5.3' }),
    );
    const closed = [
      'GET account/plexa/keys',
      'POST file/upload',
      'GET file/view/x',
      'POST ask',
      'DELETE workspace-remote/x',
    ];
    // The ids need not exist: the 401 shows that the session is asked for first. The route is the
    // message of a failed check.
    for (const [method = '', route = ''] of closed.map((each) => each.split(' ')))
      expect((await visitor().request(method, route)).status, route).toBe(401);
  });
});

it('keeps the profile, with a picture that loads without a credential', async () => {
  const user = await CloudUser.signIn(cloud);
  // The upper-case extension checks that the type is found regardless of case.
  const { avatar_url: avatar } = await user.data('POST', 'account/upload-avatar', new File(['pixels'], '头像.PNG'));
  const profile = { username: '小林', avatar };
  expect(await user.data('POST', 'account/update', profile)).toEqual(profile);
  expect(await user.data('GET', 'account/getUserInfo')).toEqual(profile);

  const picture = await fetch(avatar);
  expect([picture.headers.get('Content-Type'), await picture.text()]).toEqual(['image/png', 'pixels']);
  // `x.constructor` would be found in a plain object through its prototype; `png` alone has no
  // extension.
  for (const name of ['page.html', 'x.constructor', 'png'])
    expect((await user.call('POST', 'account/upload-avatar', new File(['x'], name))).msg).toBe('请选择图片文件');
});

describe('router keys', () => {
  it('shows the first key in full every time, and one that the user makes only once', async () => {
    const user = await CloudUser.signIn(cloud);
    const first = await user.routerKey();
    const { apiKey } = await user.data('POST', `account/plexa/keys?name=${encodeURIComponent('我的')}`);
    // The standard key is listed before the user's own.
    const [standard, own] = await user.routerKeys();
    expect(standard.apiKey).toBe(first);
    expect(own).toEqual({
      id: expect.any(String),
      name: '我的',
      apiKey: `${apiKey.slice(0, 4)}****${apiKey.slice(-4)}`,
      createTime: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
      disabled: false,
    });

    expect((await complete(cloud.origin, apiKey, {})).status).toBe(200);
    await user.data('DELETE', `account/plexa/keys?id=${own.id}`);
    expect((await complete(cloud.origin, apiKey, {})).status).toBe(401);
    // Deleting the standard key makes room for a new one: the next read gives a different key.
    await user.data('DELETE', `account/plexa/keys?id=${standard.id}`);
    expect(await user.routerKey()).not.toBe(first);
  });

  it('loses none of many changes that arrive at once', async () => {
    const user = await CloudUser.signIn(cloud);
    // Thirty requests start together, three kinds of change in each of ten rounds. Ten added
    // router keys and the standard one make 11; the other list holds just the ten.
    const changes = Array.from({ length: 10 }, (_, at) => [
      user.data('POST', 'account/update', { username: `name ${at}`, avatar: '' }),
      user.data('POST', `account/plexa/keys?name=${at}`),
      user.data('POST', 'apikey/add', { name: String(at) }),
    ]);
    await Promise.all(changes.flat());
    expect([(await user.routerKeys()).length, (await user.data('GET', 'apikey/list')).length]).toEqual([11, 10]);
  });

  it('returns the balance', async () => {
    const user = await CloudUser.signIn(cloud);
    await cloud.control('POST', 'balance', { phone: user.phone, balance: 12.5 });
    expect(await user.data('GET', 'account/plexa/balance')).toEqual({ availableBalance: 12.5 });
  });
});

it('keeps the keys for other programs with the fields they were given', async () => {
  const user = await CloudUser.signIn(cloud);
  const key = await user.data('POST', 'apikey/add', { name: 'CI' });
  await user.data('POST', 'apikey/update', { id: key.id, name: 'Build', apiKey: 'mine' });
  // Only the name changed: the `apiKey` sent along was ignored.
  expect(await user.data('GET', 'apikey/list')).toEqual([{ ...key, name: 'Build' }]);
  await user.data('POST', 'apikey/delete', { id: key.id });
  // A second removal finds nothing and is answered with 1004.
  expect((await user.call('POST', 'apikey/delete', { id: key.id })).code).toBe(1004);
});
