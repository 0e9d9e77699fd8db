import { expect, test } from 'vitest';
import { ReadySequence } from './ready-sequence.ts';

test('steps run at their places, whatever the order of registration, and a failure stops none of them', () => {
  const failures: unknown[] = [];
  const sequence = new ReadySequence((error) => failures.push(error));
  const ran: string[] = [];
  const failure = new Error('disk full');
  sequence.add('agent-server', () => ran.push('agent server'));
  sequence.add('menus', () => ran.push('menus'));
  sequence.add('workspaces', () => {
    throw failure;
  });
  sequence.add('workspaces', () => ran.push('workspaces'));
  sequence.add('main-window', () => ran.push('main window'));

  sequence.run();
  expect(failures).toEqual([failure]);
  expect(ran).toEqual(['main window', 'workspaces', 'menus']);

  sequence.runBackground();
  sequence.runBackground();
  expect(ran.slice(3)).toEqual(['agent server']);
});
