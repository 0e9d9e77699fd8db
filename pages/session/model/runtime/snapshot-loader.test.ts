/*
 * Runs a SessionRuntime against a mocked client and checks what its state shows while snapshots,
 * events and user actions overlap. The tests share one pattern: a snapshot or page is held back
 * with holdNext, something happens in between, then the answer is given and the visible messages,
 * status and loading flag are compared. The groups go from opening a session, through histories
 * longer than a page and reloads, to the event subscription that has to stand before a snapshot is
 * requested. Time is faked, so a wait such as settle(300) moves the clock and runs the timers that
 * are due.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { describe, expect, it, vi } from 'vitest';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import {
  answer,
  holdNext,
  openSession,
  scriptedRuntime,
  settle,
  snapshot,
  textPart,
  user,
} from './testing/scripted-session.ts';

/**
 * The session as a run in progress: "busy" with an unfinished answer "a", whose text part the
 * later delta events extend.
 */
const streaming = (text: string) => snapshot('busy', [user('u'), answer('a', [textPart('a', text)])]);

describe('opening a session', () => {
  it('shows nothing of the previous one, and only the newest load ends the loading', async () => {
    const session = await openSession(streaming('One'));
    // Held answers are handed out in the order of the requests, so the first goes to the load of
    // "B" and the second to that of "C".
    const giveB = holdNext(session.client.getSessionSnapshot);
    const giveC = holdNext(session.client.getSessionSnapshot);
    session.inputs.setState({ selectedSessionId: 'B' });
    // Checked before any timer or promise runs: the switch itself has to clear the state, since a
    // new store starts empty and loading.
    expect(session.state()).toMatchObject({ loading: true, messages: [], session: null, status: { type: 'idle' } });
    await settle();
    await session.select('C');

    // "B" is no longer selected when its snapshot comes. Its content must not appear, and its end
    // must not switch off the loading flag that now belongs to "C".
    await giveB(streaming('Two'));
    expect(session.state()).toMatchObject({ loading: true, messages: [] });
    await giveC(snapshot('retry', [user('c')]));
    // A run that the snapshot reports as "retry" is shown as "busy", with its timing active.
    expect(session.state()).toMatchObject({ loading: false, status: { type: 'busy' }, runTiming: { active: true } });
    expect(session.texts()).toEqual(['c']);
  });

  it('tries twice and then offers the error', async () => {
    const session = scriptedRuntime();
    session.client.getSessionSnapshot.mockRejectedValue(new Error('Offline'));
    await session.select('A');
    // Selecting waits 20 ms, which is enough for the first failure but not for the retry after 300
    // ms, so the error is still held back.
    expect(session.state()).toMatchObject({ loading: true, error: null });
    await settle(300);
    expect(session.state()).toMatchObject({ loading: false, error: 'Offline' });
    expect(session.client.getSessionSnapshot).toHaveBeenCalledTimes(2);
  });

  it('deselects a session that the server does not know, and reloads the list', async () => {
    const session = scriptedRuntime();
    // A 404 is final: it is not retried, and the session is deselected. The state then shows no
    // error, because no session is open any more.
    session.client.getSessionSnapshot.mockRejectedValue(new ApiError(404, 'session_not_found', 'Gone'));
    await session.select('A');
    expect(session.inputs.getState().selectedSessionId).toBeNull();
    expect(session.inputs.getState().refreshWorkspaceSessions).toHaveBeenCalledWith('ws');
    expect(session.state()).toMatchObject({ loading: false, error: null });
  });

  it('gives a failed last turn its card', async () => {
    // The stored error of an idle session becomes a part of its own. The number in the text is
    // taken over as the error code, here "507".
    const session = await openSession(snapshot('idle', [user('u'), answer('a', [], { error: 'Disk 507 full' })]));
    expect(session.state().messages[1]?.parts).toMatchObject([
      { id: 'a:snapshot-error', text: 'Disk 507 full', _error: 'error', _errorCode: '507' },
    ]);
  });
});

