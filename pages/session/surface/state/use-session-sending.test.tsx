import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { installTestHost, lateAnswer } from '../../../shell/testing/test-host.ts';
import type { SessionStatus } from '../../model/runtime/message-model.ts';
import { EMPTY_STATE } from '../../model/runtime/runtime-state.ts';
import type { SessionRuntimeResult } from '../../runtime/use-session-runtime.ts';
import type { PromptSetup } from './use-prompt-setup.ts';
import type { Selection } from './use-selection.ts';
import { useSessionSending } from './use-session-sending.ts';

const text = (words: string) => [{ type: 'text' as const, text: words }];

test('a prompt that is submitted while a queued one is being prepared follows it', async () => {
  installTestHost();
  const picture = lateAnswer();
  const sent = vi.fn(async (_body: unknown) => {});
  const buildPrompt = vi.fn(async (parts: unknown) => parts).mockImplementationOnce(picture.handler);
  // What the hook reads of them.
  const selection = { sessionId: 'ses', client: {}, isCurrent: () => true } as unknown as Selection;
  const setup = { models: { replaced: null }, buildPrompt, recordUsedFiles() {} } as unknown as PromptSetup;
  const runtime = { ...EMPTY_STATE, session: { id: 'ses' }, workItemRead: true, holdSession: () => sent };
  const { result, rerender } = renderHook(
    (status: SessionStatus) =>
      useSessionSending(selection, { ...runtime, status } as unknown as SessionRuntimeResult, setup, {
        noteSend() {},
        noteFailedSend() {},
      }),
    { initialProps: { type: 'busy' } },
  );
  act(() => result.current.enqueue(text('With a picture')));
  rerender({ type: 'idle' });
  expect(buildPrompt).toHaveBeenCalledOnce();

  expect(await act(() => result.current.submit(text('Then this')))).toBe(true);
  expect(result.current.queueListProps.items).toMatchObject([{ text: 'Then this' }]);
  await act(async () => picture.give(text('With a picture')));
  rerender({ type: 'busy' });
  await act(async () => rerender({ type: 'idle' }));
  expect(sent.mock.calls.flat()).toEqual([text('With a picture'), text('Then this')]);
});

test('after a failed run, a newly picked model is also for the prompts that wait', async () => {
  installTestHost();
  const buildPrompt = vi.fn(async (parts: unknown, _session: unknown, _choices: unknown) => parts);
  const selection = { sessionId: 'ses', client: {}, isCurrent: () => true } as unknown as Selection;
  const choices = { agent: 'planner', model: { provider: 'a', model: 'failing' } };
  const models = { replaced: null, isGone: () => false };
  const setup = { models, choices, buildPrompt, recordUsedFiles() {} } as unknown as PromptSetup;
  const runtime = { ...EMPTY_STATE, session: { id: 'ses', outcome: 'failed' }, workItemRead: true };
  const { result, rerender } = renderHook(
    (status: SessionStatus) =>
      useSessionSending(
        selection,
        { ...runtime, status, holdSession: () => async () => {} } as unknown as SessionRuntimeResult,
        setup,
        { noteSend() {}, noteFailedSend() {} },
      ),
    { initialProps: { type: 'busy' } },
  );
  act(() => result.current.enqueue(text('Next')));
  rerender({ type: 'idle' });
  expect(buildPrompt).not.toHaveBeenCalled();
  act(() => result.current.followPickedModel());
  await act(async () => result.current.queueListProps.onSendOne?.(result.current.queueListProps.items[0]?.id ?? ''));
  expect(buildPrompt.mock.calls[0]?.[2]).toEqual({ agent: 'planner', model: null });
});

test.each(['agent', 'model'])(
  'a queued prompt whose %s the server cannot use is sent with another one',
  async (what) => {
    installTestHost();
    const selection = { sessionId: 'ses', client: {}, isCurrent: () => true } as unknown as Selection;
    const model = { provider: 'a', model: 'a/old' };
    const models = { replaced: null, isGone: () => false };
    const setup = { models, agents: {}, choices: { agent: 'planner', model }, recordUsedFiles() {} };
    const buildPrompt = vi.fn(async (parts: unknown, _session: unknown, _choices: unknown) => parts);
    const refusal = new ApiError(400, what === 'agent' ? 'agent_not_found' : 'no_model', 'Not there');
    const post = vi.fn(async () => {}).mockRejectedValueOnce(refusal);
    const runtime = { ...EMPTY_STATE, session: { id: 'ses' }, workItemRead: true, holdSession: () => post };
    const { result, rerender } = renderHook(
      (status: SessionStatus) =>
        useSessionSending(
          selection,
          { ...runtime, status } as unknown as SessionRuntimeResult,
          { ...setup, buildPrompt } as unknown as PromptSetup,
          { noteSend() {}, noteFailedSend() {} },
        ),
      { initialProps: { type: 'busy' } },
    );
    act(() => result.current.enqueue(text('First')));
    act(() => result.current.enqueue(text('Second')));
    await act(async () => rerender({ type: 'idle' }));
    const { items, notice } = result.current.queueListProps;
    expect([items.length, notice?.includes('planner') ?? false]).toEqual([2, what === 'agent']);

    setup.choices = { agent: 'velmor', model };
    rerender({ type: 'idle' });
    if (what === 'model') act(() => result.current.followPickedModel());
    await act(async () => result.current.queueListProps.onSendOne(items[0]?.id ?? ''));
    await act(async () => rerender({ type: 'busy' }));
    await act(async () => rerender({ type: 'idle' }));
    const followed = what === 'agent' ? { agent: undefined, model } : { agent: 'planner', model: null };
    expect(buildPrompt.mock.calls.map(([, , choices]) => choices)).toEqual([
      { agent: 'planner', model },
      followed,
      followed,
    ]);
    expect(result.current.queueListProps).toMatchObject({ items: [], notice: undefined });
  },
);
