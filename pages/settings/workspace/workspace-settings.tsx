import type { KeyboardEvent } from 'react';
import { PackagingPage } from '../../digital-employee/packaging/packaging-page.tsx';
import { WorkspaceMcpPanel } from '../../extensions/mcp/workspace-mcp-panel.tsx';
import { WorkspaceSkillsPanel } from '../../extensions/skills/workspace-skills-panel.tsx';
import { AgentsPage } from '../../extensions/teams/agents-page.tsx';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';
import { SettingsFrame, type SettingsTab } from '../frame/settings-frame.tsx';
import { UnsavedEdits, useLeavingPage } from '../frame/unsaved-edits.ts';
import { ProjectConfigEditor } from './project-config-editor.tsx';
import { ServerStatusPage } from './server-status-page.tsx';

const AGENTS_TAB: SettingsTab = { key: 'agents', label: 'halden.settingsNav.agents', Page: AgentsPage };

/** A new page is one more row. */
const TABS: SettingsTab[] = [
  { key: 'mcp', label: 'halden.settingsNav.mcp', Page: WorkspaceMcpPanel },
  { key: 'skills', label: 'halden.settingsNav.skills', Page: WorkspaceSkillsPanel },
  AGENTS_TAB,
  { key: 'config', label: 'halden.settingsNav.config', Page: ProjectConfigEditor },
  { key: 'settings', label: 'halden.settingsNav.about', Page: ServerStatusPage },
  { key: 'packaging', label: 'halden.settingsNav.packaging', Page: PackagingPage },
];

/** Shown for a key that has no tab. */
const FALLBACK_TAB = AGENTS_TAB;

export function WorkspaceSettings() {
  const { settingsTab, setSettingsTab, closeSettings } = useHaldenApp();
  const { key, Page } = settingsTabContent(settingsTab);
  const { edits, leave } = useLeavingPage();
  const select = (tab: string) => tab !== key && leave(() => setSettingsTab(tab));
  const close = () => leave(closeSettings);

  /** The work area closes the dialog with the keys that have opened it, and does not know of unsaved edits. */
  function closeByShortcut(event: KeyboardEvent) {
    if (event.key !== ',' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    event.stopPropagation();
    close();
  }

  return (
    <UnsavedEdits value={edits}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the dialog inside has the focus. */}
      <div className="contents" onKeyDown={closeByShortcut}>
        <SettingsFrame tabs={TABS} current={key} onSelect={select} onClose={close}>
          <Page />
        </SettingsFrame>
      </div>
    </UnsavedEdits>
  );
}

function settingsTabContent(key: string): SettingsTab {
  return TABS.find((tab) => tab.key === key) ?? FALLBACK_TAB;
}
