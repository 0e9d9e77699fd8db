/*
 * Registers the routes for login, logout, the profile and avatar pictures on one Hono app. Open
 * routes build their answer with `success`, while handlers given to `signedIn` receive the account
 * and return plain data. An uploaded picture goes into a file store under the data folder and
 * comes back as an address with its file key; the picture route is open, so that address works
 * without a session. The profile update stores such an address as a path, and `profile` completes
 * it again.
 */
import { extname, join } from 'node:path';
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import { Refusal, success } from '../http/envelope.ts';
import { originOf } from '../http/listener.ts';
import { bearer, readBody, readUpload } from '../http/request-content.ts';
import { FileStore } from '../store/file-store.ts';
import type { Account, Accounts, SmsCode } from './accounts.ts';
import { signedInRoutes } from './signed-in.ts';

const PHONE = /^1[3-9]\d{9}$/;

/** The kinds of picture that the program offers for an avatar. */
const PICTURE_TYPES = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['gif', 'image/gif'],
  ['bmp', 'image/bmp'],
  ['webp', 'image/webp'],
  ['tiff', 'image/tiff'],
  ['ico', 'image/x-icon'],
  ['svg', 'image/svg+xml'],
]);

/**
 * A missing field or one that is not a string becomes empty instead of failing the schema, so a
 * bad phone gets the refusal of `readLogin`.
 */
const Login = z.object({ phone: z.string().catch(''), code: z.string().catch('') });
const ProfileChange = z.object({ username: z.string().trim().min(1).max(64), avatar: z.string().max(2048).nullish() });

/** Signing in and out, and the profile with its picture. */
export function accountRoutes(accounts: Accounts, data: string, announceCode: (code: SmsCode) => void): Hono {
  const routes = new Hono();
  const signedIn = signedInRoutes(routes, accounts);
  const avatars = new FileStore(join(data, 'avatars'));

  routes.post('/api/v1/account/code', (c) => {
    announceCode(accounts.sendCode(readLogin(c).phone));
    return success();
  });
  routes.post('/api/v1/account/msg_login', (c) => {
    const { phone, code } = readLogin(c);
    const { account, session } = accounts.signIn(phone, code);
    return success({ phone, session_id: session, ...profile(c, account) });
  });
  routes.post('/api/v1/account/logout', (c) => {
    accounts.signOut(bearer(c));
    return success();
  });

  signedIn('GET', '/api/v1/account/getUserInfo', profile);
  signedIn('POST', '/api/v1/account/update', (c, account) => {
    const { username, avatar } = readBody(c, ProfileChange);
    return profile(c, accounts.change(account, { username, avatar: storedAvatar(c, avatar ?? account.avatar) }));
  });
  signedIn('POST', '/api/v1/account/upload-avatar', async (c) => {
    const { name, content } = await readUpload(c);
    // Comes before `add`, so a refused upload leaves no file behind.
    if (!pictureType(name)) throw new Refusal(1005, '请选择图片文件');
    return { avatar_url: `${originOf(c)}/avatars/${avatars.add(name, content).fileKey}` };
  });
  routes.get('/avatars/:key', (c) => {
    const picture = avatars.get(c.req.param('key'));
    // The type comes from the name given at upload; an unknown key and an unknown type both end as
    // not found.
    const type = picture && pictureType(picture.originalName);
    if (!type) return c.notFound();
    // A drawing may hold scripts; as a picture it needs none.
    const policy = "default-src 'none'; style-src 'unsafe-inline'; sandbox";
    return avatars.send(picture, { 'Content-Type': type, 'Content-Security-Policy': policy });
  });

  routes.get('/__dev/codes', (c) => c.json(accounts.validCodes().map(({ phone, code }) => ({ phone, code }))));

  return routes;
}

function readLogin(c: Context): z.infer<typeof Login> {
  const login = readBody(c, Login);
  if (!PHONE.test(login.phone)) throw new Refusal(1001, '请输入正确的手机号');
  return login;
}

function pictureType(name: string): string | undefined {
  // `a.PNG` gives `png` and is found; a bare `png` has no extension, so it looks up an empty
  // string and gives undefined.
  return PICTURE_TYPES.get(extname(name).slice(1).toLowerCase());
}

/** Pictures of this service are kept as paths, because its port may differ at the next start. */
function storedAvatar(c: Context, avatar: string): string {
  // The origin is cut but its slash stays, and that leading slash marks a stored path for
  // `profile`.
  const origin = originOf(c);
  return avatar.startsWith(`${origin}/`) ? avatar.slice(origin.length) : avatar;
}

/**
 * Also serves directly as the handler of `getUserInfo`.
 */
function profile(c: Context, { username, avatar }: Account): { username: string; avatar: string } {
  return { username, avatar: avatar.startsWith('/') ? originOf(c) + avatar : avatar };
}
