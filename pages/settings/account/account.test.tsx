/*
 * Tests the cached balance and the feedback form against a fake host. Late answers let a test look
 * at the state before the reply, and the toasts show what the user is told.
 */
import { act, cleanup, render, renderHook, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { FeedbackForm } from './feedback-form.tsx';
import { useBalance } from './use-balance.ts';

/**
 * Has to be the key under which useBalance stores its copy.
 */
const CACHE = 'velmor:plexa-balance';
const CACHED = '{"availableBalance":5}';

beforeEach(() => localStorage.clear());
afterEach(cleanup);

// After a failed reply the old amount is dropped from the screen and from the storage, and no
// toast appears.
it.each([
  ['replaces', success({ availableBalance: 7 }), { availableBalance: 7 }],
  ['removes', failure('down'), null],
])('shows the cached balance until the reply %s it', async (_name, reply, balance) => {
  localStorage.setItem(CACHE, CACHED);
  const late = lateAnswer();
  installTestHost({ 'plexa:balance': late.handler });
  const { result } = renderHook(() => useBalance(true));
  expect(result.current).toEqual({ balance: { availableBalance: 5 }, loading: true });
  late.give(reply);
  await waitFor(() => expect(result.current).toEqual({ balance, loading: false }));
  expect(localStorage.getItem(CACHE)).toBe(balance && JSON.stringify(balance));
  expect(toasts()).toEqual([]);
});

// The first cache is not valid JSON. The second one parses, but its amount is a string, so it
// counts as no balance too.
it.each(['{', '{"availableBalance":"5"}'])('ignores the cache %s, and a reply after closing', async (cached) => {
  localStorage.setItem(CACHE, cached);
  const late = lateAnswer();
  installTestHost({ 'plexa:balance': late.handler });
  const { result, rerender } = renderHook(useBalance, { initialProps: true });
  // Closes before the reply comes, which must then reach neither the result nor the storage.
  rerender(false);
  await act(async () => late.give(success({ availableBalance: 7 })));
  expect([result.current.balance, localStorage.getItem(CACHE)]).toEqual([null, cached]);
});

it('keeps the text of a report until it has been sent, and also sends a report without text', async () => {
  // Taken one per submit: a refusal within a successful reply, a success, and a reply without
  // data, which is reported as an error.
  const replies = [success({ success: false, error: 'Too large' }), success({ success: true }), success()];
  const host = installTestHost({ 'feedback:submit': () => replies.shift() });
  stubResizeObserver();
  render(<Feedback />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox');
  const submit = () => userEvent.click(screen.getByRole('button', { name: '提交' }));

  await submit();
  expect([toasts(), field.value]).toEqual([['Too large'], 'It hangs']);
  await submit();
  expect(field.value).toBe('');
  await submit();
  expect(toasts()).toContain('返回数据为空');
  // The refused text is sent again unchanged. An empty field leaves `content` out.
  expect(host.got('feedback:submit')).toEqual([{ content: 'It hangs' }, { content: 'It hangs' }, {}]);
});

/**
 * Holds the draft outside the form, as the form expects of its parent.
 */
function Feedback() {
  const [text, setText] = useState('It hangs');
  const [submitting, setSubmitting] = useState(false);
  return <FeedbackForm {...{ text, setText, submitting, setSubmitting }} />;
}
