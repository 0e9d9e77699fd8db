/*
 * Keeps one page view for each tab id and attaches the current one to the parent window. The
 * active tab is not stored here, so callers name it in each call. Views reach the window only
 * through `place`, which needs visibility, bounds, a live view and a live window together.
 * Activating a tab, setting bounds and showing each try again, so those may come in any order;
 * setting the parent window places nothing by itself.
 */
import type { PageView, PageViews, Rectangle, ShellWindow } from '@velmor/desktop-shell';
import { BROWSER_PARTITION } from '@velmor/shared/actions/browser-tab';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { live, type TabSurface } from './tab-surface.ts';

const DARK_BACKGROUND = '#18181b';
const LIGHT_BACKGROUND = '#ffffff';

/** The host makes a view for each tab and lays the shown one over the main window. The others run out of sight. */
export class WebContentsViewSurface implements TabSurface {
  readonly mode = 'webcontents-view';
  private readonly views = new Map<string, PageView>();
  private parentWindow: ShellWindow | null = null;
  private visible = false;
  /**
   * While this is null nothing is placed, but setting it to null does not take away a view that is
   * already in the window.
   */
  private bounds: Rectangle | null = null;
  private dark = false;

  constructor(
    private readonly shellViews: Pick<PageViews, 'create'>,
    private readonly log: Logger,
  ) {}

  setParentWindow(window: ShellWindow): void {
    this.parentWindow = window;
  }

  createTab(tabId: string, { dark }: { dark: boolean }): { webContents: PageView } {
    this.dark = dark;
    return { webContents: this.createView(tabId) };
  }

  renewTab(tabId: string): PageView {
    const view = this.createView(tabId);
    this.place(tabId, 'renewTab');
    return view;
  }

  /**
   * Views are made by `createView` alone, so one offered from outside is declined.
   */
  registerWebContents(): boolean {
    return false;
  }

  unregisterWebContents(): void {}

  getWebContents(tabId: string): PageView | null {
    return live(this.views.get(tabId));
  }

  async loadURL(tabId: string, url: string): Promise<void> {
    const view = this.getWebContents(tabId);
    if (!view) throw new Error('browser webContents is unavailable');
    await view.loadUrl(url);
  }

  /**
   * Activating the same tab again skips the removal, so its view is not detached first.
   */
  activateTab(previous: string | null, tabId: string): void {
    if (previous !== null && previous !== tabId) this.remove(previous);
    this.place(tabId, 'activateTab');
  }

  destroyTab(tabId: string): void {
    // This has to come before the map entry is deleted, because `remove` finds the view there.
    this.remove(tabId);
    this.views.get(tabId)?.destroy();
    this.views.delete(tabId);
  }

  setBounds(tabId: string | null, rect: Rectangle | null): void {
    this.bounds = rect;
    this.place(tabId, 'setBounds');
  }

  setVisible(visible: boolean, tabId: string | null): void {
    this.visible = visible;
    // Hiding detaches the view of every tab, since the shown one is not recorded. Showing again
    // therefore needs the tab id.
    if (visible) this.place(tabId, 'setVisible');
    else for (const id of this.views.keys()) this.remove(id);
  }

  setTheme(dark: boolean): void {
    this.dark = dark;
    for (const view of this.views.values()) view.setBackground(backgroundOf(dark));
  }

  destroy(): void {
    // A Map allows the current key to be deleted during iteration without skipping others. The
    // window is let go last, because `remove` still needs it.
    for (const tabId of this.views.keys()) this.destroyTab(tabId);
    this.parentWindow = null;
  }

  private createView(tabId: string): PageView {
    const view = this.shellViews.create({ partition: BROWSER_PARTITION, background: backgroundOf(this.dark) });
    this.views.set(tabId, view);
    return view;
  }

  private place(tabId: string | null, occasion: string): void {
    const view = tabId === null ? null : this.getWebContents(tabId);
    if (!view || !this.visible || !this.bounds) return;
    try {
      live(this.parentWindow)?.placeView(view, this.bounds);
    } catch (error) {
      // The error ends here, so `renewTab` still returns its new view when placing fails.
      this.log.warn(`[WebContentsViewSurface] ${occasion} failed: ${messageOf(error)}`);
    }
  }

  private remove(tabId: string): void {
    const view = this.views.get(tabId);
    if (view) live(this.parentWindow)?.removeView(view);
  }
}

function backgroundOf(dark: boolean): string {
  return dark ? DARK_BACKGROUND : LIGHT_BACKGROUND;
}
