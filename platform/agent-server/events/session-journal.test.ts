/*
 * Runs a `SessionJournal` over a real `SessionStore` in a temporary database file and compares
 * what reaches the listeners with what the store holds. The hub's listener collects envelopes in
 * `sent`, and the tests look at their order, their content and their timing. The shared variables
 * are set up anew before each test, and the hooks close whichever store and journal they hold at
 * the end. Time is faked, so delays pass only when a test advances the clock.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentEvent, GlobalEventEnvelope } from '@velmor/shared/agent-server/event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SessionStore } from '../store/session-store.ts';
import { overwritePage, PAGE_BYTES } from '../testing/overwrite-page.ts';
import { EventHub } from './event-hub.ts';
import { SessionJournal } from './session-journal.ts';

let folder: string;
let store: SessionStore;
let journal: SessionJournal;
let sent: GlobalEventEnvelope[];
let sessionID: string;
const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
const workspace = { id: 'ws_1', directory: '/work' };

beforeEach(() => {
  // The fake clock also drives `Date.now()`, which the journal uses to forget ended runs, so
  // advancing the timers ages those entries too.
  vi.useFakeTimers();
  folder = mkdtempSync(join(tmpdir(), 'journal-'));
  store = new SessionStore(join(folder, 'sessions.db'));
  const hub = new EventHub();
  journal = new SessionJournal(store, hub, log);
  sent = [];
  // Listening starts before the session is created, so `sent` begins with a "session.created"
  // unless a test empties it.
  hub.listen(({ envelope }) => sent.push(envelope));
  sessionID = journal.createSession({ workspace, directory: '/work/tree' }).id;
});

afterEach(() => {
  // The journal goes first because closing it writes waiting text to the store. Real timers return
  // last, since the journal's pending timer belongs to the fake clock.
  journal.close();
  store.close();
  rmSync(folder, { recursive: true });
  vi.useRealTimers();
});

const types = () => sent.map(({ payload }) => payload.type);
const text = (id: string, value: string) => ({
  part: { id, messageID: 'msg_1', sessionID, type: 'text', text: value } as const,
});
const delta = (partID: string, value: string) => ({ messageID: 'msg_1', partID, field: 'text', delta: value }) as const;

/**
 * Parts made by `text` and `delta` belong to "msg_1", so tests call this before they publish any.
 */
function publishMessage() {
  const time = { created: journal.nextMessageTime(sessionID) };
  journal.publish(sessionID, 'message.updated', { info: { id: 'msg_1', sessionID, role: 'user', time, agent: 'a' } });
}

test('a run opens and closes in the order that its readers rely on', () => {
  journal.beginRun(sessionID, { agent: 'velmor' });
  journal.endRun(sessionID, { outcome: 'failed', error: { name: 'APIError', data: { message: 'rate limit' } } });
  // The first entry comes from the setup. `beginRun` adds the busy status and an update; `endRun`
  // adds an update, the idle status and "session.idle".
  expect(types()).toEqual([
    'session.created',
    'session.status',
    'session.updated',
    'session.updated',
    'session.status',
    'session.idle',
  ]);
  // The two folders differ on purpose: the envelope carries the session's own "/work/tree", the
  // properties the workspace's "/work".
  expect(sent.at(-1)).toEqual({
    directory: '/work/tree',
    payload: { type: 'session.idle', properties: { sessionID, directory: '/work', outcome: 'failed' } },
  });
  expect(store.session(sessionID)).toMatchObject({ outcome: 'failed', error: 'rate limit', status: { type: 'idle' } });
});

test("an event's content is already in the store when a listener gets the event", () => {
  const seen: unknown[] = [];
  const hub = new EventHub();
  // A second journal on the same store, with its own hub, so that this listener hears only what is
  // published through it.
  const observed = new SessionJournal(store, hub, log);
  hub.listen(({ envelope }) => {
    const event = envelope.payload as AgentEvent;
    if (event.type === 'message.part.updated') seen.push(store.message(sessionID, 'msg_1')?.parts.length);
  });
  observed.together(() => {
    publishMessage();
    observed.publish(sessionID, 'message.part.updated', text('prt_1', 'a'));
    observed.publish(sessionID, 'message.part.updated', text('prt_2', 'b'));
    expect(seen).toEqual([]);
  });
  // Both events see two parts because delivery waits for the outermost commit. Sending after each
  // publish would give 1, then 2.
  expect(seen).toEqual([2, 2]);
});

