/*
 * Sends authorised GET requests to the console and obtains the tokens for them. `brantleGet` takes
 * the token set of the current sign-in, has `ensureBrantleToken` fill it if needed, and sends the
 * request. Tokens come from the environment, the user's session, a refresh token or a password
 * login, tried in that order. The set is one object changed in place, and its identity tells
 * whether the user is still the same when the answer arrives.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { jsonOf } from '../../core/base/json-texts.ts';
import type { UserManager } from './user-manager.ts';

const REQUEST_LIMIT_MS = 30_000;
/** A token that expires sooner is replaced before it is used. */
const EXPIRY_MARGIN_S = 120;
const JSON_BODY = { 'Content-Type': 'application/json' };

/**
 * An empty string stands for a token that is not held. The fields are overwritten in place, so a
 * request and its repetition see the same state.
 */
interface ConsoleTokens {
  accessToken: string;
  csrfToken: string;
  refreshToken: string;
}

interface ConsoleResponse {
  status: number;
  text: string;
  cookies: Map<string, string>;
}

export interface BrantleConsoleNeeds {
  /** Unless `BRANTLE_BASE_URL` names another. */
  origin: string;
  users: Pick<UserManager, 'getCurrentUserToken' | 'getAuthRevision'>;
  env: NodeJS.ProcessEnv;
  log: Logger;
}

/** The console of the agent platform, used in the name of the signed-in user. Its tokens stay in memory. */
export class BrantleConsole {
  /**
   * The tokens together with the sign-in they belong to. Undefined until the first use.
   */
  private held: { revision: number; tokens: ConsoleTokens } | undefined;

  constructor(private readonly needs: BrantleConsoleNeeds) {}

  /**
   * Read from the environment at each use. An empty variable counts as unset.
   */
  get baseUrl(): string {
    return this.needs.env.BRANTLE_BASE_URL || this.needs.origin;
  }

  /** The JSON of an authorised GET. A refused token is replaced once. */
  async brantleGet(path: string, ssoToken?: string): Promise<unknown> {
    // Fetched once and kept for the whole call. Fetching it again in `ask` would let a request
    // begun for one user go on with the tokens of the next.
    const tokens = this.currentTokens();
    const ask = async () => {
      await this.ensureBrantleToken(tokens, ssoToken);
      // Read after the step above, which may have replaced them. The CSRF token goes out twice, as
      // a header and as a cookie, with the same value.
      const { accessToken, csrfToken } = tokens;
      const headers = {
        Authorization: `Bearer ${accessToken}`,
        'X-CSRF-Token': csrfToken,
        Cookie: `csrf_token=${csrfToken}; access_token=${accessToken}`,
      };
      return brantleRequest(this.baseUrl + path, { headers });
    };
    let response = await ask();
    if (response.status === 401) {
      // An empty access token fails `isValid`, so the second `ask` has to get a token anew. The
      // refresh token stays, as it may be what the renewal needs.
      tokens.accessToken = '';
      response = await ask();
    }
    // After a sign-in or sign-out `currentTokens` returns another object. The answer was fetched
    // for the previous user and is dropped, whatever its status.
    if (tokens !== this.currentTokens()) throw new Error('账号已切换，请重试');
    const { status, text } = response;
    if (status !== 200) throw new Error(`GET ${path} -> HTTP ${status}: ${text.slice(0, 300)}`);
    const json = jsonOf(text);
    if (json === undefined) throw new Error(`GET ${path} -> 响应不是合法 JSON: ${text.slice(0, 200)}`);
    return json;
  }

  /** Every sign-in and sign-out starts with empty tokens. A running request still writes to its own, old ones. */
  private currentTokens(): ConsoleTokens {
    const revision = this.needs.users.getAuthRevision();
    if (this.held?.revision !== revision) {
      this.held = { revision, tokens: { accessToken: '', csrfToken: '', refreshToken: '' } };
    }
    return this.held.tokens;
  }

  /**
   * Fills `tokens` in place or throws if no way leads to a token. Tokens that are still valid are
   * left alone, so usual calls cost no extra request.
   */
  private async ensureBrantleToken(tokens: ConsoleTokens, ssoToken?: string): Promise<void> {
    const { env, users } = this.needs;
    if (isValid(tokens)) return;
    if (env.BRANTLE_ACCESS_TOKEN) {
      tokens.accessToken = env.BRANTLE_ACCESS_TOKEN;
      // `||` keeps the value already held if the variable is unset or empty.
      tokens.csrfToken = env.BRANTLE_CSRF_TOKEN || tokens.csrfToken;
      tokens.refreshToken = env.BRANTLE_REFRESH_TOKEN || tokens.refreshToken;
      // A configured token that has expired is not used. The ways below are tried instead.
      if (isValid(tokens)) return;
    }
    // Each way runs only if the one before gave null, so the cheaper ones spare the password.
    // `passwordLogin` throws and does not return null, hence there is a response to read cookies
    // from.
    const { cookies } =
      (await this.singleSignOn(ssoToken || users.getCurrentUserToken())) ??
      (await this.refresh(tokens.refreshToken)) ??
      (await this.passwordLogin());
    // A response need not set all three cookies. A token it leaves out keeps its former value.
    tokens.accessToken = cookies.get('access_token') ?? tokens.accessToken;
    tokens.csrfToken = cookies.get('csrf_token') ?? tokens.csrfToken;
    tokens.refreshToken = cookies.get('refresh_token') ?? tokens.refreshToken;
  }

