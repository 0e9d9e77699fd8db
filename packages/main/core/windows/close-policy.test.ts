/*
 * Exercises ClosePolicy against a test window and message boxes that stay open until the test
 * answers them by button index. Each test builds its own policy with setUp, triggers a close, quit
 * or reload, and then checks the boxes, the count of quits and the window's visibility. Results
 * that depend on input sources come asynchronously and are polled for, while a question about
 * running work opens within the call itself.
 */
import type { MessageBoxOptions } from '@velmor/desktop-shell';
import type { CloseBehavior } from '@velmor/shared/actions/window';
import { expect, test, vi } from 'vitest';
import { TestWindow } from '../testing/test-window.ts';
import { ClosePolicy, type SessionActivity, summarizeActivity } from './close-policy.ts';

/**
 * Only the lengths of the lists count in summarizeActivity; the ids are filler.
 */
const activity = (running: number, pending: number): SessionActivity => ({
  runningSessionIds: Array.from({ length: running }, (_, index) => `running ${index}`),
  pendingApprovalSessionIds: Array.from({ length: pending }, (_, index) => `pending ${index}`),
});

function setUp(closeBehavior: CloseBehavior, records: SessionActivity[]) {
  const window = new TestWindow();
  const boxes: { options: MessageBoxOptions; answer: (button: number) => void }[] = [];
  // The quit callback raises quits but leaves quitting false, so one test can quit several times.
  const state = { quits: 0, quitting: false, typedText: false };
  const policy = new ClosePolicy({
    dialogs: { showMessage: (options) => new Promise((answer) => boxes.push({ options, answer })) },
    mainWindow: () => window,
    loadCloseBehavior: () => closeBehavior,
    isQuitting: () => state.quitting,
    quit: () => {
      state.quits += 1;
    },
  });
  // The source reads the caller's array anew at each question, so a test can end the work later by
  // emptying it.
  policy.addActivitySource(() => summarizeActivity(records));
  policy.addInputSource(async () => state.typedText);
  window.on('close', (event) => policy.handleMainWindowClose(event, window));
  return { window, boxes, state, policy };
}

test.for<[CloseBehavior, running: number, pending: number, outcome: 'hidden' | 'quit' | 'asked']>([
  ['auto', 0, 0, 'quit'],
  ['auto', 1, 0, 'hidden'],
  ['auto', 0, 2, 'asked'],
  ['tray', 0, 0, 'hidden'],
  ['tray', 0, 2, 'hidden'],
  ['quit', 3, 1, 'quit'],
])('closing with "%s", %d running and %d waiting: %s', async ([behavior, running, pending, outcome]) => {
  // Running and waiting work sit in separate records, so the outcome depends on their sum.
  const { window, boxes, state } = setUp(behavior, [activity(running, 0), activity(0, pending)]);
  window.close();
  expect(window.destroyed).toBe(false);
  // Lists everything that has happened, so a match with a single outcome also rules out the other
  // two.
  const outcomes = () =>
    [!window.visible && 'hidden', state.quits > 0 && 'quit', boxes.length > 0 && 'asked'].filter(Boolean);
  await expect.poll(outcomes).toEqual([outcome]);
});

test('the user is asked once before a waiting task goes into the background, and never twice at a time', async () => {
  const { window, boxes } = setUp('auto', [activity(0, 2)]);
  window.close();
  window.close();
  expect(boxes.map((box) => box.options.message)).toEqual(['有 2 个任务正在等待你的确认']);

  boxes[0]?.answer(1);
  // close returns undefined, so each poll tries to close again and then reads the count. The
  // refused question is released only after its promise settles, and an attempt before that opens
  // no box.
  await expect.poll(() => window.close() ?? boxes.length).toBe(2);
  expect(window.visible).toBe(true);

  boxes[1]?.answer(0);
  await expect.poll(() => window.visible).toBe(false);
  // The earlier consent is remembered, so this close hides the window at once and the count stays
  // at 2.
  window.show();
  window.close();
  expect([window.visible, boxes.length]).toEqual([false, 2]);
});

test('a window may close once the program quits', () => {
  const { window, state } = setUp('tray', []);
  state.quitting = true;
  window.close();
  expect(window.destroyed).toBe(true);
});

