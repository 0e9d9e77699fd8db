import { QuestionType } from '@velmor/shared/actions/cloud-chat';
import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { BrandWordmark } from '../../shell/kit/brand.tsx';
import { useStrayTyping } from '../../shell/kit/stray-typing.ts';
import { useAppMode } from '../../shell/state/layout-state.tsx';
import { AttachmentFileCard } from '../attachments/attachment-file-card.tsx';
import { useFileContext } from '../attachments/file-provider.tsx';
import { confirmLeaveWhileRecording } from '../dictation/active-recorder.ts';
import { beginsChat } from '../model/new-chat.ts';
import { useChatContext } from '../state/chat-provider.tsx';
import { ChatComposerToolbar } from './chat-composer-toolbar.tsx';

interface ChatComposerProps {
  /** Resolves to false when the question was not sent. It then returns to the field. */
  onAsk(question: string, questionType?: number): Promise<boolean>;
  /** Shows the greeting above the box. */
  showWelcome?: boolean;
  /** Sends the question as a deep research. No control sets this yet. */
  researchActive?: boolean;
}

/** The box in which a question to the cloud chat is written, with its attachments. */
export function ChatComposer(props: ChatComposerProps) {
  const { onAsk, showWelcome = false, researchActive = false } = props;
  const { t } = useTranslation();
  const { fileList, uploading, handleFileUpload, handleClipboardUpload, handleFileClick, handleFileRemove } =
    useFileContext();
  const { typedText, sendingText, isTyping, editTypedText, sendTypedText, abortChat } = useChatContext(
    ({ typedText, sendingText, isTyping, editTypedText, sendTypedText, abortChat }) => {
      return { typedText, sendingText, isTyping, editTypedText, sendTypedText, abortChat };
    },
  );
  const sending = sendingText !== '';
  const field = useFocusedField();
  const attaching = uploading || fileList.some(({ status }) => status === 0);

  const recording = useRef(false);
  useStrayTyping(typedText !== '', () => {
    const { current } = field;
    // The typed letter would replace a text that is still selected.
    current?.setSelectionRange(current.selectionEnd, current.selectionEnd);
    current?.focus();
  });

  const send = async () => {
    if (isTyping || sending || typedText === '' || attaching) return;
    // The first question opens its conversation, and this box goes with the start page.
    if (showWelcome && recording.current && !(await confirmLeaveWhileRecording())) return;
    // The send button may have been clicked, and is about to be replaced.
    field.current?.focus();
    void sendTypedText((question) => onAsk(question, researchActive ? QuestionType.deepResearch : undefined));
  };
  const addFile = () => {
    // The clicked button has the focus: the question would not be typed, and its first blank would click again.
    field.current?.focus();
    void handleFileUpload();
  };
  const stop = () => {
    field.current?.focus();
    abortChat();
  };
  const pressKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    void send();
  };
  const paste = ({ clipboardData }: ClipboardEvent) => {
    const pictures = [...clipboardData.files].filter(({ type }) => type.startsWith('image/'));
    if (pictures.length > 0) void handleClipboardUpload(pictures);
  };
  const appendText = (dictated: string) => {
    editTypedText((current) => (current === '' || /\s$/.test(current) ? current : `${current} `) + dictated);
    field.current?.focus();
  };

  return (
    <div className="@container w-full">
      {showWelcome && <ChatWelcomeHeader />}
      <div className="relative">
        {showWelcome && <Bubbles />}
        <div
          className={cn(
            'relative rounded-16 border border-line-2 bg-surface pt-3.5 shadow-composer ring-accent-ring transition dark:bg-surface-2',
            'has-[textarea:focus]:border-accent has-[textarea:focus]:ring-3',
          )}
        >
          {fileList.length > 0 && (
            <div className="grid grid-cols-[repeat(auto-fill,minmax(max(10rem,calc((100%-1rem)/3)),1fr))] gap-2 px-4 pb-3">
              {fileList.map((file) => (
                <AttachmentFileCard
                  key={file.filePath}
                  item={file}
                  onFileClick={(each) => void handleFileClick(each)}
                  onFileRemove={handleFileRemove}
                />
              ))}
            </div>
          )}
          <textarea
            ref={field}
            rows={1}
            value={typedText}
            aria-label={t('chat.inputPlaceholder')}
            // The question stays in sight until the conversation shows it.
            placeholder={sendingText || t('chat.inputPlaceholder')}
            onChange={({ target }) => editTypedText(() => target.value)}
            onKeyDown={pressKey}
            onPaste={paste}
            className="field-sizing-content block max-h-36 w-full resize-none bg-transparent px-4 text-[15px]/6 outline-none"
          />
          <ChatComposerToolbar
            inputValue={typedText}
            attaching={attaching}
            sending={sending}
            isTyping={isTyping}
            researchActive={researchActive}
            recordingRef={recording}
            onAddFile={addFile}
            fetchQuestion={() => void send()}
            onAppendText={appendText}
            onAbort={stop}
          />
        </div>
      </div>
    </div>
  );
}

/** Puts the focus into the field whenever a conversation is opened or begun. */
function useFocusedField() {
  const field = useRef<HTMLTextAreaElement>(null);
  const inChat = useAppMode() === 'chat';
  const { pathname, key, state } = useLocation();
  useEffect(() => {
    const length = field.current?.value.length ?? 0;
    // A field begins with its caret before a draft.
    field.current?.setSelectionRange(length, length);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another path is another conversation.
  useEffect(() => {
    // A user who moves by the keyboard keeps the focus where it is.
    if (inChat && !document.activeElement?.matches(':focus-visible')) field.current?.focus();
  }, [inChat, pathname]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation has its own key, also to the same page.
  useEffect(() => {
    if (beginsChat(state)) field.current?.focus();
  }, [key]);
  return field;
}

/** @public */
export function ChatWelcomeHeader() {
  const { t } = useTranslation();
  return (
    <header className="mb-9 flex flex-col items-center gap-2.5 text-center">
      <BrandWordmark className="text-ink-3" />
      <h1 className="text-balance text-hero">{t('chat.subTitle')}</h1>
    </header>
  );
}

/**
 * The bubbles' lower edge lies behind the box. They are hidden in a narrow column, where they would cover the greeting.
 */
function Bubbles() {
  return (
    <svg
      aria-hidden="true"
      width="84"
      height="60"
      viewBox="0 0 84 60"
      strokeLinecap="round"
      strokeLinejoin="round"
      className="-mb-2 pointer-events-none absolute right-8 bottom-full @max-xl:hidden"
    >
      <g transform="rotate(-5 28 36)" className="stroke-accent-line">
        <path
          d="M11 18.5h32a6 6 0 0 1 6 6V42a6 6 0 0 1-6 6H21l-8 7v-7h-2a6 6 0 0 1-6-6V24.5a6 6 0 0 1 6-6z"
          className="fill-accent-soft"
        />
        <path d="M14 28h22M14 36h15" strokeWidth="2.5" />
      </g>
      <g transform="rotate(5 58 26)">
        <path
          d="M41 5.5h32a6 6 0 0 1 6 6V33a6 6 0 0 1-6 6h-2v8l-9-8H41a6 6 0 0 1-6-6V11.5a6 6 0 0 1 6-6z"
          className="fill-raised stroke-accent-line"
        />
        <g transform="translate(41 6) scale(.58)" className="fill-accent">
          <path d="M12.5 16.5h9.1L32.6 39.5h-9.2z" />
          <path d="M34.4 16.5h9.1L32.6 39.5h-9.2z" opacity="0.5" />
        </g>
      </g>
    </svg>
  );
}
