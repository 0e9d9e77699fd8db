/*
 * Checks the delay of a search and the dropping of outdated answers in useSkillMarket, using fake
 * timers and a host whose first answer is held back.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { useSkillMarket } from './use-skill-market.ts';

test('asks once for a text that has rested, within its group, and drops the answer to an earlier search', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const slow = lateAnswer();
  // The first load gets the held answer, the second gets "found".
  const answers = [slow.handler, () => success([{ slug: 'found' }])];
  const host = installTestHost({ getSkillMarketList: () => answers.shift()?.() });
  const { result } = renderHook(() => useSkillMarket('digital-employee', undefined));
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

  // Each text comes 299 ms after the last, one short of the delay, so "f" and "fo" are never
  // requested. The first wait also lets the undelayed initial load go out.
  for (const text of ['f', 'fo', 'fou']) {
    await pass(299);
    act(() => result.current.search(text));
  }
  await pass(300);
  slow.give(success([{ slug: 'stale' }]));
  await pass(0);

  const filter = { limit: 20, labels: [], group: 'digital-employee' };
  expect(host.got('getSkillMarketList')).toEqual([filter, { ...filter, q: 'fou' }]);
  expect(result.current).toMatchObject({ loading: false, skills: [{ key: 'found' }] });
});
