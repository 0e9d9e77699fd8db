import { join } from 'node:path';
import type { DesktopShell, Display, ShellWindow } from '@velmor/desktop-shell';
import type { Logger } from '../base/host-logger.ts';
import type { PageAddressing } from '../channel/page-addressing.ts';
import type { AppSettings } from '../storage/app-settings.ts';
import { readFieldsOrNone } from '../storage/json-document.ts';
import type { ClosePolicy } from './close-policy.ts';
import { recoverPage } from './page-recovery.ts';
import { applyStoredZoom, stepZoom, type ZoomCommand, zoomCommandOf } from './window-zoom.ts';

export const LOGIN_SIZE = { width: 280, height: 440 };
export const MAIN_SIZE = { width: 1100, height: 800 };

export interface MainWindowNeeds {
  shell: Pick<DesktopShell, 'version' | 'paths' | 'windows'>;
  settings: Pick<AppSettings, 'loadInterfaceZoomFactor' | 'saveInterfaceZoomFactor'>;
  pages: Pick<PageAddressing, 'sendToMainWindow'>;
  log: Logger;
  closePolicy: Pick<ClosePolicy, 'handleMainWindowClose' | 'afterUnsavedInput' | 'afterWorkInPages'>;
  isQuitting(): boolean;
  recordLifecycle(text: string): void;
}

/** The one window that holds the work area and the chat. It can be closed and created again; `current` is the open one. */
export class MainWindow {
  private window: ShellWindow | null = null;
  private readonly creationListeners: ((window: ShellWindow) => void)[] = [];

  constructor(private readonly needs: MainWindowNeeds) {}

  get current(): ShellWindow | null {
    return this.window?.isDestroyed() ? null : this.window;
  }

  /** Calls the listener with every new main window before its page loads, and at once with the current one. */
  onCreated(listener: (window: ShellWindow) => void): void {
    this.creationListeners.push(listener);
    if (this.current) listener(this.current);
  }

  /**
   * The page opens the empty conversation itself: a reload would lose what the user types meanwhile, and end every web
   * page with the agents' work there. Only a page that has not loaded, or has crashed, is loaded anew.
   */
  startNewChat(): void {
    const { pages, closePolicy } = this.needs;
    const window = this.current;
    if (!window) this.createMainWindow();
    else if (window.page.isLive()) pages.sendToMainWindow('window:newChat', undefined);
    else closePolicy.afterUnsavedInput(() => void window.page.loadDocument());
  }

  reload(): void {
    this.needs.closePolicy.afterWorkInPages(() => void this.current?.page.reload());
  }

  createMainWindow(): ShellWindow {
    const { shell, settings, pages, log, closePolicy, isQuitting, recordLifecycle } = this.needs;
    const signedIn = isSignedIn(shell.paths.userData);
    const displays = shell.windows.displays();
    const size = signedIn ? mainSizeOn(displays) : LOGIN_SIZE;
    const window = shell.windows.open({
      ...size,
      minWidth: LOGIN_SIZE.width,
      minHeight: LOGIN_SIZE.height,
      resizable: signedIn,
      position: centredIn(displayOf(displays), size),
      title: `Velmor(v${shell.version})`,
      frame: 'hidden-title-bar',
      windowButtons: { x: 21, y: 21 },
      embeddedViews: process.env.VELMOR_BROWSER_SURFACE !== 'webcontents-view',
    });
    this.window = window;

    window.on('close', (event) => closePolicy.handleMainWindowClose(event, window));
    window.on('maximized', () => pages.sendToMainWindow('window:maximizedChanged', { maximized: true }));
    window.on('unmaximized', () => pages.sendToMainWindow('window:maximizedChanged', { maximized: false }));
    window.on('shown', () => recordLifecycle('窗口显示'));
    window.on('minimized', () => {
      recordLifecycle('窗口最小化');
      pages.sendToMainWindow('window:hidden', undefined);
    });
    window.on('restored', () => recordLifecycle('窗口恢复'));
    window.on('closed', () => recordLifecycle('窗口关闭'));
    recordLifecycle('窗口已创建');

    const showStoredZoom = () => applyStoredZoom(window, settings.loadInterfaceZoomFactor());
    showStoredZoom();
    window.page.on('load-finished', showStoredZoom);
    window.page.on('key-input', (key) => {
      const command = zoomCommandOf(key, process.platform);
      if (!command) return;
      key.preventDefault();
      this.zoom(command);
    });
    recoverPage(window, isQuitting, log);
    for (const listener of this.creationListeners) listener(window);
    return window;
  }

  /** Restores, shows and focuses the window, or creates it when there is none. */
  bringForward(): ShellWindow {
    const window = this.current;
    if (!window) return this.createMainWindow();
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
    return window;
  }

  zoom(command: ZoomCommand): void {
    stepZoom(this.current, command, (step) => this.needs.settings.saveInterfaceZoomFactor(step));
  }
}

/** The size of a signed-in user's window. A small laptop has no room for all of `MAIN_SIZE`. */
export function mainSizeOn(displays: Display[]): { width: number; height: number } {
  const { width, height } = displayOf(displays)?.workArea ?? MAIN_SIZE;
  return { width: Math.min(MAIN_SIZE.width, width), height: Math.min(MAIN_SIZE.height, height) };
}

/** The display on which the window opens. */
function displayOf(displays: Display[]): Display | undefined {
  return displays[1] ?? displays[0];
}

/** Decides the initial window size. Reads the file directly, because the account is loaded later. */
function isSignedIn(userDataFolder: string): boolean {
  return Boolean(readFieldsOrNone(join(userDataFolder, 'userInfo.json')).phone);
}

function centredIn(display: Display | undefined, size: { width: number; height: number }) {
  if (!display) return undefined;
  const { x, y, width, height } = display.workArea;
  return { x: x + Math.round((width - size.width) / 2), y: y + Math.round((height - size.height) / 2) };
}