  /**
   * Exchanges the user's session token for console cookies. Null, for a missing token or a
   * failure, sends the caller on to the next way, so a failure is logged here and not thrown.
   */
  private async singleSignOn(sessionToken: string | null): Promise<ConsoleResponse | null> {
    if (!sessionToken) return null;
    try {
      const query = `token=${encodeURIComponent(sessionToken)}&redirect=/apps`;
      const response = await brantleRequest(`${this.baseUrl}/console/api/sso/external?${query}`);
      const { status, text, cookies } = response;
      // Redirects are not followed, so 301 and 302 arrive here as ordinary answers that can carry
      // the cookies.
      if (![200, 301, 302].includes(status)) throw new Error(`SSO 登录失败 HTTP ${status}: ${text.slice(0, 200)}`);
      // The status alone does not prove a login. What counts is the cookie.
      if (!cookies.get('access_token')) throw new Error('SSO 响应里没有 access_token cookie');
      return response;
    } catch (error) {
      this.needs.log.warn(`[BrantleBridge] SSO login failed: ${messageOf(error)}`);
      return null;
    }
  }

  private async refresh(refreshToken: string): Promise<ConsoleResponse | null> {
    if (!refreshToken) return null;
    const request = { method: 'POST', headers: { ...JSON_BODY, Cookie: `refresh_token=${refreshToken}` }, body: '{}' };
    // The password login comes next and reports its own failure.
    const response = await brantleRequest(`${this.baseUrl}/console/api/refresh-token`, request).catch(() => null);
    // Both the status and the `result` in the body must report success. Otherwise null lets the
    // password login take over.
    return response?.status === 200 && saysSuccess(response) ? response : null;
  }

  /**
   * The last way in, so it throws where the others return null. Its message is what the page gets
   * to see.
   */
  private async passwordLogin(): Promise<ConsoleResponse> {
    const { BRANTLE_EMAIL: email, BRANTLE_PASSWORD: password } = this.needs.env;
    if (!email || !password) throw new Error('无法获取 Brantle token，请先登录Velmor账号');
    // The password is sent as the Base64 form of its UTF-8 bytes: `x` becomes `eA==`.
    const login = { email, password: Buffer.from(password).toString('base64'), language: 'zh-Hans', remember_me: true };
    const request = { method: 'POST', headers: JSON_BODY, body: JSON.stringify(login) };
    const response = await brantleRequest(`${this.baseUrl}/console/api/login`, request);
    if (response.status !== 200) throw new Error(`密码登录失败 HTTP ${response.status}`);
    if (!saysSuccess(response)) throw new Error(`密码登录失败: ${response.text.slice(0, 200)}`);
    return response;
  }
}

/**
 * Returns the answer for any HTTP status and rejects only if the request itself fails. One limit
 * of 30 seconds covers the connection and the reading of the body.
 */
async function brantleRequest(url: string, request?: RequestInit): Promise<ConsoleResponse> {
  // Parsed here, since `fetch` would quote a faulty address in its error, and with it the session token.
  const response = await fetch(new URL(url), {
    ...request,
    redirect: 'manual',
    signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
  });
  // Keeps the name and value of each `Set-Cookie` header and leaves out its attributes:
  // `access_token=abc; Path=/` gives `access_token` and `abc`. The value may itself contain `=`. A
  // header without a name is skipped.
  const cookies = response.headers.getSetCookie().flatMap((header): [string, string][] => {
    const [, name, value = ''] = /^([^=;]+)=([^;]*)/.exec(header.trim()) ?? [];
    return name ? [[name.trim(), value.trim()]] : [];
  });
  // If a cookie is set twice, the later header wins.
  return { status: response.status, text: await response.text(), cookies: new Map(cookies) };
}

/** The access token is a JSON Web Token. One whose expiry cannot be read counts as expired. */
function isValid({ accessToken }: ConsoleTokens): boolean {
  // The payload is the second of the parts separated by dots. An empty token has no such part and
  // yields an empty text, from which no expiry can be read.
  const payload = Buffer.from(accessToken.split('.')[1] ?? '', 'base64url').toString();
  const expiresAt = Number(fieldsOf(jsonOf(payload)).exp);
  // Both sides are in seconds. At second 900 a token that expires at 1000 is replaced, since 1000
  // is not above 1020; at second 800 it is still used. An unreadable expiry becomes NaN, and every
  // comparison with NaN is false.
  return expiresAt > Date.now() / 1000 + EXPIRY_MARGIN_S;
}

/**
 * Looks at the body only, so callers check the status themselves.
 */
function saysSuccess({ text }: ConsoleResponse): boolean {
  return fieldsOf(jsonOf(text)).result === 'success';
}
