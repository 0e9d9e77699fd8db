import { spawn } from 'node:child_process';
import { APP_HOST, APP_ORIGIN, EMPTY_DOCUMENT } from '../channel/page-server.ts';
import type { Display } from '../shell.ts';
import { type ChromiumProcess, chromiumArguments, findChromium, startChromium } from './chromium-process.ts';
import { PageTarget } from './page-target.ts';
import { dropStoredAnswers, passCommandLine, prepareProfile } from './profile.ts';
import type { EventPayload, ProtocolSession } from './protocol-client.ts';
import { profileForRun, StorageCopy } from './storage-copy.ts';

export type Screen = 'x11' | 'wayland' | 'system' | 'none';

export interface AppBrowserOptions {
  programName: string;
  profileFolder: string;
  /** The same folder, unless this run's profile is in memory. */
  lastingProfile: string;
  screen: Screen;
  pageServer: { port: number; cookie: { name: string; value: string } };
  /** Opens the debugging protocol to every program of the machine; 0 takes a free port. */
  debugPort: number | null;
}

const SCREEN_SWITCHES: Record<Screen, string[]> = {
  // Every new window first has these bounds. They hide it until it gets its own.
  x11: ['--ozone-platform=x11', '--window-size=1,1', '--window-position=30000,30000'],
  wayland: ['--ozone-platform=wayland'],
  system: [],
  none: ['--headless=new', '--screen-info={1920x1080}'],
};
/** Without this switch, a window shows a warning about our own rule for the host name. */
const NO_WARNING_BAR = '--test-type';
const ALLOW = 1;
const COOKIE_LIFE_S = 400 * 24 * 60 * 60;
const OPEN_TIMEOUT_MS = 30_000;

/** The browser that shows the app's own pages. It starts with an empty window, and outlives its last one. */
export class AppBrowser {
  version = '';
  userAgent = '';
  displays: (Display & { scale: number })[] = [];
  private takePage: ((page: PageTarget) => void) | null = null;
  private firstWindow: Promise<PageTarget> | null = null;
  private readonly storageCopy: StorageCopy;

  private constructor(
    readonly chromium: ChromiumProcess,
    private readonly options: AppBrowserOptions,
  ) {
    this.storageCopy = new StorageCopy(options.profileFolder, options.lastingProfile);
  }

  /** Gives the folder of the profile for this run. */
  static async prepare(lastingProfile: string, downloadFolder: string): Promise<string> {
    const profileFolder = await profileForRun(lastingProfile);
    await prepareProfile(profileFolder, preferences(downloadFolder));
    dropStoredAnswers(profileFolder);
    return profileFolder;
  }

  /** On a prepared profile. Rejects when the browser ends before its first answer. */
  static async start(options: AppBrowserOptions): Promise<AppBrowser> {
    const { programName, profileFolder, screen, pageServer, debugPort } = options;
    const switches = [
      ...SCREEN_SWITCHES[screen],
      '--no-startup-window',
      NO_WARNING_BAR,
      `--class=${programName}`,
      `--host-resolver-rules=MAP ${APP_HOST} 127.0.0.1:${pageServer.port}`,
      '--autoplay-policy=no-user-gesture-required',
      '--disable-pinch',
      // In a window that is smaller than the dialog, the pickers of the File System Access API end without a word. Without
      // them, the boards use a file field.
      '--disable-blink-features=FileSystemAccessLocal',
      // The pages keep unsent text in their local storage. By default, Chromium writes it to the disk once a minute at most.
      '--enable-aggressive-domstorage-flushing',
      // Hides the bubble with a link's address.
      '--force-app-mode',
      ...(debugPort === null ? [] : [`--remote-debugging-port=${debugPort}`]),
    ];
    const browser = new AppBrowser(startChromium({ profileFolder, switches }), options);
    try {
      await browser.setUp();
    } catch (error) {
      browser.stop();
      throw new Error(startFailureText(), { cause: error });
    }
    return browser;
  }

  get screen(): Screen {
    return this.options.screen;
  }

  get session(): ProtocolSession {
    return this.chromium.client.browser;
  }

  /** Gives an empty window of any size. One at a time: the next new page is taken for this one. */
  openWindow(): Promise<PageTarget> {
    const window = this.firstWindow ?? this.openNewWindow();
    this.firstWindow = null;
    return window;
  }

  async readDisplays(): Promise<void> {
    const { screenInfos } = await this.session.send('Emulation.getScreenInfos');
    this.displays = screenInfos.map((screen) => ({
      id: Number(screen.id),
      workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
      scale: screen.devicePixelRatio,
    }));
  }

