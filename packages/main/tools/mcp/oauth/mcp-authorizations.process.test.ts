/*
 * Plays the whole OAuth sign-in through the host's actions, with a real agent program, a local
 * OAuth server and a browser replaced by a list of addresses. Most tests begin a flow, take the
 * consent address from that list, visit the callback as the browser would, and then await the
 * action's answer. They compare three views of the outcome: the page shown, the answer of the
 * action and the state in the list of entries.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { until } from '@velmor/shared/testing/until';
import { expect, it, onTestFinished, vi } from 'vitest';
import {
  CredentialStore,
  mcpIntegrationId,
} from '../../../../../platform/agent-server/credentials/credential-store.ts';
import { listMcpOAuthCredentials } from '../mcp-oauth-store.ts';
import { mcpTestHost, ZARN } from '../testing/mcp-test-host.ts';
import { OAuthMcpServer } from '../testing/oauth-mcp-server.ts';
import { McpAuthorizations } from './mcp-authorizations.ts';
import { oauthFetch } from './oauth-fetch.ts';

/**
 * The user gets this one answer for different causes; the cause itself goes to the log.
 */
const FAILED = { code: 500, msg: '授权未完成，请检查 MCP 配置或在服务商页面重试' };

type Changes = Partial<ConstructorParameters<typeof McpAuthorizations>[0]>;

/** A host with the entry "calendar", a real agent program, and a browser that only notes its addresses. */
async function setUp(oauth: unknown = true, changes: (remote: OAuthMcpServer) => Changes = () => ({})) {
  const host = mcpTestHost();
  const { configDir, environment, log, call } = host;
  const remote = await OAuthMcpServer.start();
  const opened: string[] = [];
  const openBrowser = async (url: string) => void opened.push(url);
  const zarnCli = () => ({ command: ZARN, args: [] });
  // `changes` comes last, so a test can replace any of these parts. It is a function because some
  // replacements need the server's address, which is known only after the start.
  new McpAuthorizations({ configDir, environment, log, zarnCli, openBrowser, ...changes(remote) }).registerActions(
    host.actions,
  );
  await call('mcp:installGlobal', { name: 'calendar', config: { type: 'remote', url: remote.url, oauth } });
  const target = { workspacePath: host.workspacePath, name: 'calendar' };

  async function begin() {
    // Not awaited here, because the action answers only after the callback has been visited. The
    // promise is returned inside an object, since an async function would otherwise wait for it.
    // `shift` removes the address, so a second flow cannot pick up the page of the first.
    const answer = call('halden:mcpAuthorize', target);
    return { answer, address: await until('the consent page', () => opened.shift()) };
  }
  const state = async () => (await call('mcp:listGlobal')).data?.[0]?.authorization;
  return { ...host, remote, target, opened, begin, state };
}

async function visit(url: string): Promise<[number, string | undefined]> {
  const response = await fetch(url);
  return [response.status, /<h1>(.*)<\/h1>/.exec(await response.text())?.[1]];
}

it('stores the tokens with the agent program, uses them, and revokes them', async () => {
  const { call, remote, target, environment, begin, state } = await setUp();
  expect(await state()).toBe('needs-auth');
  const { answer, address } = await begin();
  expect(new URL(address).searchParams.get('scope')).toBe('agenda');
  expect(remote.registrations).toMatchObject([{ client_name: 'Velmor', token_endpoint_auth_method: 'none' }]);
  // The running flow blocks a second start and a revocation, and neither attempt disturbs it: the
  // visit below still succeeds.
  expect([(await call('halden:mcpAuthorize', target)).code, (await call('halden:mcpRevoke', target)).code]).toEqual([
    409, 409,
  ]);

  // A wrong state must not end the flow, or any page could break a sign-in by calling the
  // callback. The genuine visit after it proves that the listener is still waiting.
  const forged = remote.callbackFor(address, { code: 'forged', state: 'wrong' });
  expect(await visit(forged)).toEqual([400, '授权链接无效']);
  expect(await visit(new URL('/other', forged).href)).toEqual([404, undefined]);
  expect(await visit(remote.callbackFor(address))).toEqual([200, '授权成功']);
  expect(await answer).toMatchObject({ code: 0, msg: '授权完成' });

  expect(await state()).toBe('authorized');
  expect((await call('mcp:callGlobalTool', { name: 'calendar', tool: 'agenda' })).data).toBe('Review at ten');
  const credentials = new CredentialStore(environment.buildZarnCliEnv());
  const stored = credentials.active(mcpIntegrationId('calendar', remote.url));
  // Marks the stored token as refused by hand and keeps its other fields, so that this mark alone
  // turns the state to expired.
  credentials.update(stored?.id ?? '', { ...fieldsOf(stored?.value), refused: true });
  expect(await state()).toBe('expired');

  expect((await call('halden:mcpRevoke', target)).data).toEqual({ revoked: true });
  // Revoking with nothing stored is a success that reports false.
  expect((await call('halden:mcpRevoke', target)).data).toEqual({ revoked: false });
  expect((await call('mcp:inspectGlobal', target)).msg).toBe('此 MCP 需要授权或授权已失效，请先连接账号');
});

