/*
 * Runs `HaldenService` through starts, switches, reloads and replacements without a real process
 * or network. `setUp` puts a fake launcher below the service and a stubbed `fetch` in place of the
 * server, and the tests judge the service by the launches, the POST paths and the messages to the
 * pages. The returned `items` and `active` are the very objects that the stub answers from, so a
 * test changes what the server reports by mutating them. Two tests replace a launcher method to
 * hold the service in the middle of a start or replacement.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { testLog } from '../../agent-config/testing/test-host.ts';
import { type ConfigurationParts, HaldenService } from './halden-service.ts';
import { LoginRestart } from './login-restart.ts';
import type { ServerLauncher } from './server-launcher.ts';

/**
 * The service spreads this into an info object of its own, so new tokens assigned there leave the
 * constant as it is.
 */
const SERVER = { baseUrl: 'http://server', port: 1, token: 't', hostToken: 'h', pid: 1 };

/** A service whose server lists the workspaces in `items` and accepts every other request. */
function setUp() {
  const items = [{ id: 'ws_a', name: 'A', path: '/a' }];
  const posted: string[] = [];
  const active: Record<string, object> = {};
  vi.stubGlobal('fetch', async (url: string, { method }: RequestInit) => {
    // Only POST requests are recorded; the reads of workspaces and sessions would otherwise blur
    // the order that the tests compare.
    if (method === 'POST') posted.push(new URL(url).pathname);
    return Response.json(url.endsWith('/active') ? { data: active } : { items });
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const launcher = {
    launch: vi.fn(async () => SERVER),
    hasAgentProgram: vi.fn(() => true),
    prepareReplacement: vi.fn(async (_workspace: string, _options: object) => ({})),
    replace: vi.fn(async () => ({ token: 't2', hostToken: 'h2', pid: 2 })),
    onCrash() {},
    assertAlive() {},
    async stop() {},
  };
  const diagnosis = { validateAndAutoFix: vi.fn(async (_folder: string) => false) };
  const pages = { broadcastToWindows: vi.fn() };
  // The service touches its parts only in `getConfigInjector` and `getPresetUpgrader`, so an empty
  // object is enough here.
  const parts = {} as ConfigurationParts;
  const service = new HaldenService(launcher as unknown as ServerLauncher, diagnosis, parts, pages, testLog());
  return { service, launcher, diagnosis, pages, items, active, posted };
}

it('does not wait for a listener, tells a late one of the running server, and forgets a removed one', async () => {
  const { service } = setUp();
  service.addLifecycleListener({ onStart: () => new Promise(() => {}) });
  const info = await service.start('/a');

  // Added while the server runs, so it gets `onStart` with the current info at once. The restart
  // after its removal would otherwise add an `onStop` and a second `onStart`.
  const late = { onStart: vi.fn(), onStop: vi.fn() };
  service.addLifecycleListener(late);
  service.removeLifecycleListener(late);
  await service.restart();
  expect([late.onStart.mock.calls, late.onStop.mock.calls]).toEqual([[[info]], []]);
});

it('calls the latest hook with every new server, and starts although the hook fails', async () => {
  const { service } = setUp();
  const [replaced, hook] = [vi.fn(), vi.fn(() => Promise.reject(new Error('no disk')))];
  service.setPostStartHook(replaced);
  service.setPostStartHook(hook);

  const servers = [await service.start('/a'), await service.restart()];

  expect([replaced.mock.calls, hook.mock.calls]).toEqual([[], servers.map((info) => [info])]);
});

it('keeps the running server when the agent program is gone, because no other could start', async () => {
  const { service, launcher } = setUp();
  const info = await service.start('/a');
  launcher.hasAgentProgram.mockReturnValue(false);

  expect(await service.restartZarnForEnvRefresh()).toBe(false);
  expect([service.getServiceInfo(), launcher.replace.mock.calls]).toEqual([info, []]);
});

it('reloads the active workspace, activates another, and replaces the process on the active one', async () => {
  const { service, launcher, items, posted } = setUp();
  // Before the first start there is nothing to reload: the first call counts that as done, the
  // second reports that no process was replaced.
  expect([
    await service.reloadWorkspaceEngineIfActive('ws_a'),
    await service.reloadEngineForWorkspacePath('/a'),
  ]).toEqual([true, false]);
  await service.start('/a');
  items.push({ id: 'ws_b', name: '', path: '/b' });
  await service.ensureWorkspacesFresh();
  expect(service.listWorkspaceBasics()).toEqual([
    { id: 'ws_a', name: 'A', directory: '/a' },
    { id: 'ws_b', name: 'ws_b', directory: '/b' },
  ]);

  await service.reloadWorkspaceEngineIfActive('ws_a');
  await service.reloadWorkspaceEngineIfActive('ws_b');
  expect(posted).toEqual(['/workspace/ws_a/engine/reload', '/workspaces/ws_b/activate']);

  expect([await service.reloadEngineForWorkspacePath('/a'), await service.restartZarnForEnvRefresh()]).toEqual([
    true,
    true,
  ]);
  // Both replacements use '/b', although the first was asked for '/a': the activation of ws_b
  // moved the last request there, and the path argument serves only the log.
  expect(launcher.prepareReplacement.mock.calls).toEqual([
    ['/b', {}],
    ['/b', { envRefresh: true }],
  ]);
});

it('gives the tokens of a new process to everybody who holds the server, and sends nothing to its port before', async () => {
  const { service, pages, launcher, posted } = setUp();
  const info = await service.start('/a');
  await service.activateWorkspace('ws_a');
  posted.length = 0;
  const messages = () => pages.broadcastToWindows.mock.calls.map(([name]) => name);
  const requests: unknown[] = [];
  launcher.replace.mockImplementation(async () => {
    // An expectation that fails in here only rejects the replacement, which the service answers
    // with a full restart. The test then fails at the checks below, since that server has the
    // token 't' and not 't2'.
    expect(messages().at(-1)).toBe('haldenServiceReplacing');
    // The service stores `renewal` only after this function has returned its promise. Without this
    // pause the reload below would be sent before there is anything to wait for.
    await new Promise(setImmediate);
    requests.push(service.reloadWorkspaceEngine());
    // Gives a request that does not wait for the new process the time to reach the stub and show
    // up in `posted`.
    await new Promise(setImmediate);
    expect(posted).toEqual([]);
    return { token: 't2', hostToken: 'h2', pid: 2 };
  });

  await service.restartZarnForEnvRefresh();

  await Promise.all(requests);
  expect(posted).toEqual(['/workspace/ws_a/engine/reload']);
  expect(info).toMatchObject({ baseUrl: SERVER.baseUrl, token: 't2', hostToken: 'h2', pid: 2 });
  // Identity matters, not just equal fields: the holders of the info see new tokens only because
  // the object is changed in place.
  expect(service.getServiceInfo()).toBe(info);
  const [name, told] = pages.broadcastToWindows.mock.lastCall ?? [];
  expect([name, told]).toEqual(['haldenServiceUpdated', expect.objectContaining({ token: 't2', hostToken: 'h2' })]);
});

it('repairs the configuration of a workspace that was added since the start', async () => {
  const { service, diagnosis, items } = setUp();
  await service.start('/a');
  items.push({ id: 'ws_b', name: 'B', path: '/b' });
  // The service has not read ws_b yet, so it must refresh its list to find the folder '/b'.
  await service.repairConfigurationOf('ws_b');
  expect(diagnosis.validateAndAutoFix.mock.lastCall?.[0]).toBe('/b');
});

it('restarts for a workspace that the server does not know only when this ends no run', async () => {
  const { service, launcher, active } = setUp();
  const info = await service.start('/a');
  active.ses_1 = { type: 'busy' };
  // The server lists only '/a', so the switch to '/b' needs a restart, and the busy session
  // forbids that. The count of one launch below shows that the refusal left the process alone.
  await expect(service.start('/b')).rejects.toThrow('请结束任务');
  expect([service.getServiceInfo(), launcher.launch.mock.calls.length]).toEqual([info, 1]);
  delete active.ses_1;
  await service.start('/b');
  expect(launcher.launch).toHaveBeenCalledTimes(2);
});

it('a server that is still starting at a login is replaced before the pages hear of it', async () => {
  const { service, launcher, pages } = setUp();
  // Collects the resolver of each launch, so the test decides when the first and the second
  // process come up.
  const launched: ((server: typeof SERVER) => void)[] = [];
  launcher.launch.mockImplementation(() => new Promise((resolve) => launched.push(resolve)));
  const login = {
    ...{ service, pages, log: testLog() },
    refresh: { mustWait: vi.fn(), request: vi.fn() },
    sessionToken: () => 's',
    account: () => null,
    provisionKey: async () => true,
    restoreSharing: async () => {},
  };
  // Not awaited, because the launch stays pending. The call runs as far as the launcher before it
  // returns, so the login finds a start in progress.
  const starting = service.start('/a');

  await new LoginRestart(login).onLoggedIn();
  launched[0]?.({ ...SERVER, token: 'first' });
  await vi.waitFor(() => expect(launched).toHaveLength(2));
  launched[1]?.({ ...SERVER, token: 'second' });

  // The caller of the cancelled start is handed the result of the start that took its place, not
  // an error.
  expect((await starting).token).toBe('second');
  const announced = pages.broadcastToWindows.mock.calls.filter(([name]) => name === 'haldenServiceUpdated');
  expect(announced.map(([, info]) => info.token)).toEqual(['second']);
});