  /** The browser's own report, as on its page "chrome://gpu". */
  async readGraphicsStatus(): Promise<Record<string, string>> {
    const { gpu } = await this.session.send('SystemInfo.getInfo');
    return gpu.featureStatus ?? {};
  }

  stop(): void {
    this.chromium.client.close();
  }

  private async setUp(): Promise<void> {
    const { session } = this;
    session.on('Target.attachedToTarget', (attached) => this.receive(attached));
    session.onEnd(this.storageCopy.start());
    // With a date, or the browser would drop it with its last window. The server forgets it long before.
    const expires = Date.now() / 1000 + COOKIE_LIFE_S;
    const cookie = {
      ...this.options.pageServer.cookie,
      url: APP_ORIGIN,
      httpOnly: true,
      sameSite: 'Strict',
      expires,
    } as const;
    const filter = [{ type: 'page' }];
    const answered = session.send('Browser.getVersion');
    // Open the first window at the same time, because that takes as long as the whole set-up here.
    this.firstWindow = answered.then(() => this.openNewWindow());
    this.firstWindow.catch(() => undefined);
    session.post('Browser.grantPermissions', {
      origin: APP_ORIGIN,
      permissions: ['audioCapture', 'clipboardReadWrite', 'clipboardSanitizedWrite'],
    });
    const [{ product, userAgent }] = await Promise.all([
      answered,
      session.send('Storage.setCookies', { cookies: [cookie] }),
      session.send('Target.setDiscoverTargets', { discover: true, filter }),
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter }),
      // An older browser does not report this. It then places the windows itself.
      this.readDisplays().catch(() => undefined),
    ]);
    this.userAgent = userAgent;
    this.version = product.slice(product.indexOf('/') + 1);
  }

  private async openNewWindow(): Promise<PageTarget> {
    let timer: NodeJS.Timeout | undefined;
    const opened = new Promise<PageTarget>((resolve, reject) => {
      this.takePage = resolve;
      timer = setTimeout(() => reject(new Error('The browser opened no window.')), OPEN_TIMEOUT_MS);
    });
    try {
      const [page] = await Promise.all([opened, this.askForWindow()]);
      this.storageCopy.add(page);
      return page;
    } finally {
      clearTimeout(timer);
      this.takePage = null;
    }
  }

  private async askForWindow(): Promise<void> {
    const { profileFolder, screen } = this.options;
    if (screen === 'none') {
      await this.session.send('Target.createTarget', { url: EMPTY_DOCUMENT, newWindow: true });
      return;
    }
    // The protocol opens only windows with tabs and an address bar. A bare one takes a command line.
    const switches = [NO_WARNING_BAR, `--app=${EMPTY_DOCUMENT}`];
    if (await passCommandLine(profileFolder, switches)) return;
    if (this.session.isEnded()) throw new Error('The browser has ended.');
    spawn(findChromium(), chromiumArguments({ profileFolder, switches }), { stdio: 'ignore' }).unref();
  }

  private receive({ sessionId, targetInfo }: EventPayload<'Target.attachedToTarget'>): void {
    const { client } = this.chromium;
    const { targetId, type, url, openerId } = targetInfo;
    if (type !== 'page') return;
    const page = new PageTarget(client, targetId, client.session(sessionId));
    if (this.takePage && !openerId && (url === EMPTY_DOCUMENT || url === '')) {
      this.takePage(page);
      this.takePage = null;
      return;
    }
    // This browser must not open web pages. Only a developer's tools may open their own pages in it.
    const isTool = url.startsWith('devtools:') || (this.options.debugPort !== null && !openerId);
    if (!isTool) page.close();
  }
}

function preferences(downloadFolder: string): object {
  return {
    browser: { custom_chrome_frame: false, enable_spellchecking: false },
    // The browser must not store what the user types into the app's forms, such as keys and codes.
    autofill: { profile_enabled: false, credit_card_enabled: false },
    credentials_enable_service: false,
    history: { saving_disabled: true },
    translate: { enabled: false },
    download: { default_directory: downloadFolder, prompt_for_download: false },
    // The list of finished downloads would show as a white patch in a window without a toolbar.
    download_bubble: { partial_view_enabled: false },
    profile: { default_content_setting_values: { automatic_downloads: ALLOW } },
  };
}

function startFailureText(): string {
  const advice =
    process.getuid?.() === 0 && !process.env.VELMOR_CHROMIUM_FLAGS?.includes('--no-sandbox')
      ? 'It does not run as root with its sandbox: start as another user, or set VELMOR_CHROMIUM_FLAGS=--no-sandbox.'
      : 'Set VELMOR_CHROMIUM_LOG=1 to see what it says.';
  return `Chromium ended while it started. ${advice}`;
}
