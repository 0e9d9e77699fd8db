/*
 * Tests dictation with a simulated microphone: recordings are started in the composer and the
 * speech should end up in the right draft. The cloud's `fault` control delays or fails the
 * transcription, which gives a test time to leave the session or to retry. Where a recording
 * should end, the tests also wait until the count of open microphones is zero.
 */
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { microphone, SPOKEN, tone, watchMicrophones } from '../classic-chat/testing/microphone.ts';
import { ComposerView } from './testing/composer-view.ts';
import { userWithScriptedModel } from './testing/scripted-user.ts';

const TRANSCRIPTION = '/api/v1/chat/audioToText';
/**
 * The close behaviour is set before the window is closed, so that closing puts it into the
 * background and the program goes on running.
 */
const CLOSE_INTO_BACKGROUND = `hostBridge
  .requestToHost({ action: 'app:setCloseBehavior', params: { behavior: 'tray' } })
  .then(() => hostBridge.sendToHost({ action: 'window:close', params: {} }))`;

it('puts what was dictated into the draft of its session, also after the user has left', async () => {
  const { page, cloud, model, view } = await userWithScriptedModel({ environment: microphone(tone) });
  const composer = await ComposerView.of(page);
  for (const title of ['First', 'Second']) {
    model.reply('Hi.');
    await view.start(title);
    await view.says('Hi.');
    await view.idle();
  }
  await view.open('First');
  await view.editor.click();
  await page.keyboard.type('So: ');
  // A delay of ten minutes keeps the transcription pending until the fault is deleted, after the
  // user has moved to the other session.
  await cloud.control('POST', 'fault', { path: TRANSCRIPTION, delayMs: 600_000 });
  await view.button('语音输入').click();
  // A recording that is too short is not sent.
  await page.getByText(/^4:\d\d · 点击停止$/).waitFor();
  await view.button('点击停止').click();
  await view.button('转写中...').waitFor();
  await view.open('Second');
  await cloud.control('DELETE', 'fault');
  // The text must have arrived in storage first; otherwise the empty composer below would prove
  // nothing.
  await expect.poll(() => page.evaluate('Object.values(localStorage).join()')).toContain(SPOKEN);
  expect(await composer.content()).toBe('');
  await view.open('First');
  await expect.poll(() => composer.content()).toBe(`So: ${SPOKEN}`);
});

it('asks before a recording ends with its composer', async () => {
  const { page, model, view, work, cloud } = await userWithScriptedModel({ environment: microphone(tone) });
  const composer = await ComposerView.of(page);
  // The watch begins before the first recording, so that its microphone is counted.
  const openMicrophones = await watchMicrophones(page);
  const record = async () => {
    await view.button('语音输入').click();
    await view.button('点击停止').waitFor();
  };
  await view.editor.click();
  await page.keyboard.type('Sum up:');
  await record();
  await view.editor.press('Enter');
  await page.getByRole('button', { name: '继续录音' }).click();
  // Going on with the recording means that Enter has neither sent the draft nor changed it.
  expect([await composer.content(), model.calls.length]).toEqual(['Sum up:', 0]);
  model.reply('Done.');
  await view.editor.press('Enter');
  await page.getByRole('button', { name: '停止并离开' }).click();
  await view.says('Done.');
  await view.idle();
  await until('the microphone to close', async () => (await openMicrophones()) === 0);

  await record();
  // Each way out of the composer asks first, and the recording must still run after the user chose
  // to continue. The shortcut below is one more such way.
  for (const name of ['新任务', '技能', '计划', '数字员工']) {
    await work.sidebar.getByRole('button', { name, exact: true }).click();
    await page.getByRole('button', { name: '继续录音' }).click();
    await view.button('点击停止').waitFor();
  }
  await page.keyboard.press('Control+n');
  await page.getByRole('button', { name: '继续录音' }).click();
  await work.sidebar.getByRole('button', { name: '新任务', exact: true }).click();
  await page.getByRole('button', { name: '停止并离开' }).click();
  await view.shows('新会话');
  await until('the microphone to close', async () => (await openMicrophones()) === 0);
  const requests = await cloud.control<{ path: string }[]>('GET', 'requests');
  // Recordings that the user agreed to stop are dropped, so no sound was sent for transcription.
  expect(requests.filter(({ path }) => path === TRANSCRIPTION)).toEqual([]);
});

it('ends a recording that the user no longer sees, and keeps what was said', async () => {
  const { page, view, work } = await userWithScriptedModel({ environment: microphone(tone) });
  const composer = await ComposerView.of(page);
  const openMicrophones = await watchMicrophones(page);
  const newTask = () => work.sidebar.getByRole('button', { name: '新任务', exact: true }).click();
  const mode = (name: string) => page.getByText(name, { exact: true }).first().click();
  // Each pair leaves the composer and comes back. The last needs no step back, as the draft can be
  // read while the window is in the background.
  const ways: [leave: () => Promise<unknown>, comeBack: () => Promise<unknown>][] = [
    [() => mode('对话模式'), () => mode('工作模式')],
    [() => work.sidebar.getByRole('button', { name: '技能', exact: true }).click(), newTask],
    [() => page.keyboard.press('Control+,'), () => page.keyboard.press('Escape')],
    [() => page.evaluate(CLOSE_INTO_BACKGROUND), async () => {}],
  ];
  for (const [index, [leave, comeBack]] of ways.entries()) {
    await view.button('语音输入').click();
    // Less sound than this counts as none.
    await page.getByText(/^4:5[0-8] · 点击停止$/).waitFor();
    expect(await openMicrophones()).toBe(1);
    await leave();
    await until('the microphone to close', async () => (await openMicrophones()) === 0);
    await comeBack();
    // The draft is kept between rounds and each adds the spoken text once: after the third way,
    // index 2, it stands there three times.
    await expect.poll(() => composer.content()).toBe(SPOKEN.repeat(index + 1));
  }
});

it('keeps speech that is not yet text when the window would lose it, and when its transcription fails', async () => {
  const { page, cloud, view } = await userWithScriptedModel({ environment: microphone(tone) });
  const composer = await ComposerView.of(page);
  await view.button('语音输入').click();
  // The counter must show 4:58 or less, since 4:59 does not match the pattern.
  await page.getByText(/^4:5[0-8] · 点击停止$/).waitFor();
  for (const keys of ['Control+r', 'Control+q']) {
    await page.keyboard.press(keys);
    // The question opens as a second page of the browser context, so it is found at index 1 and is
    // gone when one page is left.
    const question = await until('the question', () => page.context().pages()[1]);
    await question.getByRole('button', { name: '取消' }).click();
    await until('the question to close', () => page.context().pages().length === 1);
  }

  await cloud.control('POST', 'fault', { path: TRANSCRIPTION, status: 503 });
  await view.button('点击停止').click();
  await view.button('重试转写').waitFor();
  // Starting a new task must not discard the failed recording: the retry button is used only after
  // it.
  await page.keyboard.press('Control+n');
  await view.button('重试转写').click();
  await expect.poll(() => composer.content()).toBe(SPOKEN);
  await view.button('语音输入').waitFor();
});
