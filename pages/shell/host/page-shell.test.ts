/*
 * Installs the shell on a test host, then drives it with host messages and a browser event.
 */
import { expect, test } from 'vitest';
import { installTestHost } from '../testing/test-host.ts';
import { installPageShell } from './page-shell.ts';

test('a page opens the route of a deep link, and tells the host that the network is back', () => {
  const host = installTestHost();
  installPageShell();
  window.location.hash = '/chat/7';

  // `/open` is the one path that resets the hash, so this one leaves the chat in place.
  host.send('deep-link', { path: '/elsewhere' });
  expect(window.location.hash).toBe('#/chat/7');
  host.send('deep-link', { path: '/open' });
  expect(window.location.hash).toBe('#/');

  window.dispatchEvent(new Event('online'));
  expect(host.got('network-online')).toEqual([{}]);
});
