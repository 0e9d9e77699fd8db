import { createStore } from 'zustand/vanilla';
import { sendToHost } from '../../shell/host/page-bridge.ts';

interface UnfinishedSpeech {
  /** How many recordings are in progress or being transcribed. */
  running: number;
  /** Recordings whose transcription has failed. They belong to the window, because their composer may be gone. */
  failed: readonly Blob[];
}

/** What was said in this window and is not yet text. */
export const unfinishedSpeech = createStore<UnfinishedSpeech>(() => ({ running: 0, failed: [] }));

/** Also tells the host, which asks before something ends the page. */
export function changeUnfinishedSpeech(change: (speech: UnfinishedSpeech) => Partial<UnfinishedSpeech>): void {
  const before = isDictating();
  unfinishedSpeech.setState(change);
  if (isDictating() !== before) sendToHost('window:setDictating', { dictating: !before });
}

export function forgetFailedSpeech(): void {
  changeUnfinishedSpeech(() => ({ failed: [] }));
}

function isDictating(): boolean {
  const { running, failed } = unfinishedSpeech.getState();
  return running + failed.length > 0;
}
