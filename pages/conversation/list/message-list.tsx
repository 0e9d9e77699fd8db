import type { PendingQuestion } from '@velmor/shared/actions/activity';
import { ArrowDown } from 'lucide-react';
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { RunTiming, SessionMessage, SessionStatus } from '../../session/model/runtime/message-model.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useMessageSearch } from '../markdown/message-search-context.ts';
import { scrollIntoListView } from '../model/scroll-into-view.ts';
import type { WorkspaceSkill } from '../model/workspace-skill.ts';
import { useLingering } from '../parts/lingering.ts';
import { useCurrentUserMessage } from './current-user-message.ts';
import { useFollowOutput } from './follow-output.ts';
import { ListSections, type RowMarks } from './list-sections.ts';
import { type DrawnBlocks, MessageSection, type SharedRowProps } from './message-block.tsx';
import { RunBanners } from './run-banners.tsx';
import { StickyQuestionBar } from './sticky-question-bar.tsx';
import { WelcomeScreen } from './welcome-screen.tsx';

const NO_SKILLS: readonly WorkspaceSkill[] = [];
const QUESTION_LEAVE_MS = 180;
/** A page that is never idle still draws one more block this often. */
const IDLE_TIMEOUT_MS = 200;

interface MessageListProps extends SharedRowProps {
  messages: readonly SessionMessage[];
  busy: boolean;
  status: SessionStatus;
  preparing?: boolean;
  streamingMessageId?: string | null;
  runTiming?: RunTiming | null;
  /** The question that the agent waits on. */
  question?: PendingQuestion | null;
  /** The user has just sent the session's first prompt, which may have an answer before the list is shown. */
  startedHere?: boolean;
}

/** The scrolling conversation. It fills the free height of a flex column. */
export function MessageList(props: MessageListProps) {
  const { messages, busy, status } = props;
  if (messages.length === 0 && !busy && status.type !== 'retry') {
    return (
      <div className="grid min-h-0 flex-1 place-items-center">
        <WelcomeScreen />
      </div>
    );
  }
  return <Conversation key={messages[0]?.info.sessionID} {...props} />;
}

