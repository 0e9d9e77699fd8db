import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useHubEvent, useSignOut } from '../../shell/host/hub-event.ts';
import { forgetFailedSpeech, unfinishedSpeech } from './unfinished-speech.ts';
import { VoiceRecorder } from './voice-recorder.ts';

const DEFAULT_MAX_DURATION_MS = 300_000;

interface VoiceRecorderOptions {
  /** Called with the trimmed text, also after the view was removed. */
  onTranscribed(text: string): void;
  maxDurationMs?: number;
  /** Prevents a new recording. A running one continues. */
  disabled?: boolean;
}

/** Dictation for a text field. While it records, the view renders several times a second. */
export function useVoiceRecorder(options: VoiceRecorderOptions) {
  const { maxDurationMs = DEFAULT_MAX_DURATION_MS, disabled = false } = options;
  const onTranscribed = useStableCallback(options.onTranscribed);
  const [recorder] = useState(() => new VoiceRecorder(maxDurationMs, onTranscribed));
  const state = useStore(recorder.store);
  const hasFailed = useStore(unfinishedSpeech, ({ failed }) => failed.length > 0);

  // Whoever was asked before leaving has ended the recording already. In all other cases what was said is kept.
  useEffect(() => () => recorder.stop(), [recorder]);
  useHubEvent('window:hidden', () => recorder.stop());
  useSignOut(() => recorder.discard());
  // After the end of a session, the same user signs in again, and can have the recording transcribed then.
  useHubEvent('auth:loggedOut', forgetFailedSpeech);

  const start = () => (disabled ? Promise.resolve() : recorder.start());
  const stop = () => recorder.stop();
  const toggle = () => {
    if (state.recording) stop();
    else if (hasFailed) recorder.retry();
    else void start();
  };
  return { ...state, hasFailed, maxDurationMs, start, stop, toggle };
}
