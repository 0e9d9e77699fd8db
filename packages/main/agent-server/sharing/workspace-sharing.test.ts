/*
 * Checks how sharing starts, ends and comes back, with a real `WorkspaceSharing` between a faked
 * server and a faked cloud. `sharing` builds a fresh set for each test and returns the handles
 * that drive it: `session.phone` signs the user in or out, `service.server` starts or ends the
 * server, and `remoteAccess.held` makes the cloud hang. The results are read from `open` (what the
 * cloud has enabled), from the stored ids and from the proxies, which listen on real local ports.
 */
import { mkdirSync, rmSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import type { RemoteAccessStatus, ServiceInfo } from '@velmor/shared/actions/halden';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testHost } from '../../agent-config/testing/test-host.ts';
import { PageAddressing } from '../../core/channel/page-addressing.ts';
import { WorkspaceSharing } from './workspace-sharing.ts';

const SERVER = { baseUrl: 'http://127.0.0.1:2', token: 'client', hostToken: 'host' } as ServiceInfo;
const PHONE = '13800138000';
const NOT_STORED = { reason: { key: 'sharingStopNotStored' } };
const WORKSPACES = [
  { id: 'ws_a', name: 'A', path: '/a' },
  { id: 'ws_b', name: 'B', path: '/b' },
];

/** Real proxies in front of a server that lists two workspaces. Remote access opens when the test says so. */
function sharing() {
  // Read anew at each `currentPhone` call, so a test can end the session in the middle of an
  // operation. Null means signed out.
  const session: { phone: string | null } = { phone: PHONE };
  const { settings, window, log, messages, userDataFolder } = testHost();
  // A copy, because a test empties it. It is what the health check gets from the server, while
  // `listWorkspaceBasics` goes on returning both workspaces.
  const listed = [...WORKSPACES];
  vi.stubGlobal('fetch', async () => Response.json({ items: listed }));
  const open = new Set<string>();
  // One entry for each `enable` call that hangs. Calling the entry lets that call go on.
  const waiting: (() => void)[] = [];
  const status = (id: string) => ({ enabled: open.has(id), status: 'connected' }) as RemoteAccessStatus;
  const remoteAccess = {
    held: false,
    async enable(id: string) {
      // Waits before the id is added, so a released call opens the workspace even if it was
      // disabled meanwhile.
      if (this.held) await new Promise<void>((resolve) => waiting.push(resolve));
      open.add(id);
      return status(id);
    },
    disable: async (id: string) => void open.delete(id),
    disableAll: async () => open.clear(),
    getStatus: status,
    revokeAll: async () => {},
    ensureConnected: async () => {},
  };
  const service = {
    server: SERVER as ServiceInfo | null,
    getServiceInfo: () => service.server,
    listWorkspaceBasics: () => WORKSPACES.map(({ path, ...basics }) => ({ ...basics, directory: path })),
    refreshWorkspaceConnections: async () => {},
  };
  const workspaces = new WorkspaceSharing({
    service,
    remoteAccess,
    proxy: { routes: { answer: async () => {} }, runs: { markRunStarted() {} }, repairIfRefused: async () => {}, log },
    globalSse: { ensureConnected() {} },
    // Without a workspace here, the name registered with the cloud falls back to that of the
    // proxy.
    workspaces: () => ({ getWorkspace: () => undefined }),
    settings,
    pages: new PageAddressing({ all: () => [window] }, () => window, log),
    currentPhone: () => session.phone,
    log,
  });
  // Runs after a failed test too, and closes the ports that its proxies still hold.
  onTestFinished(async () => {
    vi.unstubAllGlobals();
    await workspaces.onStop();
  });
  // The server is gone before `onStop` runs, so a switch-on that is still under way finds no
  // server and gives up.
  const stop = () => {
    service.server = null;
    return workspaces.onStop();
  };
  /** Until the function is called that this returns. */
  const refuseToStore = () => {
    const temporaryFile = join(userDataFolder, 'work-settings.json.tmp');
    // A directory in the place of the temporary file makes the settings fail to write, with an
    // error that names this path.
    mkdirSync(temporaryFile);
    return () => rmSync(temporaryFile, { recursive: true });
  };
  return { workspaces, session, remoteAccess, open, settings, listed, stop, waiting, messages, service, refuseToStore };
}

