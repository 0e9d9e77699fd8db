/*
 * Records speech and passes the text on, with one `AbortController` per recording as the link
 * between the steps. `start` takes the shared turn and opens the microphone, `record` collects the
 * sound, and the recorder's stop event hands it to `finish`. The abort reason decides there
 * whether the sound is kept. Sounds whose transcription fails go to the shared `unfinishedSpeech`
 * store, from which `retry` takes them. Its `running` count rises before each `finish` and falls
 * at the end of it.
 */
import { createStore } from 'zustand/vanilla';
import { i18n } from '../../shell/base/translation.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { toast } from '../../shell/kit/toast.ts';
import { releaseRecorderTurn, takeRecorderTurn } from './active-recorder.ts';
import { changeUnfinishedSpeech, unfinishedSpeech } from './unfinished-speech.ts';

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
    // `current` is set before the first await below, so a second call made while the system still
    // asks for permission ends here.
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
        // No abort listener is attached yet at this point, so the tracks have to be stopped here.
        // After `stop`, `current` is still set and `end` gives the turn back; after `discard` it
        // has nothing left to do.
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
      // A recording that was ended while it waited gets no toast, as nobody expects it any more.
      if (!recording.signal.aborted) toast.error(i18n.t('composer.micAccessDenied'));
      this.end(recording);
    }
  }

  /** Ends the recording and has it transcribed. */
  stop(): void {
    // `current` stays set until the recorder's stop event or the waiting `start` calls `end`, so
    // no new recording can begin in between.
    this.current?.abort('stop');
  }

  /** Sends a recording again whose transcription has failed, in this composer or in another one. */
  retry(): void {
    // Takes the oldest sound. With [a, b] stored, a is sent and [b] remains; if a fails again,
    // `transcribe` appends it, which gives [b, a].
    const [sound, ...failed] = unfinishedSpeech.getState().failed;
    if (!sound || this.store.getState().transcribing) return;
    changeUnfinishedSpeech(({ running }) => ({ running: running + 1, failed }));
    void this.finish(sound);
  }

  /** Ends the recording without a transcription. */
  discard(): void {
    const { current } = this;
    current?.abort('discard');
    // Frees the turn at once, without waiting for the recorder. The stop event calls `end` again
    // later, which then changes nothing.
    if (current) this.end(current);
  }

  private record(microphone: MediaStream, recording: AbortController): void {
    const { signal } = recording;
    const recorder = new MediaRecorder(microphone);
    // Start first: if this fails, no timer is left running.
    recorder.start();
    // Counted only once the recorder runs, because from here on its stop event leads to the
    // `finish` that lowers the count.
    changeUnfinishedSpeech(({ running }) => ({ running: running + 1 }));
    const pieces: Blob[] = [];
    const startedAt = Date.now();
    const ticker = setInterval(() => this.store.setState({ elapsedMs: Date.now() - startedAt }), TICK_MS);
    const limit = setTimeout(() => {
      toast.info(i18n.t('composer.maxRecordingReached'));
      this.stop();
    }, this.maxDurationMs);

    // Without a time slice, the recorder delivers its data when it stops, before the stop event,
    // so `pieces` is complete when it is read below.
    recorder.addEventListener('dataavailable', ({ data }) => pieces.push(data));
    // The recorder also stops when the microphone is unplugged.
    recorder.addEventListener('stop', () => {
      clearInterval(ticker);
      clearTimeout(limit);
      release(microphone);
      this.end(recording);
      // A discarded recording still passes through `finish`, as an empty blob: nothing is sent or
      // reported, but `running` goes down.
      const kept = signal.reason === 'discard' ? [] : pieces;
      void this.finish(new Blob(kept, { type: recorder.mimeType || 'audio/webm' }));
    });
    signal.addEventListener('abort', () => {
      // The recorder may have stopped by itself already, so its state is checked first.
      if (recorder.state !== 'inactive') recorder.stop();
      release(microphone);
    });
    this.store.setState({ recording: true, elapsedMs: 0 });
  }

  private end(recording: AbortController): void {
    // The late stop event of a discarded recording must not end a newer one or give away its turn.
    if (this.current !== recording) return;
    this.current = null;
    releaseRecorderTurn(this);
    this.store.setState({ recording: false });
  }

  private async finish(sound: Blob): Promise<void> {
    try {
      // 2000 bytes are transcribed, 1999 are reported as silence, and 0 bytes, as after a discard,
      // end quietly.
      if (sound.size >= SMALLEST_RECORDING_BYTES) await this.transcribe(sound);
      else if (sound.size > 0) await reportSilence();
    } finally {
      changeUnfinishedSpeech(({ running }) => ({ running: running - 1 }));
    }
  }

  private async transcribe(sound: Blob): Promise<void> {
    this.store.setState({ transcribing: true });
    try {
      const text = await textOf(sound);
      if (text) this.onTranscribed(text);
    } catch (error) {
      rendererLogger.error('[VoiceRecorder] Transcription failed:', error);
      // The sound itself is kept, so that `retry` can send it without the user speaking again.
      changeUnfinishedSpeech(({ failed }) => ({ failed: [...failed, sound] }));
      toast.error(i18n.t('composer.transcriptionFailed'));
    } finally {
      this.store.setState({ transcribing: false });
    }
  }
}

async function reportSilence(): Promise<void> {
  // Silence has two causes that the user must tell apart: a microphone that heard nothing, and one
  // that the system has blocked.
  const { code, data } = await callHost('system:getMicrophoneAccessStatus');
  if (code === 0 && data === 'granted') toast.warning(i18n.t('composer.micNoAudioDetected'));
  else toast.error(i18n.t('composer.micAccessDenied'));
}

async function textOf(sound: Blob): Promise<string> {
  const { type: mimeType } = sound;
  // 'audio/webm;codecs=opus' gives 'webm', while a type with neither name, such as 'audio/mp4',
  // gives 'audio'.
  const extension = ['webm', 'ogg'].find((format) => mimeType.includes(format)) ?? 'audio';
  const buffer = new Uint8Array(await sound.arrayBuffer());
  const recording = { buffer, mimeType, fileName: `voice-${Date.now()}.${extension}` };
  const { code, data, msg } = await callHost('audioToText', recording);
  if (code !== 0) throw new Error(msg || 'The cloud did not answer.');
  return data?.text?.trim() ?? '';
}

function release(microphone: MediaStream): void {
  // Stopping a track twice does no harm, which matters because both the abort and the stop event
  // come here.
  for (const track of microphone.getTracks()) track.stop();
}
