/*
 * Checks that an error thrown while the tray is created stays inside createTray and reaches the
 * log as a warning that contains the error's message.
 */
import { expect, test, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { createTray } from './tray.ts';

test('a shell without a tray costs a log line, not an error dialog', () => {
  const windows = {
    createTray() {
      throw new Error('no tray');
    },
  };
  const log = { ...hostLogger, warn: vi.fn() };
  createTray(
    { paths: { app: '/app' }, windows } as never,
    { bringForward: vi.fn() },
    { quitWithConfirmation: vi.fn() },
    log,
  );
  expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('no tray'));
});
