import type { Context, Hono } from 'hono';
import { Refusal, refused, success } from '../http/envelope.ts';
import { bearer } from '../http/request-content.ts';
import type { Account, Accounts } from './accounts.ts';

/** Gives the `data` of the envelope, or a whole response where the answer has none. */
type SignedInHandler = (c: Context, account: Account) => unknown;

/** Adds routes that only a signed-in user may call. The 401 for everybody else makes the program show its login. */
export function signedInRoutes(routes: Hono, accounts: Accounts) {
  return (method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, handler: SignedInHandler): void => {
    const guarded = (c: Context): Response | Promise<Response> => {
      const account = accounts.ofSession(bearer(c));
      if (!account) return refused(new Refusal(401, '请先登录'), 401);
      const result = handler(c, account);
      return result instanceof Promise ? result.then(responseOf) : responseOf(result);
    };
    routes.on(method, path, guarded);
  };
}

function responseOf(result: unknown): Response {
  return result instanceof Response ? result : success(result);
}