describe('a session of more messages than one page', () => {
  /** A turn of 699 answers, the last of which has failed. Each answer stands for a tool call. */
  const longTurn = () => {
    // Together with "first" and "u" this makes 701 messages. The newest 300 are "a399" to "a698",
    // so the prompt "u" that began the turn is not among them.
    const answers = Array.from({ length: 699 }, (_, index) => {
      const info = { time: { created: 10 + index }, parentID: 'u', ...(index === 698 && { error: 'Disk full' }) };
      return answer(`a${index}`, [textPart(`a${index}`, `${index}`)], info);
    });
    return [user('first', 1), user('u', 2), ...answers];
  };

  /** Serves these messages, which the test may change. */
  function serve({ client }: ReturnType<typeof scriptedRuntime>, stored: ReturnType<typeof longTurn>, status = 'idle') {
    // The page is cut from the list at the time of the call, so a test that splices the list
    // changes what later requests get.
    client.getSessionSnapshot.mockImplementation(async () => snapshot(status, stored.slice(-300)));
    client.getSessionMessages.mockImplementation(async (...parameters) => {
      // A page holds up to 300 messages that come before the given id. An id that is no longer
      // stored fails with 404, as after a deletion.
      const end = stored.findIndex(({ info }) => info.id === fieldsOf(parameters[2]).before);
      if (end < 0) throw new ApiError(404, 'message_not_found', 'Gone');
      return { items: stored.slice(Math.max(0, end - 300), end) };
    });
  }
  const ids = (messages: readonly { info: { id: string } }[]) => messages.map(({ info }) => info.id);

  it('shows the newest at once and then all of them, with the error in the last turn', async () => {
    const session = scriptedRuntime();
    const stored = longTurn();
    serve(session, stored);
    // Holds the first request for earlier messages, so that the state with only the newest page
    // can be looked at.
    const give = holdNext(session.client.getSessionMessages);
    await session.select('A');
    expect(session.state()).toMatchObject({ loading: false, session: { id: 'A' } });
    expect(ids(session.state().messages)).toEqual(ids(stored.slice(-300)));

    // The server is away for a moment, and the user deletes the oldest message that is shown.
    await session.deleteMessage('a399');
    // From here on the mock answers a request for messages before "a399" with 404. Loading has to
    // go on from a message that still exists, although the first request was made before the
    // deletion.
    stored.splice(
      stored.findIndex(({ info }) => info.id === 'a399'),
      1,
    );
    await give(Promise.reject(new Error('Offline')));
    await settle(300);
    expect(ids(session.state().messages)).toEqual(ids(stored));
    // The card could be placed only after the start of the turn was loaded. It follows the
    // answer's own text as a second part.
    expect(session.state().messages.at(-1)?.parts).toMatchObject([{ text: '698' }, { _error: 'error' }]);

    // A further error event must not put a card on another message: "a698" remains the one message
    // with an error part.
    await session.emit('session.error', { error: { message: 'No space' } });
    const cards = session.state().messages.filter(({ parts }) => parts.some((part) => fieldsOf(part)._error));
    expect(ids(cards)).toEqual(['a698']);
  });

  it('keeps the earlier messages through a compaction in the middle of a run', async () => {
    const session = scriptedRuntime();
    const stored = longTurn();
    serve(session, stored, 'busy');
    await session.select('A');
    const before = session.state().messages;
    expect(before).toHaveLength(701);

    // While events were missed, a message was deleted elsewhere and more came than one page holds.
    stored.splice(5, 1);
    stored.push(
      ...Array.from({ length: 310 }, (_, index) => answer(`b${index}`, [], { time: { created: 1000 + index } })),
    );
    const give = holdNext(session.client.getSessionMessages);
    await session.emit('session.compacted');
    // The 701 known messages stay, including the deleted "a3", followed by the 300 of the snapshot
    // and the compaction marker.
    expect(session.state().messages).toHaveLength(701 + 300 + 1);
    // This page holds "a409" to "a698" and "b0" to "b9" and closes the gap. At the end "a3" is
    // gone as well, and the marker is cut off before the comparison.
    await give({ items: stored.slice(-600, -300) });
    expect(ids(session.state().messages.slice(0, -1))).toEqual(ids(stored));
    // The same object, not an equal one: a message that did not change must keep its identity
    // through the reload.
    expect(session.state().messages[0]).toBe(before[0]);
  });
});

