import type { ShellWindow, WindowSystem } from '@velmor/desktop-shell';
import type { ActionResult } from '@velmor/shared/action-message';
import type { WindowMode } from '@velmor/shared/actions/window';
import { messageOf } from '../base/error-message.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { success } from '../channel/action-results.ts';
import type { AppSettings } from '../storage/app-settings.ts';
import { LOGIN_SIZE, MAIN_SIZE } from './main-window.ts';
import { nearestZoomStep, zoomFactorsOf } from './window-zoom.ts';

const MAIN_MINIMUM_SIZE = { width: 400, height: 600 };

/** The actions for a page's own window, and for the program's theme, zoom and close behaviour. */
export function registerWindowActions(
  actions: ActionDispatcher,
  settings: AppSettings,
  windows: Pick<WindowSystem, 'setThemeSource'>,
): void {
  actions.on('window:minimize', ({ event }) => event.window.minimize());
  actions.on('window:toggleMaximize', ({ event: { window } }) => {
    if (window.isMaximized()) window.unmaximize();
    else window.maximize();
  });
  actions.on('window:close', ({ event }) => event.window.close());
  actions.on('window:queryMaximized', ({ event }) => {
    if (event.window.isDestroyed()) return;
    event.reply('window:maximizedChanged', { maximized: event.window.isMaximized() });
  });
  actions.on('window:setMode', ({ params, event }) => setWindowMode(event.window, params?.mode));
  actions.on('window:getZoomFactor', () => {
    const stored = settings.loadInterfaceZoomFactor();
    return success({ ...zoomFactorsOf(nearestZoomStep(stored)), effectiveFactor: stored });
  });

  actions.on('app:getCloseBehavior', () => answer(() => ({ behavior: settings.loadCloseBehavior() })));
  actions.on('app:setCloseBehavior', (params) =>
    store(params?.behavior, ['auto', 'tray', 'quit'], 'invalid behavior', (value) => settings.saveCloseBehavior(value)),
  );
  actions.on('app:getTheme', () => answer(() => ({ theme: settings.loadThemeMode() })));
  actions.on('app:setTheme', (params) =>
    store(params?.theme, ['light', 'dark', 'system'], 'invalid theme', (value) => {
      settings.saveThemeMode(value);
      windows.setThemeSource(value);
    }),
  );
  actions.on('app:getLanguage', () => answer(() => ({ language: settings.loadLanguage() })));
  actions.on('app:setLanguage', (params) =>
    store(params?.language, ['zh', 'en'], 'invalid language', (value) => settings.saveLanguage(value)),
  );
}

/** Gives a window the size of the sign-in view or of the work area. */
export function setWindowMode(window: ShellWindow, mode: WindowMode | undefined): void {
  if (window.isDestroyed()) return;
  if (mode === 'login') {
    if (window.isMaximized()) window.unmaximize();
    window.setMinimumSize(LOGIN_SIZE.width, LOGIN_SIZE.height);
    window.setSize(LOGIN_SIZE.width, LOGIN_SIZE.height);
    window.setResizable(false);
    window.center();
  } else if (mode === 'main') {
    window.setResizable(true);
    window.setMinimumSize(MAIN_MINIMUM_SIZE.width, MAIN_MINIMUM_SIZE.height);
    const { width, height } = window.getSize();
    if (window.isMaximized() || (width === MAIN_SIZE.width && height === MAIN_SIZE.height)) return;
    window.setSize(MAIN_SIZE.width, MAIN_SIZE.height);
    window.center();
  }
}

function answer<Data>(read: () => Data): ActionResult<Data> {
  try {
    return success(read());
  } catch (error) {
    return { code: 500, data: null, msg: messageOf(error) };
  }
}

/** Stores a value from a page if the setting allows it. */
function store<Value extends string>(
  value: Value | undefined,
  known: readonly Value[],
  refusal: string,
  save: (value: Value) => void,
): ActionResult<null> {
  if (value === undefined || !known.includes(value)) return { code: 400, data: null, msg: refusal };
  return answer(() => {
    save(value);
    return null;
  });
}
