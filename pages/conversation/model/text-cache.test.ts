/*
 * Checks the eviction order of the text cache.
 */
import { expect, test } from 'vitest';
import { TextCache } from './text-cache.ts';

test('above its limit the cache drops what was used least recently', () => {
  const cache = new TextCache(4);
  const computed: string[] = [];
  for (const key of 'abacab') {
    cache.get(key, () => {
      computed.push(key);
      return key;
    });
  }
  // An entry counts key plus value, so two fit. The second "a" is a hit, so "c" pushes out "b".
  expect(computed.join('')).toBe('abcb');
});