function isOpen(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, '127.0.0.1', () => socket.destroy());
    // Without a listener, the error of a refused connection would be thrown as an uncaught one.
    // `close` follows in both cases and tells whether there was an error.
    socket.on('error', () => {}).on('close', (failed) => resolve(!failed));
  });
}

test('a switch-off during a switch-on wins', async () => {
  const { workspaces, remoteAccess, open, settings, waiting } = sharing();
  const { port } = await workspaces.enableMobileProxy('ws_a');
  expect((await workspaces.enableMobileProxy('ws_a')).port).toBe(port);
  remoteAccess.held = true;
  const switchedOn = workspaces.enableRemoteAccess('ws_a');
  // The switch-on must already hang in the cloud call. Otherwise the switch-off would not meet one
  // in progress.
  await vi.waitFor(() => expect(waiting).toHaveLength(1));
  const switchedOff = [workspaces.disableRemoteAccess('ws_a'), workspaces.disableMobileProxy('ws_a')];
  // The proxy closes before the cloud has answered, because `disableMobileProxy` stops it once
  // immediately and once more in its turn.
  expect(await isOpen(port)).toBe(false);
  // The fake cloud now opens the workspace after all. `openRemoteAccess` sees that its proxy is
  // gone and disables it again, and so do the queued switch-offs.
  waiting[0]?.();
  await Promise.all([switchedOn, ...switchedOff]);
  expect([open.size, settings.loadSharingWorkspaceIds(PHONE), workspaces.getMobileProxyInfo('ws_a')]).toEqual([
    0,
    [],
    null,
  ]);
});

test('phones stay connected while the process of the agent server is replaced', async () => {
  const { workspaces } = sharing();
  const { port, mobileToken } = await workspaces.enableMobileProxy('ws_a');
  // The proxy merely loses its connection to the server and goes on listening, which is why port
  // and token stay the same.
  workspaces.onReplacing();
  expect(workspaces.getMobileProxyInfo('ws_a')).toMatchObject({ port, mobileToken, zarnConnected: false });
  workspaces.onReplaced();
  expect(workspaces.getMobileProxyInfo('ws_a')).toMatchObject({ port, mobileToken, zarnConnected: true });
});

test('what cannot be stored is not shared, and stays so until the user shares it again', async () => {
  const { workspaces, open, settings, refuseToStore } = sharing();
  const share = async (id: string) => {
    await workspaces.enableMobileProxy(id);
    await workspaces.enableRemoteAccess(id);
  };
  await share('ws_a');
  let store = refuseToStore();
  // The cloud has already enabled `ws_b` when storing fails, so `openRemoteAccess` has to disable
  // it again before it rejects.
  await expect(share('ws_b')).rejects.toThrow('work-settings.json.tmp');
  await expect(workspaces.disableRemoteAccess('ws_a')).rejects.toMatchObject(NOT_STORED);
  await workspaces.disableMobileProxy('ws_a');
  // The stored list still names `ws_a`. The check and the restore leave it closed because
  // `unstoredStops` filters it out.
  await workspaces.healthCheckSharingWorkspaces('test');
  await workspaces.restoreSharingWorkspaces();
  expect([[...open], settings.loadSharingWorkspaceIds(PHONE)]).toEqual([[], ['ws_a']]);

  store();
  // The check first repeats the removals that failed, and this time the list can be written.
  await workspaces.healthCheckSharingWorkspaces('test');
  expect([[...open], settings.loadSharingWorkspaceIds(PHONE)]).toEqual([[], []]);

  await share('ws_a');
  store = refuseToStore();
  await expect(workspaces.disableRemoteAccess('ws_a')).rejects.toMatchObject(NOT_STORED);
  // Succeeds although nothing can be written, as the id is still in the stored list. It also
  // cancels the pending removal, which the next check would otherwise carry out.
  await share('ws_a');
  store();
  await workspaces.healthCheckSharingWorkspaces('test');
  expect([[...open], settings.loadSharingWorkspaceIds(PHONE)]).toEqual([['ws_a'], ['ws_a']]);
});

