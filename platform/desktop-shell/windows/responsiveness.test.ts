/*
 * Runs `watchResponsiveness` on fake timers, with a probe that the test answers by hand.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { watchResponsiveness } from './responsiveness.ts';

afterEach(() => void vi.useRealTimers());

test('a page that hangs is reported once, and again when it answers; one that waits for the user is not', async () => {
  vi.useFakeTimers();
  let answer = () => {};
  let blocked = true;
  const tell = vi.fn();
  const probe = () => new Promise<void>((resolve) => (answer = resolve));
  const stop = watchResponsiveness(probe, { hasDocument: () => true, isBlocked: () => blocked }, tell);

  await vi.advanceTimersByTimeAsync(60_000);
  expect(tell).not.toHaveBeenCalled();
  blocked = false;
  // Ticks come every 10 seconds: the first sends the probe, the second reports false, the other
  // four find it overdue and stay silent.
  await vi.advanceTimersByTimeAsync(60_000);
  answer();
  await vi.advanceTimersByTimeAsync(0);
  expect(tell.mock.calls).toEqual([[false], [true]]);
  stop();
});
