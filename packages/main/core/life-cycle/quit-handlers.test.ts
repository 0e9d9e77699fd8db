import { EventEmitter } from 'node:events';
import type { DesktopShell } from '@velmor/desktop-shell';
import { expect, test, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { preventable } from '../testing/test-window.ts';
import { ProcessLifecycleCleanup } from './process-lifecycle-cleanup.ts';
import { QuitHandlers } from './quit-handlers.ts';

function setUp() {
  const events = new EventEmitter();
  const exit = vi.fn();
  const cleanup = new ProcessLifecycleCleanup(hostLogger);
  const closeLog = vi.fn();
  // The shell's part in quitting: it asks, and ends the process.
  const shell = { version: '1.2.3', on: events.on.bind(events), exit } as unknown as DesktopShell;
  const handlers = new QuitHandlers(shell, cleanup, hostLogger, closeLog);
  handlers.install(new EventEmitter());
  const isHeldBack = () => {
    const event = preventable();
    events.emit('quit-requested', event);
    return event.defaultPrevented;
  };
  return { handlers, cleanup, exit, closeLog, isHeldBack };
}

test('the first quit waits for the clean-up, a second one does not', async () => {
  const { handlers, cleanup, exit, closeLog, isHeldBack } = setUp();
  let finishStop = () => {};
  const stopped = new Promise<void>((resolve) => {
    finishStop = resolve;
  });
  cleanup.addServiceStop('service.stop', () => stopped);

  expect(isHeldBack()).toBe(true);
  expect([handlers.isQuitting(), handlers.isEndingForGood()]).toEqual([true, true]);
  expect(isHeldBack()).toBe(false);
  expect(exit).not.toHaveBeenCalled();

  finishStop();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0));
  expect(closeLog).toHaveBeenCalledTimes(1);
});

test('the quit of an update passes, since its installation has cleaned up already', () => {
  const { handlers, isHeldBack } = setUp();
  const request = {
    source: 'update window',
    requestedAt: '2026-01-01T00:00:00Z',
    phase: 'preparing' as const,
    cleanupComplete: false,
  };
  handlers.setInstallRequestSource(() => request);
  request.cleanupComplete = true;
  expect(isHeldBack()).toBe(false);
  // The updated program opens by itself, so no start may wait to take its place.
  expect([handlers.isQuitting(), handlers.isEndingForGood()]).toEqual([true, false]);
});

test('a log that does not close cannot keep the program alive', async () => {
  const { exit, closeLog, isHeldBack } = setUp();
  closeLog.mockImplementation(() => {
    throw new Error('disk full');
  });
  isHeldBack();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0));
});
