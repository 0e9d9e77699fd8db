/*
 * Tracks the living windows and connects each new one with its page, the application menu and the
 * host's channel. `start` has to run first, because `create` throws without the browser and opener
 * stored there. `open` adds the app's document, the menu calls and the host's events to what
 * `create` builds. Only `open` enters a window into `ofHost`, so listing, the focus query and
 * 'all-closed' concern the host's windows, while themes and lookups by id reach the dialogs too.
 */
import type { HostChannel } from '../channel/host-channel.ts';
import { startScript } from '../channel/page-link.ts';
import { APP_DOCUMENT } from '../channel/page-server.ts';
import type { AppBrowser } from '../chromium/app-browser.ts';
import type { ThemeSource } from '../chromium/page-target.ts';
import { Emitter } from '../emitter.ts';
import appPageScript from '../in-page/app-page.ts?page-script';
import type { Display, MenuEntry, ShellOptions, WindowOptions, WindowSystem } from '../shell.ts';
import { AppWindow } from './app-window.ts';
import { ApplicationMenu } from './application-menu.ts';
import { centredIn, WindowOpener } from './window-opener.ts';
import { type PageContent, WindowPage } from './window-page.ts';
import type { X11Windows } from './x11-windows.ts';

interface AppWindowsEvents {
  /** One of the host's windows, before its page has loaded. */
  opened: { window: AppWindow; options: WindowOptions };
  'all-closed': undefined;
  'theme-changed': { theme: ThemeSource };
}

/** All windows of the program: those of the host, and the shell's own dialogs, which the host does not see. */
export class AppWindows extends Emitter<AppWindowsEvents> implements WindowSystem {
  theme: ThemeSource = 'system';
  private readonly living = new Map<number, AppWindow>();
  private readonly ofHost = new Set<AppWindow>();
  /**
   * The menu gets a function instead of a list, so a role such as "hide" acts on the windows open
   * at that moment.
   */
  private readonly menu = new ApplicationMenu(() => this.all());
  private started: { browser: AppBrowser; opener: WindowOpener } | null = null;
  private lastId = 0;

  constructor(
    private readonly options: ShellOptions,
    private readonly channel: HostChannel,
  ) {
    super();
  }

  start(browser: AppBrowser, x11: X11Windows | null): void {
    this.started = { browser, opener: new WindowOpener(browser, x11) };
  }

  open(options: WindowOptions): AppWindow {
    const { bridge, bridgeSettings } = this.options;
    const window = this.create(options, (pageId) => ({
      address: options.hash ? `${APP_DOCUMENT}#${options.hash}` : APP_DOCUMENT,
      script: startScript(
        appPageScript,
        JSON.stringify({ pageId, embeddedViews: options.embeddedViews ?? false }),
        `(port) => (${bridge})(port, ${JSON.stringify(bridgeSettings)})`,
      ),
      background: options.background,
    }));
    this.ofHost.add(window);
    window.on('closed', () => {
      this.ofHost.delete(window);
      // After the host's own listeners, which may open the next window.
      queueMicrotask(() => this.ofHost.size === 0 && this.emit('all-closed'));
    });
    this.channel.admit(window, window.page.link);
    window.page.link.serve({
      listMenus: () => this.menu.shown(),
      chooseMenuItem: (place) => this.menu.choose(place, window),
    });
    // The order decides who gets a key: once a 'key-input' listener has prevented it, `||` keeps
    // it from the menu. The page is blocked meanwhile, so both must answer synchronously.
    window.page.link.serveBlocking({ offerKey: (key) => window.page.offerKey(key) || this.menu.offerKey(key, window) });
    this.emit('opened', { window, options });
    return window;
  }

  /** Opens a window with any content; `open` is this for the app's document. */
  create(options: WindowOptions, contentOf: (pageId: number) => PageContent, parent?: AppWindow): AppWindow {
    if (!this.started) throw new Error('No window can be opened before the shell has started.');
    const id = ++this.lastId;
    const area = this.displays()[0]?.workArea;
    // A position from the host wins. On a work area of 1280 by 900 at the origin, a window of 280
    // by 440 is centred at (500, 230). Without any known display the position stays undefined.
    const position = options.position ?? (area && centredIn(area, options));
    const page = new WindowPage(contentOf(id), this.theme);
    const window = new AppWindow(id, page, this.started.opener, { ...options, position }, parent);
    this.living.set(id, window);
    window.on('closed', () => this.living.delete(id));
    // One window gaining focus takes it from all the others, dialogs included, so at most one
    // counts as focused.
    window.on('focused', () => {
      for (const other of this.living.values()) if (other !== window) other.loseFocus();
    });
    return window;
  }

  all(): AppWindow[] {
    return [...this.ofHost];
  }

  find(id: number): AppWindow | undefined {
    return this.living.get(id);
  }

  focused(): AppWindow | null {
    // Null also while one of the shell's own dialogs has the focus, since `all` leaves those out.
    return this.all().find((window) => window.isFocused()) ?? null;
  }

  displays(): Display[] {
    return this.started?.browser.displays.map(({ id, workArea }) => ({ id, workArea })) ?? [];
  }

  setApplicationMenu(menus: MenuEntry[]): void {
    this.menu.set(menus);
  }

  createTray(): void {
    throw new Error('This shell cannot put an icon into the tray.');
  }

  setThemeSource(theme: ThemeSource): void {
    this.theme = theme;
    // Dialogs change too. Windows created later get the theme from the field, through `create`.
    for (const window of this.living.values()) window.page.setTheme(theme);
    this.emit('theme-changed', { theme });
  }
}
