/*
 * Draws the row of controls below the question field: add a file, dictate, and send or stop. It
 * holds no state of its own. The parent passes the text and the flags, and each action goes back
 * to it through a callback. While `isTyping` is set, the stop button takes the place of the send
 * button, so only one of the two is ever on the page.
 */
import { ArrowUp, Square } from 'lucide-react';
import type { RefObject } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { PlusIcon } from '../../shell/kit/icons.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { VoiceButton } from '../dictation/voice-button.tsx';

interface ChatComposerToolbarProps {
  inputValue: string;
  /** True while an attachment is being added. A question sent now would lack it. */
  attaching: boolean;
  /**
   * Disables the send button and puts a spinner in it. It has no effect while `isTyping` is set,
   * because the stop button is shown then.
   */
  sending: boolean;
  isTyping: boolean;
  /** A deep research question cannot have attachments. */
  researchActive?: boolean;
  /**
   * A ref, so that the parent can read the present value in its own send handler without a render
   * for each change.
   */
  recordingRef: RefObject<boolean>;
  onAddFile(): void;
  fetchQuestion(): void;
  onAppendText(text: string): void;
  onAbort(): void;
}

const VOICE_TEXTS = {
  start: 'tool.voiceInput',
  stop: 'tool.clickToStop',
  transcribing: 'tool.transcribing',
  hint: 'tool.clickStop',
} as const;

const ROUND = 'grid size-8 shrink-0 place-items-center rounded-full transition-colors';

export function ChatComposerToolbar(props: ChatComposerToolbarProps) {
  const { inputValue, attaching, sending, isTyping, researchActive, fetchQuestion, onAbort } = props;
  const { t } = useTranslation();
  // Undefined when the text and the attachments allow sending; otherwise it blocks the button and
  // becomes its tooltip. The empty text is tested first: with '' and a file still being added, the
  // tooltip speaks of the empty message.
  const reason = inputValue === '' ? t('tool.messageEmpty') : attaching ? t('tool.uploading') : undefined;
  return (
    <div className="flex h-12 items-center gap-1.5 px-2">
      <IconButton
        title={`${t('tool.uploadFile')}\n${t('tool.uploadHint')}`}
        aria-label={t('tool.uploadFile')}
        className="rounded-full"
        disabled={researchActive}
        onClick={props.onAddFile}
      >
        <PlusIcon />
      </IconButton>
      <span className="flex-1" />
      <VoiceButton texts={VOICE_TEXTS} recordingRef={props.recordingRef} onTranscribed={props.onAppendText} />
      {isTyping ? (
        <button
          type="button"
          title={t('composer.stop')}
          aria-label={t('composer.stop')}
          // Ignore the second click of a double click on "send", which this button has replaced.
          onClick={({ detail }) => detail < 2 && onAbort()}
          className={`${ROUND} bg-bad-solid text-white hover:opacity-90`}
        >
          <Square size={12} className="fill-current" />
        </button>
      ) : (
        <button
          type="button"
          title={reason ?? t('chat.send')}
          aria-label={t('chat.send')}
          disabled={reason !== undefined || sending}
          onClick={fetchQuestion}
          className={`${ROUND} bg-accent-solid text-white enabled:hover:bg-accent-solid-hover disabled:bg-surface-3 disabled:text-off`}
        >
          {sending ? <Spinner className="text-ink-3" /> : <ArrowUp size={18} />}
        </button>
      )}
    </div>
  );
}
