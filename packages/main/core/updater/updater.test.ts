/*
 * Tests the updater against a fake client under fake time, and the network session against real
 * local servers. `setUp` builds the first kind: the test drives the client's events, downloads and
 * clock, then reads what reached the main window and the update window. The target table and the
 * installer are tested on their own, without it.
 */
import { EventEmitter, once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import type { UpdateClient } from '@velmor/desktop-shell';
import { INSTALL_DECLINED } from '@velmor/shared/actions/updater';
import { proxySettingsOf } from '@velmor/shared/proxy-settings';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { TestWindow } from '../testing/test-window.ts';
import { UpdateInstaller } from './update-installer.ts';
import { UpdateSession } from './update-session.ts';
import { resolveUpdateTarget } from './update-target.ts';
import { UpdateWindow } from './update-window.ts';
import { Updater } from './updater.ts';

// `setUp` installs fake timers; the tests with sockets need the real ones back.
afterEach(() => void vi.useRealTimers());

/**
 * Only the client, the session and the host's windows are replaced; the updater and its update
 * window are the real classes. Time is faked first, so that timers started later obey the test.
 */
function setUp({ hasMainWindow = true } = {}) {
  vi.useFakeTimers();
  const events = new EventEmitter();
  // One entry for each download started: the length counts the starts, and the last entry is the
  // current one.
  const downloads: { signal: AbortSignal; fail(error: Error): void }[] = [];
  const check = vi.fn<UpdateClient['check']>(async () => null);
  const download = (signal: AbortSignal) =>
    new Promise<void>((_, reject) => {
      // A failure arrives twice, as an event and as a rejection, and the updater must treat the
      // two as one.
      const fail = (error: Error) => {
        events.emit('error', error);
        reject(error);
      };
      // An abort takes the same route with an error that only its name marks as a cancellation.
      // The promise never resolves, so a download runs until it fails or is aborted.
      signal.onabort = () => fail(Object.assign(new Error(), { name: 'CancellationError' }));
      downloads.push({ signal, fail });
    });
  const window = new TestWindow();
  // Each opening returns the same window, so `shown` can read all that was sent.
  const open = vi.fn(() => window);
  const session = { switchToDirectConnections: vi.fn(async () => {}) };
  const bringForward = vi.fn();
  const sent: [string, unknown][] = [];
  const updater = new Updater({
    client: { on: events.on.bind(events), check, download } as unknown as UpdateClient,
    session,
    updateWindow: new UpdateWindow({ open }, { onMessage: () => () => {} }, '1.0.0'),
    mainWindow: { current: hasMainWindow ? new TestWindow() : null, bringForward },
    pages: { sendToMainWindow: (action, params) => void sent.push([action, params]) },
    currentVersion: '1.0.0',
    log: hostLogger,
  });
  return {
    ...{ updater, events, downloads, check, open, session, bringForward },
    // With a total of 100, the transferred amount is also the percentage.
    progress: (transferred: number) =>
      events.emit('download-progress', { percent: transferred, transferred, total: 100 }),
    // Leaves out the progress messages, so that the tests can compare the whole remaining list.
    told: () => sent.filter(([action]) => action !== 'updater:download-progress'),
    shown: () => window.page.sent.at(-1)?.data,
  };
}

it('pauses a stalled download once, without an error', async () => {
  const { updater, downloads, progress, told } = setUp();
  updater.downloadUpdate();
  progress(1);
  await vi.advanceTimersByTimeAsync(14_000);
  progress(2);
  // Checks run every 5 s from the first progress. The last progress came at 14 s, so the checks at
  // 15, 20 and 25 s see 1, 6 and 11 s of silence, and the clock stops at 29 s without a report.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(told()).toEqual([]);
  // The check at 30 s sees 16 s, above the limit of 15. Later checks in this minute must add no
  // second message.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told()).toEqual([['updater:download-paused', { reason: 'stall-16s' }]]);
  expect(downloads[0]?.signal.aborted).toBe(true);
});

it.each(['cancelled', 'being unpacked'])('reports no stall of a download that is %s', async (state) => {
  const { updater, progress, told } = setUp();
  updater.downloadUpdate();
  progress(1);
  if (state === 'cancelled') updater.cancelUpdate();
  // Progress that arrives after the cancel must not start the watch again. In the other case, 100
  // means that all is received, and the silence after it is no stall.
  progress(state === 'cancelled' ? 2 : 100);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told()).toEqual([]);
});

it('drops a failing proxy once, and joins restarts that overlap', async () => {
  const { updater, downloads, session, told } = setUp();
  updater.downloadUpdate();
  await Promise.all([updater.restartDownload('renderer'), updater.restartDownload('renderer')]);
  // Two restarts at once make one new download: the first is aborted and the second runs.
  expect(downloads.map(({ signal }) => signal.aborted)).toEqual([true, false]);

  for (const _ of [1, 2]) {
    downloads.at(-1)?.fail(new Error('ERR_PROXY_CONNECTION_FAILED'));
    // Advancing by nothing still lets pending promises settle, so the next round fails the newly
    // started download.
    await vi.advanceTimersByTimeAsync(0);
  }
  // The first failure switches to direct connections and starts the third download. The second
  // failure switches nothing and starts nothing.
  expect([downloads.length, session.switchToDirectConnections.mock.calls.length]).toEqual([3, 1]);
  // Only the second failure is reported, as a pause.
  expect(told()).toEqual([['updater:download-paused', { reason: 'network-error: ERR_PROXY_CONNECTION_FAILED' }]]);
});

