/*
 * Draws one message of a task according to its role: a pill for the system, a bubble for the user,
 * a foldable box for a tool, and for the assistant a foldable thought above the answer. The
 * exported view is memoised with its own comparison, so the fields compared there decide when new
 * props reach the screen. Tool and thought share one foldable frame and pulse while they are
 * active. An answer first loses its think blocks and then passes through a typewriter hook, which
 * reveals a fresh text on a timer.
 */
import type { WorkTaskMessage } from '@velmor/shared/actions/work-task';
import { CircleAlert, Info, Lightbulb } from 'lucide-react';
import { memo, type ReactNode, useEffect, useState } from 'react';
import { MarkdownView } from '../../../conversation/markdown/markdown-view.tsx';
import { stripThinkBlocks } from '../../../conversation/model/think-blocks.ts';
import { BoxHeader } from '../../../conversation/parts/disclosure.tsx';
import { LongText } from '../../../conversation/parts/long-text.tsx';
import { toolIconAndLabel } from '../../../conversation/parts/tool-labels.ts';
import { cn } from '../../../shell/base/class-names.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { formatTimeOfDay } from '../../model/task-rules.ts';
import { isFreshMessage, REVEAL_INTERVAL_MS, typewriterReveal } from '../../model/task-typewriter.ts';

interface MessageViewProps {
  message: WorkTaskMessage;
  /** Whether this is the last message of the task. */
  isLast: boolean;
  isRunning: boolean;
}

/** Memoised, so that only the changed message renders while an answer streams. */
export const WorkTaskMessageView = memo(function WorkTaskMessageView(props: MessageViewProps) {
  const { message, isLast, isRunning } = props;
  const { t } = useTranslation();
  const { role, content, thinkContent, timestamp } = message;
  // `isRunning` describes the whole task, so without `isLast` the earlier messages would pulse as
  // well.
  const active = isLast && isRunning;
  switch (role) {
    case 'system':
      return (
        <p className="flex items-center gap-1.5 self-center rounded-full bg-surface-3 px-3 py-0.5 text-cap text-ink-2">
          <Info size={12} className="shrink-0" />
          {content || t('chat.system')}
        </p>
      );
    case 'tool':
      // A tool that has its outcome stops pulsing, even if it is still the last message and the
      // task goes on.
      return <WorkToolMessage message={message} active={active && message.isError === undefined} />;
    case 'user':
      return (
        <div className="flex flex-col items-end gap-1 pr-(--end-inset)">
          <p className="max-w-[75%] select-text whitespace-pre-wrap rounded-12 bg-bubble px-3.5 py-2 text-[15px]/6 wrap-anywhere">
            {content}
          </p>
          <TimeOfDay time={timestamp} />
        </div>
      );
    case 'assistant':
      return (
        <>
          {thinkContent && <WorkThinkBlock content={thinkContent} isStreaming={active} />}
          {content && <Answer {...props} />}
        </>
      );
  }
}, hasSameContent);

/**
 * Compares fields instead of objects, so a new message object with equal fields causes no render.
 * A change of `role`, `toolName` or `timestamp` alone is not noticed under the same id; a field
 * that may change while the message is shown has to be listed here.
 */
function hasSameContent(before: MessageViewProps, after: MessageViewProps): boolean {
  const [a, b] = [before.message, after.message];
  return (
    before.isLast === after.isLast &&
    before.isRunning === after.isRunning &&
    a.id === b.id &&
    a.content === b.content &&
    a.thinkContent === b.thinkContent &&
    a.isError === b.isError
  );
}

function Answer({ message, isLast, isRunning }: MessageViewProps) {
  const text = stripThinkBlocks(message.content);
  const shown = useTypewriter(text, isFreshMessage(message, isLast));
  return (
    <div>
      <MarkdownView source={shown} streaming={(isLast && isRunning) || shown !== text} />
      <TimeOfDay time={message.timestamp} />
    </div>
  );
}

function TimeOfDay({ time }: { time: number }) {
  return <time className="text-cap text-ink-3 tabular-nums">{formatTimeOfDay(time)}</time>;
}

/** The part of a new text that has been typed out so far. Other texts are shown completely. */
function useTypewriter(text: string, fresh: boolean): string {
  // The start value counts only on mount: 0 for a fresh text, the full length for others. A text
  // mounted complete with 40 characters that later counts as fresh and grows to 55 goes on typing
  // from 40, not from the beginning.
  const [shown, setShown] = useState(fresh ? 0 : text.length);
  const typing = fresh && shown < text.length;
  useEffect(() => {
    if (!typing) return;
    // The effect does not depend on `shown`, so one timer lasts over many ticks and has to take
    // the count from the updater; a captured value would stay at its first state. When the text
    // grows, the timer restarts with the new length and the count is kept.
    const timer = setInterval(() => setShown((before) => typewriterReveal(before, text.length)), REVEAL_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [typing, text.length]);
  // As soon as the text is no longer fresh, it appears whole, whatever the count has reached.
  return typing ? text.slice(0, shown) : text;
}

function WorkToolMessage({ message, active }: { message: WorkTaskMessage; active: boolean }) {
  const { t } = useTranslation();
  const { toolName = '', content, isError } = message;
  const { Icon } = toolIconAndLabel(toolName, toolName, undefined);
  // Only the first line goes into the header: 'make\ntest' gives 'make', and an empty content
  // gives an empty subject. The full content appears when the box is opened.
  const [subject = ''] = content.split('\n', 1);
  return (
    <Foldable
      className={isError ? 'border-bad-line bg-bad-soft' : 'border-tool-line bg-tool-soft'}
      content={content}
      header={
        <>
          {isError ? (
            <CircleAlert size={14} className="shrink-0 text-bad" />
          ) : (
            <Icon size={14} className={cn('shrink-0 text-ink-2', active && 'motion-safe:animate-pulse')} />
          )}
          <span className="shrink-0">{toolName || t('chat.toolCall')}</span>
          <code className="truncate text-cap text-ink-3">{subject}</code>
          {active && <span className="shrink-0 text-cap text-ink-3">{t('chat.running')}</span>}
        </>
      }
    />
  );
}

function WorkThinkBlock({ content, isStreaming }: { content: string; isStreaming: boolean }) {
  const { t } = useTranslation();
  return (
    <Foldable
      className="border-think-line bg-think-soft"
      content={content}
      header={
        <span className="flex items-center gap-2 text-cap text-think">
          <Lightbulb size={14} className={cn(isStreaming && 'motion-safe:animate-pulse')} />
          {t(isStreaming ? 'chat.thinking' : 'chat.thinkingProcess')}
        </span>
      }
    />
  );
}

/** A line that can be expanded to show its text. Without a text it is just a line. */
function Foldable({ className, header, content }: { className: string; header: ReactNode; content: string }) {
  // The state lives here, so a box the user has opened stays open while its content grows. The
  // text is mounted only while open, which spares the rendering of long outputs nobody looks at.
  const [open, setOpen] = useState(false);
  return (
    <div className={cn('overflow-hidden rounded-8 border', className)}>
      {content ? (
        <BoxHeader open={open} onClick={() => setOpen(!open)}>
          {header}
        </BoxHeader>
      ) : (
        <div className="flex h-8.5 items-center gap-2 px-3 text-row">{header}</div>
      )}
      {open && <LongText text={content} className="max-h-80 overflow-y-auto px-3 pb-2.5 text-ink-2" />}
    </div>
  );
}
