import { setImmediate } from 'node:timers/promises';
import { cleanup } from '@testing-library/react';
import { afterAll } from 'vitest';

// On a busy machine, React is still at work when the last test of a file ends. It must finish before the page's globals
// are removed, or it throws. It takes up at least one task in each turn of the event loop.
afterAll(async () => {
  cleanup();
  for (let turn = 0; turn < 100; turn++) await setImmediate();
});
