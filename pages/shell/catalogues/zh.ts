import { action } from './zh/action.ts';
import { apiKeys } from './zh/api-keys.ts';
import { common } from './zh/common.ts';
import { configRecovery } from './zh/config-recovery.ts';
import { editor } from './zh/editor.ts';
import { floatingQuestionBar } from './zh/floating-question-bar.ts';
import { session as haldenSession } from './zh/halden/session.ts';
import { settingsNav as haldenSettingsNav } from './zh/halden/settings-nav.ts';
import { login } from './zh/login.ts';
import { modelPicker } from './zh/model-picker.ts';
import { nav } from './zh/nav.ts';
import { openPlatform } from './zh/open-platform.ts';
import { permissionModal } from './zh/permission-modal.ts';
import { permissionMode } from './zh/permission-mode.ts';
import { sessionHeader } from './zh/session-header.ts';
import { settings } from './zh/settings.ts';
import { window } from './zh/window.ts';

/** Every text of the pages in Chinese. */
export const zh = {
  common,
  settings,
  nav,
  action,
  window,
  login,
  apiKeys,
  configRecovery,
  editor,
  floatingQuestionBar,
  modelPicker,
  permissionModal,
  permissionMode,
  sessionHeader,
  openPlatform,
  halden: {
    settingsNav: haldenSettingsNav,
    session: haldenSession,
  },
};
