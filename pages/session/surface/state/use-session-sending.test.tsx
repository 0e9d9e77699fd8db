/*
 * Drives useSessionSending through made-up selection, runtime and setup objects, with rerenders
 * that stand for a session starting to run, ending, failing or loading. A queued prompt leaves
 * through the hook's effects as soon as nothing holds the queue, passes buildPrompt and ends in
 * the function that holdSession returned. The tests decide when that request is answered and
 * compare what was sent with what still waits. A submitted prompt takes the same way but skips the
 * queue when the session is idle and nothing is on its way.
 */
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

/**
 * The literal type keeps the result assignable to the editor's parts and, through the fake
 * buildPrompt, to the body that is posted.
 */
const text = (words: string) => [{ type: 'text' as const, text: words }];

/** A running session "a" with these prompts queued. */
function queued(...prompts: string[]) {
  installTestHost();
  const sent: string[] = [];
  const messageIds: string[] = [];
  // Does nothing until a request is open. Each post puts its own settler here, so only the latest
  // request can be answered.
  let answer: (refusal?: Error) => void = () => {};
  const post = (body: unknown) => {
    const { parts, messageID } = body as { parts: ReturnType<typeof text>; messageID: string };
    sent.push(parts[0]?.text ?? '');
    messageIds.push(messageID);
    return new Promise<void>((resolve, reject) => (answer = (refusal) => (refusal ? reject(refusal) : resolve())));
  };
  // Nothing replaced and nothing gone: the hook's modelGone stays false and cannot be what holds
  // the queue in these tests.
  const models = { replaced: null, isGone: () => false };
  const setup = {
    models,
    agents: {},
    choices: {},
    recordUsedFiles() {},
    buildPrompt: async (parts: unknown) => ({ parts }),
  };
  // Builds what the hook reads of a session. A failure is shown by the session's outcome and
  // loading by a missing session, while the status is "idle" for both, so neither looks like a
  // running session.
  const view = (sessionId: string, state: 'busy' | 'idle' | 'failed' | 'loading', shownIds: string[] = []) => {
    const session = state === 'loading' ? null : { id: sessionId, outcome: state === 'failed' ? state : undefined };
    const status = { type: state === 'busy' ? state : 'idle' };
    return {
      selection: { sessionId, client: {}, isCurrent: () => true } as unknown as Selection,
      runtime: {
        ...EMPTY_STATE,
        session,
        status,
        messages: shownIds.map((id) => ({ info: { id }, parts: [] })),
        workItemRead: true,
        // Both sessions share one post, so `sent` shows the order over all of them.
        holdSession: () => post,
        abort: async () => {},
      },
    };
  };
  const { result, rerender } = renderHook(
    ({ selection, runtime }) =>
      useSessionSending(selection, runtime as unknown as SessionRuntimeResult, setup as unknown as PromptSetup, {
        noteSend() {},
        noteFailedSend() {},
      }),
    { initialProps: view('a', 'busy') },
  );
  // Reads the current render at each call. A kept copy would go on showing the items and the
  // notice of an earlier one.
  const panel = () => result.current.queueListProps;
  // The session is busy at this point, so the prompts only gather in the queue.
  act(() => prompts.forEach((prompt) => void result.current.enqueue(text(prompt))));
  return {
    sent,
    messageIds,
    panel,
    result,
    // The async act also waits for the promises that the effects start, so a prompt released by
    // this state has reached post when it returns.
    show: (...state: Parameters<typeof view>) => act(async () => rerender(view(...state))),
    waiting: () => panel().items.map((item) => item.text),
    answer: (refusal?: Error) => act(async () => answer(refusal)),
  };
}

// Three prompts need two answers: "2" goes with the answer to "1", and "3" with the answer to "2".
test('one prompt is sent after each run, also when a run ends before its request is answered', async () => {
  const { sent, show, answer, waiting } = queued('1', '2', '3');
  await show('a', 'idle');
  await answer();
  await show('a', 'busy');
  // "2" left when "1" was answered, because the status was still idle then. The busy state after
  // it adds nothing.
  expect(sent).toEqual(['1', '2']);
  await show('a', 'idle');
  // The request of "2" is still open, so `sending` holds the queue although the session is idle
  // again.
  expect(sent).toEqual(['1', '2']);
  await answer();
  expect([sent, waiting()]).toEqual([['1', '2', '3'], []]);
});

