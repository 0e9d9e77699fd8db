import { expect, test, vi } from 'vitest';
import { confirmLeaveWhileRecording, registerLeaveQuestion, takeRecorderTurn } from './active-recorder.ts';

test('asks one at a time, and again after the view with the open question has gone', async () => {
  const discard = vi.fn();
  takeRecorderTurn({ discard });
  const takeBack = registerLeaveQuestion(() => new Promise(() => {}));
  void confirmLeaveWhileRecording();
  expect(await confirmLeaveWhileRecording()).toBe(false);
  takeBack();
  registerLeaveQuestion(async () => true);
  expect([await confirmLeaveWhileRecording(), discard.mock.calls.length]).toEqual([true, 1]);
});
