import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useHubEvent, useSignOut } from '../../shell/host/hub-event.ts';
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

  // Whoever was asked before leaving has ended the recording already. In all other cases what was said is kept.
  useEffect(() => () => recorder.stop(), [recorder]);
  useHubEvent('window:hidden', () => recorder.stop());
  useSignOut(() => recorder.discard());

  const start = () => (disabled ? Promise.resolve() : recorder.start());
  const stop = () => recorder.stop();
  return { ...state, maxDurationMs, start, stop, toggle: () => (state.recording ? stop() : void start()) };
}