// The last column is the code of a real connection with the token. An `expires_in` of -1 puts the
// expiry in the past. With a refresh token the listing still says authorized, while the
// connection, which does not refresh, fails with -1.
it.each([
  [{}, 'authorized', 0],
  [{ expires_in: -1 }, 'expired', -1],
  [{ expires_in: -1, refresh_token: 'r' }, 'authorized', -1],
])('judges a token answer with %j as %s', async (tokenFields, expected, probeCode) => {
  const { call, remote, target, environment, begin, state } = await setUp({ clientId: 'known', scope: 'all' });
  remote.tokenFields = tokenFields;
  const { answer, address } = await begin();
  expect(Object.fromEntries(new URL(address).searchParams)).toMatchObject({ client_id: 'known', scope: 'all' });
  await visit(remote.callbackFor(address));
  await answer;
  expect([await state(), (await call('mcp:inspectGlobal', target)).code]).toEqual([expected, probeCode]);
  // Tokens belong to a name and an exact URL, so another path on the same server finds none.
  expect(await listMcpOAuthCredentials('calendar', `${remote.url}/other`, environment.buildZarnCliEnv())).toEqual([]);
});

// The third column is what the browser shows, the fourth what the action answers. Each query is
// laid over a callback that has a valid code, so the empty `code` replaces it. A denial counts as
// a cancel and gets a normal page, not an error.
it.each<[string, Record<string, string>, [number, string], object]>([
  ['the user denies', { error: 'access_denied' }, [200, '授权已取消'], { code: 499, msg: '已取消授权' }],
  ['another issuer answers', { iss: 'https://other.example.com' }, [502, '授权未完成'], FAILED],
  ['no code comes', { code: '' }, [502, '授权未完成'], FAILED],
])('stores nothing when %s', async (_, query, page, expected) => {
  const { remote, begin, state } = await setUp();
  const { answer, address } = await begin();
  expect(await visit(remote.callbackFor(address, { code: remote.code, ...query }))).toEqual(page);
  expect([await answer, await state()]).toMatchObject([expected, 'needs-auth']);
});

it('logs why a code was refused, without the secrets that the refusal repeats', async () => {
  const { remote, log, begin } = await setUp({ clientId: 'known', clientSecret: 'hunter2' });
  remote.refusesCode = true;
  const { answer, address } = await begin();
  await visit(remote.callbackFor(address));
  expect(await answer).toMatchObject(FAILED);
  // The dot does not match a line break, so the name and the reason must stand on one line of the
  // log.
  expect(log.text).toMatch(/MCP authorization failed for calendar:.*Refused/);
  expect(log.text).not.toMatch(new RegExp(`${remote.code}|hunter2`));
});

// Node itself starts but does not understand the hand-over, and the other path cannot start at
// all. Both fail after the user has consented, so the page must wait for the storing before it
// reports an outcome.
it.each([process.execPath, '/no/such/zarn'])('fails when the agent program %s takes no tokens', async (command) => {
  const { remote, begin } = await setUp(true, () => ({ zarnCli: () => ({ command, args: [] }) }));
  const { answer, address } = await begin();
  expect([await visit(remote.callbackFor(address)), await answer]).toMatchObject([[502, '授权未完成'], FAILED]);
});

