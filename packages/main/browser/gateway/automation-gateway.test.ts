/*
 * These tests talk to a started gateway over HTTP, as a client would, and compare one line for
 * each answer: the status with the error's code and message, or with the result as JSON. They go
 * inwards, from the token, the route and the body to what the tools refuse. The last two cut
 * connections, from the caller's side and from the gateway's, and wait until the browser has
 * noticed. Each test builds its own browser and gateway through `setUp`, so that tabs and tokens
 * are not shared.
 */
import { join } from 'node:path';
import { until } from '@velmor/shared/testing/until';
import { expect, onTestFinished, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { testView } from '../testing/test-view.ts';
import { BrowserAutomationGateway } from './automation-gateway.ts';
import { BrowserAutomationService } from './browser-tool-service.ts';
import { gatewayVariables } from './gateway-variables.ts';

const BLANK_TAB = { url: 'about:blank', presentation: 'panel' };

async function setUp() {
  // The browser is given only `site`, so that secret.txt lies outside its folder for the upload
  // cases.
  const folder = testFolder(['site/index.html', 'secret.txt']);
  const browser = testBrowser(join(folder, 'site'));
  const { registry, coordinator, runtimeId, manager, log } = browser;
  const gateway = new BrowserAutomationGateway(new BrowserAutomationService(registry, coordinator), log);
  // Registered before the start, so that it also runs when a later step of the setup fails. A
  // gateway that is already stopped takes another stop without harm.
  onTestFinished(() => gateway.stop());
  const { endpoint, token } = await gateway.start();

  // A body makes it a POST, even an empty one. An `authorization` of undefined means the right
  // token, while an empty string replaces it.
  async function send(path: string, body?: string, authorization = `Bearer ${token}`, signal?: AbortSignal) {
    const init = { method: body === undefined ? 'GET' : 'POST', headers: { authorization }, body, signal };
    const response = await fetch(endpoint + path, init);
    const { result, error } = (await response.json()) as {
      result?: { pageHandle: string };
      error?: Record<string, string>;
    };
    return {
      summary: `${response.status} ${error ? `${error.code}: ${error.message}` : JSON.stringify(result)}`,
      result,
    };
  }
  // `context` is spread last, so that a case can replace the client or the runtime of the request.
  const call = (name: string, args: object, context: object = {}, signal?: AbortSignal) => {
    const request = { clientId: 'client', runtimeId, tool: { name, arguments: args }, ...context };
    return send('/v1/tool', JSON.stringify(request), undefined, signal);
  };
  /** Plays the main page, which gives the new tab its view. */
  async function open() {
    // Not awaited yet: the call answers only after the tab has got its view below, so waiting here
    // would never end.
    const opening = call('browser_open', BLANK_TAB);
    const { id: tabId } = await until('the tab', () => manager.listTabs()[0]);
    manager.registerSurfaceWebContents(tabId, testView());
    return { tabId, pageHandle: (await opening).result?.pageHandle };
  }
  return { ...browser, folder, gateway, token, send, call, open };
}

test('checks the token, the route and the body of every request', async () => {
  const { send, token } = await setUp();
  const refused = '401 UNAUTHORIZED: Invalid browser gateway token';
  // A wrong token on an unknown route gives 401, because the token comes first. "?x" makes another
  // route, since the whole address is compared. "[]" is valid JSON but no object, and gets the
  // same message as broken JSON. The last body is filled with spaces up to exactly 262,144 bytes,
  // the largest size that is still read.
  const cases: [Parameters<typeof send>, string][] = [
    [['/health'], '200 {"status":"ok"}'],
    [['/health', undefined, ''], refused],
    [['/health', undefined, `bearer ${token}`], refused],
    [['/nowhere', undefined, `Bearer ${token}x`], refused],
    [['/health?x'], '404 INVALID_REQUEST: Route not found'],
    [['/v1/tool'], '404 INVALID_REQUEST: Route not found'],
    [['/v1/tool', ''], '400 INVALID_REQUEST: clientId is required'],
    [['/v1/tool', '[]'], '400 INVALID_REQUEST: Request body is not valid JSON'],
    [['/v1/tool', '{"clientId":"c","runtimeId":"r","tool":[]}'], '400 INVALID_REQUEST: tool must be an object'],
    [['/v1/heartbeat', '{"clientId":"c","runtimeId":" r "}'], '400 INVALID_REQUEST: runtimeId is invalid'],
    [['/v1/heartbeat', '{"clientId":"c"}'.padEnd(262_144)], '200 {"renewed":0}'],
  ];
  for (const [request, summary] of cases) expect((await send(...request)).summary).toBe(summary);
  // One byte above the limit. The gateway stops reading and destroys the request, so the answer
  // may or may not arrive before the connection closes. Both outcomes count.
  const tooLarge = send('/v1/heartbeat', '{"clientId":"c"}'.padEnd(262_145));
  expect(
    await tooLarge.then(
      ({ summary }) => summary,
      () => 'closed',
    ),
  ).toMatch(/^closed$|body is too large/);
});

test('refuses a tool call before it touches the page', async () => {
  const { call, open, folder, registry } = await setUp();
  const { tabId, pageHandle } = await open();
  // A runtime that exists, so that the call fails because of the handle's owner and not because of
  // an unknown runtime.
  const elsewhere = { runtimeId: registry.ensure('/elsewhere').runtimeId };
  const upload = (...files: string[]) => ({ pageHandle, ref: 'e_1_1', files });
  // The order counts at the end: the first release gives up the handle that the cases above it
  // use, and the second finds it gone. The path to secret.txt is put together as a plain string,
  // because `join` would resolve the ".." before the gateway sees it.
  const cases: [Parameters<typeof call>, string][] = [
    [['constructor', {}], '200 UNSUPPORTED: Unsupported browser tool: constructor'],
    [['browser_tabs', {}], '200 {"tabs":[]}'],
    [['browser_tabs', {}, { runtimeId: 'default' }], '200 RUNTIME_NOT_FOUND'],
    [['browser_claim', { tabId }], `200 TAB_NOT_FOUND: Browser tab ${tabId} is owned by another session`],
    [['browser_open', { url: 'about:blank' }], '400 INVALID_REQUEST: presentation is required'],
    [['browser_open', { ...BLANK_TAB, url: 'example.test' }], '400 INVALID_REQUEST: Invalid URL: example.test'],
    [['browser_navigate', { pageHandle, url: 'javascript:1' }], '400 INVALID_REQUEST: URL protocol javascript: is'],
    [['browser_snapshot', { pageHandle }, { clientId: 'other' }], '401 UNAUTHORIZED: Browser page handle belongs'],
    [['browser_close', { pageHandle }, elsewhere], '401 UNAUTHORIZED: Browser handle belongs to another runtime'],
    [['browser_type', { pageHandle, ref: 'e', text: 'x'.repeat(10_001) }], '400 INVALID_REQUEST: text must be at most'],
    [['browser_press_key', { pageHandle, key: 'space' }], '400 INVALID_REQUEST: Unsupported key: space'],
    [['browser_scroll', { pageHandle, deltaY: '9' }], '400 INVALID_REQUEST: deltaY must be a finite number'],
    [['browser_wait_for', { pageHandle, text: ' ' }], '400 INVALID_REQUEST: wait_for requires text or urlContains'],
    [['browser_screenshot', { pageHandle, format: 'gif' }], '200 UNSUPPORTED: Only png and jpeg'],
    [['browser_upload', upload()], '400 INVALID_REQUEST: files must contain between 1 and 10'],
    [['browser_upload', upload('index.html')], '400 INVALID_REQUEST: Upload paths must be absolute'],
    [['browser_upload', upload(join(folder, 'site'))], '400 INVALID_REQUEST: Local file is unavailable'],
    [['browser_upload', upload(`${folder}/site/../secret.txt`)], '401 UNAUTHORIZED: Local file is outside'],
    [['browser_release', { pageHandle }], '200 {"released":true}'],
    [['browser_release', { pageHandle }], '200 LEASE_EXPIRED: Browser page handle is missing or expired'],
  ];
  // Several expected texts are only the beginning of a message, hence `toContain`. The calls run
  // one after the other, as the two releases need.
  for (const [request, summary] of cases) expect((await call(...request)).summary).toContain(summary);
});

test('closes a tab whose caller has gone before it was ready', async () => {
  const { call, manager } = await setUp();
  const leave = new AbortController();
  // No view is registered for this tab, so the call stays open until the caller leaves.
  const opening = call('browser_open', BLANK_TAB, {}, leave.signal);
  // Without this wait, the request might be cut before there was a tab, and the last check would
  // pass without anything having been closed.
  await until('the tab', () => manager.tabCount() === 1);
  leave.abort();
  await expect(opening).rejects.toThrow();
  // `fetch` rejects on the caller's side at once. The gateway learns of it later, from the closed
  // connection, so the tab's end has to be waited for.
  await until('the tab to close', () => manager.tabCount() === 0);
});

test('a stop ends the running calls, and the next start has a new token', async () => {
  const { gateway, call, open, coordinator, token, log } = await setUp();
  const { pageHandle } = await open();
  // The `catch` is attached at once, because the call fails while the test is still waiting for
  // the stop.
  const waiting = call('browser_wait_for', { pageHandle, urlContains: 'never', timeoutMs: 30_000 }).catch(() => 'cut');
  await until('the wait', () => coordinator.scheduler.runningCount === 1);
  await gateway.stop();
  expect(await waiting).toBe('cut');
  // The stop waits for the connections, not for the tools: the call itself ends a little later,
  // through its abort signal.
  await until('the wait to end', () => coordinator.scheduler.runningCount === 0);
  expect(() => gateway.getEnvironment()).toThrow('Browser automation gateway is not running');

  // Both ask at the same time, and have to get the address and token of one and the same server.
  const [address, variables] = await Promise.all([gateway.start(), gatewayVariables(gateway, log)]);
  expect(variables).toEqual({ VELMOR_BROWSER_HTTP_ENDPOINT: address.endpoint, VELMOR_BROWSER_TOKEN: address.token });
  // 32 bytes are 256 bits. At 6 bits a character, base64url needs 43 characters without padding.
  expect(address.token).toMatch(/^[\w-]{43}$/);
  expect(address.token).not.toBe(token);
});