test('a refused prompt keeps its place, and waits until another one is sent or the user edits it', async () => {
  const { sent, show, answer, waiting, panel, result } = queued('1', '2');
  await show('a', 'idle');
  await answer(new ApiError(500, 'disk_full', 'The disk is full'));
  expect([sent, waiting(), panel().notice]).toEqual([['1'], ['1', '2'], expect.stringContaining('没有发送成功')]);
  // Kept as a promise and not awaited here, since it resolves only when the request is answered
  // below.
  const other = result.current.submit(text('Other'));
  await show('a', 'busy');
  await answer();
  expect(await other).toBe(true);
  await show('a', 'idle');
  // The success of "Other" lifted the refusal, so "1" is tried again at the end of that run, still
  // ahead of "2".
  expect(sent).toEqual(['1', 'Other', '1']);
  await answer(new ApiError(500, 'disk_full', 'The disk is full'));
  // An edit lifts the refusal as well. The session is idle, so the new text goes at once.
  await act(async () => panel().onEdit(panel().items[0]?.id ?? '', 'one'));
  expect(sent).toEqual(['1', 'Other', '1', 'one']);
});

test('what was queued behind a refused prompt waits until that is sent', async () => {
  const { sent, show, answer, waiting, panel, result } = queued();
  await show('a', 'idle');
  // The promise is dropped on purpose: act would otherwise wait for an answer that the test gives
  // only later.
  const submit = (words: string) => act(async () => void result.current.submit(text(words)));
  await submit('Correct it');
  // The first request is still open, so this one is queued and not posted.
  await submit('Now send it');
  await answer(new ApiError(503, 'unavailable', 'Service Unavailable'));
  // The refused prompt was submitted directly and does not enter the queue. Only the one behind it
  // is there, marked as refused by holdFirst.
  expect([sent, waiting(), panel().notice]).toEqual([
    ['Correct it'],
    ['Now send it'],
    expect.stringContaining('没有发送成功'),
  ]);
  await submit('Correct it');
  await answer();
  expect(sent).toEqual(['Correct it', 'Correct it', 'Now send it']);
});

test('a queue that waited for another reason also waits for a refused prompt', async () => {
  const { sent, show, answer, panel, result } = queued('Now send it');
  const id = panel().items[0]?.id ?? '';
  // Opens the edit while the session still runs, so that the queue is already held by it when the
  // run ends.
  act(() => panel().onEditingChange(id, 'Now'));
  await show('a', 'idle');
  // Submitting looks only at running and sending, not at why the queue is held, so this prompt is
  // posted past the one being edited.
  await act(async () => void result.current.submit(text('Correct it')));
  await answer(new ApiError(503, 'unavailable', 'Service Unavailable'));
  // Ends the edit. The mark that the refusal left on the first item must still hold the queue, or
  // "Now send it" would go without the prompt it may rely on.
  await act(async () => panel().onEditingChange('', ''));
  expect(sent).toEqual(['Correct it']);
});

test('a prompt whose answer was lost is sent again as the same message, and goes when the conversation has it', async () => {
  const { sent, messageIds, show, answer, waiting, panel } = queued('1', '2');
  await show('a', 'idle');
  // A failed fetch does not tell whether the server got the prompt. It has no error code, so the
  // hook keeps the item as refused.
  await answer(new TypeError('Failed to fetch'));
  // Sends the first item by hand, which a refusal does not prevent. It is not awaited, because its
  // answer comes on the next line.
  await act(async () => void panel().onSendOne(panel().items[0]?.id ?? ''));
  await answer(new TypeError('Failed to fetch'));
  const [id = '', again] = messageIds;
  // The id belongs to the queued item and not to the attempt, which lets the hook recognise the
  // message later.
  expect([sent, waiting(), again]).toEqual([['1', '1'], ['1', '2'], id]);
  expect(id).not.toBe('');
  // The message now appears in the conversation, so the hook removes "1" without another request,
  // and "2" becomes the next to go.
  await show('a', 'idle', [id]);
  expect([sent, waiting()]).toEqual([['1', '1', '2'], []]);
});

test.each(['stopped', 'failed'])('nothing is sent after a %s run, but after the next one', async (how) => {
  const { sent, show, answer, panel, result } = queued('1');
  // Must come before the idle state, as the hook offers `stop` only while the session runs.
  if (how === 'stopped') await act(async () => result.current.stop?.());
  await show('a', how === 'failed' ? 'failed' : 'idle');
  expect([sent, panel().notice]).toEqual([[], expect.stringContaining('队列已暂停')]);
  // The hold is for the queue alone: a direct submit still goes, and its run is the one after
  // which "1" may follow.
  const other = result.current.submit(text('Other'));
  await show('a', 'busy');
  await answer();
  await other;
  await show('a', 'idle');
  expect(sent).toEqual(['Other', '1']);
});

