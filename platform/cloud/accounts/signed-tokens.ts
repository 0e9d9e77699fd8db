import { sign, verify } from 'hono/jwt';

const LIFETIMES_S = {
  /** The program asks for a new one two minutes before its end. */
  'console access': 60 * 60,
  'console refresh': 30 * 24 * 60 * 60,
  /** Short, because the token is part of an address, and so of the browser's history. */
  'balance page': 10 * 60,
};
type Purpose = keyof typeof LIFETIMES_S;

/** JSON Web Tokens, each good for one purpose. Nothing of them is stored, so they outlive a restart. */
export class SignedTokens {
  constructor(private readonly key: string) {}

  issue(purpose: Purpose, holder: string): Promise<string> {
    return sign({ sub: holder, purpose, exp: Math.floor(Date.now() / 1000) + LIFETIMES_S[purpose] }, this.key, 'HS256');
  }

  /** The user of the token. Undefined when it is forged, expired or for another purpose. */
  async holderOf(purpose: Purpose, token = ''): Promise<string | undefined> {
    const claims = await verify(token, this.key, 'HS256').catch(() => undefined);
    return claims?.purpose === purpose ? String(claims.sub) : undefined;
  }
}
