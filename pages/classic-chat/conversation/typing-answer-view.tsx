/*
 * Shows the answer while it streams in. The raw parts from the chat context are split into text
 * and tool calls, wrapped in a temporary entry, and drawn by the same list view that takes an
 * entry. Until something visible has arrived, a label above it tells what the assistant is doing.
 */
import type { ChatPart, ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { parseToolTags } from '@velmor/shared/tool-tags';
import { useTranslation } from '../../shell/base/translation.ts';
import { withTools } from '../model/classic-chat.ts';
import { useChatContext } from '../state/chat-provider.tsx';
import { AnswerPartList } from './chat-entry-view.tsx';
import { TOOL_PARTS } from './tool-parts.tsx';
import './typing-answer.css';

const DOT_DELAYS_S = [0, 0.2, 0.4];

/** The answer that is being streamed. */
export function TypingAnswerView() {
  const { typingChat, typingSearchResultList, typingOutline } = useChatContext(
    ({ typingChat, typingSearchResultList, typingOutline }) => ({ typingChat, typingSearchResultList, typingOutline }),
  );
  const [first] = typingChat;
  // Without a first part no answer is being typed, and nothing is drawn.
  if (!first) return null;
  const list = withTools(typingChat, parseToolTags);
  // Empty text and tools without a view draw nothing, so they don't count as a beginning and the
  // thinking label stays.
  const hasBegun = list.some(({ type, name, content }) => (type === 'text' ? content : name in TOOL_PARTS));
  // The list view needs a whole entry, so the fields that a streamed answer doesn't have yet are
  // filled with neutral values.
  const entry: ParsedEntry = {
    role: 'assistant',
    list,
    status: 0,
    questionType: 0,
    conversationId: 0,
    itemId: 0,
    model: '',
    searchResultList: typingSearchResultList,
    outline: typingOutline,
  };
  return (
    <div aria-busy="true" className="typing-answer">
      {!hasBegun && <ThinkingLabel part={first} />}
      <AnswerPartList entry={entry} streaming />
    </div>
  );
}

function ThinkingLabel({ part: { answerExtendList } }: { part: ChatPart }) {
  const { t } = useTranslation();
  // The latest step replaces the general label. If it is missing or empty, the label returns
  // together with the dots.
  const step = answerExtendList?.at(-1)?.message;
  return (
    <p className="flex items-center gap-2 text-row">
      <span className="thinking-shimmer line-clamp-3 wrap-anywhere">{step || t('chat.thinkingLabel')}</span>
      {!step && <TypingDots />}
    </p>
  );
}

/** @public */
export function TypingDots() {
  return (
    <span aria-hidden="true" className="flex gap-1">
      {DOT_DELAYS_S.map((delay) => (
        <i key={delay} className="typing-dot" style={{ animationDelay: `${delay}s` }} />
      ))}
    </span>
  );
}
