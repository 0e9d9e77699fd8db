/*
 * Checks the activity store through its public state, with `fetch` replaced where a request is
 * made. Records enter as deltas or as a snapshot, and the tests read the derived lights back. Two
 * of them depend on timing: what happens before a pending request settles.
 */
import type { ActivityRecord } from '@velmor/shared/actions/activity';
import { afterEach, expect, test, vi } from 'vitest';
import { createActivityStore } from './activity-store.ts';

/**
 * `lists` is spread last, so a test names just the lists it cares about and the others stay empty.
 */
const record = (directory: string, lists: Partial<ActivityRecord>): ActivityRecord => ({
  directory,
  runningSessionIds: [],
  pendingApprovalSessionIds: [],
  idleUnreadSessionIds: [],
  failedSessionIds: [],
  totalEvents: 0,
  lastEventAt: 0,
  ...lists,
});

afterEach(() => vi.unstubAllGlobals());

test('a session that ends while the snapshot is being loaded does not stay running', async () => {
  const activities = [record('/a', { runningSessionIds: ['a'] }), record('/b', { runningSessionIds: ['b'] })];
  vi.stubGlobal('fetch', async () => Response.json({ activities }));
  const store = createActivityStore();

  // The load is not awaited yet, so the delta below reaches the store before the snapshot's answer
  // is processed.
  const loaded = store.getState().loadSnapshot(new AbortController().signal);
  store
    .getState()
    .applyDeltas([{ directory: '/a', changed: [], state: record('/a', { idleUnreadSessionIds: ['a'] }) }]);
  await loaded;

  // The snapshot still calls `a` running, but its record for `/a` is skipped because the delta has
  // already filled that folder.
  expect(Object.fromEntries(store.getState().sessionStatusById)).toEqual({ a: 'unread', b: 'running' });
});

test('a run that failed unseen does not get the light of a success', () => {
  const store = createActivityStore();
  const state = record('/a', { idleUnreadSessionIds: ['a', 'b'], failedSessionIds: ['b'] });
  store.getState().applyDeltas([{ directory: '/a', changed: [], state }]);
  expect(Object.fromEntries(store.getState().sessionStatusById)).toEqual({ a: 'unread', b: 'failed' });
});

test('marking a session as read turns its status light off at once, even if the host cannot be reached', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('Failed to fetch')));
  const store = createActivityStore();
  const state = record('/a', { idleUnreadSessionIds: ['read'], pendingApprovalSessionIds: ['waiting'] });
  store.getState().applyDeltas([{ directory: '/a', changed: [], state }]);

  const marked = store.getState().markRead('/a', 'read');
  // Read before the await, which proves that the light does not wait for the request.
  expect(store.getState().sessionStatusById.size).toBe(0);
  await marked;
  // `waiting` has no light, yet a pending approval still counts as activity.
  expect(store.getState().hasAnyActivity).toBe(true);
});
