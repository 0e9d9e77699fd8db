/*
 * Serves the account API: login by SMS code, the profile, router keys and the balance. Handlers
 * check the input and leave state to `accounts`; a failed check throws a `Refusal`, and results
 * are wrapped by `success`. Routes that need a user are wrapped by `signedIn`, which finds the
 * account by the bearer token and passes it in. Avatar addresses of this service are shortened to
 * paths when stored and completed again from the request when sent.
 */
import type { Context, Handler } from 'hono';
import { Hono } from 'hono';
import { z } from 'zod';
import type { Account, Accounts, SmsCode } from './accounts.ts';
import { Refusal, readBody, success } from './envelope.ts';

/**
 * Eleven digits, with 3 to 9 in second place: 13800138000 passes, 12800138000 does not.
 */
const PHONE = /^1[3-9]\d{9}$/;

const CodeRequest = z.object({ phone: z.string() });
const LoginRequest = z.object({ phone: z.string(), code: z.string() });
const ProfileChange = z.object({ username: z.string().trim().min(1).max(64), avatar: z.string().max(2048).nullish() });
const BlankName = z.string().trim().max(64);

export function accountRoutes(accounts: Accounts, announceCode: (code: SmsCode) => void): Hono {
  const routes = new Hono();
  const signedIn = signedInBy(accounts);

  routes.post('/api/v1/account/code', async (c) => {
    const { phone } = await readBody(c, CodeRequest);
    if (!PHONE.test(phone)) throw new Refusal(1001, '请输入正确的手机号');
    announceCode(accounts.sendCode(phone));
    return c.json(success());
  });

  routes.post('/api/v1/account/msg_login', async (c) => {
    const { phone, code } = await readBody(c, LoginRequest);
    if (!PHONE.test(phone)) throw new Refusal(1001, '请输入正确的手机号');
    const { account, session } = accounts.signIn(phone, code.trim());
    return c.json(success({ phone, session_id: session, ...profile(c, account) }));
  });

  routes.get(
    '/api/v1/account/getUserInfo',
    signedIn((c, account) => c.json(success(profile(c, account)))),
  );

  routes.post(
    '/api/v1/account/update',
    signedIn(async (c, account) => {
      const { username, avatar } = await readBody(c, ProfileChange);
      // A missing or null avatar keeps the present one; an empty string is neither, so it clears
      // the picture.
      const changed = accounts.change(account, { username, avatar: storedAvatar(c, avatar ?? account.avatar) });
      return c.json(success(profile(c, changed)));
    }),
  );

  routes.post('/api/v1/account/logout', (c) => {
    accounts.signOut(bearer(c));
    return c.json(success());
  });

  routes.get(
    '/api/v1/account/plexa/keys',
    signedIn((c, { routerKeys }) => {
      // Keys other than standard ones show only their ends: `abcd1234wxyz` becomes `abcd****wxyz`.
      // `standard` itself is left out of the answer.
      const records = routerKeys.map(({ standard, apiKey, ...key }) => ({
        ...key,
        apiKey: standard ? apiKey : `${apiKey.slice(0, 4)}****${apiKey.slice(-4)}`,
      }));
      return c.json(success({ records }));
    }),
  );

  routes.post(
    '/api/v1/account/plexa/keys',
    signedIn((c, account) => {
      // A missing name and one over 64 characters fail the schema and give undefined, a blank one
      // is trimmed to an empty string; the same refusal covers all three.
      const name = BlankName.safeParse(c.req.query('name')).data;
      if (!name) throw new Refusal(1000, '请输入 API key 的名称');
      return c.json(success({ apiKey: accounts.addRouterKey(account, name).apiKey }));
    }),
  );

  routes.delete(
    '/api/v1/account/plexa/keys',
    signedIn((c, account) => {
      accounts.deleteRouterKey(account, c.req.query('id') ?? '');
      return c.json(success());
    }),
  );

  routes.get(
    '/api/v1/account/plexa/balance',
    signedIn((c, { balance }) => c.json(success({ availableBalance: balance }))),
  );

  return routes;
}

/** Lets a handler run only for a signed-in user. The 401 makes the program show its login. */
export function signedInBy(accounts: Accounts) {
  return (handler: (c: Context, account: Account) => Response | Promise<Response>): Handler =>
    (c) => {
      const account = accounts.ofSession(bearer(c));
      return account ? handler(c, account) : c.json({ code: 401, msg: '请先登录', data: null }, 401);
    };
}

export function bearer(c: Context): string {
  // Without a usable header this gives an empty string, so callers have a string to look up in
  // either case.
  return /^Bearer (.+)$/i.exec(c.req.header('Authorization') ?? '')?.[1] ?? '';
}

/** Pictures of this service are kept as paths, because its port may differ at the next start. */
function storedAvatar(c: Context, avatar: string): string {
  // The slash in the test keeps port 4000 from matching an address on port 40001. What remains
  // starts with `/`, which is how `profile` knows a path of this service.
  const { origin } = new URL(c.req.url);
  return avatar.startsWith(`${origin}/`) ? avatar.slice(origin.length) : avatar;
}

function profile(c: Context, { username, avatar }: Account): { username: string; avatar: string } {
  return { username, avatar: avatar.startsWith('/') ? new URL(avatar, c.req.url).href : avatar };
}
