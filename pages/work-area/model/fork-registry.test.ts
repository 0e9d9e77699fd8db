/*
 * Covers reading damaged storage, recording forks and finding the point where a fork ends. Each
 * test works on real local storage, which is emptied afterwards. The module's set of forks in
 * memory outlives a test, so ids recorded in one are still known in the next.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { forkPointMessageId, isUserFork, readForkRegistry, recordUserFork } from './fork-registry.ts';

const KEY = 'velmor.user-fork-sessions.v1';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

// The outer array in the second case must not be read as a workspace named `0`.
test.each([
  ['{broken', {}],
  ['[["s1"]]', {}],
  ['{"a": "s1", "b": [], "c": ["", 7, "s1"]}', { c: ['s1'] }],
])('the stored text %s reads as %o', (stored, registry) => {
  localStorage.setItem(KEY, stored);
  expect(readForkRegistry()).toEqual(registry);
});

test('a fork is stored once beside the earlier ones, and is known even when storage refuses it', () => {
  localStorage.setItem(KEY, '{"w": ["old"]}');
  recordUserFork(' w ', 'new ');
  recordUserFork('w', 'new');
  recordUserFork('w', ' ');
  // Installed after the earlier calls, so `new` is really stored and `unsaved` is known from
  // memory alone.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Quota exceeded');
  });
  recordUserFork('w', 'unsaved');

  expect(readForkRegistry()).toEqual({ w: ['old', 'new'] });
  expect(['old', 'new', 'unsaved', 'other'].filter((id) => isUserFork('w', id))).toEqual(['old', 'new', 'unsaved']);
  expect(isUserFork('elsewhere', 'new')).toBe(false);
});

// An answer yields the id after it, if there is one; a user message or an unknown id comes back
// unchanged.
test.each([
  ['user-1', 'user-1'],
  ['assistant-1', 'user-2'],
  ['assistant-2', undefined],
  ['unknown', 'unknown'],
])('a fork from %s ends before %s', (from, point) => {
  const ids = ['user-1', 'assistant-1', 'user-2', 'assistant-2'];
  const messages = ids.map((id) => ({ info: { id, role: id.slice(0, -2) } }));
  expect(forkPointMessageId(messages, from)).toBe(point);
});
