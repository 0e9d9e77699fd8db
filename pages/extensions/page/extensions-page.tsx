/*
 * Shows one of three extension pages under a strip of tabs. The choice lives in the page's own
 * state, starts from `initialSubTab` and is reported to the parent through `onSubTabChange`.
 */
import { Boxes, type LucideIcon, Sparkles, UsersRound } from 'lucide-react';
import { type ComponentType, useState } from 'react';
import type { MessageKey } from '../../shell/base/translation.ts';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import type { ExtensionSubTab } from '../../shell/state/work-page-state.tsx';
import { McpExtensionsPage } from '../mcp/mcp-extensions-page.tsx';
import { SkillsPage } from '../skills/skills-page.tsx';
import { AgentTeamsPage } from '../teams/agent-teams-page.tsx';
import { TabStrip } from './tab-strip.tsx';

interface ExtensionTab {
  key: ExtensionSubTab;
  label: MessageKey;
  icon: LucideIcon;
  /**
   * Rendered without props, and only while its tab is active, so a page's local state is lost when
   * the user switches tabs.
   */
  Page: ComponentType;
}

const SKILLS_TAB: ExtensionTab = {
  key: 'skills',
  label: 'halden.extensionsNav.skills',
  icon: Sparkles,
  Page: SkillsPage,
};

/**
 * The order here is the order in the strip, and it also decides which tab gets the first or last
 * shape.
 */
const extensionTabs: ExtensionTab[] = [
  { key: 'mcp', label: 'halden.extensionsNav.mcp', icon: Boxes, Page: McpExtensionsPage },
  SKILLS_TAB,
  { key: 'agents', label: 'halden.extensionsNav.agents', icon: UsersRound, Page: AgentTeamsPage },
];

interface ExtensionsPageProps {
  /** The page also follows a later change of it. */
  initialSubTab?: ExtensionSubTab;
  onSubTabChange?(key: ExtensionSubTab): void;
  /** @public No control of the page calls it. */
  onClose?(): void;
}

/** What the agent can use, as a full page of the work mode. The work shell closes it. */
export function ExtensionsPage({ initialSubTab, onSubTabChange }: ExtensionsPageProps) {
  const [{ given, chosen }, setTabs] = useState({ given: initialSubTab, chosen: initialSubTab });
  // Setting state during render makes React render again before it shows the old tab. With `given`
  // "mcp" and `chosen` "agents", a new prop "skills" selects skills; a prop that becomes undefined
  // leaves "agents" selected.
  if (given !== initialSubTab) setTabs({ given: initialSubTab, chosen: initialSubTab ?? chosen });
  // With nothing chosen, the skills tab opens, although it is second in the strip.
  const { key, Page } = extensionTabs.find((tab) => tab.key === chosen) ?? SKILLS_TAB;

  function select(tab: ExtensionSubTab): void {
    // `given` must stay as it was, or the check during render would see a changed prop and undo
    // the user's choice.
    setTabs({ given, chosen: tab });
    onSubTabChange?.(tab);
  }

  return (
    <div className="flex h-full flex-col">
      <TitleBar className="border-line border-b">
        <TabStrip tabs={extensionTabs} active={key} onSelect={select} />
      </TitleBar>
      <div className="min-h-0 flex-1">
        <Page />
      </div>
    </div>
  );
}
