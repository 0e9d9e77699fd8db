/*
 * Shows the work settings as a row of tabs above one scrolling panel. Only the current page is
 * mounted, so switching tabs drops its local state, and coming back loads its data again.
 */
import { useState } from 'react';
import { TabRow } from '../../../settings/frame/tab-row.tsx';
import { useTranslation } from '../../../shell/base/translation.ts';
import { TitleBar } from '../../../shell/state/title-bar.tsx';
import { ApiKeysTab } from './api-keys-tab.tsx';
import { WorkSettingsDataManagement } from './work-settings-data-management.tsx';
import { WorkspacesTab } from './workspaces-tab.tsx';

/**
 * Tab row and panel are both built from this table, so a new tab needs one entry. The labels are
 * translation keys, translated at render time.
 */
const TABS = [
  { key: 'apiKeys', label: 'work.settings.apiKeys', Page: ApiKeysTab },
  { key: 'workspace', label: 'work.settings.workspace', Page: WorkspacesTab },
  { key: 'data', label: 'work.settings.data', Page: WorkSettingsDataManagement },
] as const;

/**
 * Shared by the tab row and the panel, so that their edges line up.
 */
const COLUMN = 'mx-auto w-full max-w-4xl px-5';

export function WorkSettingsPage() {
  const { t } = useTranslation();
  const [current, setCurrent] = useState<string>(TABS[0].key);
  const tabs = TABS.map(({ key, label }) => ({ key, label: t(label) }));
  return (
    <div className="flex h-full flex-col">
      <TitleBar>
        <h1 className="truncate font-semibold text-ui">{t('work.settings.title')}</h1>
      </TitleBar>
      <TabRow tabs={tabs} current={current} onSelect={setCurrent} className={COLUMN} />
      {TABS.map(
        ({ key, label, Page }) =>
          key === current && (
            <div key={key} role="tabpanel" aria-label={t(label)} className="min-h-0 flex-1 overflow-y-auto">
              <div className={`${COLUMN} min-h-full py-6`}>
                <Page />
              </div>
            </div>
          ),
      )}
    </div>
  );
}
