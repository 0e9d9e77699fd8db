import { EventEmitter } from 'node:events';
import type { DesktopShell } from '@velmor/desktop-shell';
import { expect, test, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { NetworkRecovery } from './network-recovery.ts';
import { PowerEvents } from './power-events.ts';

test('events close together share one recovery, in which a failing handler stops no other', async () => {
  let now = 10_000;
  const recovery = new NetworkRecovery(hostLogger, () => now);
  const handler = vi.fn();
  recovery.register('failing', () => Promise.reject(new Error('offline')));
  recovery.register('working', handler);

  await Promise.all([recovery.recover('wake-up'), recovery.recover('unlock')]);
  await recovery.recover('online at once');
  now += 2000;
  await recovery.recover('online later');

  expect(handler.mock.calls).toEqual([['wake-up'], ['online later']]);
});

test('a connection wakes up although the recovery from the sleep before is still running', () => {
  const machine = new EventEmitter();
  const recovery = new NetworkRecovery(hostLogger);
  recovery.register('slow', () => new Promise(() => {}));
  const states: string[] = [];
  const power = new PowerEvents(recovery, () => {});
  power.addSleeper({ pause: () => states.push('paused'), resume: () => states.push('open') });
  const on: DesktopShell['on'] = (name, listener) => {
    machine.on(name, listener);
    return () => {};
  };
  power.wire({ on });

  for (const event of ['suspend', 'resume', 'suspend', 'resume']) machine.emit(event);

  expect(states).toEqual(['paused', 'open', 'paused', 'open']);
});
