/*
 * Checks that a signal made by withTimeout still aborts with a TimeoutError when garbage is
 * collected between its creation and its time limit.
 */
import { once } from 'node:events';
import { collectGarbage } from '@velmor/shared/testing/collect-garbage';
import { expect, test } from 'vitest';
import { withTimeout } from './office-apps.ts';

test('a time limit also ends a request after the garbage collector has run', async () => {
  const signal = withTimeout(new AbortController().signal, 1000);
  const ended = once(signal, 'abort');
  await collectGarbage();
  await ended;
  expect(signal.reason).toMatchObject({ name: 'TimeoutError' });
});
