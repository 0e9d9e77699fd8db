/*
 * Registers steps out of order, one of them failing, and checks that `run` follows the fixed
 * places and returns the error instead of throwing it.
 */
import { expect, test } from 'vitest';
import { ReadySequence } from './ready-sequence.ts';

test('steps run at their places, whatever the order of registration, and a failure stops none of them', () => {
  const sequence = new ReadySequence();
  const ran: string[] = [];
  const failure = new Error('disk full');
  sequence.add('menus', () => ran.push('menus'));
  sequence.add('workspaces', () => {
    throw failure;
  });
  // Shares its place with the failing step and must still run.
  sequence.add('workspaces', () => ran.push('workspaces'));
  sequence.add('main-window', () => ran.push('main window'));

  expect(sequence.run()).toEqual([failure]);
  expect(ran).toEqual(['main window', 'workspaces', 'menus']);
});
