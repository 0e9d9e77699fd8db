import type { ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { Check, Link, ThumbsDown, ThumbsUp } from 'lucide-react';
import { useEffect, useState } from 'react';
import { copyTextToClipboard } from '../../conversation/parts/copy-text.ts';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { CopyIcon } from '../../shell/kit/icons.tsx';
import { classicChatApi } from '../model/classic-chat-api.ts';
import { useShowSources } from '../sources/show-sources.ts';

const COPIED_MS = 2000;

/** Copy, a vote, and the sources of an answer. */
export function AnswerActionBar({ entry }: { entry: ParsedEntry }) {
  const { t } = useTranslation();
  const showSources = useShowSources();
  const [vote, setVote] = useState<'' | 'up' | 'down'>('');
  const { list, itemId, searchResultList, outline } = entry;
  const text = list.findLast(({ type }) => type === 'text')?.content ?? '';

  const cast = (upOrDown: 'up' | 'down') => {
    setVote(upOrDown);
    void classicChatApi.fetchUpOrDown({ questionId: itemId, upOrDown });
  };
  return (
    <div className="-mt-1.5 -ml-1.5 flex items-center gap-0.5 text-ink-2">
      <CopyAnswer text={text} />
      {vote !== 'down' && (
        <IconButton
          size={28}
          title={t('common.bestReply')}
          aria-pressed={vote === 'up'}
          className="aria-pressed:bg-transparent"
          onClick={() => cast('up')}
        >
          <ThumbsUp size={14} className={cn(vote === 'up' && 'fill-current')} />
        </IconButton>
      )}
      {vote !== 'up' && (
        <IconButton
          size={28}
          title={t('common.errorReply')}
          aria-pressed={vote === 'down'}
          className="aria-pressed:bg-transparent"
          onClick={() => cast('down')}
        >
          <ThumbsDown size={14} className={cn(vote === 'down' && 'fill-current')} />
        </IconButton>
      )}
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

function CopyAnswer({ text }: { text: string }) {
  const { t } = useTranslation();
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  const copy = async () => {
    if (copied) return;
    if (await copyTextToClipboard(text)) setCopied(true);
    else rendererLogger.warn('[AnswerActionBar] The clipboard took no text.');
  };
  return (
    <IconButton size={28} title={t('common.copy')} onClick={() => void copy()}>
      {copied ? <Check size={14} className="text-ok" /> : <CopyIcon size={14} />}
    </IconButton>
  );
}