test('neither a switch nor a reload counts as the end of a run, and one that ended unseen is noticed', async () => {
  const { sent, show, result } = queued('of a');
  // This state has an idle status too. Only the missing session keeps "of a" from being sent here.
  await show('a', 'loading');
  await show('b', 'busy');
  act(() => result.current.enqueue(text('of b')));
  await show('a', 'busy');
  await show('b', 'loading');
  expect(sent).toEqual([]);
  // The run of "a" ended while "b" was selected. Seeing "a" idle is enough, and "of b" stays in
  // the queue of its own session.
  await show('a', 'idle');
  expect(sent).toEqual(['of a']);
});

test('a prompt waits while the user edits it, and is sent as they leave it', async () => {
  const { sent, show, panel } = queued('1', '2');
  const id = panel().items[0]?.id ?? '';
  act(() => panel().onEditingChange(id, 'one'));
  await show('a', 'idle');
  // The edited prompt is the first one, and "2" does not overtake it.
  expect(sent).toEqual([]);
  await act(async () => {
    // The new text is stored before the edit ends, since the end of the edit is what releases the
    // prompt. The other order could send "1".
    panel().onEdit(id, 'one');
    panel().onEditingChange('', '');
  });
  expect(sent).toEqual(['one']);
});

test('a prompt that is submitted while a queued one is being prepared follows it', async () => {
  installTestHost();
  // Keeps the first buildPrompt pending, as a large picture would. Later calls give back their
  // parts at once.
  const picture = lateAnswer();
  const sent = vi.fn(async (_body: unknown) => {});
  const buildPrompt = vi
    .fn(async (parts: unknown): Promise<unknown> => ({ parts }))
    .mockImplementationOnce(picture.handler);
  // What the hook reads of them.
  const selection = { sessionId: 'ses', client: {}, isCurrent: () => true } as unknown as Selection;
  // Without choices the queued prompts name no model, so the hook does not get to call the absent
  // isGone.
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

  // Resolves to true before anything is posted: the queue has taken the prompt, as the first one
  // already counts as being sent.
  expect(await act(() => result.current.submit(text('Then this')))).toBe(true);
  expect(result.current.queueListProps.items).toMatchObject([{ text: 'Then this' }]);
  await act(async () => picture.give({ parts: text('With a picture') }));
  rerender({ type: 'busy' });
  await act(async () => rerender({ type: 'idle' }));
  // The body also carries a messageID, which toMatchObject lets pass.
  expect(sent.mock.calls.flat()).toMatchObject([{ parts: text('With a picture') }, { parts: text('Then this') }]);
});

test('after a failed run, a newly picked model is also for the prompts that wait', async () => {
  installTestHost();
  const buildPrompt = vi.fn(async (parts: unknown, _session: unknown, _choices: unknown) => parts);
  const selection = { sessionId: 'ses', client: {}, isCurrent: () => true } as unknown as Selection;
  const choices = { agent: 'planner', model: { provider: 'a', model: 'failing' } };
  const models = { replaced: null, isGone: () => false };
  const setup = { models, choices, buildPrompt, recordUsedFiles() {} } as unknown as PromptSetup;
  // The outcome says "failed" from the start, but the hook counts it only once the status is no
  // longer busy.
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
  // Clears the model of all waiting prompts, which it does after a failed run even though that
  // model is not gone. The agent stays as it was when the prompt was queued.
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
    // Only the first post is refused, which is that of "First". A further refusal is added below
    // for "Other".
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
    // The queue keeps its reason when another prompt is refused, too.
    post.mockRejectedValueOnce(new ApiError(503, 'unavailable', 'Service Unavailable'));
    await act(async () => void (await result.current.submit(text('Other'))));
    const { items, notice } = result.current.queueListProps;
    expect([items.length, notice?.includes('planner') ?? false]).toEqual([2, what === 'agent']);

    // The hook reads the choices when it renders, hence the rerender. The queued prompts keep
    // "planner" until onSendOne finds it missing and different from "velmor", and has the queue
    // forget it.
    setup.choices = { agent: 'velmor', model };
    rerender({ type: 'idle' });
    if (what === 'model') act(() => result.current.followPickedModel());
    await act(async () => result.current.queueListProps.onSendOne(items[0]?.id ?? ''));
    await act(async () => rerender({ type: 'busy' }));
    await act(async () => rerender({ type: 'idle' }));
    // A forgotten agent becomes undefined and a forgotten model null. Each case leaves the other
    // choice alone, and "Second" gets the same change as "First".
    const followed = what === 'agent' ? { agent: undefined, model } : { agent: 'planner', model: null };
    // In order: "First" refused, "Other" with no choices of its own, then "First" and "Second"
    // with what replaced theirs.
    expect(buildPrompt.mock.calls.map(([, , choices]) => choices)).toEqual([
      { agent: 'planner', model },
      undefined,
      followed,
      followed,
    ]);
    expect(result.current.queueListProps).toMatchObject({ items: [], notice: undefined });
  },
);
