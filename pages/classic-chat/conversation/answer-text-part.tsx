import type { ChatPart } from '@velmor/shared/actions/cloud-chat';
import type { SearchResult } from '@velmor/shared/search-result';
import { Lightbulb } from 'lucide-react';
import { type ReactNode, useEffectEvent, useLayoutEffect, useState } from 'react';
import { MarkdownView } from '../../conversation/markdown/markdown-view.tsx';
import { Chevron } from '../../conversation/parts/disclosure.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { answerTextOf } from '../model/answer-text.ts';
import { AnswerStepTimeline, GeneratedImages } from './answer-step-timeline.tsx';

/** The first step of the reasoning that was open when its answer ended, because another view shows the finished answer. */
let leftOpen: string | undefined;

interface AnswerTextPartProps {
  part: ChatPart;
  searchResultList: SearchResult[];
  /** True while the text is still growing. */
  streaming: boolean;
}

/** A text part of an answer. The model's steps are shown above it, and its pictures below. */
export function AnswerTextPart({ part, searchResultList, streaming }: AnswerTextPartProps) {
  const { answerExtendList: steps = [], timeRange } = part;
  const text = answerTextOf(part);
  const hasText = text.trim() !== '';
  // A part without text or steps only separates two tool calls.
  if (!hasText && steps.length === 0) return null;
  return (
    <div>
      {steps.length > 0 && (hasText || timeRange) && (
        // The new key collapses the steps when the text begins.
        <ThinkingHeader key={String(hasText)} timeRange={timeRange} firstStep={steps[0]?.message} streaming={streaming}>
          <AnswerStepTimeline steps={steps} />
        </ThinkingHeader>
      )}
      {hasText && <MarkdownView source={text} refererList={searchResultList} streaming={streaming} />}
      <GeneratedImages steps={steps} />
    </div>
  );
}

interface ThinkingHeaderProps {
  timeRange?: string;
  /** Tells the reasoning of one answer from that of others. */
  firstStep?: string;
  streaming: boolean;
  children: ReactNode;
}

function ThinkingHeader({ timeRange, firstStep, streaming, children }: ThinkingHeaderProps) {
  const { t, i18n } = useTranslation();
  const [open, setOpen] = useState(false);
  const leave = useEffectEvent(() => {
    if (streaming) leftOpen = open ? firstStep : undefined;
  });
  const enter = useEffectEvent(() => {
    if (!streaming && leftOpen !== undefined && leftOpen === firstStep) setOpen(true);
  });
  useLayoutEffect(() => {
    enter();
    return () => leave();
  }, []);
  return (
    <div className="mb-2">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="flex h-7 w-fit items-center gap-1.5 rounded-6 text-ink-2 text-row transition-colors hover:text-ink-1"
      >
        <Lightbulb size={14} className="text-ink-3" />
        {timeRange
          ? t('chat.thoughtComplete', { time: i18n.language === 'en' ? inEnglish(timeRange) : timeRange })
          : t('chat.thinkingProcess')}
        <Chevron open={open} />
      </button>
      {open && <div className="mt-2">{children}</div>}
    </div>
  );
}

/** Translates a duration, which the cloud stores as a Chinese text such as "1小时2分钟5秒". */
function inEnglish(timeRange: string): string {
  return timeRange.replace('小时', 'h ').replace('分钟', 'm ').replace('秒', 's');
}
