/*
 * Pins down the order in which EventHub calls its listeners, and what a failure or a change of the
 * list during a round does to the others.
 */
import { expect, test, vi } from 'vitest';
import { EventHub } from './event-hub.ts';

const newHub = () => new EventHub<{ tick: number }>();

test('listeners run one after another, and their answers come in order', async () => {
  const hub = newHub();
  let firstDone = false;
  // It sets the flag only after an await, so the second listener's true proves that emit waited
  // for it.
  hub.on('tick', async (count) => {
    await Promise.resolve();
    firstDone = true;
    return count + 1;
  });
  hub.on('tick', () => firstDone);
  expect(await hub.emit('tick', 1)).toEqual([2, true]);
});

test('the first failure ends the round', async () => {
  const hub = newHub();
  const second = vi.fn();
  hub.on('tick', () => Promise.reject(new Error('broken')));
  hub.on('tick', second);
  await expect(hub.emit('tick', 1)).rejects.toThrow('broken');
  expect(second).not.toHaveBeenCalled();
});

test('a listener that leaves during a round is still reached, but not by the next', async () => {
  const hub = newHub();
  const second = () => 'second';
  // The wrapper made by once discards its listener's answer, hence the undefined below. Both
  // listeners are gone after this round, so the next emit finds no list.
  hub.once('tick', () => hub.off('tick', second));
  hub.on('tick', second);
  expect(await hub.emit('tick', 1)).toEqual([undefined, 'second']);
  expect(await hub.emit('tick', 2)).toBeUndefined();
});
