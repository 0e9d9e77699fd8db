/*
 * Feeds agent events to a `LiveTask` and checks the page events that come out, with neither a
 * server nor a timer. The builders make parts and events for one assistant message, `msg_2`, and
 * `runningTask` applies a batch and takes the changes. The steps of a test share one task, so each
 * expectation depends on the steps before it.
 */
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import type { MessagePart, ToolState } from '@velmor/shared/agent-server/message';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import { expect, it } from 'vitest';
import { LiveTask } from './live-task.ts';

const place = { sessionID: 'ses_1', directory: '/work' };
const belongsTo = (messageID: string) => ({ messageID, sessionID: 'ses_1' });
const answer: SessionMessage['info'] = {
  id: 'msg_2',
  sessionID: 'ses_1',
  role: 'assistant',
  parentID: 'msg_1',
  agent: 'velmor',
  providerID: 'p',
  modelID: 'm',
  cost: 0,
  tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
  time: { created: 5 },
};
const text = (id: string, content: string, type: 'text' | 'reasoning' = 'text'): MessagePart => ({
  id,
  type,
  text: content,
  ...belongsTo('msg_2'),
});
const updated = (part: MessagePart): AgentEvent => ({
  type: 'message.part.updated',
  properties: { part, ...place },
});
const grows = (partID: string, delta: string): AgentEvent => ({
  type: 'message.part.delta',
  properties: { messageID: 'msg_2', partID, field: 'text', delta, ...place },
});
const call = (state: ToolState): MessagePart => ({
  id: 'prt_3',
  type: 'tool',
  tool: 'bash',
  callID: 'c',
  state,
  ...belongsTo('msg_2'),
});

function runningTask() {
  const task = new LiveTask('ses_1');
  return {
    task,
    // Takes the changes once, after the whole batch, so several events for one part give a single
    // page event.
    after(...events: AgentEvent[]) {
      for (const event of events) task.apply(event);
      return task.takeChanges();
    },
  };
}

it('tells each text, thought and tool call once, and then only how it changes', () => {
  const { after } = runningTask();
  const begins: AgentEvent = { type: 'message.updated', properties: { info: answer, ...place } };
  // An empty text yields no page message and is not recorded as told, so the next delta adds
  // `prt_1` instead of updating it.
  expect(after(begins, updated(text('prt_1', '', 'reasoning')))).toEqual([]);
  expect(after(grows('prt_1', 'Hm'))).toMatchObject([
    { type: 'work:messageAdded', message: { id: 'prt_1', role: 'assistant', content: '', thinkContent: 'Hm' } },
  ]);
  // The answer joins the reasoning before it, so 'A' + 'nswer' arrives as an update of `prt_1`,
  // and `prt_2` never appears as an id.
  expect(after(updated(text('prt_2', 'A')), grows('prt_2', 'nswer'))).toMatchObject([
    { type: 'work:messageUpdated', messageId: 'prt_1', content: 'Answer', thinkContent: 'Hm' },
  ]);

  const input = { command: 'make' };
  expect(after(updated(call({ status: 'running', input })))).toMatchObject([
    { type: 'work:messageAdded', message: { id: 'prt_3', role: 'tool', toolName: 'bash', content: 'make' } },
  ]);
  expect(after(updated(call({ status: 'error', input, error: 'No rule' })))).toMatchObject([
    { type: 'work:messageUpdated', messageId: 'prt_3', content: 'make\n\nNo rule', isError: true },
  ]);
  // With an empty output the content stays 'make', so the change of `isError` from undefined to
  // false must be enough for an update.
  const silent = { status: 'completed', input, output: '' } as const;
  const [running, ended] = [
    after(updated({ ...call({ status: 'running', input }), id: 'prt_4' })),
    after(updated({ ...call(silent), id: 'prt_4' })),
  ];
  expect([running, ended]).toMatchObject([
    [{ message: { isError: undefined } }],
    [{ type: 'work:messageUpdated', messageId: 'prt_4', content: 'make', isError: false }],
  ]);
  expect(after()).toEqual([]);
});

it('builds on the stored messages after it has missed their beginning', () => {
  const { task, after } = runningTask();
  // No `message.updated` came first, so the delta is dropped and 'lost' must not show up later.
  expect(after(grows('prt_2', 'lost'))).toEqual([]);
  const stored = [{ info: answer, parts: [text('prt_2', 'Half an ')] }];
  // `merge` also records the stored message as told and keeps its parts, so the next delta extends
  // 'Half an ' and gives an update.
  expect(task.merge(stored)).toMatchObject([{ id: 'prt_2', content: 'Half an ' }]);
  expect(after(grows('prt_2', 'answer'))).toMatchObject([
    { type: 'work:messageUpdated', messageId: 'prt_2', content: 'Half an answer' },
  ]);
});
