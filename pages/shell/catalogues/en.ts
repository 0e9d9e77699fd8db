import { action } from './en/action.ts';
import { agentMarket } from './en/agent-market.ts';
import { apiKeys } from './en/api-keys.ts';
import { artifact } from './en/artifact.ts';
import { assistantThinking } from './en/assistant-thinking.ts';
import { chat } from './en/chat.ts';
import { cite } from './en/cite.ts';
import { common } from './en/common.ts';
import { composer } from './en/composer.ts';
import { configRecovery } from './en/config-recovery.ts';
import { data } from './en/data.ts';
import { developer } from './en/developer.ts';
import { editor } from './en/editor.ts';
import { feedback } from './en/feedback.ts';
import { fileOps } from './en/file-ops.ts';
import { filePreview } from './en/file-preview.ts';
import { floatingQuestionBar } from './en/floating-question-bar.ts';
import { frame } from './en/frame.ts';
import { agentTeams as haldenAgentTeams } from './en/halden/agent-teams.ts';
import { agents as haldenAgents } from './en/halden/agents.ts';
import { automations as haldenAutomations } from './en/halden/automations.ts';
import { board as haldenBoard } from './en/halden/board.ts';
import { browser as haldenBrowser } from './en/halden/browser.ts';
import { catalog as haldenCatalog } from './en/halden/catalog.ts';
import { config as haldenConfig } from './en/halden/config.ts';
import { connection as haldenConnection } from './en/halden/connection.ts';
import { createProject as haldenCreateProject } from './en/halden/create-project.ts';
import { digitalEmployeeLearning as haldenDigitalEmployeeLearning } from './en/halden/digital-employee-learning.ts';
import { digitalEmployeeRelease as haldenDigitalEmployeeRelease } from './en/halden/digital-employee-release.ts';
import { digitalEmployeeSync as haldenDigitalEmployeeSync } from './en/halden/digital-employee-sync.ts';
import { digitalEmployeeText as haldenDigitalEmployeeText } from './en/halden/digital-employee-text.ts';
import { employeeManagement as haldenEmployeeManagement } from './en/halden/employee-management.ts';
import { employeePlatform as haldenEmployeePlatform } from './en/halden/employee-platform.ts';
import { employeeTaskActions as haldenEmployeeTaskActions } from './en/halden/employee-task-actions.ts';
import { extensions as haldenExtensions } from './en/halden/extensions.ts';
import { extensionsNav as haldenExtensionsNav } from './en/halden/extensions-nav.ts';
import { fileSession as haldenFileSession } from './en/halden/file-session.ts';
import { filesPanel as haldenFilesPanel } from './en/halden/files-panel.ts';
import { mcp as haldenMcp } from './en/halden/mcp.ts';
import { phoneConsole as haldenPhoneConsole } from './en/halden/phone-console.ts';
import { presetUpgrade as haldenPresetUpgrade } from './en/halden/preset-upgrade.ts';
import { session as haldenSession } from './en/halden/session.ts';
import { sessionSearch as haldenSessionSearch } from './en/halden/session-search.ts';
import { settingsNav as haldenSettingsNav } from './en/halden/settings-nav.ts';
import { settingsPage as haldenSettingsPage } from './en/halden/settings-page.ts';
import { shareModal as haldenShareModal } from './en/halden/share-modal.ts';
import { shareWorkspace as haldenShareWorkspace } from './en/halden/share-workspace.ts';
import { skills as haldenSkills } from './en/halden/skills.ts';
import { welcome as haldenWelcome } from './en/halden/welcome.ts';
import { workArea as haldenWorkArea } from './en/halden/work-area.ts';
import { workPanel as haldenWorkPanel } from './en/halden/work-panel.ts';
import { inlineQuestionCard } from './en/inline-question-card.ts';
import { login } from './en/login.ts';
import { markdown } from './en/markdown.ts';
import { mcp } from './en/mcp.ts';
import { mermaid } from './en/mermaid.ts';
import { messageBubble } from './en/message-bubble.ts';
import { messageList } from './en/message-list.ts';
import { modelPicker } from './en/model-picker.ts';
import { nav } from './en/nav.ts';
import { openPlatform } from './en/open-platform.ts';
import { partView } from './en/part-view.ts';
import { permissionModal } from './en/permission-modal.ts';
import { permissionMode } from './en/permission-mode.ts';
import { providerAuth } from './en/provider-auth.ts';
import { refusals } from './en/refusals.ts';
import { renameSession } from './en/rename-session.ts';
import { session } from './en/session.ts';
import { sessionDiff } from './en/session-diff.ts';
import { sessionHeader } from './en/session-header.ts';
import { settings } from './en/settings.ts';
import { shareWorkspace } from './en/share-workspace.ts';
import { sidebar } from './en/sidebar.ts';
import { status } from './en/status.ts';
import { statusLabel } from './en/status-label.ts';
import { stickyQuestionBar } from './en/sticky-question-bar.ts';
import { summary } from './en/summary.ts';
import { time } from './en/time.ts';
import { tokenBadge } from './en/token-badge.ts';
import { tool } from './en/tool.ts';
import { toolCall } from './en/tool-call.ts';
import { update } from './en/update.ts';
import { user } from './en/user.ts';
import { welcome } from './en/welcome.ts';
import { window } from './en/window.ts';
import { work } from './en/work.ts';

