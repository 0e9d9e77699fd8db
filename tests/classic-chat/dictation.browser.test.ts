/*
 * Checks dictation from the microphone to the text in the field, for the chat and the work
 * composer. The page gets an artificial microphone whose signal is computed by a function, and its
 * tracks are watched, so that a test can tell whether one is still open. A recording ends in one
 * of three ways here: it is transcribed at the caret, dropped when the user leaves, or reported as
 * silent or impossible. In all of them no microphone may stay open.
 */
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { userInChat } from './testing/chat-user.ts';
import { microphone, SPOKEN, tone, watchMicrophones } from './testing/microphone.ts';

/** The next microphone opens when the page calls `openMicrophone`. */
const HOLD_MICROPHONE = `{
  const open = navigator.mediaDevices.getUserMedia;
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    navigator.mediaDevices.getUserMedia = open;
    await new Promise((resolve) => (globalThis.openMicrophone = resolve));
    return open(wanted);
  };
}`;

/**
 * The signal must be set before the program starts, as it is passed in its environment, while the
 * watch needs the finished page.
 */
async function userWithMicrophone(sample: (index: number) => number) {
  const user = await userInChat({ environment: microphone(sample) });
  return { ...user, openMicrophones: await watchMicrophones(user.page) };
}

it('transcribes speech in the chat and in the work composer, one recording at a time', async () => {
  const { page, program, chat, openMicrophones } = await userWithMicrophone(tone);
  await chat.field.fill('So:');
  await chat.button('语音输入').click();
  // The seconds are left open in the pattern, because the clock moves on.
  await page.getByText(/^4:\d\d · 点击停止$/).waitFor();
  expect(await openMicrophones()).toBe(1);

  await chat.button('点击停止').click();
  await expect.poll(() => chat.field.inputValue()).toBe(`So: ${SPOKEN}`);
  // Typed without a click, so the focus must be back in the field and the caret behind the
  // inserted text.
  await page.keyboard.type('!');
  expect(await chat.field.inputValue()).toBe(`So: ${SPOKEN}!`);
  expect(await openMicrophones()).toBe(0);

  // A recording counts from the moment when its microphone is requested.
  await page.evaluate(HOLD_MICROPHONE);
  await chat.button('语音输入').click();
  // The function exists only once the page has requested the microphone, so the recording is
  // pending from here on.
  await page.waitForFunction(`typeof openMicrophone === "function"`);
  await page.getByText('工作模式', { exact: true }).first().click();
  await page.getByRole('button', { name: '语音输入' }).click();
  await program.notice('已有录音正在进行');
  await page.evaluate('openMicrophone()');
  // The second track is the one that was held back. Its box has been left in the meantime, so it
  // must be closed as soon as it opens.
  await until('the microphone to close', () =>
    page.evaluate(`tracks.length === 2 && tracks[1].readyState === 'ended'`),
  );
  await chat.enter();
  await chat.button('语音输入').waitFor();

  await page.getByText('工作模式', { exact: true }).first().click();
  const editor = page.locator('[contenteditable][role=textbox]');
  await editor.click();
  await page.keyboard.type('[]');
  // Puts the caret between the brackets, to show that the text goes in there and not at the end.
  await page.keyboard.press('ArrowLeft');
  await page.getByRole('button', { name: '语音输入' }).click();
  await page.getByText(/^4:\d\d · 点击停止$/).waitFor();
  await page.getByRole('button', { name: '点击停止' }).click();
  await expect.poll(() => editor.innerText()).toBe(`[${SPOKEN}]`);
  expect(await openMicrophones()).toBe(0);
});

it('asks before the user leaves a recording, and then closes the microphone', async () => {
  const { page, chat, model, cloud, openMicrophones } = await userWithMicrophone(tone);
  model.reply('Hi.');
  await chat.ask('Hello');
  await chat.says('Hi.');
  await page.getByRole('button', { name: '新对话' }).first().click();
  await chat.button('语音输入').click();
  await chat.button('点击停止').waitFor();
  await chat.conversation('Hello').click();
  // The first attempt to leave is taken back, and the recording has to go on. The second one is
  // confirmed.
  await page.getByRole('button', { name: '继续录音' }).click();
  await chat.button('点击停止').waitFor();
  await chat.conversation('Hello').click();
  await page.getByRole('button', { name: '停止并离开' }).click();
  await chat.says('Hi.');
  await until('the microphone to close', async () => (await openMicrophones()) === 0);

  // The first question of a conversation takes the box away.
  await page.getByRole('button', { name: '新对话' }).first().click();
  await chat.button('语音输入').click();
  await chat.button('点击停止').waitFor();
  await chat.field.fill('Bye');
  await chat.field.press('Enter');
  await page.getByRole('button', { name: '继续录音' }).click();
  // Staying with the recording must not cost the user the typed question.
  expect(await chat.field.inputValue()).toBe('Bye');
  model.reply('See you.');
  await chat.field.press('Enter');
  await page.getByRole('button', { name: '停止并离开' }).click();
  await chat.says('See you.');
  const requests = await cloud.control<{ path: string }[]>('GET', 'requests');
  // Both recordings were left and not stopped, so no sound may have been sent for transcription.
  expect(requests.filter(({ path }) => path.endsWith('audioToText'))).toEqual([]);
});

it('reports a silent recording and a missing microphone', async () => {
  // A signal of zeros is complete silence.
  const { page, program, chat, openMicrophones } = await userWithMicrophone(() => 0);
  await chat.button('语音输入').click();
  await chat.button('点击停止').click();
  await program.notice('未检测到声音');
  expect(await openMicrophones()).toBe(0);

  // The name of the error, which is the second argument, is the one that browsers use for a
  // refused permission.
  await page.evaluate(
    `navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError'))`,
  );
  await chat.button('语音输入').click();
  await program.notice('无法访问麦克风，请检查权限设置');
  // After the failure the button is ready for another attempt.
  await chat.button('语音输入').waitFor();
});
