import { callHost } from './page-bridge.ts';

/** Keeps the display awake. The host counts, so every call needs its `allowDisplaySleep`. */
export async function preventDisplaySleep(): Promise<boolean> {
  return (await callHost('halden:preventDisplaySleep')).code === 0;
}

export async function allowDisplaySleep(): Promise<boolean> {
  return (await callHost('halden:allowDisplaySleep')).code === 0;
}