import type { Translated } from './translated.ts';
import type { zh } from './zh.ts';

/** Every text of the pages in English. */
export const en: Translated<typeof zh> = {
  common,
  settings,
  user,
  chat,
  work,
  feedback,
  developer,
  nav,
  time,
  action,
  status,
  update,
  welcome,
  tool,
  window,
  login,
  frame,
  data,
  apiKeys,
  agentMarket,
  mcp,
  configRecovery,
  filePreview,
  artifact,
  session,
  sessionDiff,
  markdown,
  mermaid,
  cite,
  summary,
  fileOps,
  refusals,
  assistantThinking,
  composer,
  editor,
  floatingQuestionBar,
  inlineQuestionCard,
  messageBubble,
  messageList,
  tokenBadge,
  modelPicker,
  partView,
  permissionModal,
  permissionMode,
  providerAuth,
  renameSession,
  sessionHeader,
  shareWorkspace,
  statusLabel,
  sidebar,
  stickyQuestionBar,
  toolCall,
  openPlatform,
  halden: {
    ...haldenWorkArea,
    sessionSearch: haldenSessionSearch,
    employeeTaskActions: haldenEmployeeTaskActions,
    employeePlatform: haldenEmployeePlatform,
    welcome: haldenWelcome,
    phoneConsole: haldenPhoneConsole,
    presetUpgrade: haldenPresetUpgrade,
    createProject: haldenCreateProject,
    settingsNav: haldenSettingsNav,
    digitalEmployeeSync: haldenDigitalEmployeeSync,
    digitalEmployeeLearning: haldenDigitalEmployeeLearning,
    digitalEmployeeRelease: haldenDigitalEmployeeRelease,
    digitalEmployeeText: haldenDigitalEmployeeText,
    extensionsNav: haldenExtensionsNav,
    agentTeams: haldenAgentTeams,
    agents: haldenAgents,
    settingsPage: haldenSettingsPage,
    config: haldenConfig,
    extensions: haldenExtensions,
    automations: haldenAutomations,
    catalog: haldenCatalog,
    fileSession: haldenFileSession,
    shareModal: haldenShareModal,
    shareWorkspace: haldenShareWorkspace,
    connection: haldenConnection,
    skills: haldenSkills,
    workPanel: haldenWorkPanel,
    board: haldenBoard,
    filesPanel: haldenFilesPanel,
    browser: haldenBrowser,
    session: haldenSession,
    mcp: haldenMcp,
    employeeManagement: haldenEmployeeManagement,
  },
};
