/*
 * Checks, with a real KitProvider and a test host, when a form with typed text holds back
 * `leaveTypedForms`, and which unsaved states the host is told meanwhile.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { Activity } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { installTestHost } from '../testing/test-host.ts';
import { KitProvider } from './kit-provider.tsx';
import { leaveTypedForms, useTypedInput } from './typed-input.ts';

afterEach(cleanup);

function Form({ stored }: { stored?: boolean }) {
  const { onInput } = useTypedInput({ stored });
  return <input onInput={onInput} />;
}

const show = (stored = false) => (
  <KitProvider>
    <Form stored={stored} />
  </KitProvider>
);

test('what replaces a form with unsaved text asks first, once, and the host knows of the text', async () => {
  const host = installTestHost();
  const next = vi.fn();
  // Lists every state sent so far in order, so the expectations also catch a message that is
  // repeated or comes too early.
  const told = () => host.got('window:setUnsavedInput').map((params) => Object(params).unsaved);
  const { rerender } = render(show());
  leaveTypedForms(next);
  expect(next).toHaveBeenCalledOnce();

  fireEvent.input(screen.getByRole('textbox'));
  // The second call comes while the first question is open. It gets null instead of an answer and
  // drops its `next`, so one dialog appears and `next` stays at one call.
  leaveTypedForms(next);
  leaveTypedForms(next);
  await userEvent.click(await screen.findByRole('button', { name: '继续填写' }));
  expect([next.mock.calls.length, told()]).toEqual([1, [true]]);
  leaveTypedForms(next);
  await userEvent.click(await screen.findByRole('button', { name: '放弃' }));
  expect(next).toHaveBeenCalledTimes(2);
  await waitFor(() => expect(told()).toEqual([true, false]));

  fireEvent.input(screen.getByRole('textbox'));
  expect(told()).toEqual([true, false, true]);
  // The text still counts as typed, but once stored it is no longer at risk: the form leaves the
  // list, the host is told false, and `next` runs without a question.
  rerender(show(true));
  leaveTypedForms(next);
  expect([next.mock.calls.length, told()]).toEqual([3, [true, false, true, false]]);
});

test('the host counts a form with unsaved text while it is hidden, until it is removed', async () => {
  const host = installTestHost();
  const told = () => host.got('window:setUnsavedInput').map((params) => Object(params).unsaved);
  const { rerender } = render(<Activity mode="visible">{show()}</Activity>);
  fireEvent.input(screen.getByRole('textbox'));
  // Hiding ends ordinary effects but not insertion effects, so the form stays registered and no
  // false is sent until the tree is removed.
  rerender(<Activity mode="hidden">{show()}</Activity>);
  expect(told()).toEqual([true]);
  rerender(<p />);
  expect(told()).toEqual([true, false]);
});