test('sharing ends with the server, and the next one brings back what was shared', async () => {
  const { workspaces, open, settings, stop, service, messages } = sharing();
  await workspaces.restoreSharingWorkspaces();
  expect(messages()).toEqual([]);
  const { port, mobileToken } = await workspaces.enableMobileProxy('ws_a');
  await workspaces.enableRemoteAccess('ws_a');
  // Not awaited: its turn begins after `stop` has already taken the server away.
  const late = workspaces.enableMobileProxy('ws_b');
  await stop();
  await expect(late).rejects.toThrow('Halden service is not running');
  // The stored id survives, because the end of the server is not the user's decision to stop
  // sharing.
  expect([await isOpen(port), open.size, settings.loadSharingWorkspaceIds(PHONE)]).toEqual([false, 0, ['ws_a']]);

  service.server = SERVER;
  await workspaces.restoreSharingWorkspaces();
  expect([[...open], messages()]).toEqual([['ws_a'], [{ action: 'haldenSharingRestored', params: {} }]]);
  // The restored proxy is a new one, so phones need its new token.
  expect(workspaces.getMobileProxyInfo('ws_a')?.mobileToken).not.toBe(mobileToken);
});

test('phones lose their access with the session, and get it back after the next login', async () => {
  const { workspaces, session, open, settings } = sharing();
  const { port } = await workspaces.enableMobileProxy('ws_a');
  await workspaces.enableRemoteAccess('ws_a');
  // This proxy comes up after `closeAccess` has emptied the map, so `startProxy` itself must
  // notice the missing session and stop it.
  const late = workspaces.enableMobileProxy('ws_b');
  session.phone = null;
  await workspaces.closeAccess();
  await expect(late).rejects.toThrow('用户未登录');
  await workspaces.healthCheckSharingWorkspaces('test');
  expect([await isOpen(port), open.size, settings.loadSharingWorkspaceIds(PHONE)]).toEqual([false, 0, ['ws_a']]);

  session.phone = PHONE;
  await workspaces.restoreSharingWorkspaces();
  expect([[...open], workspaces.getMobileProxyInfo('ws_a')?.running]).toEqual([['ws_a'], true]);
});

test('what one user has shared stays closed for the phones of the next one', async () => {
  const { workspaces, session, open } = sharing();
  await workspaces.enableMobileProxy('ws_a');
  await workspaces.enableRemoteAccess('ws_a');
  await workspaces.closeAccess();

  // The stored ids belong to an account, so for this user there is nothing to restore.
  session.phone = '13912345678';
  await workspaces.restoreSharingWorkspaces();
  await workspaces.healthCheckSharingWorkspaces('test');
  expect([open.size, workspaces.getMobileProxyInfo('ws_a')]).toEqual([0, null]);

  session.phone = PHONE;
  await workspaces.restoreSharingWorkspaces();
  expect([...open]).toEqual(['ws_a']);
});

test.for(['revokeRemoteSessions', 'regenerateMobileToken'] as const)(
  '%s is done when the phones are disconnected, also while the cloud hangs',
  async (action) => {
    const { workspaces, remoteAccess, waiting } = sharing();
    const { mobileToken } = await workspaces.enableMobileProxy('ws_a');
    await workspaces.enableRemoteAccess('ws_a');
    // Set after the first switch-on, so that only the registration of the new token hangs.
    remoteAccess.held = true;
    await workspaces[action]('ws_a');
    expect(workspaces.getMobileProxyInfo('ws_a')?.mobileToken).not.toBe(mobileToken);
    // The registration runs in the background and may reach the cloud after the action has
    // resolved.
    await vi.waitFor(() => expect(waiting).toHaveLength(1));
    waiting[0]?.();
  },
);

test('the check shares again what has stopped, and ends the sharing of a workspace that is gone', async () => {
  const { workspaces, remoteAccess, open, settings, listed } = sharing();
  for (const id of ['ws_a', 'ws_b']) {
    await workspaces.enableMobileProxy(id);
    await workspaces.enableRemoteAccess(id);
  }
  // Goes past `WorkspaceSharing`, as if the cloud had dropped the access by itself.
  await remoteAccess.disable('ws_a');
  // An empty list is also what a failed request yields, so the check must not take the workspaces
  // for removed.
  listed.length = 0;
  await workspaces.healthCheckSharingWorkspaces('test');
  // Sorted, because `ws_a` was added again after `ws_b`.
  expect([...open].sort()).toEqual(['ws_a', 'ws_b']);

  // The list is no longer empty and lacks `ws_b`, which now counts as removed and loses its proxy,
  // its remote access and its stored id.
  listed.push({ id: 'ws_a', name: 'A', path: '/a' });
  await workspaces.healthCheckSharingWorkspaces('test');
  expect([[...open], settings.loadSharingWorkspaceIds(PHONE)]).toEqual([['ws_a'], ['ws_a']]);
  expect(workspaces.getMobileProxyInfo('ws_b')).toBeNull();
});
