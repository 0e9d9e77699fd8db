import { createStore } from 'zustand/vanilla';
import { i18n } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { toast } from '../../shell/kit/toast.ts';
import { releaseRecorderTurn, takeRecorderTurn } from './active-recorder.ts';

export interface VoiceState {
  recording: boolean;
  transcribing: boolean;
  elapsedMs: number;
}

const TICK_MS = 200;
/** A recording without sound still has the header of its file. Anything smaller than this is treated as empty. */
const SMALLEST_RECORDING_BYTES = 2000;

const IDLE: VoiceState = { recording: false, transcribing: false, elapsedMs: 0 };

/** Records speech and sends it to the cloud for transcription. The microphone is open only during a recording. */
export class VoiceRecorder {
  readonly store = createStore<VoiceState>(() => IDLE);
  /** Ends the current recording, which may still be waiting for its microphone. */
  private current: AbortController | null = null;

  constructor(
    private readonly maxDurationMs: number,
    private readonly onTranscribed: (text: string) => void,
  ) {}

  async start(): Promise<void> {
    if (this.current || this.store.getState().transcribing) return;
    if (!takeRecorderTurn(this)) return toast.warning(i18n.t('composer.recordingExists'));
    const recording = new AbortController();
    this.current = recording;
    try {
      const { code, data } = await callHost('system:askForMicrophoneAccess');
      if (code !== 0 || data !== true) throw new Error('The system refuses the microphone.');
      const microphone = await navigator.mediaDevices.getUserMedia({ audio: true });
      // The user may have left the page while the microphone was being opened.
      if (recording.signal.aborted) {
        release(microphone);
        return this.end(recording);
      }
      try {
        this.record(microphone, recording);
      } catch (error) {
        release(microphone);
        throw error;
      }
    } catch (error) {
      rendererLogger.warn('[VoiceRecorder] No microphone:', error);
      if (!recording.signal.aborted) toast.error(i18n.t('composer.micAccessDenied'));
      this.end(recording);
    }
  }

  /** Ends the recording and has it transcribed. */
  stop(): void {
    this.current?.abort('stop');
  }

  /** Ends the recording without a transcription. */
  discard(): void {
    const { current } = this;
    current?.abort('discard');
    if (current) this.end(current);
  }

  private record(microphone: MediaStream, recording: AbortController): void {
    const { signal } = recording;
    const recorder = new MediaRecorder(microphone);
    // Start first: if this fails, no timer is left running.
    recorder.start();
    const pieces: Blob[] = [];
    const startedAt = Date.now();
    const ticker = setInterval(() => this.store.setState({ elapsedMs: Date.now() - startedAt }), TICK_MS);
    const limit = setTimeout(() => {
      toast.info(i18n.t('composer.maxRecordingReached'));
      this.stop();
    }, this.maxDurationMs);

    recorder.addEventListener('dataavailable', ({ data }) => pieces.push(data));
    // The recorder also stops when the microphone is unplugged.
    recorder.addEventListener('stop', () => {
      clearInterval(ticker);
      clearTimeout(limit);
      release(microphone);
      this.end(recording);
      if (signal.reason !== 'discard') void this.finish(new Blob(pieces, { type: recorder.mimeType || 'audio/webm' }));
    });
    signal.addEventListener('abort', () => {
      if (recorder.state !== 'inactive') recorder.stop();
      release(microphone);
    });
    this.store.setState({ recording: true, elapsedMs: 0 });
  }

  private end(recording: AbortController): void {
    if (this.current !== recording) return;
    this.current = null;
    releaseRecorderTurn(this);
    this.store.setState({ recording: false });
  }

  private async finish(sound: Blob): Promise<void> {
    if (sound.size === 0) return;
    if (sound.size < SMALLEST_RECORDING_BYTES) {
      const { code, data } = await callHost('system:getMicrophoneAccessStatus');
      if (code === 0 && data === 'granted') toast.warning(i18n.t('composer.micNoAudioDetected'));
      else toast.error(i18n.t('composer.micAccessDenied'));
      return;
    }
    this.store.setState({ transcribing: true });
    try {
      const text = await transcribe(sound);
      if (text) this.onTranscribed(text);
    } catch (error) {
      rendererLogger.error('[VoiceRecorder] Transcription failed:', error);
      toast.error(i18n.t('common.requestFailed'));
    } finally {
      this.store.setState({ transcribing: false });
    }
  }
}

async function transcribe(sound: Blob): Promise<string> {
  const { type: mimeType } = sound;
  const extension = ['webm', 'ogg'].find((format) => mimeType.includes(format)) ?? 'audio';
  const buffer = new Uint8Array(await sound.arrayBuffer());
  const recording = { buffer, mimeType, fileName: `voice-${Date.now()}.${extension}` };
  const { code, data, msg } = await callHost('audioToText', recording);
  // The bridge has already shown the message of a refusal. A lost connection has no message.
  if (code !== 0 && !msg) throw new Error('The cloud did not answer.');
  return code === 0 ? (data?.text?.trim() ?? '') : '';
}

function release(microphone: MediaStream): void {
  for (const track of microphone.getTracks()) track.stop();
}
