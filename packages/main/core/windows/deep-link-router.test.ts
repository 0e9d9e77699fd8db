/*
 * Checks which texts parseDeepLink accepts, and that DeepLinkRouter holds links back until
 * setReady and then delivers them in order.
 */
import type { DeepLink } from '@velmor/shared/actions/window';
import { expect, test } from 'vitest';
import { DeepLinkRouter, parseDeepLink } from './deep-link-router.ts';

// The scheme matches in capitals because URL parsing lowercases it, and of a repeated parameter
// the last value stays: x=1&x=2 gives 2.
test.for<[text: string, query: Record<string, string> | null]>([
  ['velmor://open', {}],
  ['velmor://open/?x=1', { x: '1' }],
  ['velmor:///open?x=1&x=2&y=%E4%BD%A0', { x: '2', y: '你' }],
  ['VELMOR://open', {}],
  ['velmor://open/settings', null],
  ['velmor://workspace/connect?v=1', null],
  ['velmor://', null],
  ['https://open', null],
  ['not a link', null],
])('%s', ([text, query]) => {
  const link = parseDeepLink(text);
  expect(link && [link.path, link.query]).toEqual(query && ['/open', query]);
});

test('links wait for the main window and arrive in their order', () => {
  const delivered: string[] = [];
  const router = new DeepLinkRouter((link: DeepLink) => delivered.push(link.query.n ?? ''));

  expect(router.handleArgv(['/usr/bin/node', 'main.mjs', 'velmor://open?n=1'])).toBe(true);
  expect(router.handleUrl('velmor://open?n=2')).toBe(true);
  expect(router.handleArgv(['/usr/bin/node', 'main.mjs', '--flag'])).toBe(false);
  expect(delivered).toEqual([]);

  router.setReady();
  router.handleUrl('velmor://open?n=3');
  // A second call delivers nothing again, since the first one emptied the queue.
  router.setReady();
  expect(delivered).toEqual(['1', '2', '3']);
});
