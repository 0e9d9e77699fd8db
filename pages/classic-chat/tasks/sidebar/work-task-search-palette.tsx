/*
 * Opens a dialog with a search field whose results follow each change of the text. The focus stays
 * in the field; the highlighted row is held as an index and made known to screen readers through
 * `aria-activedescendant`. Arrow keys move the highlight, and Enter or a click opens a task, which
 * puts it in the store, navigates to its page and closes the palette. The query lives in
 * `SearchPanel`, so it starts empty whenever the palette is mounted.
 */
import type { WorkTask } from '@velmor/shared/actions/work-task';
import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { cn } from '../../../shell/base/class-names.ts';
import { isComposing } from '../../../shell/base/composition.ts';
import { withShortcutKey } from '../../../shell/base/platform.ts';
import { type MessageKey, useTranslation } from '../../../shell/base/translation.ts';
import { Dialog } from '../../../shell/kit/dialog.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { formatTaskAge, searchTasks, taskTitle } from '../../model/task-rules.ts';
import { TaskStatusMark } from '../task-status.tsx';
import { useWorkTaskStore } from '../use-work-task-store.ts';

interface WorkTaskSearchPaletteProps {
  onClose(): void;
  /**
   * Called only when a task is opened, just before `onClose`. Dismissing the palette calls
   * `onClose` alone.
   */
  onOpened(): void;
}

/** Finds a task by its title or its prompt. */
export function WorkTaskSearchPalette({ onClose, onOpened }: WorkTaskSearchPaletteProps) {
  const { t } = useTranslation();
  return (
    <Dialog bare title={withShortcutKey(t('work.searchTask'))} width={600} top="min(13vh, 120px)" onDismiss={onClose}>
      <SearchPanel onClose={onClose} onOpened={onOpened} />
    </Dialog>
  );
}

function SearchPanel({ onClose, onOpened }: WorkTaskSearchPaletteProps) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // The selector builds a new object on each call. The shallow comparison in `useWorkTaskStore`
  // looks at the two fields instead, so other changes of the store do not render the panel.
  const { tasks, setCurrentTask } = useWorkTaskStore((store) => ({
    tasks: store.tasks,
    setCurrentTask: store.setCurrentTask,
  }));
  const listId = useId();
  const [query, setQuery] = useState('');
  const [position, setPosition] = useState(0);
  const rows = searchTasks(tasks, query);
  // The stored position can point past the end when the task list shrinks, so it is clamped:
  // position 4 with three rows gives 2. Without rows the result is -1, `rows[selected]` is
  // undefined and the keys do nothing.
  const selected = Math.min(position, rows.length - 1);
  const blank = query.trim() === '';

  // Shared by Enter and click. The task is handed to the store before the route changes, so it is
  // already current when the navigation starts.
  const open = (task: WorkTask) => {
    setCurrentTask(task);
    void navigate(`/work/task/${task.id}`);
    onOpened();
    onClose();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const task = rows[selected];
    // While an input method composes text, Enter and the arrows belong to its candidate list.
    // Without this check, confirming a word would open a task.
    if (isComposing(event) || !task) return;
    // Steps start from the clamped index, not from `position`. If position 4 is shown as row 2,
    // one press of the up arrow leads to row 1 at once. The highlight stops at both ends and does
    // not wrap.
    if (event.key === 'ArrowDown') setPosition(Math.min(selected + 1, rows.length - 1));
    else if (event.key === 'ArrowUp') setPosition(Math.max(selected - 1, 0));
    else if (event.key === 'Enter') open(task);
    else return;
    // Reached only by the three handled keys. It stops the arrows from also moving the caret in
    // the field; other keys keep their normal effect.
    event.preventDefault();
  };

  return (
    <search>
      <div className="flex h-14 items-center gap-1 border-line border-b pr-3 pl-5">
        <Search className="shrink-0 text-ink-3" />
        <input
          data-autofocus
          role="combobox"
          aria-expanded={rows.length > 0}
          aria-controls={listId}
          aria-activedescendant={rows.length > 0 ? `${listId}-${selected}` : undefined}
          value={query}
          autoComplete="off"
          spellCheck={false}
          placeholder={t('work.searchTaskPlaceholder')}
          aria-label={t('work.searchTaskPlaceholder')}
          className="h-full min-w-0 flex-1 pl-1 font-normal text-title outline-none"
          onChange={({ target }) => {
            setQuery(target.value);
            // The old index would point at some other task in the new results, so the highlight
            // returns to the first row.
            setPosition(0);
          }}
          onKeyDown={onKeyDown}
        />
        <IconButton title={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
      </div>
      {rows.length > 0 ? (
        <div className="p-2">
          <p className="px-3 py-1.5 text-cap text-ink-3">{t(blank ? 'work.recentTasks' : 'work.searchResults')}</p>
          <div id={listId} role="listbox" aria-label={t('work.searchResults')} className="max-h-[50vh] overflow-y-auto">
            {rows.map((task, index) => (
              <TaskResult
                key={task.id}
                id={`${listId}-${index}`}
                task={task}
                selected={index === selected}
                onOpen={() => open(task)}
              />
            ))}
          </div>
        </div>
      ) : (
        <p className="px-5 py-8 text-center text-ink-3">{t(blank ? 'work.noTaskHistory' : 'work.noMatchTask')}</p>
      )}
      <div className="flex gap-4 border-line border-t px-5 py-2 text-cap text-ink-3">
        <KeyHint keys={['↑', '↓']} label="work.navigate" />
        <KeyHint keys={['Enter']} label="common.open" />
        <KeyHint keys={['Esc']} label="common.close" />
      </div>
    </search>
  );
}

/**
 * One option of the list. Its `id` has to follow the same pattern of list id and index that the
 * field's `aria-activedescendant` uses, or screen readers lose the highlighted row.
 */
function TaskResult(props: { id: string; task: WorkTask; selected: boolean; onOpen(): void }) {
  const { id, task, selected, onOpen } = props;
  const row = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The focus never moves to the row, so the browser does not scroll to it by itself. With
    // 'nearest', a row that is already in full view causes no scrolling.
    if (selected) row.current?.scrollIntoView({ block: 'nearest' });
  }, [selected]);
  return (
    <button
      ref={row}
      id={id}
      type="button"
      role="option"
      // The search field keeps the focus and handles the keys.
      tabIndex={-1}
      aria-selected={selected}
      className={cn(
        'flex w-full items-start gap-2.5 rounded-6 px-3 py-2 text-left',
        selected ? 'bg-selected' : 'hover:bg-hover',
      )}
      onClick={onOpen}
    >
      <span className="mt-1">
        <TaskStatusMark status={task.status} place="search" />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate">{taskTitle(task)}</span>
        {task.prompt !== taskTitle(task) && <span className="block truncate text-cap text-ink-3">{task.prompt}</span>}
      </span>
      <span className="mt-0.5 shrink-0 text-cap text-ink-3 tabular-nums">{formatTaskAge(task.createdAt)}</span>
    </button>
  );
}

/**
 * Only displays the keys; `SearchPanel` handles the arrows and Enter. Each string is also the
 * React key, so one hint must not name the same key twice.
 */
function KeyHint({ keys, label }: { keys: string[]; label: MessageKey }) {
  const { t } = useTranslation();
  return (
    <span className="flex items-center gap-1">
      {keys.map((key) => (
        <kbd key={key} className="rounded-4 border border-line-2 bg-surface-2 px-1.5 text-[11px]/4">
          {key}
        </kbd>
      ))}
      {t(label)}
    </span>
  );
}
