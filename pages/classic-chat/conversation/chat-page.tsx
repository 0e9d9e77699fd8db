/*
 * Shows one conversation of the cloud chat: its messages or a spinner, the composer below them,
 * and the panel that previews attachments. Messages, phase and actions come from the chat context,
 * and the id in the route decides which action a new question goes to. The message column asks for
 * earlier messages when it is near its start, and hands a choice made in a message back to the
 * context as feedback.
 */
import type { ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { TriangleAlert } from 'lucide-react';
import { useRef } from 'react';
import { useParams } from 'react-router';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { useAppMode } from '../../shell/state/layout-state.tsx';
import { AttachmentPreviewPanel } from '../attachments/attachment-preview-panel.tsx';
import { useFileContext } from '../attachments/file-provider.tsx';
import { ChatComposer } from '../composer/chat-composer.tsx';
import { useFilledList } from '../history/filled-list.ts';
import { followLink } from '../preview-window/follow-link.ts';
import { useChatContext } from '../state/chat-provider.tsx';
import { ChatEntryView } from './chat-entry-view.tsx';
import { useClosePanels } from './close-panels.ts';
import { useFollowEnd } from './follow-end.ts';
import type { PartFeedback } from './tool-parts.tsx';
import { TypingAnswerView } from './typing-answer-view.tsx';

const LOAD_EARLIER_WITHIN_PX = 800;

/** One conversation with the cloud chat. */
export function ChatPage() {
  const id = Number(useParams().id);
  const { showPreview } = useFileContext();
  const { parsedList, isTyping, phase, saveChat, addChat } = useChatContext(
    ({ parsedList, isTyping, phase, saveChat, addChat }) => ({ parsedList, isTyping, phase, saveChat, addChat }),
  );

  useClosePanels(id);
  // The page stays mounted in the work mode, whose side panel opens the links.
  const isShown = useAppMode() === 'chat';
  useWindowEvent('browser:open-url-in-tab', (target) => isShown && followLink(target));

  // With the id 0 a question goes to saveChat, with another id, such as 12, to addChat. The
  // composer gets one callback for both and need not know the difference.
  const ask = (question: string, questionType?: number) =>
    id === 0 ? saveChat(question, { questionType }) : addChat(question, { questionType });
  // An answer that is being typed counts as content, so its column is shown even before the list
  // has a message.
  const empty = parsedList.length === 0 && !isTyping;
  // Only the ready phase turns an empty list into a new conversation. While it loads, or after a
  // failure, the composer stays at the bottom and shows no welcome.
  const isNew = empty && phase === 'ready';
  // The message column reserves space for its scroll bar on both sides. It is subtracted from the margins here.
  const margins = cn('mx-auto w-full max-w-240', isNew ? 'px-4 @xl:px-11' : 'px-1.5 @xl:px-8.5');
  // A new conversation has no scroll bar gutter, so its margins are 2.5 spacing units wider on
  // each side than those of a filled one: 4 against 1.5, and 11 against 8.5 in a wide container.
  return (
    <div className="relative flex h-full">
      <div className={cn('@container flex min-w-0 flex-1 flex-col', isNew && 'justify-center pb-19')}>
        {empty && phase === 'loading' && <CenteredSpinner />}
        {!empty && <MessageColumn className={margins} />}
        {empty && phase === 'failed' && <div className="flex-1" />}
        {/* The same width as the column above, which has a scroll bar. */}
        <div className={cn(!isNew && 'overflow-hidden pt-1 [scrollbar-gutter:stable_both-edges]')}>
          <div className={cn(margins, 'pb-5')}>
            {phase === 'failed' && <LoadFailure />}
            <ChatComposer showWelcome={isNew} onAsk={ask} />
          </div>
        </div>
      </div>
      <AttachmentPreviewPanel showPreview={showPreview} />
    </div>
  );
}

function MessageColumn({ className }: { className: string }) {
  const list = useRef<HTMLDivElement>(null);
  const { parsedList, chatList, hasMore, handleFeedback, loadEarlier } = useChatContext(
    ({ parsedList, chatList, hasMore, handleFeedback, loadEarlier }) => ({
      parsedList,
      chatList,
      hasMore,
      handleFeedback,
      loadEarlier,
    }),
  );
  // A changed chatList scrolls to the end, even if the user had scrolled away from it.
  useFollowEnd(list, chatList);
  // A scrollTop of 799 loads earlier messages, 800 does not. A column too short to scroll fires no
  // scroll event, so useFilledList gets this function as well.
  const loadNearStart = () => {
    if (list.current && list.current.scrollTop < LOAD_EARLIER_WITHIN_PX) void loadEarlier();
  };
  useFilledList(list, parsedList, hasMore, loadNearStart);
  // The feedback is spread last, so its value and type win over fields of the same name in the
  // entry.
  const giveFeedback = useStableCallback((feedback: PartFeedback, entry: ParsedEntry) => {
    void handleFeedback({ ...entry, ...feedback });
  });
  // The log must stay the first child of this element, because useFollowEnd observes that child to
  // notice growth. The keys join role and id, as in user12 and assistant12, so a question and an
  // answer with the same id stay apart.
  return (
    <div
      ref={list}
      onScroll={loadNearStart}
      className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable_both-edges]"
    >
      <div role="log" className={cn(className, 'flex flex-col gap-5 pb-8')}>
        {parsedList.map((entry, index) => (
          <ChatEntryView
            key={`${entry.role}${entry.itemId}`}
            entry={entry}
            nextEntry={parsedList[index + 1]}
            onFeedback={giveFeedback}
          />
        ))}
        <TypingAnswerView />
      </div>
    </div>
  );
}

function LoadFailure() {
  const { t } = useTranslation();
  const reload = useChatContext(({ reload }) => reload);
  return (
    <div
      role="alert"
      className="mb-2 flex h-9 items-center gap-2 rounded-8 border border-bad-line bg-bad-soft pr-1 pl-3 text-row"
    >
      <TriangleAlert size={14} className="shrink-0 text-bad" />
      <span className="flex-1 truncate">{t('common.requestFailed')}</span>
      <Button look="text" size="small" onClick={reload}>
        {t('common.retry')}
      </Button>
    </div>
  );
}
