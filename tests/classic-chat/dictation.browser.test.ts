import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { userInChat } from './testing/chat-user.ts';

const SAMPLES_PER_SECOND = 48_000;
const SPOKEN = '（本地云不能识别语音，这是一段示例文字）';

/** Counts the microphones that the page has open. */
const WATCH_MICROPHONES = `{
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  globalThis.tracks = [];
  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const stream = await open(wanted);
    tracks.push(...stream.getTracks());
    return stream;
  };
}`;
const OPEN_MICROPHONES = `tracks.filter(({ readyState }) => readyState === 'live').length`;

/** A program whose microphone plays these samples from a sound file. */
async function userWithMicrophone(sample: (index: number) => number) {
  const folder = mkdtempSync(join(tmpdir(), 'velmor-sound-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'speech.wav');
  const samples = Int16Array.from({ length: 2 * SAMPLES_PER_SECOND }, (_, index) => sample(index));
  writeFileSync(file, Buffer.concat([wavHeader(samples.byteLength), Buffer.from(samples.buffer)]));
  const flags = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture=${file}`;
  const environment = { VELMOR_CHROMIUM_FLAGS: `${process.env.VELMOR_CHROMIUM_FLAGS ?? ''} ${flags}`.trim() };
  const user = await userInChat({ environment });
  await user.page.evaluate(WATCH_MICROPHONES);
  const openMicrophones = () => user.page.evaluate<number>(OPEN_MICROPHONES);
  return { ...user, openMicrophones };
}

function wavHeader(bytes: number): Buffer {
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + bytes, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(SAMPLES_PER_SECOND, 24);
  header.writeUInt32LE(2 * SAMPLES_PER_SECOND, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(bytes, 40);
  return header;
}

const tone = (index: number) => 12_000 * Math.sin((index * 2 * Math.PI * 440) / SAMPLES_PER_SECOND);

it('transcribes speech in the chat and in the work composer, one recording at a time', async () => {
  const { page, program, chat, openMicrophones } = await userWithMicrophone(tone);
  await chat.field.fill('So:');
  await chat.button('语音输入').click();
  await page.getByText(/^4:\d\d · 点击停止$/).waitFor();
  expect(await openMicrophones()).toBe(1);

  await page.getByText('工作模式', { exact: true }).first().click();
  await page.getByRole('button', { name: '语音输入' }).click();
  await program.notice('已有录音正在进行');
  await chat.enter();
  await chat.button('点击停止').click();
  await expect.poll(() => chat.field.inputValue()).toBe(`So: ${SPOKEN}`);
  expect(await openMicrophones()).toBe(0);

  await page.getByText('工作模式', { exact: true }).first().click();
  const editor = page.locator('[contenteditable][role=textbox]');
  await editor.click();
  await page.keyboard.type('[]');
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
  await page.getByRole('button', { name: '继续录音' }).click();
  await chat.button('点击停止').waitFor();
  await chat.conversation('Hello').click();
  await page.getByRole('button', { name: '停止并离开' }).click();
  await chat.says('Hi.');
  await until('the microphone to close', async () => (await openMicrophones()) === 0);
  const requests = await cloud.control<{ path: string }[]>('GET', 'requests');
  expect(requests.filter(({ path }) => path.endsWith('audioToText'))).toEqual([]);
});

it('reports a silent recording and a missing microphone', async () => {
  const { page, program, chat, openMicrophones } = await userWithMicrophone(() => 0);
  await chat.button('语音输入').click();
  await chat.button('点击停止').click();
  await program.notice('未检测到声音');
  expect(await openMicrophones()).toBe(0);

  await page.evaluate(
    `navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException('', 'NotAllowedError'))`,
  );
  await chat.button('语音输入').click();
  await program.notice('无法访问麦克风，请检查权限设置');
  await chat.button('语音输入').waitFor();
});
