/*
 * Puts the workspace's settings pages into one frame with tabs. The open tab is kept as a key in
 * the work area's state; it is looked up in `TABS`, and the row found supplies both the
 * highlighted tab and the page. Switching tabs and closing both go through `leaveTypedForms`, so a
 * page with typed text is not left directly.
 */
import { PackagingPage } from '../../digital-employee/packaging/packaging-page.tsx';
import { WorkspaceMcpPanel } from '../../extensions/mcp/workspace-mcp-panel.tsx';
import { WorkspaceSkillsPanel } from '../../extensions/skills/workspace-skills-panel.tsx';
import { AgentsPage } from '../../extensions/teams/agents-page.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { leaveTypedForms } from '../../shell/kit/typed-input.ts';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useHaldenApp } from '../../shell/state/work-page-state.tsx';
import { distinctWorkspaceName } from '../../work-area/model/workspace-labels.ts';
import { SettingsFrame, type SettingsTab } from '../frame/settings-frame.tsx';
import { ProjectConfigEditor } from './project-config-editor.tsx';
import { ServerStatusPage } from './server-status-page.tsx';

/**
 * A constant of its own because it is used twice, as a row of the list and as the fallback. Both
 * are the same object, so the fallback always has a tab to highlight.
 */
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
  const { t } = useTranslation();
  const { settingsTab, setSettingsTab, closeSettings } = useHaldenApp();
  // The new task behind the dialog may be for another project.
  const project = useHalden(({ workspaces, selectedWsId }) => {
    // If the selected id is not in the list, the project name is `undefined`. The whole list is
    // passed along because a name can be told apart only against the others.
    const selected = workspaces.find(({ id }) => id === selectedWsId);
    return selected && distinctWorkspaceName(selected, workspaces, t);
  });
  // The frame gets the key of the tab that was found, not the stored one. For an unknown key the
  // agents tab is then highlighted along with its page.
  const { key, Page } = settingsTabContent(settingsTab);
  return (
    <SettingsFrame
      tabs={TABS}
      current={key}
      project={project}
      onSelect={(tab) => leaveTypedForms(() => setSettingsTab(tab))}
      onClose={() => leaveTypedForms(closeSettings)}
    >
      <Page />
    </SettingsFrame>
  );
}

function settingsTabContent(key: string): SettingsTab {
  return TABS.find((tab) => tab.key === key) ?? FALLBACK_TAB;
}
