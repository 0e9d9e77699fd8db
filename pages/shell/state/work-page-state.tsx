import { createContext, type ReactNode, useMemo, useState } from 'react';
import { useSignOut } from '../host/hub-event.ts';
import { useProvided } from './provided.ts';

export type ExtensionSubTab = 'skills' | 'mcp' | 'agents';

/** A session in any workspace, one in the selected workspace by its id, or none: the view for a new one. */
export type SessionTarget = { workspaceId: string; sessionId?: string | null } | string | null;

/** The team that the user has chosen to begin the next session with. */
export interface AgentTeamDraft {
  workspaceId: string;
  slug: string;
  version: string;
  displayName: string;
}

type FullPage = 'settings' | 'extensions' | 'automations';

interface WorkPageState {
  /** Whether any of the full pages is open. */
  fullPageOpen: boolean;
  closeFullPage(): void;

  settingsOpen: boolean;
  settingsTab: string;
  setSettingsTab(tab: string): void;
  openSettings(tab?: string): void;
  closeSettings(): void;

  extensionsPageOpen: boolean;
  extensionSubTab: ExtensionSubTab;
  setExtensionSubTab(subTab: ExtensionSubTab): void;
  /** Without a sub-tab, the last one is shown again. */
  openExtensionsPage(subTab?: ExtensionSubTab): void;
  closeExtensionsPage(): void;

  automationsPageOpen: boolean;
  openAutomationsPage(): void;
  closeAutomationsPage(): void;

  /** Closes the open page, if any, and shows the session. */
  gotoSession(target?: SessionTarget): void;

  agentTeamDraft: AgentTeamDraft | null;
  setAgentTeamDraft(draft: AgentTeamDraft | null): void;
}

interface HaldenAppProviderProps {
  children: ReactNode;
  onGotoSession?: (target: SessionTarget) => void;
}

const FIRST_SETTINGS_TAB = 'agents';

const WorkPageContext = createContext<WorkPageState | null>(null);

/** The full page that covers the work area. There is at most one. */
export function HaldenAppProvider({ children, onGotoSession }: HaldenAppProviderProps) {
  const [openPage, setOpenPage] = useState<FullPage | null>(null);
  const [settingsTab, setSettingsTab] = useState(FIRST_SETTINGS_TAB);
  const [extensionSubTab, setExtensionSubTab] = useState<ExtensionSubTab>('skills');
  const [agentTeamDraft, setAgentTeamDraft] = useState<AgentTeamDraft | null>(null);

  useSignOut(() => setAgentTeamDraft(null));

  // Apart from the state, so that a view's effect that uses one of these does not run again at every change.
  const operations = useMemo(() => {
    const closing = (page: FullPage) => () => setOpenPage((open) => (open === page ? null : open));
    return {
      setSettingsTab,
      setExtensionSubTab,
      setAgentTeamDraft,
      openSettings(tab = FIRST_SETTINGS_TAB) {
        setSettingsTab(tab);
        setOpenPage('settings');
      },
      openExtensionsPage(subTab?: ExtensionSubTab) {
        if (subTab) setExtensionSubTab(subTab);
        setOpenPage('extensions');
      },
      openAutomationsPage: () => setOpenPage('automations'),
      closeFullPage: () => setOpenPage(null),
      closeSettings: closing('settings'),
      closeExtensionsPage: closing('extensions'),
      closeAutomationsPage: closing('automations'),
      gotoSession(target: SessionTarget = null) {
        setOpenPage(null);
        onGotoSession?.(target);
      },
    };
  }, [onGotoSession]);

  const state = useMemo<WorkPageState>(
    () => ({
      ...operations,
      fullPageOpen: openPage !== null,
      settingsOpen: openPage === 'settings',
      extensionsPageOpen: openPage === 'extensions',
      automationsPageOpen: openPage === 'automations',
      settingsTab,
      extensionSubTab,
      agentTeamDraft,
    }),
    [operations, openPage, settingsTab, extensionSubTab, agentTeamDraft],
  );
  return <WorkPageContext value={state}>{children}</WorkPageContext>;
}

export function useHaldenApp(): WorkPageState {
  return useProvided(WorkPageContext, 'useHaldenApp must be used within HaldenAppProvider');
}
