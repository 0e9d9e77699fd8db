/*
 * Crashes a test page under a fake clock and counts how often recoverPage reloads it. The crash
 * helper sends the event and then moves time on, by default just far enough for the delayed reload
 * to run. The fake clock also drives Date.now, on which the crash period depends.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { TestWindow } from '../testing/test-window.ts';
import { recoverPage } from './page-recovery.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function setUp() {
  const window = new TestWindow();
  const state = { quitting: false };
  recoverPage(window, () => state.quitting, hostLogger);
  const crash = async (reason = 'crashed', waitMs = 300) => {
    window.page.tell('process-gone', { reason, exitCode: 5, url: window.page.url });
    await vi.advanceTimersByTimeAsync(waitMs);
  };
  return { window, state, crash };
}

test('a page that keeps crashing while it loads is left alone after two reloads, for half a minute', async () => {
  const { window, crash } = setUp();
  for (let crashes = 0; crashes < 4; crashes += 1) await crash();
  expect(window.page.reloads).toBe(2);
  // The crashes came at 0, 300, 600 and 900 ms, so the next one comes at 31,200 ms, past the
  // period that began at 0.
  await vi.advanceTimersByTimeAsync(30_000);
  await crash();
  expect(window.page.reloads).toBe(3);
});

test('a page that crashes after it has loaded is always reloaded', async () => {
  const { window, crash } = setUp();
  for (let crashes = 0; crashes < 4; crashes += 1) {
    await crash();
    // The finished load clears the count, so each crash is treated as the first.
    window.page.tell('load-finished', { url: window.page.url });
  }
  expect(window.page.reloads).toBe(4);
});

test('several crashes in quick succession cause one reload', async () => {
  const { window, crash } = setUp();
  // At 100 ms the reload is still waiting; the second crash cancels it and starts a new delay.
  await crash('crashed', 100);
  await crash();
  expect(window.page.reloads).toBe(1);
});

test('nothing is reloaded after a clean end, while quitting or without a window', async () => {
  const { window, state, crash } = setUp();
  await crash('clean-exit');
  await crash('crashed', 100);
  state.quitting = true;
  // The delay runs out while quitting, which shows that the check is repeated when the reload is
  // due, not only at the crash.
  await vi.advanceTimersByTimeAsync(300);
  state.quitting = false;
  window.destroyed = true;
  await crash();
  expect(window.page.reloads).toBe(0);
});
