/*
 * Sends events through a scripted session and checks what views would read from its state, along
 * with the window and file events that leave it. A case opens a session, some from a snapshot with
 * a given status, and awaits one event after another, because the results depend on their order.
 * Listeners that a case registers on the window or in the shared map are removed when it finishes,
 * since they would otherwise hear the events of later cases.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { onWindowEvent } from '../../../../shell/base/window-events.ts';
import { answer, openSession, snapshot, textPart, user } from '../testing/scripted-session.ts';
import { workspaceFileListeners } from './workspace-file-events.ts';

/**
 * Marks a step that sends the part with its full text; a plain string is sent as a delta.
 */
const whole = (text: string) => ({ whole: text });

// In the second row the early deltas join to "cde", whose "c" overlaps the end of "abc", which
// gives "abcde". In the third, "abc" already contains the early "b", so nothing is added. In the
// fourth, the late "ab" is only the beginning of "abc" and must not shorten it, whereas "x" shares
// nothing with the text and replaces it.
it.each([
  ['appends deltas, also repeated ones', [whole('a'), 'b', 'b'], 'abb'],
  ['merges early deltas by their overlap', ['cd', 'e', whole('abc')], 'abcde'],
  ['skips early deltas that the part holds', ['b', whole('abc')], 'abc'],
  ['keeps the longer text after a late update', [whole('a'), 'bc', whole('ab')], 'abc'],
  ['takes an unrelated text', [whole('abc'), whole('x')], 'x'],
  ['removes replacement characters', [whole('a\uFFFD'), '\uFFFDb'], 'ab'],
])('%s', async (_title, steps, expected) => {
  const session = await openSession();
  for (const step of steps) {
    if (typeof step === 'string') await session.delta('a', step);
    else await session.emit('message.part.updated', { part: textPart('a', step.whole) });
  }
  expect(session.texts()).toEqual([expected]);
  // The steps send no message.updated, yet the message that holds the part must count as the
  // assistant's.
  expect(session.state().messages[0]?.info.role).toBe('assistant');
});

it('gives only the changed message and part a new identity for a token', async () => {
  const tool = { id: 't', messageID: 'a', sessionID: 'A', type: 'tool', tool: 'read' };
  const session = await openSession(snapshot('busy', [user('u'), answer('a', [tool, textPart('a', 'x')])]));
  // The first token goes in before the comparison, so that the run already counts message "a" and
  // the next token changes nothing but the text.
  await session.delta('a', 'y');
  const before = session.state();
  await session.delta('a', 'z');
  // The run's clock may have ticked meanwhile.
  const after = { ...session.state(), runTiming: before.runTiming };

  // Compares the fields of the state by identity: a field that is rebuilt with equal content would
  // fail here, as it would make its views render again.
  expect(Object.entries(after).filter(([key, value]) => Reflect.get(before, key) !== value)).toEqual([
    ['messages', after.messages],
  ]);
  expect(after.messages[0]).toBe(before.messages[0]);
  expect(after.messages[1]?.info).toBe(before.messages[1]?.info);
  expect(after.messages[1]?.parts[0]).toBe(before.messages[1]?.parts[0]);
  // The earlier state still reads "xy", which shows that the part was replaced and not changed in
  // place.
  expect([before, after].map(({ messages }) => messages[1]?.parts[1])).toMatchObject([{ text: 'xy' }, { text: 'xyz' }]);
  expect(after).toMatchObject({ streamingMessageId: 'a', runTiming: { messageIds: ['a'] } });
});

it('keeps the earlier fields of a tool call, and sorts by creation time and then by arrival', async () => {
  const session = await openSession();
  const tool = (state: object) => ({ part: { id: 't', messageID: 'c', sessionID: 'A', type: 'tool', state } });
  // The tool part arrives before its message "c" is known and must still be there once the message
  // comes.
  await session.emit('message.part.updated', tool({ status: 'running', input: { a: 1 } }));
  await session.emit('message.part.updated', tool({ status: 'completed' }));
  for (const id of ['b', 'a']) await session.emit('message.updated', answer(id));
  // The creation time 1 moves "c" to the front, although its record arrives last; "b" stays before
  // "a" because it arrived first.
  await session.emit('message.updated', answer('c', [], { time: { created: 1 } }));
  await session.emit('message.updated', { sessionID: 'B', info: { id: 'foreign', sessionID: 'B' } });
  expect(session.state().messages.map(({ info }) => info.id)).toEqual(['c', 'b', 'a']);
  expect(session.state().messages[0]?.parts).toMatchObject([{ state: { status: 'completed', input: { a: 1 } } }]);

  await session.emit('message.removed', { messageID: 'b' });
  await session.emit('message.part.removed', { messageID: 'c', partID: 't' });
  // Message "c" stays in the list after its last part is gone.
  expect(session.state().messages).toMatchObject([{ parts: [] }, { info: { id: 'a' } }]);
});

it('completes open todos at the end of the run, and drops late ones', async () => {
  const session = await openSession(snapshot('busy', [], [{ id: '1', content: 'One', status: 'pending' }]));
  const idled = vi.fn();
  onTestFinished(onWindowEvent('session:idle', idled));
  await session.emit('todo.updated', { todo: { id: '1', status: 'cancelled' } });
  await session.emit('todo.updated', { todo: { id: '2', content: 'Two', status: 'in_progress' } });
  await session.idle();
  // One open entry after the end is enough to drop this whole list.
  await session.emit('todo.updated', { todos: [{ id: '3', content: 'Late', status: 'pending' }] });
  expect(session.state().todos).toEqual([
    { id: '1', content: 'One', status: 'cancelled' },
    { id: '2', content: 'Two', status: 'completed' },
  ]);
  expect(idled).toHaveBeenCalledOnce();
});

it('publishes the file events inside the root', async () => {
  const session = await openSession();
  const heard: string[] = [];
  workspaceFileListeners.set('ws', new Set([({ type, path }) => heard.push(`${type} ${path}`)]));
  onTestFinished(() => workspaceFileListeners.clear());
  // "unlink" means a deletion only in a watcher event, so this one is published as a write.
  // "/workshop/d" below begins with the same letters as "/work" but lies outside it.
  await session.emit('file.edited', { file: '/work/a/b.md', event: 'unlink' });
  await session.emit('file.watcher.updated', { file: '/work/c', event: 'unlink' });
  await session.emit('file.edited', { file: '/workshop/d' });
  expect(heard).toEqual(['write a/b.md', 'delete c']);
});

it('follows the session record, and closes a session that is deleted elsewhere', async () => {
  const session = await openSession(snapshot('idle', [user('u')]));
  const listChanged = vi.fn();
  onTestFinished(onWindowEvent('session:list-changed', listChanged));
  // The record has no directory, and the known one must remain.
  await session.emit('session.updated', { info: { id: 'A', title: 'Named' } });
  expect(session.state().session).toEqual({ id: 'A', directory: '/work', title: 'Named' });
  await session.emit('session.deleted');
  expect(session.state()).toMatchObject({ session: null, messages: [], loading: false });
  expect(session.inputs.getState().selectedSessionId).toBeNull();
  expect(listChanged).toHaveBeenCalledOnce();
});
