import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';

const WorkspaceSettings = lazyView(async () => (await import('./workspace-settings.tsx')).WorkspaceSettings);

/** The settings of the selected workspace. Whether they are open, and on which tab, is the work area's state. */
export function SettingsDialog() {
  return useHaldenApp().settingsOpen ? <WorkspaceSettings /> : null;
}
