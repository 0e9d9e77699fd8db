/*
 * Signs users in to the console and serves its sample apps as JSON and as pages. A user's session,
 * a refresh cookie or the configured password leads to the same step, which issues an access
 * token, a refresh token and a CSRF value as cookies. The JSON routes for apps then want the
 * access token as bearer and the CSRF value repeated in a header. The pages ask for neither.
 */
import { randomBytes } from 'node:crypto';
import { type Context, Hono } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { z } from 'zod';
import type { Accounts } from '../accounts/accounts.ts';
import type { SignedTokens } from '../accounts/signed-tokens.ts';
import { Count, pageOf } from '../http/paging.ts';
import { bearer, jsonOf } from '../http/request-content.ts';
import { appPage, appsPage } from './console-pages.ts';
import { SAMPLE_APPS } from './sample-apps.ts';

/** The one account that signs in by password. */
export interface ConsoleLogin {
  email: string;
  password: string;
}

/** The only pages to which the sign-in redirects, whatever its address contains. */
const LANDING_PAGES = ['/apps', '/explore/apps'];

const PasswordLogin = z.object({ email: z.string(), password: z.string() });
const Paging = z.object({ page: Count.default(1), limit: Count.default(100) });

/** The console of the agent platform. Its answers are plain: no envelope. */
export function consoleRoutes(accounts: Accounts, tokens: SignedTokens, login: ConsoleLogin | undefined): Hono {
  const routes = new Hono();

  routes.get('/console/api/sso/external', async (c) => {
    const account = accounts.ofSession(c.req.query('token') ?? '');
    if (!account) return unauthorized(c);
    await handOutTokens(c, account.phone);
    // An exact match is needed: "//evil.example" is not in the list and leads to "/apps".
    return c.redirect(LANDING_PAGES.find((page) => page === c.req.query('redirect')) ?? '/apps');
  });
  routes.post('/console/api/refresh-token', async (c) =>
    signIn(c, await tokens.holderOf('console refresh', getCookie(c, 'refresh_token'))),
  );
  routes.post('/console/api/login', (c) => {
    // A body without both strings makes parse throw, which the app's error handler answers with
    // 400. Without a configured login, the email is compared with undefined and cannot match.
    const { email, password } = PasswordLogin.parse(jsonOf(c));
    // The host sends the password in base64.
    const known = email === login?.email && Buffer.from(password, 'base64').toString() === login.password;
    return signIn(c, known ? email : undefined);
  });

  routes.get('/console/api/apps', async (c) => {
    if (!(await isAuthorised(c))) return unauthorized(c);
    const { page, limit } = Paging.parse(c.req.query());
    const { items, total, hasMore } = pageOf(SAMPLE_APPS, page, limit);
    return c.json({ data: items, page, limit, total, has_more: hasMore });
  });
  routes.get('/console/api/apps/:id', async (c) => {
    if (!(await isAuthorised(c))) return unauthorized(c);
    const app = appOf(c);
    if (!app) return c.json({ code: 'app_not_found', message: '应用不存在' }, 404);
    // The app's id doubles as the access token and code of its site, so a link built from either
    // finds the page under "/chat/" or "/workflow/".
    const site = { enable_site: true, access_token: app.id };
    return c.json({ ...app, ...site, site: { ...site, code: app.id } });
  });

  for (const path of LANDING_PAGES) routes.get(path, (c) => appsPage(c, SAMPLE_APPS));
  routes.on('GET', ['/chat/:id', '/workflow/:id'], (c) => {
    const app = appOf(c);
    return app ? appPage(c, app) : c.notFound();
  });

  async function signIn(c: Context, holder: string | undefined): Promise<Response> {
    if (!holder) return unauthorized(c);
    await handOutTokens(c, holder);
    return c.json({ result: 'success' });
  }

  // Must run before the answer is built, because the cookies travel in its headers. Each call
  // replaces all three, so an earlier CSRF value stops matching.
  async function handOutTokens(c: Context, holder: string): Promise<void> {
    // The path limits the cookies to addresses under "/console", so the app pages do not receive
    // them.
    const options = { path: '/console', httpOnly: true, sameSite: 'Lax' } as const;
    setCookie(c, 'access_token', await tokens.issue('console access', holder), options);
    setCookie(c, 'refresh_token', await tokens.issue('console refresh', holder), options);
    setCookie(c, 'csrf_token', randomBytes(16).toString('hex'), options);
  }

  async function isAuthorised(c: Context): Promise<boolean> {
    const csrf = c.req.header('X-CSRF-Token');
    // A missing header is refused before the comparison; otherwise a request with neither header
    // nor cookie would match, undefined with undefined.
    if (!csrf || csrf !== getCookie(c, 'csrf_token')) return false;
    // The purpose is part of the check, so a refresh token does not pass as an access token.
    return (await tokens.holderOf('console access', bearer(c))) !== undefined;
  }

  return routes;
}

function appOf(c: Context) {
  return SAMPLE_APPS.find(({ id }) => id === c.req.param('id'));
}

function unauthorized(c: Context): Response {
  return c.json({ code: 'unauthorized', message: '请先登录' }, 401);
}
