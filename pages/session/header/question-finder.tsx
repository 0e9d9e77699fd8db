/*
 * Filters the user's questions by a typed text inside a header dropdown. Choosing one closes the
 * dropdown and sends the message id as a window event, so this component needs no reference to the
 * message list.
 */
import { searchForm } from '@velmor/shared/search-form';
import { ChevronRight, Search, TextSearch } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import type { UserQuestion } from '../model/surface/user-questions.ts';
import { DROPDOWN_NOTE, DROPDOWN_ROW, HeaderDropdown } from './header-dropdown.tsx';

/** Lists what the user has asked in this session, and jumps to the chosen message. */
export function QuestionFinder({ questions }: { questions: readonly UserQuestion[] }) {
  const { t } = useTranslation();
  // Held outside the dropdown's content, which is removed on closing, so the typed text is still
  // there when the list opens again.
  const [search, setSearch] = useState('');
  // Blank input, such as two spaces, becomes the empty string. Every text includes that, so the
  // whole list is shown.
  const wanted = search.trim() === '' ? '' : searchForm(search);
  // Both sides go through searchForm, as otherwise the same words could differ in form and not
  // match. Filtering keeps the order, and each row shows the question's own index rather than its
  // place among the results.
  const found = questions.filter(({ text }) => searchForm(text).includes(wanted));

  return (
    <HeaderDropdown icon={TextSearch} title={t('sessionHeader.searchAndQuestions')}>
      {(close) => (
        <>
          <label className="flex h-10 shrink-0 items-center gap-2 border-line border-b px-3">
            <Search size={14} className="shrink-0 text-ink-3" />
            <input
              // biome-ignore lint/a11y/noAutofocus: the user has just opened the list in order to search it.
              autoFocus
              value={search}
              placeholder={t('sessionHeader.searchPlaceholder')}
              className="min-w-0 flex-1 text-row outline-none"
              onChange={(event) => setSearch(event.target.value)}
            />
          </label>
          <div className="overflow-y-auto p-1">
            {found.map(({ messageId, text, index }) => (
              <button
                key={messageId}
                type="button"
                className={DROPDOWN_ROW}
                onClick={() => {
                  // Closing moves the focus to the header button. Doing it first means that a
                  // listener which focuses something during the jump does not lose that focus
                  // again.
                  close();
                  dispatchWindowEvent('message-list:scroll-to', messageId);
                }}
              >
                <span className="grid h-5 min-w-5 shrink-0 place-items-center rounded-4 bg-surface-3 px-1 text-cap text-ink-2 tabular-nums">
                  {index}
                </span>
                <span className="flex-1 truncate">{text}</span>
                <ChevronRight size={12} className="shrink-0 text-ink-3" />
              </button>
            ))}
            {found.length === 0 && (
              <p className={DROPDOWN_NOTE}>
                {t(questions.length > 0 ? 'sessionHeader.noMatch' : 'sessionHeader.noQuestions')}
              </p>
            )}
          </div>
        </>
      )}
    </HeaderDropdown>
  );
}
