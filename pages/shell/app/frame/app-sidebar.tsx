/*
 * Stacks a mode switch, a hint for the chosen mode and the account entry in one column. Mode,
 * width and visibility all come from the shared layout state, so a change of mode here also
 * changes what the main frame shows.
 */
import { Segmented } from 'antd';
import { cn } from '../../base/class-names.ts';
import { useTranslation } from '../../base/translation.ts';
import { type AppMode, useLayout } from '../../state/layout-state.tsx';
import { AccountEntry } from './account-entry.tsx';

/** The frame's left column. In a narrow window it lies over the content instead of taking room from it. */
export function AppSidebar() {
  const { t } = useTranslation();
  // When closed, the column is hidden but stays mounted. In a small window it lies at level 20,
  // between the main frame's scrim at 10 and its toggle button at 30, and `max-w-full` keeps a
  // wide setting within the window.
  const { appMode, setAppMode, smallScreen, sideOpen, sidebarWidth } = useLayout();
  return (
    <aside
      hidden={!sideOpen}
      className={cn(
        'flex shrink-0 flex-col border-line border-r bg-frame',
        smallScreen && 'absolute inset-y-0 left-0 z-20 max-w-full shadow-floating',
      )}
      style={{ width: sidebarWidth }}
    >
      <div className="drag h-14 shrink-0" />
      <div className="mx-3 border-line border-b pb-3">
        <Segmented<AppMode>
          block
          aria-label={t('frame.appMode')}
          value={appMode}
          onChange={setAppMode}
          options={[
            { value: 'work', label: t('nav.workMode') },
            { value: 'chat', label: t('nav.chat') },
          ]}
        />
      </div>
      <p className="min-h-0 flex-1 overflow-y-auto px-4.5 py-3.5 text-cap text-ink-3">
        {t(appMode === 'work' ? 'frame.workListHint' : 'frame.chatListHint')}
      </p>
      <div className="h-16 shrink-0 border-line border-t p-2">
        <AccountEntry />
      </div>
    </aside>
  );
}