function Conversation(props: MessageListProps) {
  const { messages, busy, status, preparing = false, skills = NO_SKILLS } = props;
  const { t } = useTranslation();
  const sentPromptId = useSentPromptId(messages, props.startedHere);
  const marks = useRowMarks(props, sentPromptId);
  const [layout] = useState(() => new ListSections(messages, marks.question));
  const sections = layout.arrange(messages, marks);
  const { drawn, drawBlock } = useDrawnBlocks(layout);
  const shared = useSharedRowProps(props);

  // When one update calls for several scrolls, the last one wins: keep these in their order.
  // The earlier messages of a long session arrive after the newest, and must not scroll.
  const opensAtRest = !busy && sentPromptId === undefined;
  const { containerRef, endRef, scrollToBottom, isAtBottom } = useFollowOutput(
    [messages.at(-1)?.info.id, busy],
    opensAtRest,
  );
  const jumpToSentPrompt = useCallback(() => {
    const prompt =
      sentPromptId && containerRef.current?.querySelector(`[data-message-id="${CSS.escape(sentPromptId)}"]`);
    if (prompt) scrollIntoListView(prompt, 'start', 'instant');
  }, [containerRef, sentPromptId]);
  useLayoutEffect(jumpToSentPrompt, [jumpToSentPrompt]);
  // Once for each prompt: its run may pause for another try, and the reader has moved on by then.
  const promptOfRun = useRef<string>(undefined);
  useEffect(() => {
    if (!busy || promptOfRun.current === sentPromptId) return;
    const frame = requestAnimationFrame(() => {
      promptOfRun.current = sentPromptId;
      jumpToSentPrompt();
    });
    return () => cancelAnimationFrame(frame);
  }, [busy, sentPromptId, jumpToSentPrompt]);

  const scrollToMessage = useCallback(
    (messageId: string) => {
      const find = () => containerRef.current?.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`);
      const blockId = layout.blockOf(messageId);
      if (blockId !== undefined && !find()) flushSync(() => drawBlock(blockId));
      const anchor = find();
      if (anchor) scrollIntoListView(anchor, 'start', 'smooth');
    },
    [containerRef, layout, drawBlock],
  );
  useWindowEvent('message-list:scroll-to', scrollToMessage);
  const currentPrompt = useCurrentUserMessage(messages, containerRef);

  return (
    <div className="relative isolate min-h-0 flex-1 overflow-clip [--column-width:min(60rem,100cqw-48px)] [container-type:size]">
      <StickyQuestionBar message={currentPrompt} skills={skills} onScrollTo={scrollToMessage} />
      <div
        ref={containerRef}
        data-message-list=""
        className="absolute inset-0 overflow-y-auto overflow-x-hidden [scrollbar-gutter:stable_both-edges]"
      >
        <div className="mx-auto w-(--column-width) pt-2 @lg:[--end-inset:40px] [--end-inset:0px]">
          {sections.map(({ id, items: blocks }, index) => (
            <MessageSection
              key={id}
              blocks={blocks}
              shared={shared}
              drawn={drawn}
              onDraw={drawBlock}
              isLast={index === sections.length - 1}
            />
          ))}
          <RunBanners messages={messages} status={status} busy={busy} preparing={preparing} />
          <div ref={endRef} className="h-3 [overflow-anchor:none]" />
        </div>
      </div>
      {!isAtBottom && (
        <IconButton
          title={t('messageList.scrollToBottom')}
          onClick={() => scrollToBottom(true)}
          className="absolute bottom-3 left-1/2 z-10 -translate-x-1/2 animate-fade-in rounded-full bg-raised shadow-floating enabled:hover:bg-surface-3"
        >
          <ArrowDown />
        </IconButton>
      )}
    </div>
  );
}

function useRowMarks({ streamingMessageId, runTiming, ...props }: MessageListProps, sentPromptId?: string): RowMarks {
  const question = useLingering(props.question ?? undefined, QUESTION_LEAVE_MS);
  const questionLeaves = !props.question;
  return useMemo(
    () => ({ streamingMessageId, runTiming, question, questionLeaves, sentPromptId }),
    [streamingMessageId, runTiming, question, questionLeaves, sentPromptId],
  );
}

/** An opened session draws its last block at once, and the earlier ones one by one while the page is idle. */
function useDrawnBlocks(layout: ListSections) {
  const { firstBlockId } = layout;
  const [drawn, setDrawn] = useState<DrawnBlocks>({ firstId: layout.lastInitialBlockId, others: new Set() });
  const drawBlock = useCallback(
    (id: number) => setDrawn(({ firstId, others }) => ({ firstId, others: new Set(others).add(id) })),
    [],
  );
  // The search scrolls to the element of its current hit, so that must exist.
  const { query, activeMessageId } = useMessageSearch();
  const wantedId = query && activeMessageId ? layout.blockOf(activeMessageId) : undefined;
  if (wantedId !== undefined && wantedId < drawn.firstId && !drawn.others.has(wantedId)) drawBlock(wantedId);

  useEffect(() => {
    if (drawn.firstId <= firstBlockId) return;
    const drawNext = () => setDrawn(({ firstId, others }) => ({ firstId: firstId - 1, others }));
    const request = requestIdleCallback(drawNext, { timeout: IDLE_TIMEOUT_MS });
    return () => cancelIdleCallback(request);
  }, [drawn.firstId, firstBlockId]);
  return { drawn, drawBlock };
}

/** The last prompt that has stood at the end of the list. In a session that was started here, its first one has. */
function useSentPromptId(messages: readonly SessionMessage[], startedHere = false): string | undefined {
  const [promptId, setPromptId] = useState(() =>
    startedHere ? messages.find(({ info }) => info.role === 'user')?.info.id : undefined,
  );
  const last = messages.at(-1)?.info;
  if (last?.role === 'user' && last.id !== promptId) setPromptId(last.id);
  return promptId;
}

/** A new handler from the parent must not render thousands of rows again. */
function useSharedRowProps({ skills, ...handlers }: SharedRowProps): SharedRowProps {
  const onResend = useStableHandler(handlers.onResend);
  const onDelete = useStableHandler(handlers.onDelete);
  const mayDelete = useStableCallback(() => handlers.mayDelete?.() ?? true);
  const onForkMessage = useStableHandler(handlers.onForkMessage);
  const onFileClick = useStableHandler(handlers.onFileClick);
  return useMemo(
    () => ({ skills, onResend, onDelete, mayDelete, onForkMessage, onFileClick }),
    [skills, onResend, onDelete, mayDelete, onForkMessage, onFileClick],
  );
}

function useStableHandler<Args extends unknown[]>(handler: ((...args: Args) => void) | undefined) {
  const stable = useStableCallback((...args: Args) => handler?.(...args));
  return handler && stable;
}
