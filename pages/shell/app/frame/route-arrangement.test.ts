/*
 * Checks the way from a window's hash to its arrangement.
 */
import { expect, test } from 'vitest';
import { arrangementOf, pathOfHash } from './route-arrangement.ts';

// The path counts as a whole: /update is bare, /update/more is framed.
test.each([
  ['', 'framed'],
  ['#/chat/7', 'framed'],
  ['#update', 'bare'],
  ['#/file-preview?url=/update&name=a', 'bare'],
  ['#/update/more', 'framed'],
  ['#/open/api_keys', 'full-screen'],
  ['#/work/task/7', 'full-screen'],
])('a window at %j is %s', (hash, arrangement) => {
  expect(arrangementOf(pathOfHash(hash))).toBe(arrangement);
});
