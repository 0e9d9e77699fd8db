/*
 * Plays sending, stopping and deleting against a scripted session, where the agent server's client
 * consists of mocks and the host answers from handlers given by channel name. Each test opens a
 * session, calls an operation and often emits the server's events by hand, so their order relative
 * to the request is part of the case. Results are read from the published state and the recorded
 * calls. `holdNext` keeps the next request unanswered until its returned function is called, so
 * that events, stops and switches can happen meanwhile.
 */
import { describe, expect, it } from 'vitest';
import { ApiError } from '../../../../shell/agent-server/api-error.ts';
import { failure, success } from '../../../../shell/testing/test-host.ts';
import { answer, holdNext, openSession, settle, snapshot, textPart, user } from '../testing/scripted-session.ts';

/**
 * Reports the end of a stopped run. `RunStatus.onError` drops it while a stop is pending or a
 * newer prompt has superseded the run, so it must add no second card.
 */
const ABORTED = { error: { name: 'MessageAbortedError', data: { message: 'The run was aborted' } } };
const OPEN_TODO = { id: '1', content: 'Step', status: 'in_progress' };

describe('sending', () => {
  it('shows the prompt at once and replaces it by the echo, on a host that knows neither teams nor employees', async () => {
    const session = await openSession();
    const sent = session.send('Hello', 'u');
    // Read before `sent` is awaited: the message and the status must be set synchronously, ahead
    // of the lookups and the request.
    expect([session.texts(), session.state().status.type]).toEqual([['Hello'], 'preparing']);
    await sent;
    // Without a team or a work item the body gains neither `agent` nor `system`. The `directory`
    // passed is undefined, which this matcher treats like the missing key in `{}`.
    const body = { messageID: 'u', parts: [{ type: 'text', text: 'Hello' }] };
    expect(session.client.sessionPromptAsync).toHaveBeenCalledWith('ws', 'A', body, {});

    await session.emit('message.updated', { info: user('u').info });
    await session.emit('message.part.updated', { part: textPart('u', 'Hello') });
    expect(session.state().messages).toEqual([{ info: user('u').info, parts: [textPart('u', 'Hello')] }]);
  });

  it('goes to the session for which it was written, also when it is ready only after a switch', async () => {
    const session = await openSession();
    const send = session.holdSession();
    await session.select('B');
    await send({ parts: [{ type: 'text', text: 'With a large picture' }] });
    expect(session.client.sessionPromptAsync.mock.calls.map(([, id]) => id)).toEqual(['A']);
    expect([session.texts(), session.state().status.type]).toEqual([[], 'idle']);
    await session.select('A');
    await send({ parts: [{ type: 'text', text: 'Again' }] });
    expect(session.texts()).toEqual(['Again']);
  });

  const item = { id: 'w', sourceKey: 'BUG-1', branchName: 'fix', worktreePath: '/work/tree' };
  const employee = (prepared: object) => ({
    'digitalEmployee:getWorkItemBySession': () => success({ item }),
    'digitalEmployee:prepareSessionFollowUp': () => prepared,
  });

  // The last column counts failure reports to the host. The second and third rows fail before a
  // follow-up exists and report nothing; the last two fail inside the `try` of `deliver`, one for
  // want of an agent and one in the request itself.
  it.each([
    ['Offline', {}, 0],
    ['无法恢复 Agent 会话版本', { 'agentTeam:getSessionBinding': () => failure('') }, 0],
    ['Merged', employee(failure('Merged')), 0],
    ['员工执行配置未就绪，请重试', employee(success({ item })), 1],
    ['Offline', employee(success({ item, agent: 'e' })), 1],
  ])('withdraws a prompt that fails with "%s"', async (message, handlers, reports) => {
    const session = await openSession(undefined, handlers);
    // The server refuses in every row, so a row that expects a different message also proves that
    // sending stopped before the request.
    session.client.sessionPromptAsync.mockRejectedValue(new Error('Offline'));
    await expect(session.send()).rejects.toThrow(message);
    expect(session.state()).toMatchObject({ messages: [], status: { type: 'idle' }, runTiming: { active: false } });
    expect(session.host.got('digitalEmployee:failSessionFollowUp')).toEqual(
      Array(reports).fill({ id: 'w', sessionId: 'A', message }),
    );
  });

  it.each([true, false])('is sent again if the broken configuration could be repaired: %s', async (wasFixed) => {
    const session = await openSession(undefined, { 'halden:diagnoseWorkspace': () => success({ wasFixed }) });
    session.client.sessionPromptAsync.mockRejectedValueOnce(new ApiError(502, 'engine_config_invalid', 'Invalid'));
    const sent = session.send('Hello').then(
      () => true,
      () => false,
    );
    expect([await sent, session.texts()]).toEqual([wasFixed, wasFixed ? ['Hello'] : []]);
  });

  it('is sent again as the same message when no answer comes', async () => {
    const session = await openSession();
    session.client.sessionPromptAsync.mockRejectedValueOnce(new TypeError('Failed to fetch'));
    await session.send('Hello');
    // Whole argument lists are compared, `messageID` included, so a repetition under a fresh id
    // would fail.
    const [first, again] = session.client.sessionPromptAsync.mock.calls;
    expect([session.texts(), again]).toEqual([['Hello'], first]);
  });

  it("runs under the team's agent", async () => {
    const session = await openSession(undefined, {
      'agentTeam:getSessionBinding': () => success({ runtimeAgentId: 'team' }),
    });
    await session.send();
    expect(session.client.sessionPromptAsync.mock.calls[0]?.[2]).toMatchObject({ agent: 'team' });
  });

  it('asks the host for the team and for the work item at the same time', async () => {
    const asked = () => session.host.got('digitalEmployee:getWorkItemBySession').length;
    let askedMeanwhile = 0;
    const session = await openSession(undefined, {
      'agentTeam:getSessionBinding': async () => {
        await settle();
        askedMeanwhile = asked();
        return success({});
      },
    });
    // Opening the session may have asked already, so one more than this count is expected. Were
    // the lookups made in sequence, the team handler would still read the old count after its
    // pause.
    const before = asked();
    await session.send();
    expect(askedMeanwhile).toBe(before + 1);
  });

  it("goes to a work item's worktree, and a kept prompt does not hold the employee's text", async () => {
    const session = await openSession(undefined, employee(success({ item, agent: 'e', learningContext: 'Learned' })));
    // The spaces around `Own` and the `tools` entry show what the employee's body changes: the
    // expected system text is trimmed and the expected body has no `tools`.
    const prompt = { parts: [], system: ' Own ', tools: { bash: false } };
    for (let run = 0; run < 3; run++) {
      await session.sendPrompt(prompt);
      await session.busy();
      await session.idle();
    }
    const system = expect.stringMatching(/^Own\n\n\[SYSTEM\] .* BUG-1。\n.* fix 上工作。\n.*\n.*\n.*\n\nLearned$/);
    expect(session.client.sessionPromptAsync.mock.lastCall?.slice(2)).toEqual([
      { parts: [], messageID: expect.any(String), agent: 'e', system },
      { directory: '/work/tree' },
    ]);
    // The offer holds the caller's own text and tools. Had it kept the extended body, sending it
    // again would add the employee's text a second time.
    expect(session.state().corruptedRecovery).toEqual({ payload: prompt, workspaceId: 'ws', sessionId: 'A' });
  });

  it("asks for no commit when a work item runs in the user's own folder", async () => {
    const inFolder = { ...item, branchName: null, worktreePath: null };
    const session = await openSession(undefined, employee(success({ item: inFolder, agent: 'e' })));
    await session.send();
    // The `s` flag lets the dots cross line breaks, so the lookahead rules out the commit
    // instruction anywhere in the text, while the rest demands the one that forbids staging or
    // committing.
    const system = expect.stringMatching(/^(?!.*创建本地提交).*不要暂存或提交/s);
    expect(session.client.sessionPromptAsync.mock.lastCall?.[2]).toMatchObject({ system });
  });

  it.each([
    ['completed', 'completed'],
    ['interrupted', 'cancelled'],
    ['failed', 'cancelled'],
  ])('is not ended by the last event of the previous run, which ended as %s', async (outcome, status) => {
    const session = await openSession(snapshot('busy', [], [OPEN_TODO]));
    await session.emit('session.status', { status: { type: 'idle' } });
    await session.send('Queued');
    await session.emit('session.idle', { outcome });
    expect(session.state()).toMatchObject({ status: { type: 'preparing' }, runTiming: { active: true } });
    expect(session.state().todos).toMatchObject([{ status }]);
  });

  it('leaves another session alone when it fails after a switch', async () => {
    const session = await openSession();
    const give = holdNext(session.client.sessionPromptAsync);
    const refused = expect(session.send()).rejects.toThrow('Offline');
    session.client.getSessionSnapshot.mockResolvedValue(snapshot('busy'));
    await session.select('B');
    await give(Promise.reject(new ApiError(503, 'unavailable', 'Offline')));
    await refused;
    expect(session.state()).toMatchObject({ status: { type: 'busy' }, runTiming: { active: true } });
  });
});

