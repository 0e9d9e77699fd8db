import { action } from './zh/action.ts';
import { agentMarket } from './zh/agent-market.ts';
import { apiKeys } from './zh/api-keys.ts';
import { artifact } from './zh/artifact.ts';
import { assistantThinking } from './zh/assistant-thinking.ts';
import { chat } from './zh/chat.ts';
import { cite } from './zh/cite.ts';
import { common } from './zh/common.ts';
import { composer } from './zh/composer.ts';
import { configRecovery } from './zh/config-recovery.ts';
import { data } from './zh/data.ts';
import { developer } from './zh/developer.ts';
import { editor } from './zh/editor.ts';
import { feedback } from './zh/feedback.ts';
import { fileOps } from './zh/file-ops.ts';
import { filePreview } from './zh/file-preview.ts';
import { floatingQuestionBar } from './zh/floating-question-bar.ts';
import { frame } from './zh/frame.ts';
import { agentTeams as haldenAgentTeams } from './zh/halden/agent-teams.ts';
import { agents as haldenAgents } from './zh/halden/agents.ts';
import { automations as haldenAutomations } from './zh/halden/automations.ts';
import { board as haldenBoard } from './zh/halden/board.ts';
import { browser as haldenBrowser } from './zh/halden/browser.ts';
import { catalog as haldenCatalog } from './zh/halden/catalog.ts';
import { config as haldenConfig } from './zh/halden/config.ts';
import { connection as haldenConnection } from './zh/halden/connection.ts';
import { createProject as haldenCreateProject } from './zh/halden/create-project.ts';
import { digitalEmployeeLearning as haldenDigitalEmployeeLearning } from './zh/halden/digital-employee-learning.ts';
import { digitalEmployeeRelease as haldenDigitalEmployeeRelease } from './zh/halden/digital-employee-release.ts';
import { digitalEmployeeSync as haldenDigitalEmployeeSync } from './zh/halden/digital-employee-sync.ts';
import { digitalEmployeeText as haldenDigitalEmployeeText } from './zh/halden/digital-employee-text.ts';
import { employeeManagement as haldenEmployeeManagement } from './zh/halden/employee-management.ts';
import { employeePlatform as haldenEmployeePlatform } from './zh/halden/employee-platform.ts';
import { employeeTaskActions as haldenEmployeeTaskActions } from './zh/halden/employee-task-actions.ts';
import { extensions as haldenExtensions } from './zh/halden/extensions.ts';
import { extensionsNav as haldenExtensionsNav } from './zh/halden/extensions-nav.ts';
import { fileSession as haldenFileSession } from './zh/halden/file-session.ts';
import { filesPanel as haldenFilesPanel } from './zh/halden/files-panel.ts';
import { mcp as haldenMcp } from './zh/halden/mcp.ts';
import { phoneConsole as haldenPhoneConsole } from './zh/halden/phone-console.ts';
import { presetUpgrade as haldenPresetUpgrade } from './zh/halden/preset-upgrade.ts';
import { session as haldenSession } from './zh/halden/session.ts';
import { sessionSearch as haldenSessionSearch } from './zh/halden/session-search.ts';
import { settingsNav as haldenSettingsNav } from './zh/halden/settings-nav.ts';
import { settingsPage as haldenSettingsPage } from './zh/halden/settings-page.ts';
import { shareModal as haldenShareModal } from './zh/halden/share-modal.ts';
import { shareWorkspace as haldenShareWorkspace } from './zh/halden/share-workspace.ts';
import { skills as haldenSkills } from './zh/halden/skills.ts';
import { welcome as haldenWelcome } from './zh/halden/welcome.ts';
import { workArea as haldenWorkArea } from './zh/halden/work-area.ts';
import { workPanel as haldenWorkPanel } from './zh/halden/work-panel.ts';
import { inlineQuestionCard } from './zh/inline-question-card.ts';
import { login } from './zh/login.ts';
import { markdown } from './zh/markdown.ts';
import { mcp } from './zh/mcp.ts';
import { mermaid } from './zh/mermaid.ts';
import { messageBubble } from './zh/message-bubble.ts';
import { messageList } from './zh/message-list.ts';
import { modelPicker } from './zh/model-picker.ts';
import { nav } from './zh/nav.ts';
import { openPlatform } from './zh/open-platform.ts';
import { partView } from './zh/part-view.ts';
import { permissionModal } from './zh/permission-modal.ts';
import { permissionMode } from './zh/permission-mode.ts';
import { providerAuth } from './zh/provider-auth.ts';
import { refusals } from './zh/refusals.ts';
import { renameSession } from './zh/rename-session.ts';
import { session } from './zh/session.ts';
import { sessionDiff } from './zh/session-diff.ts';
import { sessionHeader } from './zh/session-header.ts';
import { settings } from './zh/settings.ts';
import { shareWorkspace } from './zh/share-workspace.ts';
import { sidebar } from './zh/sidebar.ts';
import { status } from './zh/status.ts';
import { statusLabel } from './zh/status-label.ts';
import { stickyQuestionBar } from './zh/sticky-question-bar.ts';
import { summary } from './zh/summary.ts';
import { time } from './zh/time.ts';
import { tokenBadge } from './zh/token-badge.ts';
import { tool } from './zh/tool.ts';
import { toolCall } from './zh/tool-call.ts';
import { update } from './zh/update.ts';
import { user } from './zh/user.ts';
import { welcome } from './zh/welcome.ts';
import { window } from './zh/window.ts';
import { work } from './zh/work.ts';

/** Every text of the pages in Chinese. */
export const zh = {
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
