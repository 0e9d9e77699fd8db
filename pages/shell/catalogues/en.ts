import { action } from './en/action.ts';
import { apiKeys } from './en/api-keys.ts';
import { common } from './en/common.ts';
import { configRecovery } from './en/config-recovery.ts';
import { editor } from './en/editor.ts';
import { floatingQuestionBar } from './en/floating-question-bar.ts';
import { session as haldenSession } from './en/halden/session.ts';
import { settingsNav as haldenSettingsNav } from './en/halden/settings-nav.ts';
import { login } from './en/login.ts';
import { modelPicker } from './en/model-picker.ts';
import { nav } from './en/nav.ts';
import { openPlatform } from './en/open-platform.ts';
import { permissionModal } from './en/permission-modal.ts';
import { permissionMode } from './en/permission-mode.ts';
import { sessionHeader } from './en/session-header.ts';
import { settings } from './en/settings.ts';
import { window } from './en/window.ts';

import type { Translated } from './translated.ts';
import type { zh } from './zh.ts';

/** Every text of the pages in English. */
export const en: Translated<typeof zh> = {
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
