/*
 * Checks the order and the shape of message ids, with Date as the one faked clock.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { newMessageId } from './message-id.ts';

test('ids sort in the order in which they were made, within one millisecond and when the clock goes back', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_750_000_000_000 });
  onTestFinished(() => void vi.useRealTimers());
  const ids = Array.from({ length: 50 }, newMessageId);
  // Ten million seconds earlier, so only `counter + 1` can keep this id last.
  vi.setSystemTime(1_740_000_000_000);
  ids.push(newMessageId());

  expect(ids.toSorted()).toEqual(ids);
  for (const id of ids) expect(id).toMatch(/^msg_[\da-f]{26}$/);
});
