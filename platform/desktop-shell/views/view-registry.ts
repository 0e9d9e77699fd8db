/*
 * Keeps the page views by number and gives them one browser process to share. A view is registered
 * at once, without waiting for that process; its openPage and expectUpload callbacks start the
 * browser if there is none and otherwise use the one already stored. A failed start or an ended
 * connection clears the stored promise, so the next such call starts afresh. Views leave the map
 * when they report 'destroyed'.
 */
import type { AppBrowser } from '../chromium/app-browser.ts';
import type { BrowserEnd } from '../chromium/chromium-process.ts';
import type { PageView, PageViews } from '../shell.ts';
import type { AppWindows } from '../windows/app-windows.ts';
import { BrowserView } from './browser-view.ts';
import { incomingFolder, ViewBrowser } from './view-browser.ts';
import type { WantedFiles } from './view-frames.ts';
import { WindowViews } from './window-views.ts';

interface ViewRegistryNeeds {
  profileFolder: string;
  /** For the files that pages make for the user. */
  saveFolder: string;
  appBrowser(): AppBrowser;
  chooseFiles(wanted: WantedFiles): Promise<string[]>;
  onBrowserEnd(end: BrowserEnd): void;
}

/** All page views. Their browser starts with the first of them, and again after it has died. */
export class ViewRegistry implements PageViews {
  private readonly views = new Map<number, BrowserView>();
  private browser: Promise<ViewBrowser> | null = null;
  /**
   * Raised before use: the first view is 1, and the number of a destroyed view is not given out
   * again.
   */
  private lastId = 0;
  private viewsBeingOpened = 0;

  constructor(
    private readonly windows: AppWindows,
    private readonly needs: ViewRegistryNeeds,
  ) {
    windows.on('opened', ({ window, options }) => {
      const embed = (partition: string) => this.add('embedded', partition);
      window.views = new WindowViews(window.page, options.embeddedViews ? embed : null);
    });
    windows.on('theme-changed', ({ theme }) => {
      for (const view of this.views.values()) view.setTheme(theme);
    });
  }

  create({ partition, background }: { partition: string; background?: string }): PageView {
    const view = this.add('native', partition);
    if (background) view.setBackground(background);
    return view;
  }

  find(id: number): PageView | null {
    return this.views.get(id) ?? null;
  }

  /**
   * With two views begun and the screen of one resolved, the count is 1 and this is still true.
   */
  isOpening(): boolean {
    return this.viewsBeingOpened > 0;
  }

  /**
   * Waits for a start in progress but begins none; without a browser, or after a failed start, it
   * does nothing.
   */
  async forgetStorage(): Promise<void> {
    const browser = await this.browser?.catch(() => null);
    await browser?.forgetPartitions();
  }

  stop(): void {
    // One that did not start needs no stopping.
    this.browser?.then(({ chromium }) => chromium.client.close()).catch(() => undefined);
  }

  private add(type: PageView['type'], partition: string): BrowserView {
    const view = new BrowserView(++this.lastId, type, {
      // The browser is looked up at each call, so a view that outlives one gets its successor.
      openPage: async (gate) => (await this.startedBrowser()).openPage(partition, gate),
      expectUpload: async (targetId) => (await this.startedBrowser()).expectUpload(targetId),
      chooseFiles: this.needs.chooseFiles,
      downloadFolders: { incoming: incomingFolder(this.needs.profileFolder), saved: this.needs.saveFolder },
    });
    this.viewsBeingOpened += 1;
    void view.screen().then(() => (this.viewsBeingOpened -= 1));
    // The 'theme-changed' handler reaches only views already in the map, so a new one needs the
    // current theme here.
    view.setTheme(this.windows.theme);
    this.views.set(view.id, view);
    view.on('destroyed', () => this.views.delete(view.id));
    return view;
  }

  private startedBrowser(): Promise<ViewBrowser> {
    // Stored before the start has finished, so that calls made meanwhile share one process.
    // Without the reset, every later call would get the same rejection.
    this.browser ??= this.startBrowser().catch((error: unknown) => {
      this.browser = null;
      throw error;
    });
    return this.browser;
  }

  private async startBrowser(): Promise<ViewBrowser> {
    const { profileFolder, appBrowser, onBrowserEnd } = this.needs;
    const { userAgent, displays } = appBrowser();
    const browser = await ViewBrowser.start({ profileFolder, userAgent, scale: displays[0]?.scale ?? 1 });
    browser.chromium.client.browser.onEnd(() => (this.browser = null));
    void browser.chromium.ended.then(onBrowserEnd);
    return browser;
  }
}