test('what fails half-way is neither stored nor sent', () => {
  sent.length = 0;
  expect(() =>
    journal.together(() => {
      // This nested transaction succeeds, but its event stays queued until the outer call ends,
      // and the error there drops it.
      publishMessage();
      throw new Error('no');
    }),
  ).toThrow('no');
  expect(sent).toEqual([]);
  expect(store.messages(sessionID)).toEqual([]);
});

test('deltas are joined, keep their place among other events and add up to the stored text', () => {
  // A baseline, so that timers of the store's own do not count as left behind by the journal.
  const timersOfStore = vi.getTimerCount();
  publishMessage();
  journal.publish(sessionID, 'message.part.updated', text('prt_1', 'a'));
  sent.length = 0;
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'b'));
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'c'));
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'd'));
  // With no timer running, "b" leaves at once and starts the 30 ms interval; "c" and "d" are
  // joined while they wait.
  expect(sent.map(({ payload }) => payload.properties)).toMatchObject([{ delta: 'b' }]);
  vi.advanceTimersByTime(30);
  expect(sent.map(({ payload }) => payload.properties)).toMatchObject([{ delta: 'b' }, { delta: 'cd' }]);
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'e'));
  // "e" is still waiting here. Publishing anything else for the session sends it first, which
  // gives the third delta before the update.
  journal.publish(sessionID, 'message.part.updated', text('prt_2', 'x'));
  expect(types()).toEqual(['message.part.delta', 'message.part.delta', 'message.part.delta', 'message.part.updated']);
  expect(store.message(sessionID, 'msg_1')?.parts).toMatchObject([{ text: 'abcde' }, { text: 'x' }]);
  vi.advanceTimersByTime(100);
  // A timer that fires with nothing waiting does not start another.
  expect(vi.getTimerCount()).toBe(timersOfStore);
});

test('text that cannot be stored for a while leaves no gap, and does not hold up the error that ends its run', () => {
  publishMessage();
  journal.publish(sessionID, 'message.part.updated', text('prt_1', 'a'));
  const fillDisk = () =>
    vi.spyOn(store, 'addText').mockImplementation(() => {
      throw new Error('database or disk is full');
    });
  const fullDisk = fillDisk();
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'b'));
  // The failed write of "b" put it back and set a retry after 1000 ms, so "c" and later "d" join
  // it. At 1000 ms "bcd" is stored in one piece behind "a".
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'c'));
  fullDisk.mockRestore();
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'd'));
  vi.advanceTimersByTime(1000);
  expect(store.message(sessionID, 'msg_1')?.parts).toMatchObject([{ text: 'abcd' }]);

  fillDisk();
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'e'));
  // This publish tries to store the waiting "e" first and fails. That attempt has taken "e" off
  // the waiting texts, so "session.error" has nothing left to write and gets through.
  expect(() => journal.publish(sessionID, 'message.part.updated', text('prt_1', 'abcde'))).toThrow('disk is full');
  const error = { name: 'UnknownError', data: { message: 'disk is full' } } as const;
  journal.publish(sessionID, 'session.error', { error, nextAttempt: null });
  expect(types().at(-1)).toBe('session.error');
});

test('text for a removed part ends nothing', () => {
  publishMessage();
  journal.publish(sessionID, 'message.part.updated', text('prt_1', 'a'));
  journal.publish(sessionID, 'message.removed', { messageID: 'msg_1' });
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'b'));
  journal.publish(sessionID, 'message.part.delta', delta('prt_1', 'c'));
  // "b" was tried at once, "c" is tried now. The store finds no part for either, so no event
  // follows and nothing is thrown.
  vi.advanceTimersByTime(30);
  expect(types().at(-1)).toBe('message.removed');
});

