/*
 * Checks the question asked before leaving a recording, whose state lives in the module and
 * carries over between steps.
 */
import { expect, test, vi } from 'vitest';
import { confirmLeaveWhileRecording, registerLeaveQuestion, takeRecorderTurn } from './active-recorder.ts';

test('only one question is open at a time, and a new one can be asked after its view was closed', async () => {
  const discard = vi.fn();
  takeRecorderTurn({ discard });
  // This promise never settles, so the first question stays open until takeBack clears it.
  const takeBack = registerLeaveQuestion(() => new Promise(() => {}));
  void confirmLeaveWhileRecording();
  expect(await confirmLeaveWhileRecording()).toBe(false);
  takeBack();
  registerLeaveQuestion(async () => true);
  expect([await confirmLeaveWhileRecording(), discard.mock.calls.length]).toEqual([true, 1]);
});
