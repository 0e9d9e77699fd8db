import { useTranslation } from '../../shell/base/translation.ts';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';

/** This tab is no part of the dialog: it takes the whole work area. */
export const EMPLOYEES_TAB = 'digitalEmployee';

const WorkspaceSettings = lazyView(async () => (await import('./workspace-settings.tsx')).WorkspaceSettings);
const DigitalEmployeeHub = lazyView(
  async () => (await import('../../digital-employee/hub/digital-employee-hub.tsx')).DigitalEmployeeHub,
);

/** The settings of the selected workspace. Whether they are open, and on which tab, is the work area's state. */
export function SettingsDialog() {
  const { settingsOpen, settingsTab } = useHaldenApp();
  if (!settingsOpen) return null;
  return settingsTab === EMPLOYEES_TAB ? <EmployeesView /> : <WorkspaceSettings />;
}

function EmployeesView() {
  const { t } = useTranslation();
  const title = t('halden.settingsNav.digitalEmployee');
  return (
    <section aria-label={title} className="flex h-full flex-col">
      <TitleBar className="border-line border-b">
        <span className="truncate text-row">{title}</span>
      </TitleBar>
      <div className="min-h-0 flex-1">
        <DigitalEmployeeHub />
      </div>
    </section>
  );
}
