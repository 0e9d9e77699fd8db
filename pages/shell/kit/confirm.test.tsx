/*
 * Mounts `useConfirm` inside the kit's provider and presses the buttons of the question it opens,
 * to check when the question closes and when `onCancel` runs.
 */
import { act, cleanup, renderHook, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { useConfirm } from './confirm.tsx';
import { KitProvider } from './kit-provider.tsx';

afterEach(cleanup);

test('a question stays open after a failure, reports a "no", and uses nothing that the kit warns about', async () => {
  const complaints = vi.spyOn(console, 'error');
  // False counts as a failure in `run`: the question stays open and its cancel button works again.
  const onConfirm = vi.fn(async () => false);
  const onCancel = vi.fn();
  const { result } = renderHook(useConfirm, { wrapper: KitProvider });
  act(() => result.current({ danger: true, title: 'Remove?', cancelText: 'Keep', onConfirm, onCancel }));
  await userEvent.click(await screen.findByRole('button', { name: '确认' }));
  expect(onConfirm).toHaveBeenCalledOnce();

  await userEvent.click(screen.getByRole('button', { name: 'Keep' }));
  await waitFor(() => expect(onCancel).toHaveBeenCalledOnce());
  expect(complaints.mock.calls).toEqual([]);
});

test('a confirmed action cannot be cancelled, but the question of one that does not end can be closed', async () => {
  // Only the timeouts are faked, and they also advance with real time, so that waiting for
  // elements does not hang.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const onCancel = vi.fn();
  const { result } = renderHook(useConfirm, { wrapper: KitProvider });
  // This promise never settles, so `isRunning` stays true to the end of the test.
  act(() => result.current({ title: 'Remove?', onConfirm: () => new Promise(() => {}), onCancel }));
  await userEvent.click(await screen.findByRole('button', { name: '确认' }));
  expect(screen.getByRole('button', { name: '取消' })).toHaveProperty('disabled', true);
  await userEvent.keyboard('{Escape}');
  // Escape has no effect while the action runs, and 5 of the 10 seconds are not enough to offer
  // closing.
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(screen.queryByRole('dialog')).not.toBeNull();

  // The second 5 seconds reach `CLOSABLE_AFTER_MS`, and the disabled cancel button becomes an
  // enabled close button.
  await act(() => vi.advanceTimersByTimeAsync(5000));
  await userEvent.click(screen.getByRole('button', { name: '关闭' }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  // Closing now is no cancellation, because `running` has set the dialog's `onCancel` to
  // undefined.
  expect(onCancel).not.toHaveBeenCalled();
});
