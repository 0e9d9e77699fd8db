/*
 * Drives the update store with a test host, an event hub and fake timers. The tests play the
 * host's part by emitting "updater:" messages, then compare the state, the requests the host got
 * and the toasts. All kinds of toast land in one array, so an exact match also shows that no other
 * toast appeared.
 */
import { INSTALL_DECLINED } from '@velmor/shared/actions/updater';
import { afterEach, expect, it, vi } from 'vitest';
import { EventHub, type PageEvents } from '../../shell/host/event-hub.ts';
import { failure, installTestHost, success } from '../../shell/testing/test-host.ts';
import { formatByteSize } from './updater-byte-size.ts';
import { UpdaterStore } from './updater-store.ts';

afterEach(() => void vi.useRealTimers());

const FOUND = { version: '2.0.0' };

/**
 * A test's own handlers come last and replace the defaults of the same name.
 */
function setUp(handlers: Parameters<typeof installTestHost>[0] = {}) {
  vi.useFakeTimers();
  const host = installTestHost({
    getAppVersion: () => success({ version: '1.0.0' }),
    checkForUpdate: () => success(),
    downloadUpdate: () => success(),
    restartUpdate: () => success(),
    ...handlers,
  });
  const hub = new EventHub<PageEvents>();
  const toasts: string[] = [];
  const show = (text: string) => void toasts.push(text);
  const store = new UpdaterStore(hub, {
    info: show,
    success: show,
    error: show,
    inSlot: (_slot, _type, text) => show(text),
  });
  store.initUpdaterEvents();
  // The second call must do nothing. With doubled listeners each menu check would run twice and
  // add toasts.
  store.initUpdaterEvents();
  return { host, hub, store, toasts };
}

it('checks once and silently after the start, and only offers what it finds', async () => {
  const { host, hub, store, toasts } = setUp();
  await vi.advanceTimersByTimeAsync(2000);
  expect(host.got('checkForUpdate')).toEqual([{ manual: false }]);
  // Ends the startup check without a toast.
  await hub.emit('updater:update-not-available', FOUND);
  await hub.emit('updater:menu-check', {});
  // Meets the check that the line before began, so it only asks for patience.
  await hub.emit('updater:menu-check', {});
  await hub.emit('updater:update-not-available', FOUND);
  expect(toasts).toEqual(['正在检查更新，请稍候…', '已是最新版本']);

  // No check is open now, so the update is offered and not downloaded.
  await hub.emit('updater:update-available', FOUND);
  expect(store.getState()).toMatchObject({ currentVersion: '1.0.0', showStartupConfirm: true });
  expect(host.got('downloadUpdate')).toEqual([]);
});

it('downloads what a manual check finds, and no timer of a check disturbs the download', async () => {
  const { host, hub, store, toasts } = setUp();
  await store.checkForUpdate();
  await hub.emit('updater:update-available', FOUND);
  // Long enough for the startup delay and the manual check's limit to pass. Neither may touch the
  // running download.
  await vi.advanceTimersByTimeAsync(60_000);
  await store.checkForUpdate();
  expect(toasts).toEqual(['正在下载更新 0%']);
  expect([host.got('checkForUpdate').length, host.got('downloadUpdate').length]).toEqual([1, 1]);

  // Sends nothing, as the download is not paused yet. Only the call after the pause reaches the
  // host.
  store.resumeIfPaused();
  await hub.emit('updater:download-paused', { reason: 'stall-16s' });
  store.resumeIfPaused();
  expect(host.got('restartUpdate')).toHaveLength(1);
});

it('keeps showing the download when the check at the start finds the same update after a manual one', async () => {
  const { hub, store } = setUp();
  await vi.advanceTimersByTimeAsync(2000);
  // Replaces the startup check, which still waits for its result.
  await store.checkForUpdate();
  await hub.emit('updater:update-available', FOUND);
  // The first message used up the manual check, so this one counts as unrequested and must not
  // bring back the question.
  await hub.emit('updater:update-available', FOUND);
  expect(store.getState()).toMatchObject({ status: 'downloading', showStartupConfirm: false });
});

it('cancels a manual check that gets no result', async () => {
  const { store } = setUp();
  await store.checkForUpdate();
  expect(store.getState().status).toBe('checking');
  // The startup check falls due meanwhile, but gives way to the open manual one.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(store.getState().status).toBe('idle');
});

it.each([
  ['is refused', () => failure('No')],
  ['throws', () => Promise.reject(new Error('No'))],
])('offers another try when the request to download or install %s', async (_, answer) => {
  const { store, toasts } = setUp({ downloadUpdate: answer, installUpdate: answer });
  // A failed download only sets `paused`, without a toast. The single "No" comes from the
  // installation.
  await store.confirmStartupUpdate();
  await store.installUpdate();
  expect(store.getState()).toMatchObject({ showProgressBar: true, paused: true, installing: false });
  expect(toasts).toEqual(['No']);
});

it('offers the installation again, without an error, when the user would rather finish the running tasks', async () => {
  // This code is no success, yet it only resets `installing`.
  const { store, toasts } = setUp({ installUpdate: () => ({ code: INSTALL_DECLINED }) });
  await store.installUpdate();
  expect([store.getState().installing, toasts]).toEqual([false, []]);
});

it('writes sizes with at most two decimals', () => {
  // One byte below 1 GB is still counted in MB, and rounding to two decimals turns it into 1024.
  const sizes = [undefined, 1023, 1024, 1536, 1024 ** 3 - 1, 1024 ** 4];
  expect(sizes.map(formatByteSize)).toEqual(['0 B', '1023 B', '1 KB', '1.5 KB', '1024 MB', '1024 GB']);
});
