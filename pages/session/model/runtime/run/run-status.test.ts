/*
 * Checks how a session's status, error card, run time and restart offer follow from the order of
 * the server's events and from snapshots. The tests script that order by hand and move time
 * forward with `settle`, so that long retry pauses can be played through. In the retry tests, the
 * calls of `sessionRetry` show whether the page made an attempt itself or left it to the server.
 * The other groups count runs without output and follow `runTiming` across switches, stops and
 * missed events.
 */
import { describe, expect, it, vi } from 'vitest';
import { ApiError } from '../../../../shell/agent-server/api-error.ts';
import { answer, openSession, scriptedRuntime, settle, snapshot, textPart, user } from '../testing/scripted-session.ts';

const UNAVAILABLE = { name: 'APIError', data: { message: '模型服务异常，请稍后重试', statusCode: 503 } };

/** What the agent server answers while a failed turn waits for its next attempt. */
function betweenAttempts(nextAttempt: number) {
  // The status stays "busy" in this pause; the stored error and `nextAttempt` are what tell the
  // page to show a retry.
  const { item } = snapshot('busy', [user('u'), answer('a', [], { error: UNAVAILABLE })]);
  return { item: { ...item, status: { ...item.status, nextAttempt } } };
}

/**
 * Leaves the session with its first retry planned. The returned `fail` sends an error and then the
 * idle event, which must not end a session that has a retry planned.
 */
async function failedOnce() {
  const session = await openSession(snapshot('busy', [user('u')]));
  const fail = async (error: object = UNAVAILABLE) => {
    await session.emit('session.error', { error });
    await session.idle();
  };
  await fail();
  return { ...session, fail };
}

