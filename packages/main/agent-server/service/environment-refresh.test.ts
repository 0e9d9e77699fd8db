/*
 * Checks when a refresh of the keys restarts the agent server at once and when it waits for a run
 * to end. `setUp` gives each test its own fakes: a stubbed `fetch` answers the questions about
 * sessions, `service` counts the restarts, and `end` finishes the run and emits the event that
 * wakes a pending refresh. Sessions are read by the real code, so `server.running` reaches
 * `EnvironmentRefresh` through HTTP replies. The timers are real too, so the settling time after a
 * run costs a second.
 */
import { EventEmitter } from 'node:events';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { afterEach, expect, it, vi } from 'vitest';
import { testLog } from '../../agent-config/testing/test-host.ts';
import { EnvironmentRefresh } from './environment-refresh.ts';
import { LoginRestart } from './login-restart.ts';

afterEach(() => void vi.unstubAllGlobals());

/** A server with one workspace, in which one session runs. */
function setUp() {
  const server = { running: true, hangs: false };
  vi.stubGlobal('fetch', async (url: string) => {
    if (server.hangs) throw new Error('No answer');
    const active = server.running ? { ses_1: { type: 'busy' } } : {};
    return Response.json(url.endsWith('/active') ? { data: active } : { items: [{ id: 'ws_a' }] });
  });
  const service = {
    info: { baseUrl: 'http://server', token: 'first', workspaceId: 'ws_a' } as ServiceInfo | null,
    // Reads `service.info` at each call, so a test can swap the server while a refresh is pending.
    getServiceInfo: () => service.info,
    waitForReady: async () => service.info,
    isStarting: () => false,
    restart: vi.fn(async () => service.info),
    restartZarnForEnvRefresh: vi.fn(async () => true),
  };
  const activity = new EventEmitter();
  const refresh = new EnvironmentRefresh({ service, activity, log: testLog() });
  const end = () => {
    server.running = false;
    activity.emit('change', []);
  };
  return { server, service, refresh, end };
}

it('restarts at once when nothing runs, and else once after the last run, for all that has asked', async () => {
  const { service, refresh, end, server } = setUp();
  // Awaiting `request` does not await the restart, because that promise comes wrapped in an
  // object. The second call joins the wait of the first, hence one restart for both.
  const requests = [await refresh.request(), await refresh.request()];
  expect(requests.map(({ postponed }) => postponed)).toEqual([true, true]);
  expect(service.restartZarnForEnvRefresh).not.toHaveBeenCalled();
  end();
  expect(await Promise.all(requests.map(({ restarted }) => restarted))).toEqual([true, true]);
  expect(service.restartZarnForEnvRefresh).toHaveBeenCalledOnce();

  expect((await refresh.request()).postponed).toBe(false);
  expect(service.restartZarnForEnvRefresh).toHaveBeenCalledTimes(2);
  server.running = true;
  const { restarted } = await refresh.request();
  // From here the end of the run cannot be read. Three failed questions in a row, with a second
  // after each, let the restart go ahead.
  server.hangs = true;
  end();
  expect(await restarted).toBe(true);
});

it('restarts during a run when the user wants that, and only once', async () => {
  const { service, refresh, end } = setUp();
  const { restarted } = await refresh.request();
  expect(refresh.isPutOff()).toBe(true);
  await refresh.restartNow();
  expect([await restarted, refresh.isPutOff()]).toEqual([true, false]);
  end();
  await refresh.restartNow();
  expect(service.restartZarnForEnvRefresh).toHaveBeenCalledOnce();
});

it('leaves a server alone that was started meanwhile, and has the keys', async () => {
  const { service, refresh, end } = setUp();
  const { restarted } = await refresh.request();
  // This must be a new object. The pending refresh holds the old one and compares the tokens, so a
  // change in place would alter both sides.
  service.info = { ...service.info, token: 'second' } as ServiceInfo;
  end();
  expect([await restarted, service.restartZarnForEnvRefresh.mock.calls]).toEqual([false, []]);
});

it.for([
  ['the same user', '13800138000', true],
  ['another user', '13900139000', false],
] as const)('a login of %s during a run of the first one', async ([_, phone, goesOn]) => {
  const { service, refresh, end } = setUp();
  const state = { account: '13800138000' as string | null };
  const restoreSharing = vi.fn(async () => {});
  const pages = { broadcastToWindows: vi.fn() };
  const login = new LoginRestart({
    ...{ service, refresh, pages, restoreSharing, log: testLog() },
    sessionToken: () => 'token',
    account: () => state.account,
    provisionKey: async () => false,
  });
  login.onStart();
  state.account = phone;
  await login.onLoggedIn();
  await Promise.all([login.restartIfDue(), login.restartIfDue()]);
  // Counts in the order server restart, environment refresh, restored sharing: [0, 0, 1] means
  // that only the sharing was restored so far.
  const calls = () =>
    [service.restart, service.restartZarnForEnvRefresh, restoreSharing].map(({ mock }) => mock.calls.length);
  expect(calls()).toEqual(goesOn ? [0, 0, 1] : [1, 0, 0]);
  end();
  await vi.waitFor(() => expect(pages.broadcastToWindows).toHaveBeenCalledWith('haldenProvidersChanged', {}));
  expect(calls()).toEqual(goesOn ? [0, 1, 1] : [1, 0, 0]);
});
