import type { PageView, Rectangle, ShellWindow } from '@velmor/desktop-shell';
import type { BrowserSurfaceMode } from '@velmor/shared/actions/browser-tab';

/** Provides the views of a runtime's tabs and shows them in the main window. */
export interface TabSurface {
  readonly mode: BrowserSurfaceMode;
  setParentWindow(window: ShellWindow): void;
  /** Gives no page when the main page makes the view and registers it later. */
  createTab(tabId: string, options: { initialUrl: string; dark: boolean }): { webContents: PageView | null };
  /** For the shown tab, whose view has ended with its browser. Gives a page like `createTab`. */
  renewTab(tabId: string): PageView | null;
  registerWebContents(tabId: string, page: PageView): boolean;
  unregisterWebContents(tabId: string, page: PageView): void;
  getWebContents(tabId: string): PageView | null;
  loadURL(tabId: string, url: string): Promise<void>;
  activateTab(previous: string | null, tabId: string): void;
  destroyTab(tabId: string): void;
  setBounds(tabId: string | null, rect: Rectangle | null): void;
  setVisible(visible: boolean, tabId: string | null): void;
  setTheme(dark: boolean): void;
  destroy(): void;
}

/** A page or window that has been destroyed counts as none. */
export function live<Thing extends { isDestroyed(): boolean }>(thing: Thing | null | undefined): Thing | null {
  return thing && !thing.isDestroyed() ? thing : null;
}
