/*
 * Draws the column with the entries for a new task, search and settings, the workspace filter and
 * the list of tasks. The highlighted entry is derived from the URL and not from state, so it is
 * right however the page was reached. Entries navigate through `open`, which then calls
 * `onOpened`; the house button leaves for the start page without that call. `WorkspaceFilter` only
 * sets the active workspace in the store, and the list shows the tasks that the store holds.
 */
import { Check, ChevronDown, House, Search, Settings, SquarePen } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { cn } from '../../../shell/base/class-names.ts';
import { isMacPlatform, withShortcutKey } from '../../../shell/base/platform.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { DropdownMenu } from '../../../shell/kit/menus/dropdown-menu.tsx';
import { NavigationRow, ROW_SCROLLER } from '../../../shell/kit/rows/list-row.tsx';
import { workspaceName } from '../../model/task-rules.ts';
import { useWorkTaskStore } from '../use-work-task-store.ts';
import { WorkTaskRow } from './work-task-row.tsx';
import { WorkTaskSearchPalette } from './work-task-search-palette.tsx';

interface WorkTaskSidebarProps {
  /**
   * Hides the column but keeps it mounted, so the search shortcut goes on working. The palette is
   * rendered outside the `aside` for the same reason: inside, it would be hidden too.
   */
  hidden: boolean;
  /** The sidebar covers the page instead of taking space from it. */
  floating: boolean;
  /** Called after an entry has opened a page. */
  onOpened(): void;
}

export function WorkTaskSidebar({ hidden, floating, onOpened }: WorkTaskSidebarProps) {
  const { t } = useTranslation();
  const { pathname } = useLocation();
  const navigate = useNavigate();
  const tasks = useWorkTaskStore((store) => store.tasks);
  const [searching, setSearching] = useState(false);
  const open = (path: string) => {
    void navigate(path);
    onOpened();
  };
  // Keeps one identity over all renders. A new function each time would defeat the memo of
  // `WorkTaskRow` and render all rows whenever the sidebar renders.
  const openTask = useStableCallback((id: string) => open(`/work/task/${id}`));

  useEffect(() => {
    // Listens on the window, so the shortcut works wherever the focus is on the page, unless a
    // handler stops the event earlier.
    const hear = (event: KeyboardEvent) => {
      // Either modifier works on any platform. The comparison is case-sensitive: with Shift held
      // the key is usually 'K', and the event passes through untouched.
      if (event.key !== 'k' || !(event.metaKey || event.ctrlKey)) return;
      // Keeps the browser from running its own action for the same shortcut.
      event.preventDefault();
      // Sets rather than toggles, so pressing the shortcut again leaves an open palette open.
      setSearching(true);
    };
    window.addEventListener('keydown', hear);
    // Needs the same function that was added; otherwise each new mount would leave one more
    // listener behind.
    return () => window.removeEventListener('keydown', hear);
  }, []);

  return (
    <>
      <aside
        hidden={hidden}
        className={cn(
          'flex w-65 shrink-0 flex-col border-line border-r bg-frame',
          floating && 'absolute inset-y-0 left-0 z-20 max-w-full shadow-floating',
        )}
      >
        {/* The button on the left belongs to the layout, because it also opens the closed sidebar. */}
        <div
          className={cn(
            'drag flex h-14 shrink-0 items-center gap-1 pr-2',
            isMacPlatform ? 'pl-[calc(5.5rem/var(--velmor-zoom-ratio,1)+2.5rem)]' : 'pl-11',
          )}
        >
          <IconButton title={t('work.backToHome')} onClick={() => void navigate('/')}>
            <House />
          </IconButton>
          <h2 className="truncate px-1 font-semibold text-ui">{t('work.title')}</h2>
        </div>
        <div className="flex items-center gap-1 px-2 *:first:flex-1">
          <NavigationRow
            icon={<SquarePen />}
            label={t('work.newTask')}
            current={pathname === '/work/home'}
            onClick={() => open('/work/home')}
          />
          <IconButton title={withShortcutKey(t('work.searchTask'))} onClick={() => setSearching(true)}>
            <Search />
          </IconButton>
        </div>
        <WorkspaceFilter />
        <div className={cn(ROW_SCROLLER, 'flex flex-col gap-px')}>
          {tasks.length === 0 && <p className="px-2.5 py-1.5 text-ink-3 text-row">{t('work.noTasks')}</p>}
          {tasks.map((task, index) => (
            <WorkTaskRow
              key={task.id}
              task={task}
              index={index}
              selected={pathname === `/work/task/${task.id}`}
              onOpen={openTask}
            />
          ))}
        </div>
        <div className="flex h-16 shrink-0 items-center justify-between border-line border-t pr-3 pl-4.5 text-ink-3 text-row">
          Velmor Work
          <IconButton
            title={t('work.settingsLabel')}
            aria-pressed={pathname === '/work/settings'}
            onClick={() => open('/work/settings')}
          >
            <Settings />
          </IconButton>
        </div>
      </aside>
      {searching && <WorkTaskSearchPalette onClose={() => setSearching(false)} onOpened={onOpened} />}
    </>
  );
}

/**
 * Stands for no filter in the menu, whose keys are strings; the store uses null for it. No
 * workspace may have this value as its id, since choosing it would then show all tasks.
 */
const ALL = 'all';

/** Selects the workspace whose tasks are listed. */
function WorkspaceFilter() {
  const { t } = useTranslation();
  const { workspaces, activeId, setActive } = useWorkTaskStore((store) => ({
    workspaces: store.workspaces,
    activeId: store.activeWorkspaceId,
    setActive: store.setActiveWorkspace,
  }));
  // There is nothing to choose from before workspaces have reached the store, so the filter stays
  // away until then.
  if (workspaces.length === 0) return null;
  // Undefined both when no workspace is active and when the active id is not in the list. In both
  // cases the button and the menu show the entry for all tasks.
  const active = workspaces.find(({ id }) => id === activeId);
  // Each workspace's stored name is replaced by its display name, so the menu reads the same as
  // the button. The entry for all tasks has no path and thus no tooltip.
  const choices = [
    { id: ALL, name: t('work.allTasks'), path: undefined },
    ...workspaces.map((workspace) => ({ ...workspace, name: workspaceName(workspace, t) })),
  ];
  return (
    <div className="mt-2 px-2 pb-1">
      <DropdownMenu
        overlayClassName="max-w-75"
        items={choices.map(({ id, name, path }) => {
          // With null in the store, `active` is undefined and 'all' gets the check mark; with 'b'
          // active, the row 'b' gets it. In the other rows the mark is invisible but still takes
          // its space, so the names line up.
          const chosen = id === (active?.id ?? ALL);
          return {
            key: id,
            className: cn(chosen && 'bg-accent-soft text-accent-ink'),
            label: (
              <span title={path} className="flex items-center gap-3">
                <span className="flex-1 truncate">{name}</span>
                <Check size={14} className={cn('shrink-0', !chosen && 'invisible')} />
              </span>
            ),
          };
        })}
        onItemClick={({ key }) => void setActive(key === ALL ? null : key)}
      >
        <button
          type="button"
          className="flex h-7 max-w-full items-center gap-1 rounded-6 px-2.5 text-cap text-ink-3 transition-colors hover:bg-hover hover:text-ink-1 aria-expanded:bg-selected"
        >
          <span className="truncate">{active ? workspaceName(active, t) : t('work.allTasks')}</span>
          <ChevronDown size={12} className="shrink-0" />
        </button>
      </DropdownMenu>
    </div>
  );
}
