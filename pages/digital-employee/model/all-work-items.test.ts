/*
 * Runs `pollAllWorkItems` on fake timers against a host whose answers are swapped between passes,
 * and compares everything it reported with the expected passes.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { pollAllWorkItems } from './all-work-items.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a slow answer counts unless a newer one came first, and none counts after the end', async () => {
  const late = lateAnswer();
  const listOf = (...createdAt: string[]) => success({ items: createdAt.map((time) => ({ createdAt: time })) });
  let answers: Record<string, unknown> = { a: late.handler(), b: listOf('1') };
  installTestHost({
    'digitalEmployee:listWorkItems': (params) => answers[(params as { workspaceId: string }).workspaceId],
  });
  const passes: unknown[] = [];
  const stop = pollAllWorkItems(['a', 'b'], ({ items, incomplete }) =>
    passes.push([incomplete, ...items.map(({ workspaceId, createdAt }) => workspaceId + createdAt)]),
  );

  // The second pass finishes first, so the "9" that arrives afterwards for the first pass is
  // dropped.
  answers = { a: listOf('2', '4'), b: listOf('3') };
  await vi.advanceTimersByTimeAsync(5000);
  late.give(listOf('9'));
  answers = { a: failure('Busy'), b: listOf('3') };
  await vi.advanceTimersByTimeAsync(5000);
  const slow = lateAnswer();
  answers = { a: slow.handler(), b: listOf('3') };
  await vi.advanceTimersByTimeAsync(5000);
  // The fifth pass never gets its answer for "a". The fourth is therefore still the newest to
  // finish, and its late "5" is reported.
  answers = { a: lateAnswer().handler() };
  await vi.advanceTimersByTimeAsync(5000);
  slow.give(listOf('5'));
  await vi.advanceTimersByTimeAsync(1);
  // These would show up as a further pass if the timer survived `stop`.
  answers = { a: listOf('6'), b: listOf('6') };
  stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(passes).toEqual([
    [false, 'a4', 'b3', 'a2'],
    [true, 'b3'],
    [false, 'a5', 'b3'],
  ]);
});