describe('automatic retry', () => {
  it('tries five times after growing pauses, then leaves one card', async () => {
    const session = await failedOnce();
    // Each pause is twice the one before, and no request may go out early: in the third round,
    // index 2, there are still two calls after 19.9 seconds, and the third follows at 20.
    for (const [index, seconds] of [5, 10, 20, 40, 80].entries()) {
      expect(session.state().status).toMatchObject({
        type: 'retry',
        attempt: index + 1,
        message: '模型服务异常，请稍后重试',
      });
      await settle(seconds * 1000 - 100);
      expect(session.client.sessionRetry).toHaveBeenCalledTimes(index);
      await settle(100);
      await session.busy();
      await session.fail();
    }
    await settle(200_000);
    expect(session.client.sessionRetry).toHaveBeenCalledTimes(5);
    expect([session.texts(), session.state().status.type]).toEqual([['u', '模型服务异常，请稍后重试'], 'idle']);
  });

  it.each([
    ['just sent here', true, { type: 'retry', attempt: 1 }, 1],
    ['of an older session', false, { type: 'idle' }, 0],
  ])('of a first prompt %s that failed before the page subscribed: %s', async (_title, sentHere, status, retries) => {
    const session = scriptedRuntime();
    const failed = snapshot('idle', [user('u'), answer('a', [], { error: UNAVAILABLE })]);
    session.client.getSessionSnapshot.mockResolvedValue(failed);
    // Must come before the session is opened: no error event arrives, and this note alone decides
    // whether the stored error of an idle session is retried.
    if (sentHere) session.noteFirstPrompt('A');
    await session.select('A');
    expect(session.state().status).toMatchObject(status);
    expect(session.texts()).toEqual(['u', '模型服务异常，请稍后重试']);
    await settle(5000);
    expect(session.client.sessionRetry).toHaveBeenCalledTimes(retries);
  });

  it('takes the card away with the first output', async () => {
    const session = await failedOnce();
    await settle(5000);
    await session.emit('message.part.updated', { part: textPart('a', 'Well') });
    expect([session.texts(), session.state().status.type]).toEqual([['u', 'Well'], 'busy']);
    expect(session.state().messages).toHaveLength(2);
  });

  it('keeps the card of a lasting error that follows a retry', async () => {
    const session = await failedOnce();
    await settle(5000);
    await session.fail({ message: 'invalid api key' });
    expect([session.texts(), session.state().status.type]).toEqual([['u', 'API Key 无效或已过期，请检查配置'], 'idle']);
  });

  it('stays planned through a second error and a reload', async () => {
    const session = await failedOnce();
    await session.emit('session.error', { error: { message: 'timeout' } });
    expect(session.state().status.type).toBe('retry');
    // An idle snapshot does not clear a planned retry. The second error has changed the message
    // shown but leaves the attempt at 1.
    session.client.getSessionSnapshot.mockResolvedValue(snapshot('idle'));
    await session.refresh();
    expect(session.state().status).toMatchObject({ type: 'retry', attempt: 1, message: '请求超时，请重试' });
  });

  // The last column is the attempt shown after the first one was requested: 2 when that request
  // started nothing, still 1 when the server is already busy with a run.
  it.each([
    ['moves on when there is nothing to retry', async () => ({ result: 'nothing_to_retry' }), 2],
    ['moves on when the request fails', () => Promise.reject(new Error('Offline')), 2],
    ['waits for a run that is already on', () => Promise.reject(new ApiError(409, 'session_busy', 'Busy')), 1],
  ])('%s', async (_title, reply, attempt) => {
    const session = await failedOnce();
    session.client.sessionRetry.mockImplementation(reply);
    await settle(5000);
    expect(session.state().status).toMatchObject({ type: 'retry', attempt });
  });

  it('follows a server that repeats the turn itself, and makes no attempt twice', async () => {
    const session = await openSession(snapshot('busy', [user('u')]));
    const { sessionRetry, getSessionSnapshot } = session.client;
    const fail = (nextAttempt: number | null) => session.emit('session.error', { error: UNAVAILABLE, nextAttempt });
    await fail(1);
    getSessionSnapshot.mockResolvedValue(betweenAttempts(1));
    await session.refresh();
    expect(session.state().status).toMatchObject({ type: 'retry', attempt: 1 });
    expect(session.texts()).toEqual(['u', '模型服务异常，请稍后重试']);

    // The server's timer is a little earlier than the page's, and the attempt fails at once.
    await session.busy();
    await fail(2);
    // The first pause of 5 seconds would end within these 9, but no request goes out, since the
    // server has made that attempt. The second pause is 10 seconds, so the page asks at the next
    // step.
    await settle(9000);
    expect(session.state().status).toMatchObject({ type: 'retry', attempt: 2 });
    expect(sessionRetry).not.toHaveBeenCalled();
    await settle(1000);
    expect(sessionRetry.mock.calls.map(([, , body]) => body)).toEqual([{ attempt: 2 }]);

    await session.busy();
    await fail(null);
    await session.idle();
    await settle(200_000);
    expect(sessionRetry).toHaveBeenCalledOnce();
    expect([session.texts().at(-1), session.state().status.type]).toEqual(['模型服务异常，请稍后重试', 'idle']);
  });

  it('of a session that is opened between two attempts goes on where it is', async () => {
    const session = await openSession(betweenAttempts(3));
    expect(session.state().status).toMatchObject({ type: 'retry', attempt: 3 });
    expect(session.texts()).toEqual(['u', '模型服务异常，请稍后重试']);
    await session.busy();
    await session.emit('message.part.updated', { part: textPart('b', 'Well') });
    expect([session.texts(), session.state().status.type]).toEqual([['u', 'Well'], 'busy']);
    // Attempt 3 has a pause of 20 seconds, so a timer that survived the server's own run would
    // fire here.
    await settle(20_000);
    expect(session.client.sessionRetry).not.toHaveBeenCalled();
  });

  it.each(['send', 'abort'] as const)('is cancelled by %s', async (operation) => {
    const session = await failedOnce();
    await session[operation]();
    await settle(5000);
    expect(session.client.sessionRetry).not.toHaveBeenCalled();
  });
});

