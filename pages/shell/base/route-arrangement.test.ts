/*
 * Pins which paths match whole and which by their beginning: "/update/more" is framed although
 * "/update" is bare, while "/work/task/7" is full-screen through its prefix.
 */
import { expect, test } from 'vitest';
import { arrangementOf } from './route-arrangement.ts';

test.each([
  ['/', 'framed'],
  ['/chat/7', 'framed'],
  ['/update', 'bare'],
  ['/file-preview', 'bare'],
  ['/update/more', 'framed'],
  ['/open/api_keys', 'full-screen'],
  ['/work/task/7', 'full-screen'],
])('a window at %j is %s', (path, arrangement) => {
  expect(arrangementOf(path)).toBe(arrangement);
});