describe('reloading the open session', () => {
  it('keeps what is shown while it loads and when it fails, and unchanged messages keep their identity', async () => {
    const session = await openSession(streaming('One'));
    const before = session.state();
    session.client.getSessionSnapshot.mockRejectedValue(new Error('Offline'));
    void session.refresh();
    // No time has passed since the refresh began, so even the array has to be the one from before.
    expect(session.state().messages).toBe(before.messages);
    // Long enough for the first failure, the pause of 300 ms and the second failure.
    await settle(400);
    expect(session.state()).toMatchObject({ error: 'Offline', session: before.session, messages: before.messages });

    session.client.getSessionSnapshot.mockResolvedValue(streaming('One two'));
    await session.refresh();
    expect(session.texts()).toEqual(['u', 'One two']);
    expect(session.state().messages[0]).toBe(before.messages[0]);
  });

  it('does not let an older snapshot undo the end of the run', async () => {
    const session = await openSession(streaming('One'));
    // The snapshot is requested now but given only after the run has ended, so it is older than
    // the events in between.
    const give = holdNext(session.client.getSessionSnapshot);
    void session.refresh();
    await session.delta('a', ' two');
    await session.delta('a', ' three');
    await session.emit('message.updated', answer('b', [textPart('b', 'More')]));
    await session.emit('todo.updated', { todos: [{ id: '1', content: 'Step', status: 'pending' }] });
    await session.idle();
    // It already contains " two" but not " three". Repeating the recorded changes must add the
    // missing text without doubling the other, and must keep answer "b".
    await give(streaming('One two'));

    expect(session.texts()).toEqual(['u', 'One two three', 'More']);
    expect(session.state()).toMatchObject({ status: { type: 'idle' }, todos: [{ status: 'completed' }] });
    expect(session.posted('reconcile-session').at(-1)).toEqual({ directory: '/work', sessionId: 'A', running: false });
  });

  it('does not repeat text whose events arrive after a snapshot that already contains it', async () => {
    const session = await openSession(streaming('One two three'));
    // These events are older than the snapshot: the part starts again at "One", and the first two
    // deltas lead up to the text already shown. Only the last two " two" are new, so they are
    // appended although they look like a repetition.
    await session.emit('message.part.updated', { part: textPart('a', 'One') });
    for (const delta of [' two', ' three', ' two', ' two']) await session.delta('a', delta);
    expect(session.texts()).toEqual(['u', 'One two three two two']);
  });

  it('keeps a prompt that is still on its way', async () => {
    const session = await openSession(snapshot('idle', [user('u'), answer('a', [], { error: 'Failed' })]));
    // The server never answers the prompt in this test, so the message stays optimistic while the
    // refresh replaces everything else.
    holdNext(session.client.sessionPromptAsync);
    void session.send('Next');
    await session.refresh();
    // "Failed" is not among the texts: with the pending prompt in place, the failed answer no
    // longer belongs to the last turn.
    expect([session.texts(), session.state().status.type]).toEqual([['u', 'Next'], 'preparing']);
  });

  it('ends with the marker after a compaction, and shows the hint for eight seconds', async () => {
    const session = await openSession(streaming('One'));
    await session.emit('session.compacted');
    expect(session.texts()).toEqual(['u', 'One', '--- 更早的消息已压缩为上下文摘要 ---']);
    expect(session.state().compactedHint).toContain('会话上下文已达上限');
    await settle(8000);
    expect(session.state().compactedHint).toBeNull();
  });
});

describe('the subscription', () => {
  it('stands before the snapshot is requested', async () => {
    const session = scriptedRuntime();
    const give = holdNext(session.fetch);
    await session.select('A');
    // An event sent between a snapshot and a later subscription would be lost, so no request may
    // go out while the subscription is unanswered.
    expect(session.client.getSessionSnapshot).not.toHaveBeenCalled();
    await give({ ok: true });
    expect(session.client.getSessionSnapshot).toHaveBeenCalledExactlyOnceWith('ws', 'A', {
      limit: 300,
      signal: expect.any(AbortSignal),
    });
  });

  it('is not ended by the late unsubscribe of an earlier one', async () => {
    const session = scriptedRuntime();
    const give = holdNext(session.fetch);
    // Selects, deselects and selects again while the first subscribe call hangs. The later calls
    // have to wait for it, or an unsubscribe could reach the server last and end the new
    // subscription.
    for (const id of ['A', null, 'A']) await session.select(id);
    expect(session.fetch).toHaveBeenCalledOnce();
    await give({ ok: true });
    const operations = session.fetch.mock.calls.flatMap(([url]) => /session-events\/(.*)/.exec(url)?.[1] ?? []);
    expect([operations, session.listeners.size]).toEqual([['subscribe', 'unsubscribe', 'subscribe'], 1]);
  });

  it('is retried after growing pauses, and the snapshot is shown until then', async () => {
    const session = scriptedRuntime();
    const times: number[] = [];
    session.fetch.mockImplementation(async (url) => {
      if (url.endsWith('/subscribe')) times.push(Date.now());
      return { ok: false, status: 500, text: async () => 'No' };
    });
    await session.select('A');
    expect(session.state()).toMatchObject({ loading: false, session: { id: 'A' } });
    // Eight attempts fit into this time: the seven pauses add up to 17,750 ms, and the next one
    // would end 5 seconds later.
    await settle(18_000);
    const pauses = times.slice(1).map((time, index) => time - (times[index] ?? 0));
    expect(pauses).toEqual([250, 500, 1000, 2000, 4000, 5000, 5000]);
  });

  it('reloads once after several reconnects of its own session', async () => {
    const session = await openSession();
    // Two of the three messages name "A", and they share one reload. With the load at the opening
    // that makes two requests; the later message about "B" adds none.
    for (const sessionIDs of [['B'], ['A'], ['A', 'B']]) session.push('sessionEventsReconnected', { sessionIDs });
    await settle(2000);
    session.push('sessionEventsReconnected', { sessionIDs: ['B'] });
    await settle(2000);
    expect(session.client.getSessionSnapshot).toHaveBeenCalledTimes(2);
  });

  it('leaves no timer and no listener behind', async () => {
    const session = await openSession(streaming('One'));
    await session.emit('session.compacted');
    await session.emit('session.error', { error: { message: 'timeout' } });
    await session.busy();
    session.push('sessionEventsReconnected', { sessionIDs: ['A'] });
    await settle();
    // Deselecting has to clear what the steps above may have started, such as the hint that would
    // otherwise stay for eight seconds.
    await session.select(null);
    expect([vi.getTimerCount(), session.listeners.size]).toEqual([0, 0]);
  });
});
