import { Mic } from 'lucide-react';
import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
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

/** Dictates into a composer. While it records, it shows how much time is left. */
export function VoiceButton({ texts, disabled = false, recordingRef, onTranscribed }: VoiceButtonProps) {
  const { t } = useTranslation();
  const { recording, transcribing, elapsedMs, maxDurationMs, stop, toggle } = useVoiceRecorder({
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
  const label = t(recording ? texts.stop : transcribing ? texts.transcribing : texts.start);
  return (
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
        recording
          ? 'bg-bad-soft px-3 text-bad text-cap tabular-nums'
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
      ) : (
        <Mic size={16} />
      )}
    </button>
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
