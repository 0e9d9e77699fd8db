/*
 * Connects the requests of a page to its own window and to the stored settings. Plain window
 * commands act on the window that sent the event, while the settings go through the serving
 * wrapper, which turns results and refusals into replies. Values from a page are checked against
 * fixed lists before they are saved. Changes between the sign-in view and the work area go through
 * setWindowMode, which can also be called directly.
 */
import type { ShellWindow, WindowSystem } from '@velmor/desktop-shell';
import type { WindowMode } from '@velmor/shared/actions/window';
import type { Logger } from '../base/host-logger.ts';
import type { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { Refusal, success } from '../channel/action-results.ts';
import { serving } from '../channel/request-handlers.ts';
import type { AppSettings } from '../storage/app-settings.ts';
import { LOGIN_SIZE, MAIN_SIZE, mainSizeOn } from './main-window.ts';
import { nearestZoomStep, zoomFactorsOf } from './window-zoom.ts';

/**
 * Applies once the work area is open; the sign-in view uses its own size as its minimum.
 */
const MAIN_MINIMUM_SIZE = { width: 400, height: 600 };
const FAILURE = 'The setting is unavailable';

/** The actions for a page's own window, and for the program's theme, zoom and close behaviour. */
export function registerWindowActions(
  actions: ActionDispatcher,
  settings: AppSettings,
  windows: Pick<WindowSystem, 'displays' | 'setThemeSource'>,
  log: Logger,
): void {
  const serve = serving(actions, 'Window', log);

  actions.on('window:minimize', ({ event }) => event.window.minimize());
  actions.on('window:toggleMaximize', ({ event: { window } }) => {
    if (window.isMaximized()) window.unmaximize();
    else window.maximize();
  });
  actions.on('window:close', ({ event }) => event.window.close());
  actions.on('window:queryMaximized', ({ event }) => {
    // The window may be gone by the time the request is handled; then there is no state to report
    // and no reply.
    if (event.window.isDestroyed()) return;
    event.reply('window:maximizedChanged', { maximized: event.window.isMaximized() });
  });
  // The work area size is worked out from the displays at each request, so it follows a change of
  // screens. A missing mode leaves the window as it is.
  actions.on('window:setMode', ({ params, event }) =>
    setWindowMode(event.window, params?.mode, mainSizeOn(windows.displays())),
  );
  // The stored factor may lie between two steps. The first two factors describe the nearest step,
  // and the effective one is the stored value itself.
  actions.on('window:getZoomFactor', () => {
    const stored = settings.loadInterfaceZoomFactor();
    return success({ ...zoomFactorsOf(nearestZoomStep(stored)), effectiveFactor: stored });
  });

  serve('app:getCloseBehavior', FAILURE, () => ({ behavior: settings.loadCloseBehavior() }));
  serve('app:setCloseBehavior', FAILURE, ({ behavior }) =>
    settings.saveCloseBehavior(known(behavior, ['auto', 'tray', 'quit'], 'invalid behavior')),
  );
  serve('app:getTheme', FAILURE, () => ({ theme: settings.loadThemeMode() }));
  serve('app:setTheme', FAILURE, ({ theme }) => {
    // The check throws before anything is saved or applied, so a refused theme leaves both the
    // setting and the system alone.
    const mode = known(theme, ['light', 'dark', 'system'], 'invalid theme');
    settings.saveThemeMode(mode);
    windows.setThemeSource(mode);
  });
  serve('app:getLanguage', FAILURE, () => ({ language: settings.loadLanguage() }));
  serve('app:setLanguage', FAILURE, ({ language }) =>
    settings.saveLanguage(known(language, ['zh', 'en'], 'invalid language')),
  );
}

/** Gives a window the size of the sign-in view or of the work area. */
export function setWindowMode(window: ShellWindow, mode: WindowMode | undefined, mainSize = MAIN_SIZE): void {
  if (window.isDestroyed()) return;
  if (mode === 'login') {
    if (window.isMaximized()) window.unmaximize();
    // The minimum is lowered before the size, because 280 by 440 is below the work area's minimum
    // of 400 by 600.
    window.setMinimumSize(LOGIN_SIZE.width, LOGIN_SIZE.height);
    window.setSize(LOGIN_SIZE.width, LOGIN_SIZE.height);
    // Comes after the resizing, so the size is set while the window can still change.
    window.setResizable(false);
    window.center();
  } else if (mode === 'main') {
    window.setResizable(true);
    window.setMinimumSize(MAIN_MINIMUM_SIZE.width, MAIN_MINIMUM_SIZE.height);
    const { width, height } = window.getSize();
    // A maximised window keeps its size, and a window that already has the right size is not moved
    // back to the centre when the mode is sent again.
    if (window.isMaximized() || (width === mainSize.width && height === mainSize.height)) return;
    window.setSize(mainSize.width, mainSize.height);
    window.center();
  }
}

/**
 * Narrows an unchecked value to one of the listed ones. The comparison is strict, so null,
 * undefined and other types match nothing and are refused, and the result comes from the list,
 * which gives it the narrow type without a cast.
 */
function known<Value extends string>(value: unknown, values: readonly Value[], refusal: string): Value {
  const found = values.find((each) => each === value);
  if (found === undefined) throw new Refusal(refusal);
  return found;
}
