/*
 * Shows a search field with a match counter and buttons to step through the matches. It keeps no
 * state and does no searching: the query, the count and the position come in as props, and each
 * action goes out through a callback.
 */
import { ChevronDown, ChevronUp, Search, X } from 'lucide-react';
import { type KeyboardEvent, memo, type Ref } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';

interface MessageSearchBarProps {
  visible: boolean;
  query: string;
  /**
   * Zero disables the two step buttons, but Enter in the field still calls onNext or onPrev, so
   * both must cope with having no match.
   */
  totalMatches: number;
  /**
   * Counted from 0 and shown from 1: index 2 of 7 matches reads "3/7". A parent that passes -1
   * when nothing matches gets "0/0".
   */
  activeIndex: number;
  fieldRef?: Ref<HTMLInputElement>;
  /**
   * The component is memoized, so a callback that is new on each render of the parent makes the
   * bar render again too.
   */
  onChangeQuery(query: string): void;
  onNext(): void;
  onPrev(): void;
  onClose(): void;
}

/** The find bar under the header. */
export const MessageSearchBar = memo(function MessageSearchBar(props: MessageSearchBarProps) {
  const { visible, query, totalMatches, activeIndex, fieldRef, onChangeQuery, onNext, onPrev, onClose } = props;
  const { t } = useTranslation();
  useEscape(visible, onClose, { coversPage: false });
  // Must come after the hooks, which have to run in the same order on each render. Returning null
  // also removes the field, so autoFocus works again the next time the bar is shown, while the
  // query survives in the parent.
  if (!visible) return null;

  const stepOnEnter = (event: KeyboardEvent) => {
    // An Enter that confirms composed text must not jump to another match.
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    if (event.shiftKey) onPrev();
    else onNext();
  };
  return (
    <search className="flex h-10 shrink-0 animate-fade-in items-center gap-0.5 border-line border-b bg-surface-2 pr-3.5 pl-5">
      <Search className="shrink-0 text-ink-3" />
      <input
        ref={fieldRef}
        // biome-ignore lint/a11y/noAutofocus: the user has just asked to search.
        autoFocus
        value={query}
        placeholder={t('session.searchMessages')}
        className="h-full min-w-0 flex-1 px-2 text-row outline-none"
        onChange={(event) => onChangeQuery(event.target.value)}
        onKeyDown={stepOnEnter}
      />
      {query !== '' && (
        <>
          <output className="px-2 text-cap text-ink-3 tabular-nums">{`${activeIndex + 1}/${totalMatches}`}</output>
          <IconButton size={28} title={t('session.previousMatch')} disabled={totalMatches === 0} onClick={onPrev}>
            <ChevronUp />
          </IconButton>
          <IconButton size={28} title={t('session.nextMatch')} disabled={totalMatches === 0} onClick={onNext}>
            <ChevronDown />
          </IconButton>
        </>
      )}
      <IconButton size={28} title={t('session.closeSearch')} onClick={onClose}>
        <X />
      </IconButton>
    </search>
  );
});
