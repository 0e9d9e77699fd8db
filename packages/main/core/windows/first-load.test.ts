/*
 * Plays three bad endings of a first page load against a fake clock and checks that the callback
 * runs exactly once in each.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { TestWindow } from '../testing/test-window.ts';
import { afterFirstLoadAttempt } from './first-load.ts';

test.each<[string, (page: TestWindow['page']) => void]>([
  ['fails to load', (page) => page.tell('load-failed', { code: -6, description: '', url: '' })],
  ['crashes', (page) => page.tell('process-gone', { reason: 'crashed', exitCode: 1, url: '' })],
  ['hangs', () => vi.runAllTimers()],
])('start-up continues once when the first page %s', (_, happen) => {
  // The clock is faked before the timeout is set; otherwise the hanging case would last ten real
  // seconds.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { page } = new TestWindow();
  const run = vi.fn();
  afterFirstLoadAttempt(page, run);
  expect(run).not.toHaveBeenCalled();
  happen(page);
  expect(run).toHaveBeenCalledOnce();
  // A late load and any leftover timer find nothing to call, because the first outcome cleared the
  // timer and removed the subscriptions.
  page.tell('load-finished', { url: '' });
  vi.runAllTimers();
  expect(run).toHaveBeenCalledOnce();
});
