/*
 * Draws the two pop-up lists of an editor field, one for files and one for commands. The component
 * that renders a list owns its state: ListControl passes the active index in, and pointer movement
 * and clicks go back out as row indexes. Both lists put Option rows into a ListFrame, which sits
 * above the field and scrolls. Nothing here handles the keyboard, so a key press reaches a row
 * only as a changed active index.
 */
import { Clock, FileText } from 'lucide-react';
import { Fragment, type ReactNode, useLayoutEffect, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import type { MentionItem, SlashCommand } from '../model/prompt/suggestions.ts';

/** The focus stays in the field, which names the active entry to screen readers. */
interface ListControl {
  id: string;
  /**
   * Position in the entries as shown, counted from 0 across the headings. A number outside the
   * list leaves no row selected.
   */
  active: number;
  /**
   * Runs on every mouse movement over a row, including the row that is active already, so repeated
   * calls must be harmless.
   */
  onActivate(index: number): void;
  onPick(index: number): void;
}

/** Secondary text of an entry. The background of the active entry needs a stronger colour. */
const QUIET = 'text-ink-3 group-aria-selected/option:text-ink-2';

/**
 * Option gives its row this id, so code that knows the list id and the active index can point at
 * that row: "files" and 2 make "files-2". The id follows the position, so after a new search it
 * may belong to another entry.
 */
export const optionId = (listId: string, index: number) => `${listId}-${index}`;

interface FileListProps {
  list: ListControl;
  /**
   * Entries with the same recent flag must stand together, because a heading is drawn wherever the
   * flag differs from that of the entry before. The values serve as React keys and must be unique.
   */
  items: readonly MentionItem[];
  query: string;
  /**
   * Matters only while there are no items. Entries that are already there stay visible during a
   * search, without a spinner.
   */
  searching: boolean;
}

export function FileMentionList({ list, items, query, searching }: FileListProps) {
  const { t } = useTranslation();
  // Without entries there is nothing to select, so the frame becomes a status message under the
  // same id. An empty query means that no files exist to offer, any other query that none matched,
  // and the wording follows that.
  if (items.length === 0) {
    return (
      <ListFrame id={list.id} role="status">
        {searching ? (
          <p className="flex h-14.5 items-center justify-center gap-2 text-ink-3">
            <Spinner size={14} />
            {t('editor.searchingFiles')}
          </p>
        ) : (
          <div className="px-3 py-2.5 text-center">
            <p>{t(query ? 'editor.noMatchingFiles' : 'editor.noFilesFound')}</p>
            <p className="text-cap text-ink-3">
              {t(query ? 'editor.tryAnotherFileName' : 'editor.addFilesToWorkspace')}
            </p>
          </div>
        )}
      </ListFrame>
    );
  }
  return (
    <ListFrame id={list.id} role="listbox" label={t('editor.files')}>
      {items.map(({ value, display, recent }, index) => {
        const Icon = recent ? Clock : FileText;
        return (
          <Fragment key={value}>
            {items[index - 1]?.recent !== recent && (
              <div role="presentation" className="px-2.5 pt-1.5 pb-1 text-cap text-ink-3">
                {t(recent ? 'editor.recentFiles' : 'editor.files')}
              </div>
            )}
            <Option list={list} index={index} className="flex h-8 items-center gap-2">
              <Icon size={14} className="shrink-0 text-ink-3" />
              <MentionPathLabel path={display} />
            </Option>
          </Fragment>
        );
      })}
    </ListFrame>
  );
}

export function CommandList({ list, commands }: { list: ListControl; commands: readonly SlashCommand[] }) {
  const { t } = useTranslation();
  return (
    <ListFrame id={list.id} role="listbox" label={t('editor.commands')}>
      {commands.map(({ name, description }, index) => (
        <Option key={name} list={list} index={index} className="py-1.5">
          <code className="block truncate">/{name}</code>
          {description && <span className={cn('block truncate text-cap', QUIET)}>{description}</span>}
        </Option>
      ))}
    </ListFrame>
  );
}

/**
 * Splits a path so that the folder part is cut short first and the name stays readable. For
 * "src/app/main.ts" the name starts at 8, for the folder "src/app/" at 4, and for a bare "main.ts"
 * at 0, which leaves the folder part empty. The pattern can match the empty end of the text, so
 * the search never returns -1.
 */
function MentionPathLabel({ path }: { path: string }) {
  // The separator at the end of a folder's path belongs to its name.
  const nameStart = path.search(/[^\\/]*[\\/]*$/);
  return (
    <code title={path} className="flex min-w-0 text-cap">
      <span className={cn('truncate', QUIET)}>{path.slice(0, nameStart)}</span>
      <span className="max-w-full shrink-0 truncate font-medium">{path.slice(nameStart)}</span>
    </code>
  );
}

function ListFrame(props: { id: string; role: 'listbox' | 'status'; label?: string; children: ReactNode }) {
  // The label is taken out so that the spread does not put it on the div as an attribute of its
  // own; it is set as aria-label instead.
  const { label, children, ...attributes } = props;
  return (
    <div
      {...attributes}
      {...(label && { 'aria-label': label })}
      tabIndex={-1}
      onPointerDown={(event) => event.preventDefault()}
      className="absolute inset-x-0 bottom-full z-20 mb-2 max-h-64 animate-fade-in scroll-pt-8 scroll-pb-1 overflow-y-auto rounded-8 bg-raised p-1 text-row shadow-floating"
    >
      {children}
    </div>
  );
}

function Option(props: { list: ListControl; index: number; className: string; children: ReactNode }) {
  const { list, index, className, children } = props;
  const row = useRef<HTMLButtonElement>(null);
  const active = index === list.active;
  // Depends on the active flag alone, so the list scrolls when a row becomes active and not on
  // each render. As a layout effect it runs before the browser paints, so the selection does not
  // first appear out of view.
  useLayoutEffect(() => {
    // A row under the pointer is in view already; scrolling would move another one under it.
    if (active && !row.current?.matches(':hover')) row.current?.scrollIntoView({ block: 'nearest' });
  }, [active]);

  return (
    <button
      ref={row}
      type="button"
      role="option"
      id={optionId(list.id, index)}
      aria-selected={active}
      tabIndex={-1}
      onMouseMove={() => list.onActivate(index)}
      onClick={() => list.onPick(index)}
      className={cn('group/option block w-full rounded-6 px-2.5 text-left aria-selected:bg-selected', className)}
    >
      {children}
    </button>
  );
}
