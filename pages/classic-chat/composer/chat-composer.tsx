import { type ClipboardEvent, type KeyboardEvent, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { BrandWordmark } from '../../shell/kit/brand.tsx';
import { AttachmentFileCard } from '../attachments/attachment-file-card.tsx';
import { useFileContext } from '../attachments/file-provider.tsx';
import { useChatContext } from '../state/chat-provider.tsx';
import { ChatComposerToolbar } from './chat-composer-toolbar.tsx';

interface ChatComposerProps {
  /** Resolves to false when the question was not sent; it then stays in the field. */
  onAsk(question: string, questionType?: number): Promise<boolean>;
  /** With the greeting above the box. */
  showWelcome?: boolean;
  initialText?: string;
}

/** The box in which a question to the cloud chat is written, with its attachments. */
export function ChatComposer({ onAsk, showWelcome = false, initialText = '' }: ChatComposerProps) {
  const { t } = useTranslation();
  const { fileList, uploading, handleClipboardUpload, handleFileClick, handleFileRemove } = useFileContext();
  const { isTyping, abortChat } = useChatContext(({ isTyping, abortChat }) => ({ isTyping, abortChat }));
  const [text, setText] = useState(initialText);
  const [sending, setSending] = useState(false);
  const attaching = uploading || fileList.some(({ status }) => status === 0);

  const send = async () => {
    if (isTyping || sending || text === '' || attaching) return;
    setSending(true);
    try {
      // What the user has typed meanwhile is the next question.
      if (await onAsk(text)) setText((current) => (current === text ? '' : current));
    } finally {
      setSending(false);
    }
  };
  const pressKey = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    void send();
  };
  const paste = ({ clipboardData }: ClipboardEvent) => {
    if ([...clipboardData.items].some(({ type }) => type.startsWith('image/'))) void handleClipboardUpload();
  };
  const appendText = (dictated: string) =>
    setText((current) => (current === '' || /\s$/.test(current) ? current : `${current} `) + dictated);

  return (
    <div className="w-full">
      {showWelcome && <ChatWelcomeHeader />}
      <div
        className={cn(
          'rounded-16 border border-line-2 bg-surface pt-3.5 shadow-composer ring-accent-ring transition dark:bg-surface-2',
          'has-[textarea:focus]:border-accent has-[textarea:focus]:ring-3',
        )}
      >
        {fileList.length > 0 && (
          <div className="grid grid-cols-3 gap-2 px-4 pb-3 max-sm:grid-cols-1">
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
          // biome-ignore lint/a11y/noAutofocus: the page is there to be typed in.
          autoFocus
          rows={1}
          value={text}
          aria-label={t('chat.inputPlaceholder')}
          placeholder={t('chat.inputPlaceholder')}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={pressKey}
          onPaste={paste}
          className="field-sizing-content block max-h-36 w-full resize-none bg-transparent px-4 text-[15px]/6 outline-none"
        />
        <ChatComposerToolbar
          inputValue={text}
          attaching={attaching}
          sending={sending}
          isTyping={isTyping}
          fetchQuestion={() => void send()}
          onAppendText={appendText}
          onAbort={abortChat}
        />
      </div>
    </div>
  );
}

/** @public */
export function ChatWelcomeHeader() {
  const { t } = useTranslation();
  return (
    <header className="mb-8 grid justify-items-center gap-4 text-center">
      <BrandWordmark className="text-accent-ink" />
      <h1 className="font-medium text-balance text-hero max-sm:text-page">{t('chat.subTitle')}</h1>
    </header>
  );
}
