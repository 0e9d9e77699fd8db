/*
 * Serves a signed-in user's router keys and balance, and the keys kept for the user's own
 * programs. The signedIn wrapper finds the account, hands it to the handler and puts what the
 * handler returns into the envelope's data. Changes go through Accounts, which saves a new record,
 * so the handlers build new arrays and leave the ones they were given untouched. An id from the
 * request is looked up in the caller's own account, and an unknown one ends in a Refusal.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import { z } from 'zod';
import { Refusal } from '../http/envelope.ts';
import { localTime } from '../http/local-time.ts';
import { jsonOf, readBody } from '../http/request-content.ts';
import { type Account, type Accounts, type ApiKey, unknownKey } from './accounts.ts';
import { signedInRoutes } from './signed-in.ts';
import type { SignedTokens } from './signed-tokens.ts';

/**
 * Loose, so that fields with other names survive parsing and are stored with the key. The id is
 * optional because adding a key needs none.
 */
const ApiKeyFields = z.looseObject({ id: z.string().optional() });
const NewBalance = z.object({ phone: z.string(), balance: z.number() });

/** An account's keys and balance for the model router, and its keys for other programs. */
export function keyRoutes(accounts: Accounts, tokens: SignedTokens): Hono {
  const routes = new Hono();
  const signedIn = signedInRoutes(routes, accounts);

  // A standard key leaves in full; another keeps its first and last four characters, as in
  // sk-1****9f0c. The user gets such a key whole in the answer to the POST below.
  signedIn('GET', '/api/v1/account/plexa/keys', (_, { routerKeys }) => ({
    records: routerKeys.map(({ id, name, apiKey, createTime, disabled, standard }) => ({
      id,
      name,
      apiKey: standard ? apiKey : `${apiKey.slice(0, 4)}****${apiKey.slice(-4)}`,
      createTime,
      disabled,
    })),
  }));
  signedIn('POST', '/api/v1/account/plexa/keys', (c, account) => {
    const name = c.req.query('name')?.trim();
    if (!name) throw new Refusal(1000, '请输入 API key 的名称');
    return { apiKey: accounts.addRouterKey(account, name).apiKey };
  });
  signedIn('DELETE', '/api/v1/account/plexa/keys', (c, account) => {
    accounts.deleteRouterKey(account, c.req.query('id') ?? '');
  });
  signedIn('GET', '/api/v1/account/plexa/balance', (_, { balance }) => ({ availableBalance: balance }));
  signedIn('GET', '/api/v1/account/plexa/sso-token', async (_, { phone }) => ({
    token: await tokens.issue('balance page', phone),
  }));

  signedIn('GET', '/api/v1/apikey/list', (_, { apiKeys }) => apiKeys);
  signedIn('POST', '/api/v1/apikey/add', (c, account) => {
    const apiKey = `vk-${randomBytes(24).toString('hex')}`;
    // The spread comes first, so that an id, apiKey or createTime in the request cannot replace
    // the generated ones.
    const key = { ...readBody(c, ApiKeyFields), id: randomUUID(), apiKey, createTime: localTime(Date.now()) };
    accounts.change(account, { apiKeys: [...account.apiKeys, key] });
    return key;
  });
  signedIn('POST', '/api/v1/apikey/delete', (c, account) => {
    const key = apiKeyOf(account, readBody(c, ApiKeyFields).id);
    accounts.change(account, { apiKeys: account.apiKeys.filter((other) => other !== key) });
  });
  signedIn('POST', '/api/v1/apikey/update', (c, account) => {
    const fields = readBody(c, ApiKeyFields);
    const key = apiKeyOf(account, fields.id);
    // Fields that the request leaves out keep their old values. The id and the key itself are set
    // last, so an update cannot change them.
    const changed = { ...key, ...fields, id: key.id, apiKey: key.apiKey };
    // Matching by identity works because apiKeyOf returns an element of this same array. The
    // changed key keeps its place in the list.
    accounts.change(account, { apiKeys: account.apiKeys.map((other) => (other === key ? changed : other)) });
    return changed;
  });

  routes.post('/__dev/balance', (c) => {
    const { phone, balance } = NewBalance.parse(jsonOf(c));
    const account = accounts.ofPhone(phone);
    if (!account) return c.json({ error: `Nobody has signed in with ${phone} yet.` }, 404);
    accounts.change(account, { balance });
    return c.json({ ok: true });
  });

  return routes;
}

function apiKeyOf({ apiKeys }: Account, id: string | undefined): ApiKey {
  const key = apiKeys.find((candidate) => candidate.id === id);
  if (!key) throw unknownKey();
  return key;
}
