import type { PageView, ShellWindow } from '@velmor/desktop-shell';
import { live, type TabSurface } from './tab-surface.ts';

/** The main page draws each tab as an element and registers its page here. Placing and hiding are that page's work. */
export class WebviewSurface implements TabSurface {
  readonly mode = 'webview';
  /** Every known tab, with null until its page has registered. */
  private readonly webContentsByTab = new Map<string, PageView | null>();
  private parentWindow: ShellWindow | null = null;

  setParentWindow(window: ShellWindow): void {
    this.parentWindow = window;
  }

  createTab(tabId: string): { webContents: null } {
    this.webContentsByTab.set(tabId, null);
    return { webContents: null };
  }

  renewTab(): null {
    return null;
  }

  /** Only the first live page of a tab is used. */
  registerWebContents(tabId: string, page: PageView): boolean {
    if (!this.webContentsByTab.has(tabId) || !live(this.parentWindow) || page.isDestroyed()) return false;
    if ((this.getWebContents(tabId) ?? page) !== page) return false;
    this.webContentsByTab.set(tabId, page);
    return true;
  }

  unregisterWebContents(tabId: string, page: PageView): void {
    if (this.webContentsByTab.get(tabId) === page) this.webContentsByTab.set(tabId, null);
  }

  getWebContents(tabId: string): PageView | null {
    return live(this.webContentsByTab.get(tabId));
  }

  async loadURL(tabId: string, url: string): Promise<void> {
    await this.getWebContents(tabId)?.loadUrl(url);
  }

  destroyTab(tabId: string): void {
    this.getWebContents(tabId)?.destroy();
    this.webContentsByTab.delete(tabId);
  }

  destroy(): void {
    for (const tabId of this.webContentsByTab.keys()) this.destroyTab(tabId);
    this.parentWindow = null;
  }

  activateTab(): void {}
  setBounds(): void {}
  setVisible(): void {}
  setTheme(): void {}
}