it('sends the secret of a registered client in the token request, and does not register again', async () => {
  const { remote, begin } = await setUp({ clientId: 'desk', clientSecret: 'hunter2', scope: 'rooms' });
  const { answer, address } = await begin();
  await visit(remote.callbackFor(address));
  expect([(await answer).code, new URL(address).searchParams.get('scope')]).toEqual([0, 'rooms']);
  expect(remote).toMatchObject({ registrations: [], tokenRequests: [{ client_id: 'desk', client_secret: 'hunter2' }] });
});

it.each(['the environment', "the entry's credentials"])("finds the client's secret in %s", async (place) => {
  const { call, remote, target, begin } = await setUp({ clientId: 'desk', clientSecret: '{env:CALENDAR_SECRET}' });
  // A missing variable is reported by name before any browser opens. The later `begin` shows that
  // this refusal leaves nothing running.
  expect(await call('halden:mcpAuthorize', target)).toMatchObject({
    code: 400,
    msg: expect.stringContaining('CALENDAR_SECRET'),
  });
  if (place === 'the environment') vi.stubEnv('CALENDAR_SECRET', 'hunter2');
  else
    expect(await call('mcp:saveInputs', { ...target, values: { CALENDAR_SECRET: 'hunter2' } })).toHaveProperty(
      'code',
      0,
    );
  onTestFinished(() => void vi.unstubAllEnvs());
  const { answer, address } = await begin();
  await visit(remote.callbackFor(address));
  expect((await answer).code).toBe(0);
  // The server must receive the resolved value, not the reference.
  expect(remote.tokenRequests).toMatchObject([{ client_secret: 'hunter2' }]);
});

it('ends on a cancel, and can start again', async () => {
  const { call, target, begin } = await setUp();
  // The padded name is used for the cancel alone, and matches because names are trimmed before
  // they are compared. The second round also shows that the first one released the lock: otherwise
  // its start would get a 409 and open no page.
  for (const { workspacePath, name } of [target, { ...target, name: ' calendar ' }]) {
    const { answer } = await begin();
    await call('halden:mcpAuthorizeCancel', { workspacePath, name });
    expect(await answer).toMatchObject({ code: 499 });
  }
});

// These flows end without a visit, so the tests await the action directly. The limit of 300 ms
// stands in for the default of three minutes. The last row is refused before a flow starts, hence
// 400 and not 500.
it.each<[string, unknown, Changes, object]>([
  ['nobody answers', true, { timeLimitMs: 300 }, { code: 408, msg: '授权超时，请重试' }],
  ['no browser opens', true, { openBrowser: () => Promise.reject(new Error('No browser')) }, FAILED],
  ['the redirect leaves the machine', { redirectUri: 'https://example.com/callback' }, {}, FAILED],
  ['the redirect has a query', { redirectUri: 'http://localhost:1/callback?x' }, {}, FAILED],
  ['OAuth is off', false, {}, { code: 400, msg: '此 MCP 未配置 OAuth' }],
])('ends without the user when %s', async (_, oauth, changes, expected) => {
  const { call, target } = await setUp(oauth, () => changes);
  expect(await call('halden:mcpAuthorize', target)).toMatchObject(expected);
});

it('completes the metadata of the one provider that omits its resource', async () => {
  const { call, remote, target, begin } = await setUp(true, ({ url, origin }) => ({
    metadataRepair: { endpoint: url, metadataUrl: `${origin}/resource` },
  }));
  remote.incompleteMetadata = true;
  const { answer, address } = await begin();
  expect(new URL(address).searchParams.get('resource')).toBe(remote.url);
  // Ends the flow, which would otherwise wait for a visit until its time limit.
  await call('halden:mcpAuthorizeCancel', target);
  await answer;
});

// Plain HTTP on the loopback address is refused as insecure because the server uses HTTPS. Plain
// HTTP to another host, and an address with a user name and password, are refused as invalid.
it.each([
  ['http://127.0.0.1:2/token', 'Insecure OAuth endpoint'],
  ['http://example.com/token', 'Invalid MCP OAuth URL'],
  ['https://me:pw@example.com/token', 'Invalid MCP OAuth URL'],
])('does not let an HTTPS server send the flow to %s', async (address, text) => {
  await expect(oauthFetch('https://example.com/mcp', new AbortController().signal)(address)).rejects.toThrow(text);
});
