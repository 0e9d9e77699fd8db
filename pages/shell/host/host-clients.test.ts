/*
 * Checks what the page's clients make of a host that refuses, fails or answers. The first tests go
 * through the bridge, with handlers given to installTestHost by action name, and look at the
 * result, the recorded calls and the toasts. The group at the end replaces fetch instead, because
 * those clients use the host's local interface, where a refusal arrives as an HTTP status.
 */
import { describe, expect, test, vi } from 'vitest';
import { digitalEmployeeClient } from '../../digital-employee/model/digital-employee-client.ts';
import { openForeignLink } from '../kit/external-link.tsx';
import { failure, installTestHost, success, toasts } from '../testing/test-host.ts';
import { accountClient } from './account-client.ts';
import { allowDisplaySleep, preventDisplaySleep } from './display-sleep.ts';
import { fileOpsClient } from './file-ops-client.ts';
import { pickFolder } from './folder-picker.ts';
import { SILENT } from './page-bridge.ts';
import * as workspaces from './workspace-host-client.ts';

const PIN = { title: 'Plan', timeUpdated: 1 };
const REFUSAL = failure('No', 409);

const SCHEME = { id: 'a', name: 'A', command: 'make', artifactPatterns: ['dist/**'] };

// Each row names the action, a call that leads to it, the result expected after a refusal, and
// whether the user sees a toast. Clients differ in that result: some return the refusal itself,
// others reduce it to null, false or an object of their own.
test.each<[string, () => Promise<unknown>, unknown, 'toast' | 'silence']>([
  ['halden:ensureStarted', () => workspaces.ensureHaldenStarted('/a'), null, 'toast'],
  ['halden:getPermissionMode', () => workspaces.getPermissionMode('ws_1'), null, 'toast'],
  ['halden:updatePermissionMode', () => workspaces.updatePermissionMode('ws_1', 'ask'), false, 'toast'],
  ['halden:pinSession', () => workspaces.pinSession('ws_1', 's', PIN), { ok: false, code: 409, msg: 'No' }, 'silence'],
  ['halden:unpinSession', () => workspaces.unpinSession('ws_1', 's'), { ok: false, msg: 'No' }, 'silence'],
  ['halden:patchPinnedSnapshot', () => workspaces.patchPinnedSnapshot('ws_1', 's', PIN), undefined, 'silence'],
  ['halden:preventDisplaySleep', preventDisplaySleep, false, 'toast'],
  ['halden:allowDisplaySleep', allowDisplaySleep, false, 'toast'],
  ['logout:check-running', accountClient.checkLogoutRunning, { running: false }, 'toast'],
  ['fileOps:read', () => fileOpsClient.read('/a'), REFUSAL, 'toast'],
  ['fileOps:info', () => fileOpsClient.info('/a', SILENT), REFUSAL, 'silence'],
  ['digitalEmployee:packageApp', () => digitalEmployeeClient.packageApp('ws_1', SCHEME), REFUSAL, 'toast'],
  ['digitalEmployee:nextBugKey', () => digitalEmployeeClient.nextBugKey('ws_1'), REFUSAL, 'silence'],
])('a refused %s never throws', async (action, call, result, told) => {
  const host = installTestHost({ [action]: () => REFUSAL });
  expect(await call()).toEqual(result);
  // One recorded request shows that the call used this very action and did not repeat it after the
  // refusal.
  expect(host.got(action)).toHaveLength(1);
  expect(toasts()).toEqual(told === 'toast' ? ['No'] : []);
});

test('only web and mail addresses and pages of our own site are passed to the system', async () => {
  const host = installTestHost({ openBrowser: () => success() });
  const harmless = ['https://example.com/a', 'HTTP://example.com', 'mailto:a@example.com', '/legal/terms'];
  const others = [
    'file:///bin/sh',
    'javascript:alert(1)',
    'smb://a/b',
    'velmor://open',
    '//a.com',
    '@a.com',
    ' ssh://a',
  ];
  for (const url of [...others, ...harmless]) openForeignLink(url);
  // The addresses must arrive unchanged and in order, with the capitals of "HTTP:" and with the
  // path of our own site still relative.
  expect(host.got('openBrowser')).toEqual(harmless.map((url) => ({ url })));
  // The restriction belongs to openForeignLink. The client's own method takes a file address.
  expect(await accountClient.openBrowser({ url: 'file:///page.html' })).toEqual(success());
});

test('a check for running tasks that is rejected counts as none running', async () => {
  // A rejection is not a refusal: callHost does not catch it, so the client has to turn it into an
  // answer.
  installTestHost({ 'logout:check-running': () => Promise.reject(new Error('Gone')) });
  expect(await accountClient.checkLogoutRunning()).toEqual({ running: false });
});

describe('the local interface', () => {
  // Gives each fetch the same status and body. The returned list fills up as the calls are made,
  // so it can be read after them.
  function answerWith(status: number, body: string) {
    installTestHost();
    const requests: [url: string, body: unknown][] = [];
    vi.stubGlobal('fetch', async (url: string, init?: { body: string }) => {
      // A request without init has no body to parse and is recorded with undefined.
      requests.push([url, init && JSON.parse(init.body)]);
      // The body of a Response can be read only once, so each request needs a new one.
      return new Response(body, { status });
    });
    return requests;
  }

  // Some messages add the body's text to the status. For createProjectFolder, an error code in the
  // JSON becomes the whole message, and a body that is no JSON falls back to the status.
  test.each<[() => Promise<unknown>, string, string]>([
    [workspaces.fetchWorkspaceBootstrap, '{}', 'bootstrap failed: 400'],
    [() => workspaces.createWorkspaceEntry('/a', 'a'), 'No folder', 'create failed: 400 No folder'],
    [() => workspaces.createProjectFolder('a'), '{"error":"already_exists"}', 'already_exists'],
    [() => workspaces.createProjectFolder('a'), 'no JSON', 'create failed: 400'],
    [() => workspaces.selectWorkspace('ws_1'), '{}', 'select failed: 400'],
    [() => workspaces.renameWorkspaceEntry('ws_1', 'b'), 'Gone', 'update-display-name failed: 400 Gone'],
    [() => workspaces.forgetWorkspace('ws_1'), '{}', 'forget failed: 400'],
  ])('a refusal is an error that says why (%#)', async (call, body, message) => {
    answerWith(400, body);
    await expect(call()).rejects.toEqual(new Error(message));
  });

  test('a workspace is forgotten by its id, and whatever only looks like one is a folder', async () => {
    const requests = answerWith(200, '{}');
    // Both begin with "ws_", so the prefix alone must not decide: the first is sent as an id, the
    // second as a path.
    for (const target of ['ws_0aF', 'ws_my-project']) await workspaces.forgetWorkspace(target);
    expect(requests.map(([, body]) => body)).toEqual([{ workspaceId: 'ws_0aF' }, { path: 'ws_my-project' }]);
  });

  test('a folder dialog that fails gives its reason, and no folder', async () => {
    // pickFolder reads the JSON whatever the status is, so a 500 resolves with the reason instead
    // of throwing.
    answerWith(500, '{"folder":null,"error":"No display"}');
    expect(await pickFolder()).toEqual({ folder: null, error: 'No display' });
  });
});
