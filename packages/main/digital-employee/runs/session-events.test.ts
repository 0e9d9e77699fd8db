/*
 * Feeds session events to a handler and checks what they do to a work item: its status, its error
 * text and the events recorded for it. Each test first walks an item through the given statuses in
 * a store, then passes events to a handler whose agent server and settlement are mocks. The table
 * holds the direct event-to-status cases. The tests after it cover an idle event without an
 * outcome, a wrong folder and events that must not be recorded.
 */
import type { WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { expect, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { itemWithSession, SESSION } from '../testing/item-with-session.ts';
import { SessionEvents } from './session-events.ts';

function itemIn(...way: WorkItemStatus[]) {
  const { folder, store, id, item, newEvents, database } = itemWithSession(...way);
  const settleWorkItem = vi.fn(async () => {});
  const getSession = vi.fn();
  const log = { info() {}, warn() {}, error() {}, debug() {} };
  const settlement = { settleWorkItem };
  const events = new SessionEvents({ getWorkItemStore: () => store, sessions: { getSession }, settlement, log });
  return {
    store,
    database,
    id,
    settleWorkItem,
    getSession,
    // The caller's properties are spread last, so a test can also replace the session id. An empty
    // directory stays empty, because a default parameter applies only to undefined.
    handle(type: string, properties: object = {}, directory: string | null = folder) {
      events.handle({ directory, payload: { type, properties: { sessionID: SESSION, ...properties } } });
    },
    item,
    newEvents,
  };
}

const busy = { status: { type: 'busy' } };
const ABORTED = { error: { name: 'MessageAbortedError', data: { message: 'The run was aborted' } } };
/**
 * The table expects "It broke" for this text, so the surrounding spaces must be trimmed on the way
 * to the item.
 */
const error = { error: { data: { message: ' It broke ' } } };

// The columns are the statuses walked through, the event type, its extra properties, then the
// expected status and error. "The first reason" is the error that an item already has when its way
// ends in BLOCKED.
test.each<[WorkItemStatus[], string, object, WorkItemStatus, string | null]>([
  [['RUNNING'], 'session.idle', { outcome: 'completed' }, 'SETTLING', null],
  [['RUNNING'], 'session.status', { status: { type: 'idle' }, outcome: 'completed' }, 'SETTLING', null],
  [['RUNNING'], 'session.idle', { outcome: 'failed' }, 'BLOCKED', '关联 Session 执行失败，请继续执行后重试'],
  [['RUNNING'], 'session.idle', { outcome: 'interrupted' }, 'BLOCKED', '关联 Session 执行已中断'],
  [['RUNNING'], 'session.error', error, 'BLOCKED', 'It broke'],
  [['RUNNING'], 'session.error', { ...error, nextAttempt: null }, 'BLOCKED', 'It broke'],
  // "继续执行" would send the whole task again, beside the server's own attempt.
  [['RUNNING'], 'session.error', { ...error, nextAttempt: 1 }, 'RUNNING', null],
  [['RUNNING'], 'session.error', {}, 'BLOCKED', '关联 Session 执行失败'],
  [['RUNNING'], 'session.error', ABORTED, 'BLOCKED', '关联 Session 执行已中断'],
  [['RUNNING'], 'session.deleted', {}, 'BLOCKED', '关联 Session 已删除，任务执行已中断'],
  [['RUNNING', 'BLOCKED'], 'session.idle', { outcome: 'failed' }, 'BLOCKED', 'The first reason'],
  [['RUNNING', 'BLOCKED'], 'session.idle', { outcome: 'completed' }, 'SETTLING', null],
  [['RUNNING', 'BLOCKED'], 'session.status', busy, 'RUNNING', null],
  [['RUNNING', 'BLOCKED'], 'session.error', error, 'BLOCKED', 'The first reason'],
  [['RUNNING', 'SETTLING', 'REVIEW_REQUIRED'], 'session.status', busy, 'REVIEW_REQUIRED', null],
  [['RUNNING', 'SETTLING', 'COMPLETED'], 'session.idle', { outcome: 'failed' }, 'COMPLETED', null],
  [['RUNNING', 'SETTLING', 'REVIEW_REQUIRED'], 'session.error', error, 'REVIEW_REQUIRED', null],
  [['RUNNING', 'SETTLING'], 'session.idle', { outcome: 'completed' }, 'SETTLING', null],
  [['CANCELLED'], 'session.status', busy, 'CANCELLED', null],
])('%j: after %s with %j the item is %s', (way, type, properties, status, message) => {
  const { handle, item, newEvents, settleWorkItem, id } = itemIn(...way);
  handle(type, properties);
  expect(item()).toMatchObject({ status, error: message });
  // The incoming event is recorded before it is applied, so it precedes the status change that it
  // causes.
  expect(newEvents()[0]).toMatchObject({ eventType: type, actorId: SESSION, payload: { type } });
  // Settlement is expected only when this event moved the item to SETTLING. An item that was
  // already there must not be settled a second time.
  const isSettled = status === 'SETTLING' && way.at(-1) !== 'SETTLING';
  return vi.waitFor(() => expect(settleWorkItem.mock.calls).toEqual(isSettled ? [[id, SESSION]] : []));
});

test('an idle event that does not tell the outcome is followed by a question', async () => {
  const { handle, item, getSession } = itemIn('RUNNING');
  getSession.mockResolvedValue({ outcome: 'failed' });
  handle('session.idle');
  // The handler returns before the session has been read, so the status has to be polled.
  await vi.waitFor(() => expect(item()?.status).toBe('BLOCKED'));
});

test('a session that leaves its folder stops the item, and is not recorded', () => {
  const outside = testFolder();
  for (const [folder, reason] of [
    ['', 'Session 未返回实际执行目录，拒绝继续结算'],
    [outside, `Session 执行目录越界: expected=`],
  ] as const) {
    const running = itemIn('RUNNING');
    running.handle('session.status', busy, folder);
    expect(running.item()).toMatchObject({ status: 'BLOCKED', error: expect.stringContaining(reason) });
    // The only trace is the change to BLOCKED; the busy event itself is missing from the list.
    expect(running.newEvents().map(({ eventType }) => eventType)).toEqual(['status.changed']);
    // A finished item no longer waits for its session, so the same wrong folder changes nothing
    // here.
    const finished = itemIn('RUNNING', 'SETTLING', 'COMPLETED');
    finished.handle('session.status', busy, folder);
    expect([finished.item()?.status, finished.newEvents()]).toEqual(['COMPLETED', []]);
  }
});

test('streamed text, other sessions and earlier executions leave no trace', () => {
  const { handle, newEvents, store, id, database } = itemIn('RUNNING');
  handle('message.part.delta', { delta: 'text' });
  handle('message.part.updated', { part: { text: 'long' } });
  // Filtering by actor leaves out events that the session did not cause. The delta is absent, and
  // the full part is stored in summarized form.
  const recorded = database.prepare('SELECT payload_json AS payload FROM work_item_events WHERE actor_id = ?');
  expect(recorded.all(SESSION).map(({ payload }) => JSON.parse(String(payload)))).toEqual([
    expect.objectContaining({ summarized: true, type: 'message.part.updated' }),
  ]);
  handle('session.idle', { sessionID: 'other', outcome: 'completed' });
  store.setStatus(id, 'CANCELLED');
  // A new execution turns SESSION into the session of an earlier one, whose events are ignored.
  store.createExecution(id);
  // Taken after the cancellation and the new execution, so that only the late error event could
  // make a difference.
  const before = newEvents();
  handle('session.error', error);
  expect(newEvents()).toEqual(before);
});