test('quitting asks while work would be lost', async () => {
  const records = [activity(2, 1), activity(1, 0)];
  const { window, boxes, state, policy } = setUp('auto', records);
  // With the window hidden, the box must have no owner, or it would not be seen.
  window.visible = false;
  const refused = policy.quitWithConfirmation();
  // Returns without a box because the first question is still open. The two records add up to 2 +
  // 1 = 3 running and 1 waiting.
  await policy.quitWithConfirmation();
  expect(boxes).toHaveLength(1);
  expect(boxes[0]?.options.detail).toBe('运行中 3 个，等待确认 1 个。退出会中断这些任务。');
  expect(boxes[0]?.options.window).toBeUndefined();
  boxes[0]?.answer(1);
  await refused;
  expect(state.quits).toBe(0);

  const agreed = policy.quitWithConfirmation();
  boxes[1]?.answer(0);
  await agreed;
  expect(state.quits).toBe(1);

  records.length = 0;
  await policy.quitWithConfirmation();
  expect([state.quits, boxes.length]).toEqual([2, 2]);
});

test.for(['form', 'web page'])(
  'every way to end or reload the page asks while a %s holds unsaved text',
  async (place) => {
    const { window, boxes, state, policy } = setUp('auto', []);
    const setUnsaved = (unsaved: boolean) => {
      if (place === 'form') policy.setUnsavedInput(unsaved);
      else state.typedText = unsaved;
    };
    const reload = vi.fn();
    // Removes the box it answers, so the wait for exactly one box also proves that a doubled
    // request opened no second. The button is found by its label because cancel comes first in
    // this box but second in the others.
    const answerNext = async (button: string) => {
      await expect.poll(() => boxes.length).toBe(1);
      const box = boxes.pop();
      box?.answer(box.options.buttons.indexOf(button));
    };
    setUnsaved(true);
    for (const leave of [
      () => window.close(),
      () => policy.quitWithConfirmation(),
      () => policy.afterUnsavedInput(reload),
    ]) {
      void leave();
      void leave();
      await answerNext('取消');
    }
    // confirmLeaving settles only after its box is answered, so both must run side by side;
    // awaiting it alone would hang.
    expect(await Promise.all([policy.confirmLeaving('update'), answerNext('取消')])).toEqual([false, undefined]);
    expect([state.quits, reload.mock.calls.length]).toEqual([0, 0]);

    window.close();
    await answerNext('放弃并继续');
    await expect.poll(() => state.quits).toBe(1);
    setUnsaved(false);
    policy.afterUnsavedInput(reload);
    await expect.poll(() => reload.mock.calls.length).toBe(1);
    expect(boxes).toHaveLength(0);
  },
);

test('a reload asks while an agent works in a web page, which quitting asks about with all other work', async () => {
  const { boxes, state, policy } = setUp('auto', []);
  const agent = { works: true };
  policy.addWebPages({ holdAgentWork: () => agent.works });
  const reload = vi.fn();
  policy.afterWorkInPages(reload);
  // No input source is asked first when an agent works in a page, so the box is there without
  // polling.
  expect([boxes.length, reload.mock.calls.length]).toEqual([1, 0]);
  // The window's own question about unsaved text has its buttons in the same order.
  expect(boxes[0]?.options).toMatchObject({ buttons: ['取消', '放弃并继续'], defaultButton: 0, cancelButton: 0 });
  boxes[0]?.answer(1);
  await expect.poll(() => reload.mock.calls.length).toBe(1);
  await policy.quitWithConfirmation();
  // The agent still works, yet quitting adds no box: it counts activity sources, and none is
  // registered here.
  expect([boxes.length, state.quits]).toEqual([1, 1]);
  agent.works = false;
  policy.afterWorkInPages(reload);
  await expect.poll(() => reload.mock.calls.length).toBe(2);
});

test('the work of every subsystem counts, and a restart for an update asks in its own words', async () => {
  const records = [activity(1, 0)];
  const { window, boxes, state, policy } = setUp('auto', records);
  let builds = 1;
  // Adds one running build to the one running session, hence the 2 in the text below.
  policy.addActivitySource(() => ({ runningCount: builds, pendingCount: 0 }));
  const declined = policy.confirmLeaving('update');
  expect(await policy.confirmLeaving('update')).toBe(false);
  expect(boxes.map(({ options }) => options.detail)).toEqual(['运行中 2 个，等待确认 0 个。重启会中断这些任务。']);
  boxes[0]?.answer(1);
  expect(await declined).toBe(false);

  records.length = 0;
  // The build alone still counts as work, so "auto" hides the window instead of quitting.
  window.close();
  expect([window.visible, state.quits]).toEqual([false, 0]);
  builds = 0;
  expect(await policy.confirmLeaving('update')).toBe(true);
});
