/*
 * Renders the row below an answer, with which its text is copied, a vote is cast and its sources
 * are opened. The text to copy comes from the entry's parts, the sources from its search results.
 * A vote is kept in the state of this component and sent to the cloud under the entry's `itemId`.
 * It is not read back from the entry, so a newly mounted bar offers both thumbs again.
 */
import type { ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { Link, ThumbsDown, ThumbsUp } from 'lucide-react';
import { useState } from 'react';
import { CopyButton } from '../../conversation/parts/copy-button.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { answerTextOf } from '../model/answer-text.ts';
import { classicChatApi } from '../model/classic-chat-api.ts';
import { useShowSources } from '../sources/show-sources.ts';

const VOTES = [
  { upOrDown: 'up', title: 'common.bestReply', Icon: ThumbsUp },
  { upOrDown: 'down', title: 'common.errorReply', Icon: ThumbsDown },
] as const;
type Vote = (typeof VOTES)[number]['upOrDown'];

/** Copy, a vote, and the sources of an answer. */
export function AnswerActionBar({ entry }: { entry: ParsedEntry }) {
  const { t } = useTranslation();
  const showSources = useShowSources();
  // Null until a vote is cast. After that the filter below keeps just the chosen thumb, so the
  // other one cannot be picked while the bar stays mounted.
  const [vote, setVote] = useState<Vote | null>(null);
  const { list, itemId, searchResultList, outline } = entry;
  // One part is copied, not the whole answer: of the text 'A', a tool call, the text 'B' and an
  // empty text, 'B' is taken. Without a text that has content this is undefined, and the copy
  // button gets an empty string.
  const lastText = list.findLast(({ type, content }) => type === 'text' && content);

  // Marks the thumb first and does not wait for the reply, so the click shows at once.
  const cast = (upOrDown: Vote) => {
    setVote(upOrDown);
    void classicChatApi.fetchUpOrDown({ questionId: itemId, upOrDown });
  };
  return (
    <div className="-mt-1.5 -ml-1.5 flex items-center gap-0.5 text-ink-2">
      <CopyButton
        size={28}
        text={lastText ? answerTextOf(lastText) : ''}
        title={t('common.copy')}
        shownMs={2000}
        onFailure={() => rendererLogger.warn('[AnswerActionBar] The clipboard took no text.')}
      />
      {VOTES.filter(({ upOrDown }) => vote === null || vote === upOrDown).map(({ upOrDown, title, Icon }) => (
        <IconButton
          key={upOrDown}
          size={28}
          title={t(title)}
          aria-pressed={vote === upOrDown}
          className="aria-pressed:bg-transparent"
          onClick={() => cast(upOrDown)}
        >
          <Icon size={14} className={cn(vote === upOrDown && 'fill-current')} />
        </IconButton>
      ))}
      {searchResultList.length > 0 && (
        <>
          <span className="mx-1.5 h-4 w-px bg-line-2" />
          <button
            type="button"
            onClick={() => showSources(searchResultList, outline)}
            className="flex h-7 items-center gap-1.5 rounded-6 px-1.5 text-row transition-colors hover:bg-hover hover:text-ink-1"
          >
            <Link size={14} />
            {t('chat.sourcesCount', { count: searchResultList.length })}
          </button>
        </>
      )}
    </div>
  );
}