test('a late reader is told of a run that has just ended, unless the next one has started', () => {
  const ended = () => journal.recentlyEnded('ws_1').map(({ payload }) => payload.type);
  journal.beginRun(sessionID, { agent: 'velmor' });
  journal.endRun(sessionID, { outcome: 'completed' });
  expect(ended()).toEqual(['session.idle']);
  expect(journal.recentlyEnded('ws_2')).toEqual([]);
  journal.beginRun(sessionID, { agent: 'velmor' });
  expect(ended()).toEqual([]);
  journal.endRun(sessionID, { outcome: 'completed' });
  // An entry exactly 3000 ms old is still reported, hence the extra millisecond.
  vi.advanceTimersByTime(3001);
  expect(ended()).toEqual([]);
});

test("a fork's events do not name its parent, a sub-agent's do", () => {
  const session = store.session(sessionID);
  if (!session) throw new Error('no session');
  const fork = journal.forkSession(session);
  const child = journal.createSession({ workspace, directory: '/work', parentID: sessionID });
  const parents = sent.map(({ payload }) =>
    payload.type === 'session.created' ? payload.properties.info.parentID : '',
  );
  // In order: the session from the setup, the fork, the sub-agent's session. Only the events hide
  // a fork's parent; the returned object keeps it.
  expect(parents).toEqual([undefined, undefined, sessionID]);
  expect(fork.parentID).toBe(sessionID);
  expect(child.parentID).toBe(sessionID);
  sent.length = 0;
  journal.deleteSession(sessionID);
  // The sub-agent's session is announced before its parent, and the fork is not deleted with them.
  expect(sent.map(({ payload }) => payload.properties)).toMatchObject([{ sessionID: child.id }, { sessionID }]);
});

test('a run whose end cannot be stored still becomes idle, until the next run', () => {
  // Three separate questions to the store about the same state, which must agree after each
  // failure.
  const state = () => [
    store.session(sessionID)?.status?.type,
    store.isBusy(sessionID),
    store.busySessions('ws_1').length,
  ];
  journal.beginRun(sessionID, { agent: 'velmor' });
  vi.spyOn(store, 'closeRun').mockImplementation(() => {
    throw new Error('database or disk is full');
  });
  expect(() => journal.endRun(sessionID, { outcome: 'completed' })).toThrow('disk is full');
  expect(types().slice(-3)).toEqual(['session.updated', 'session.status', 'session.idle']);
  expect(state()).toEqual(['idle', false, 0]);

  const beginOnFullDisk = () => {
    journal.beginRun(sessionID, { agent: 'velmor' });
    throw new Error('database or disk is full');
  };
  // The rollback must also undo the busy mark that `beginRun` had already set.
  expect(() => journal.together(beginOnFullDisk)).toThrow('disk is full');
  expect(state()).toEqual(['idle', false, 0]);

  journal.beginRun(sessionID, { agent: 'velmor' });
  expect(state()).toEqual(['busy', true, 1]);
});

test('a session whose messages are on a damaged page can be deleted, and the others stay', () => {
  const path = join(folder, 'sessions.db');
  const lost = journal.createSession({ workspace, directory: '/work' }).id;
  // The first session gets one small part, the other fifty of half a page each, so its text
  // spreads over many pages.
  for (const [id, bytes] of [[sessionID, 10] as const, [lost, 50 * PAGE_BYTES] as const]) {
    const info = { id: 'msg_1', sessionID: id, role: 'user', time: { created: 1 }, agent: 'a' } as const;
    journal.publish(id, 'message.updated', { info });
    for (let part = 0; part < bytes / PAGE_BYTES; part += 1) {
      const text = `${id} ${part};`.padEnd(PAGE_BYTES / 2);
      store.putPart(id, { id: `prt_${part}`, messageID: 'msg_1', sessionID: id, type: 'text', text });
    }
  }
  store.close();
  // The text of part 20 marks a page amid the lost session's content. Its byte offset divided by
  // the page size, rounded down, is the page's index: an offset of 2.5 pages gives 2.
  overwritePage(path, () => Math.floor(readFileSync(path).indexOf(`${lost} 20;`) / PAGE_BYTES));
  store = new SessionStore(path);
  journal = new SessionJournal(store, new EventHub(), log);

  // Shows that the damage really hits this session's messages, as otherwise the deletion below
  // would prove nothing.
  expect(() => store.messages(lost)).toThrow('malformed');
  journal.deleteSession(lost);
  expect(store.list(workspace.id, {}).map(({ id }) => id)).not.toContain(lost);
  expect(store.messages(sessionID)).toHaveLength(1);
});
