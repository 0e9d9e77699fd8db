/*
 * Checks the session tree and its flattened rows against one small list that holds a normal tree,
 * an orphan and a cycle.
 */
import { expect, test } from 'vitest';
import { buildSessionTree, flattenSessionTree } from './session-tree.ts';

/**
 * 'b<a' stands for a session b with the parent a.
 */
const sessions = ['a', 'b<a', 'c<b', 'd<a', 'orphan<gone', 'x<y', 'y<x', 'e'].map((text) => {
  const [id = '', parentID] = text.split('<');
  return { id, title: id, parentID };
});
const tree = buildSessionTree(sessions, { c: 'running', d: 'idle', x: 'unread' });

test('the tree knows ancestors, descendants and activity, and leaves a cycle out', () => {
  expect(tree.ancestorIdsBySessionId.get('c')).toEqual(['a', 'b']);
  expect(Object.fromEntries(tree.descendantCountBySessionId)).toEqual({ a: 3, b: 1, c: 0, d: 0, orphan: 0, e: 0 });
  // x is unread but lies on the cycle, so it is never visited.
  expect([...tree.activeIds]).toEqual(['c']);
});

// In the first row b is expanded but stays hidden, because its parent a is closed.
test.each([
  [9, [], ['b'], 'a0 orphan0 e0'],
  [2, ['a'], [], 'a0 b1 d1 orphan0'],
  [1, ['a', 'x'], ['b'], 'a0 b1 c2 d1'],
])('%i roots with %j and %j expanded show %s', (limit, expanded, autoExpanded, shown) => {
  const rows = flattenSessionTree(sessions, limit, tree, new Set(expanded), new Set(autoExpanded));
  expect(rows.map(({ session, depth }) => session.id + depth).join(' ')).toBe(shown);
});