it('keeps the error of an automatic check to the log, and shows the next one', async () => {
  const { updater, events, open, told, shown } = setUp();
  await updater.checkForUpdate(false);
  // This error uses up the silence that the automatic check granted; the same error below is
  // shown.
  events.emit('error', new Error('ECONNRESET'));
  expect([told(), open.mock.calls]).toEqual([[], []]);
  events.emit('error', new Error('ECONNRESET'));
  expect(told()).toEqual([['updater:error', { message: 'ECONNRESET' }]]);
  expect(shown()).toMatchObject({ type: 'error', error: 'ECONNRESET' });
});

it("leaves the menu's check to the main window, or shows it in the update window", async () => {
  const withMain = setUp();
  await withMain.updater.checkForUpdatesFromMenu();
  // The main window is only told to check, so the client has not been asked yet.
  expect([withMain.told(), withMain.check.mock.calls]).toEqual([[['updater:menu-check', {}]], []]);

  const { updater, check, open, shown, bringForward } = setUp({ hasMainWindow: false });
  // Two menu clicks that overlap must share one check and one window.
  await Promise.all([updater.checkForUpdatesFromMenu(), updater.checkForUpdatesFromMenu()]);
  expect([check.mock.calls.length, open.mock.calls.length]).toEqual([1, 1]);
  expect(shown()).toMatchObject({ type: 'not-available', currentVersion: '1.0.0' });
  // From here on the client finds a version, and the main window must come forward. The earlier
  // check without a result must not have done so, hence exactly one call.
  check.mockResolvedValue({ version: '2.0.0' });
  await updater.checkForUpdatesFromMenu();
  expect(bringForward).toHaveBeenCalledOnce();
});

it('distinguishes an unreachable proxy from an unreachable server', async () => {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  // The port was free a moment ago and its server is closed next, so connecting to it is refused.
  const closed = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await once(server.close(), 'close');
  const session = new UpdateSession({
    httpProxy: closed,
    httpsProxy: closed,
    noProxy: 'other.test',
    proxyTunnel: false,
  });
  // The generator sends nothing until its first `next`, which this calls.
  const read = (url: string) => session.get(url, new AbortController().signal)[Symbol.asyncIterator]().next();

  // Both schemes are tried, since the session takes a separate proxy address for each.
  for (const address of ['https://feed.test/', 'http://feed.test/']) {
    await expect(read(address), address).rejects.toThrow('ERR_PROXY_CONNECTION_FAILED');
  }
  await session.switchToDirectConnections();
  // The same refused address is now the server itself, so the message must carry no proxy code.
  await expect(read(closed)).rejects.toThrow(/^connect ECONNREFUSED/);
});

it('follows a redirect of a plain address through a proxy that refuses tunnels', async () => {
  const proxy = createHttpServer((request, response) => {
    if (request.url === 'http://feed.test/new') response.end('release');
    else response.writeHead(302, { Location: '/new' }).end();
  });
  // Answers each attempt to open a tunnel with 403, so the test fails if plain addresses are
  // tunnelled.
  proxy.on('connect', (_, socket) => socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')).listen(0, '127.0.0.1');
  // `close` alone would wait for connections that are kept alive.
  onTestFinished(() => proxy.close().closeAllConnections());
  await once(proxy, 'listening');
  const http_proxy = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const session = new UpdateSession(proxySettingsOf({ http_proxy }, () => {}));

  let received = '';
  for await (const chunk of session.get('http://feed.test/old', new AbortController().signal)) {
    received += Buffer.from(chunk).toString();
  }
  expect(received).toBe('release');
});

it('has a feed for supported machines only', () => {
  expect(resolveUpdateTarget('win32', 'arm64').releasePath).toBe('release/win/arm64');
  // The system is supported here and the processor is not; the next line has it the other way
  // round.
  expect(() => resolveUpdateTarget('linux', 'ia32')).toThrow('Unsupported update architecture: linux/ia32');
  expect(() => resolveUpdateTarget('aix', 'x64')).toThrow('Unsupported update platform: aix/x64');
});

it('stops no service for an update before the user has agreed to interrupt the running tasks', async () => {
  const cleanup = { run: vi.fn(async () => {}) };
  const confirmLeaving = vi.fn(async () => false);
  // `on` does nothing but must exist, because the installer's constructor subscribes to an event.
  const client = { on() {}, hasDownloadedUpdate: () => true, quitAndInstall: vi.fn() };
  const installer = new UpdateInstaller({
    client: client as unknown as UpdateClient,
    cleanup,
    closePolicy: { confirmLeaving },
    pages: { broadcastToWindows() {} },
    currentVersion: '1.0.0',
    log: hostLogger,
  });
  expect(await installer.requestUpdateInstall('test')).toEqual({ code: INSTALL_DECLINED });
  // After the refusal, no request is visible to the quit handlers and no clean-up has run.
  expect([installer.request, cleanup.run.mock.calls]).toEqual([null, []]);
  // The same installer must accept a new request, so a refusal does not stick.
  confirmLeaving.mockResolvedValue(true);
  expect(await installer.requestUpdateInstall('test')).toEqual({ code: 0 });
  expect(client.quitAndInstall).toHaveBeenCalledOnce();
});
