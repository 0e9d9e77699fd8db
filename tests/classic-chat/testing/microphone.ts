import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';

const SAMPLES_PER_SECOND = 48_000;

/** What the local cloud answers to any recording. */
export const SPOKEN = '（本地云不能识别语音，这是一段示例文字）';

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

export const tone = (index: number) => 12_000 * Math.sin((index * 2 * Math.PI * 440) / SAMPLES_PER_SECOND);

/** The environment of a program whose microphone plays these samples from a sound file. */
export function microphone(sample: (index: number) => number): NodeJS.ProcessEnv {
  const folder = mkdtempSync(join(tmpdir(), 'velmor-sound-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'speech.wav');
  const samples = Int16Array.from({ length: 2 * SAMPLES_PER_SECOND }, (_, index) => sample(index));
  writeFileSync(file, Buffer.concat([wavHeader(samples.byteLength), Buffer.from(samples.buffer)]));
  const flags = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture=${file}`;
  return { VELMOR_CHROMIUM_FLAGS: `${process.env.VELMOR_CHROMIUM_FLAGS ?? ''} ${flags}`.trim() };
}

/** Call after the page's last reload. Returns the function that tells how many microphones the page has open. */
export async function watchMicrophones(page: Page): Promise<() => Promise<number>> {
  await page.evaluate(WATCH_MICROPHONES);
  return () => page.evaluate<number>(OPEN_MICROPHONES);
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
