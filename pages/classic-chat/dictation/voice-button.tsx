import { Mic, RotateCw, X } from 'lucide-react';
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { forgetFailedSpeech } from './unfinished-speech.ts';
import { useVoiceRecorder } from './use-voice-recorder.ts';
import './voice-button.css';

/**
 * What can cover a composer: the other dialogs than the question about the recording itself, and the view of an agent
 * server that is not ready.
 */
const COVERS =
  '[role="dialog"]:not(:has([data-recording-question])), [data-service-status]:not([data-service-status="ready"])';

interface VoiceButtonProps {
  /** The labels. Each composer has its own. */
  texts: Record<'start' | 'stop' | 'transcribing' | 'hint', MessageKey>;
  disabled?: boolean;
  /** Set to whether this button is recording. */
  recordingRef?: RefObject<boolean>;
  /** Also called after the button was removed. */
  onTranscribed(text: string): void;
}

/**
 * Dictates into a composer. While it records, it shows how much time is left. After a failed transcription, it sends the
 * same recording again.
 */
export function VoiceButton({ texts, disabled = false, recordingRef, onTranscribed }: VoiceButtonProps) {
  const { t } = useTranslation();
  const { recording, transcribing, hasFailed, elapsedMs, maxDurationMs, stop, toggle } = useVoiceRecorder({
    onTranscribed,
    disabled,
  });
  useLayoutEffect(() => {
    if (recordingRef) recordingRef.current = recording;
  }, [recordingRef, recording]);
  const button = useRef<HTMLButtonElement>(null);
  // No event tells that an element is hidden or covered, but a recording renders this several times a second.
  useEffect(() => {
    if (recording && button.current && !isSeen(button.current)) stop();
  });
  const retrying = hasFailed && !recording && !transcribing;
  const start = retrying ? 'composer.retryTranscription' : texts.start;
  const label = t(recording ? texts.stop : transcribing ? texts.transcribing : start);
  return (
    <>
      <button
        ref={button}
        type="button"
        title={label}
        // While it records, the text inside is its name.
        aria-label={recording ? undefined : label}
        // A running recording can always be ended, even if the composer was disabled meanwhile.
        disabled={(disabled && !recording) || transcribing}
        onClick={toggle}
        className={cn(
          'flex h-8 shrink-0 items-center justify-center gap-1.5 rounded-full transition-colors',
          recording || retrying
            ? 'bg-bad-soft px-3 text-bad text-cap tabular-nums disabled:text-off'
            : 'w-8 text-ink-2 enabled:hover:bg-hover enabled:hover:text-ink-1 disabled:text-off',
        )}
      >
        {recording ? (
          <>
            <span aria-hidden="true" className="flex items-center gap-0.5">
              {['a', 'b', 'c', 'd'].map((bar) => (
                <i key={bar} className="voice-level" />
              ))}
            </span>
            <span>
              <span aria-hidden="true">{`${remainingTime(maxDurationMs - elapsedMs)} · `}</span>
              {t(texts.hint)}
            </span>
          </>
        ) : transcribing ? (
          <Spinner />
        ) : retrying ? (
          <>
            <RotateCw size={14} />
            {label}
          </>
        ) : (
          <Mic size={16} />
        )}
      </button>
      {retrying && <DiscardButton />}
    </>
  );
}

/** For a recording that can't be transcribed, however often it is sent. */
function DiscardButton() {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const discard = () =>
    confirm({
      danger: true,
      title: t('composer.discardRecording'),
      confirmText: t('common.discard'),
      async onConfirm() {
        forgetFailedSpeech();
        return true;
      },
    });
  return (
    <IconButton title={t('composer.discardRecording')} className="rounded-full" onClick={discard}>
      <X size={14} />
    </IconButton>
  );
}

/** A dialog that only dims the button leaves it in sight. */
function isSeen(button: HTMLElement): boolean {
  if (!button.checkVisibility({ visibilityProperty: true })) return false;
  const { x, y, width, height } = button.getBoundingClientRect();
  return !document.elementFromPoint(x + width / 2, y + height / 2)?.closest(COVERS);
}

function remainingTime(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
