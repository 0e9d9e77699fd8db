/*
 * Takes one hook through its whole life with fake timers and a mocked client that names its
 * sessions s1, s2 and so on. Each step builds on the state that the one before it left.
 */
import { act, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand';
import { HaldenContext, type HaldenValue } from '../../shell/state/halden-context.ts';
import { useFileSession } from './use-file-session.ts';

/**
 * Must match the hook's own interval, as one `pass` stands for one renewal.
 */
const RENEWAL_MS = 600_000;

test('a file session is renewed, replaced when that fails, and closed with the panel', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let made = 0;
  const client = {
    createFileSession: vi.fn(async () => ({ session: { id: `s${++made}` } })),
    renewFileSession: vi.fn().mockResolvedValueOnce({}).mockRejectedValue(new Error('expired')),
    closeFileSession: vi.fn(),
  };
  const store = createStore(() => ({ client, selectedWsId: 'w' }) as unknown as HaldenValue);
  const wrapper = ({ children }: { children: ReactNode }) => <HaldenContext value={store}>{children}</HaldenContext>;
  const { result, rerender } = renderHook(useFileSession, { initialProps: true, wrapper });
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

  await pass(RENEWAL_MS);
  // The mock lets the first renewal succeed, so s1 stays.
  expect([result.current.sessionId, client.renewFileSession.mock.calls]).toEqual(['s1', [['s1', 1800]]]);
  await pass(RENEWAL_MS);
  // The second renewal is rejected, which makes the hook close s1 and create s2.
  expect(result.current).toMatchObject({ sessionId: 's2', ready: true });

  rerender(false);
  await pass(RENEWAL_MS);
  expect(client.closeFileSession.mock.calls).toEqual([['s1'], ['s2']]);
  // Still two after another interval, so disabling has stopped the timer.
  expect(client.renewFileSession).toHaveBeenCalledTimes(2);

  client.createFileSession.mockRejectedValue(new Error('refused'));
  rerender(true);
  await pass(0);
  expect(result.current).toMatchObject({ sessionId: null, error: 'refused' });
});