describe('empty runs', () => {
  // Each word is one run, and a run that is not empty sets the counter back: "empty empty slow
  // empty" counts 1, 2, 0, 1, while "slow empty empty empty" counts 0, 1, 2, 3 and reaches the
  // offer.
  it.each([
    ['empty empty empty', true],
    ['empty empty slow empty', false],
    ['empty empty output empty', false],
    ['empty empty error empty empty', false],
    ['slow empty empty empty', true],
  ])('%s: offer %s', async (runs, offered) => {
    const session = await openSession();
    for (const run of runs.split(' ')) {
      await session.send();
      await session.busy();
      // An empty run must last less than 1000 ms, so exactly that long is already too slow.
      if (run === 'slow') await settle(1000);
      if (run === 'output') await session.emit('message.part.updated', { part: textPart('a', 'Text') });
      if (run === 'error') await session.emit('session.error', { error: { message: 'No' } });
      await session.idle();
    }
    expect(session.state().corruptedRecovery !== null).toBe(offered);
  });

  it('keeps the offer over a restart of the server, and sends through the new client', async () => {
    const session = await openSession();
    for (let run = 0; run < 3; run++) {
      await session.send('Kept');
      await session.busy();
      await session.idle();
    }
    const sent: unknown[] = [];
    const sessionPromptAsync = async (...call: unknown[]) => sent.push(call[2]);
    // A new client object takes the place of the old one, as after a restart. The offer must
    // survive the change, and the next prompt must go through the new client.
    session.inputs.setState(({ client }) => ({ client: client && { ...client, sessionPromptAsync } }));
    await session.sendPrompt(session.state().corruptedRecovery?.payload ?? { parts: [] });
    expect(sent).toMatchObject([{ parts: [{ text: 'Kept' }] }]);
  });
});

describe('run time', () => {
  it('continues while another session is shown, and ends completely after a stop', async () => {
    const session = await openSession(snapshot('busy'));
    await settle(2000);
    expect(session.state().runTiming).toMatchObject({ active: true, durationMs: 2000 });
    await session.select(null);
    await settle(3000);
    await session.select('A');
    await session.abort();
    const { runTiming } = session.state();
    // The stop has closed the timing already. Neither the time that passes nor the late idle event
    // may publish another object, which `toBe` checks by identity.
    await settle(4000);
    await session.idle();
    expect(runTiming).toMatchObject({ active: false, durationMs: 5060 });
    expect(session.state().runTiming).toBe(runTiming);
  });

  it('counts from the first output when the turn is repeated or its session opened later', async () => {
    vi.useFakeTimers();
    const time = { created: Date.now() - 30_000 };
    const session = await openSession(snapshot('busy', [user('u'), answer('a', [textPart('a', 'Well')], { time })]));
    expect(session.state().runTiming.durationMs).toBeGreaterThanOrEqual(30_000);
    await session.emit('session.error', { error: UNAVAILABLE, nextAttempt: 1 });
    await settle(5000);
    await session.busy();
    expect(session.state().runTiming).toMatchObject({ active: true });
    // The answer's age of 30 seconds plus the pause of 5: the repeated run goes on counting from
    // the first output.
    expect(session.state().runTiming.durationMs).toBeGreaterThanOrEqual(35_000);
  });

  it('is dropped when the end was missed', async () => {
    const session = await openSession(snapshot('busy'));
    await session.select(null);
    await settle(60_000);
    // The idle snapshot shows only that the run is over, not when it ended, so the open timing is
    // discarded rather than closed with the 60 seconds included.
    session.client.getSessionSnapshot.mockResolvedValue(snapshot('idle'));
    await session.select('A');
    expect(session.state().runTiming).toEqual({ active: false, durationMs: 0, messageIds: [] });
  });
});
