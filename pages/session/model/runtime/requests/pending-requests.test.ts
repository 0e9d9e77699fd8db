/*
 * Checks how waiting permissions and questions are shown, answered and cleared, using a scripted
 * session. Tests emit events or set the state directly, answer through the session, and then look
 * at the page state, the client's mocks, the posts to the host or local storage. The recovery
 * tests call the polling function themselves, with the session's client and state setter, so that
 * they control when it starts and ends.
 */
import { describe, expect, it, onTestFinished } from 'vitest';
import type { AgentServerClient } from '../../../../shell/agent-server/agent-server-client.ts';
import { holdNext, openSession, settle } from '../testing/scripted-session.ts';
import { recoverPendingQuestion } from './question-recovery.ts';

const QUESTION = { id: 'q', sessionID: 'A', questions: [{ question: 'Which?', options: [] }] };

describe('permissions', () => {
  it('keeps the first request until it is answered, also when the server refuses the answer', async () => {
    const session = await openSession();
    const shown = () => session.inputs.getState().permissionBySessionId.A?.id;
    await session.emit('permission.asked', { requestID: 'p1' });
    await session.emit('permission.asked', { requestID: 'p2' });
    // p2 was never stored, because p1 already held the place of session A. Its reply matches by
    // request id and must leave p1 alone.
    await session.emit('permission.replied', { requestID: 'p2' });
    session.client.permissionReply.mockRejectedValueOnce(new Error('Offline'));
    await expect(session.replyPermission('p1', 'once')).rejects.toThrow('Offline');
    expect(shown()).toBe('p1');
    // The metadata names a permission, yet 'once' must not create a rule; only 'always' does.
    await session.replyPermission('p1', 'once', { permission: 'bash' });
    expect([shown(), session.posted('always-allow-rules')]).toEqual([undefined, []]);
  });

  it("answers a sub-agent's request in its session, clears it under the root, and passes 'always' to the host", async () => {
    const session = await openSession();
    // The 7 is not text and must be missing from the patterns that reach the host.
    const metadata = { sessionID: 'child', permission: 'bash', patterns: ['ls', 7] };
    // The request is stored under root A but belongs to 'child', so the answer needs the session
    // from the metadata, and the removal has to go by request id instead of by session.
    session.inputs.setState({ permissionBySessionId: { A: { id: 'p', sessionID: 'child', metadata } } });
    await session.replyPermission('p', 'always', metadata);
    expect(session.client.permissionReply).toHaveBeenCalledWith('ws', 'child', 'p', { response: 'always' });
    expect(session.posted('always-allow-rules')).toEqual([
      { directory: '/work', permission: 'bash', patterns: ['ls'] },
    ]);
    expect(session.inputs.getState().permissionBySessionId).toEqual({});
  });
});

describe('questions', () => {
  async function recovering(repeat: boolean) {
    const session = await openSession();
    const recovery = new AbortController();
    // Repeated polling would otherwise outlive its test.
    onTestFinished(() => recovery.abort());
    const recover = () =>
      recoverPendingQuestion(
        {
          client: session.client as unknown as AgentServerClient,
          workspaceId: 'ws',
          sessionId: 'A',
          repeat,
          revision: session.runtime.questionRevision,
          setQuestions: session.inputs.getState().setQuestionBySessionId,
        },
        recovery.signal,
      );
    return { ...session, recover, shown: () => session.inputs.getState().questionBySessionId.A?.id };
  }

  it('follows the questions of every session, and stores the waiting ones', async () => {
    const session = await openSession();
    await session.emit('question.asked', QUESTION);
    await session.emit('question', { ...QUESTION, id: 'other', sessionID: 'B' });
    await session.emit('question.rejected', { requestID: 'other', sessionID: 'B' });
    // The handler also stores `tool: undefined`, which JSON leaves out, so the record equals
    // QUESTION. If nothing was stored, parsing the empty string throws and the test fails.
    expect(JSON.parse(localStorage.getItem('velmor:pendingQuestions') ?? '')).toEqual({ A: QUESTION });
    await session.rejectQuestion('q', 'A');
    expect(localStorage.getItem('velmor:pendingQuestions')).toBe('{}');
  });

  it('polls through failures until the server has the question, and clears one that it no longer has', async () => {
    const session = await recovering(true);
    // The first poll fails and the second finds the question. Later polls get the mock's default
    // answer, which has to clear it again.
    session.client.questionList.mockRejectedValueOnce(new Error('Offline')).mockResolvedValueOnce([QUESTION]);
    // Not awaited, since polling goes on while the test looks at the state.
    void session.recover();
    await settle(1500);
    expect(session.shown()).toBe('q');
    await settle(1500);
    expect(session.shown()).toBeUndefined();
  });

  it('does not restore a question that was answered meanwhile', async () => {
    const session = await recovering(false);
    await session.emit('question.asked', QUESTION);
    // Holds the server's list back until the answer is in. The list then still names the question,
    // but it was requested before the answer raised the revision, so it must be ignored as old.
    const give = holdNext(session.client.questionList);
    void session.recover();
    await session.replyQuestion('q', [['Yes']], 'A');
    await give([QUESTION]);
    expect(session.shown()).toBeUndefined();
  });
});