describe('stopping', () => {
  it('does nothing in an idle session', async () => {
    const session = await openSession();
    await session.abort();
    expect([session.texts(), session.client.sessionAbort.mock.calls]).toEqual([[], []]);
  });

  it('adds one card to the streaming message, refuses prompts until the end, and cancels the todos', async () => {
    const session = await openSession(snapshot('busy', [user('u'), answer('a', [textPart('a', 'x')])], [OPEN_TODO]));
    await session.delta('a', 'y');
    const give = holdNext(session.client.sessionAbort);
    void session.abort();
    void session.abort();
    await expect(session.send()).rejects.toThrow('当前会话正在停止，请稍后再发送');
    expect(session.state().status.type).toBe('aborting');
    await session.emit('session.error', ABORTED);
    // The run's last events arrive before the answer to the stop request, so the end is handled
    // twice and must still leave one card.
    await session.idle();
    await give();

    expect(session.state().messages[1]?.parts).toMatchObject([
      { text: 'xy' },
      { text: '会话已取消', _error: 'aborted' },
    ]);
    expect(session.state()).toMatchObject({ status: { type: 'idle' }, todos: [{ status: 'cancelled' }] });
    expect(session.client.sessionAbort).toHaveBeenCalledOnce();
  });

  it('keeps card and idle status when the request fails', async () => {
    const session = await openSession(snapshot('busy', [user('u')]));
    session.client.sessionAbort.mockRejectedValue(new Error('Offline'));
    await expect(session.abort()).rejects.toThrow('Offline');
    // The card and the idle status come from `abort` itself: its `finally` ends the run, although
    // the error still reaches the caller.
    expect([session.texts(), session.state().status.type]).toEqual([['u', '会话已取消'], 'idle']);
  });

  it('waits for a prompt that is still on its way', async () => {
    const session = await openSession();
    const give = holdNext(session.client.sessionPromptAsync);
    void session.send();
    void session.abort();
    await settle();
    expect(session.client.sessionAbort).not.toHaveBeenCalled();
    await give();
    expect(session.client.sessionAbort).toHaveBeenCalledOnce();
  });

  it("lets the next prompt go although the stopped run's events come later", async () => {
    const session = await openSession(snapshot('busy', [user('u')]));
    await session.abort();
    await session.send('Next');
    await session.emit('session.error', ABORTED);
    await session.idle();
    expect([session.texts(), session.state().status.type]).toEqual([['u', 'Next'], 'preparing']);
    expect(session.state().messages).toHaveLength(2);
  });

  it('takes a todo list that the run wrote before the stop, although its event comes after', async () => {
    const session = await openSession(snapshot('busy', [user('u')]));
    await session.abort();
    await session.emit('todo.updated', { todos: [OPEN_TODO] });
    await session.idle();
    expect(session.state().todos).toEqual([{ ...OPEN_TODO, status: 'cancelled' }]);
  });

  it('does not mark a later run, which was started elsewhere, as stopped', async () => {
    const session = await openSession(snapshot('busy', [user('u')]));
    await session.abort();
    await session.idle();
    session.client.getSessionSnapshot.mockResolvedValue(snapshot('busy', [user('u'), user('next', 3)], [OPEN_TODO]));
    await session.refresh();
    await session.idle();
    expect([session.texts(), session.state().todos[0]?.status]).toEqual([['u', 'next'], 'completed']);
  });

  it('concerns its own session only', async () => {
    const session = await openSession(snapshot('busy', [], [OPEN_TODO]));
    const give = holdNext(session.client.sessionAbort);
    void session.abort();
    await session.select('B');
    await session.send();
    await give();
    expect(session.state()).toMatchObject({ status: { type: 'preparing' }, todos: [OPEN_TODO] });
  });
});

describe('deleting a message', () => {
  it('puts it back when the server refuses, and does not ask about a card that the page made', async () => {
    const session = await openSession(snapshot('busy', [user('u')]));
    // The stop adds a message for its card, which exists only in the page: deleting it stays
    // final, whereas the refused deletion of `u` is undone.
    await session.abort();
    session.client.deleteMessage.mockRejectedValue(new Error('Busy'));
    for (const { info } of session.state().messages) await session.deleteMessage(info.id);
    await settle();
    expect(session.texts()).toEqual(['u']);
    expect(session.client.deleteMessage).toHaveBeenCalledExactlyOnceWith('ws', 'A', 'u');
  });
});
