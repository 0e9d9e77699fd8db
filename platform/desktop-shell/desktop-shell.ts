/*
 * Joins the browser, windows, dialogs, views, page server and system services into one shell. The
 * constructor only wires them up, with callbacks that look for the browser when they are called,
 * because there is none before `start`. `requestSingleInstanceLock` prepares the launch options,
 * `start` consumes them and hands the running browser to the windows, and `quit` or `exit` takes
 * the parts down and ends the process. `showStartFailure` may also run without the lock, in a
 * throwaway profile. What the parts report comes out as events of the shell.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { HostChannel } from './channel/host-channel.ts';
import { PageServer } from './channel/page-server.ts';
import { AppBrowser, type AppBrowserOptions, type Screen } from './chromium/app-browser.ts';
import type { BrowserEnd } from './chromium/chromium-process.ts';
import { toJpeg } from './chromium/jpeg.ts';
import { deleteProfile } from './chromium/profile.ts';
import { DialogWindows } from './dialogs/dialog-windows.ts';
import { Emitter, PreventableEvent } from './emitter.ts';
import { version as shellVersion } from './package.json';
import { reportFailure } from './report-failure.ts';
import type { DesktopShell, ShellEvents, ShellOptions } from './shell.ts';
import { SingleInstance } from './single-instance.ts';
import { createSystemServices } from './system/system-services.ts';
import type { UpdateClient, UpdateClientOptions } from './update-contract.ts';
import type { FeedUpdateClient } from './updates/feed-update-client.ts';
import { userFolders, userLocale } from './user-folders.ts';
import { ViewRegistry } from './views/view-registry.ts';
import { AppWindows } from './windows/app-windows.ts';
import { X11Windows } from './windows/x11-windows.ts';

/** Links of a page that the system's own programs open. Any other kind could start anything. */
const OUTSIDE_LINK = /^(https?|mailto):/i;
const MAX_PORT = 65_535;

/** Makes the shell. It touches nothing on the machine before its lock is asked for. */
export function createDesktopShell(options: ShellOptions): DesktopShell {
  return new ChromiumShell(options);
}

class ChromiumShell extends Emitter<ShellEvents> implements DesktopShell {
  readonly name: string;
  readonly version: string;
  readonly packaged = process.env.NODE_ENV !== 'development';
  readonly storeBuild = false;
  readonly paths: DesktopShell['paths'];
  readonly pages: HostChannel;
  readonly windows: AppWindows;
  readonly dialogs: DialogWindows;
  readonly views: ViewRegistry;
  readonly system: ReturnType<typeof createSystemServices>;
  private readonly profileFolders: { windows: string; views: string };
  private readonly lock: SingleInstance;
  private readonly server: PageServer;
  /**
   * Null until the lock is held or `showStartFailure` has prepared a throwaway profile.
   * `startOnce` refuses to run without it, and `exit` reads from it which profile was really used.
   */
  private launchOptions: AppBrowserOptions | null = null;
  private browser: AppBrowser | null = null;
  private x11: X11Windows | null = null;
  private updates: FeedUpdateClient | null = null;
  /**
   * The one start of this process, shared by all callers. It is kept after a failure too, so a
   * later `start` gives the same rejection and launches nothing.
   */
  private starting: Promise<void> | null = null;
  private graphicsStatus: Record<string, string> = {};
  /**
   * Set first in `exit`, so that the closing windows and the stopped browsers are no longer
   * reported as events.
   */
  private ended = false;
  private deletesBrowserData = false;

  constructor(options: ShellOptions) {
    super();
    this.name = options.name;
    this.version = options.version;
    this.paths = userFolders(options);
    this.profileFolders = {
      windows: join(this.paths.userData, 'window-profile'),
      views: join(this.paths.userData, 'view-profile'),
    };
    // The answer to the other process is true unless a listener of `second-instance` prevented the
    // default.
    this.lock = new SingleInstance(this.paths.userData, (argv) => {
      const start = Object.assign(new PreventableEvent(), { argv });
      this.emit('second-instance', start);
      return !start.defaultPrevented;
    });
    // The order counts from here on: the windows take the channel, and the dialogs and views take
    // the windows.
    this.pages = new HostChannel(options.channelsFromPages);
    this.windows = new AppWindows(options, this.pages);
    this.dialogs = new DialogWindows(this.windows, this.name, this.paths);
    this.views = new ViewRegistry(this.windows, {
      profileFolder: this.profileFolders.views,
      saveFolder: this.paths.downloads,
      appBrowser: () => this.startedBrowser(),
      chooseFiles: async (wanted) => {
        const { dialogs } = this;
        const multiple = wanted === 'several';
        // `folder` opens the folder dialog, `several` the file dialog with multiple choice, and
        // anything else the file dialog for a single file.
        return (await (wanted === 'folder' ? dialogs.openFolder({}) : dialogs.openFiles({ multiple }))).filePaths;
      },
      onBrowserEnd: (end) => this.reportBrowserEnd('views', end),
    });
    this.system = createSystemServices({
      programName: this.name,
      toJpeg: (image, quality) => toJpeg(this.startedBrowser().chromium.client, image, quality),
      onPowerEvent: (event) => this.emit(event),
    });
    this.server = new PageServer({
      appFolder: options.appFolder,
      pagesUrl: options.pagesUrl,
      resolveFile: (address) => this.pages.resolveFile(address),
      // A page whose window is no longer found gets `undefined` as its answer.
      answerBlocking: async (pageId, name, argument) =>
        this.windows.find(pageId)?.page.link.answerBlocking(name, argument),
    });
    this.windows.on('opened', ({ window }) => window.page.link.serve({ openLink: (url) => this.openLink(url) }));
    this.windows.on('all-closed', () => this.ended || this.emit('all-windows-closed'));
  }

  get versions(): DesktopShell['versions'] {
    return { shell: shellVersion, scriptRuntime: process.versions.node, webEngine: this.browser?.version ?? '' };
  }

  get locale(): string {
    return userLocale();
  }

  async requestSingleInstanceLock(): Promise<boolean> {
    if (!(await this.lock.acquire(process.argv))) return false;
    // Here and not in `start`, which then launches the browser in its own turn, before the host gets busy.
    this.launchOptions ??= await this.prepareLaunch(this.profileFolders.windows);
    return true;
  }

  /**
   * Needs the launch options, so a successful `requestSingleInstanceLock` has to come first.
   */
  start(): Promise<void> {
    this.starting ??= this.startOnce();
    return this.starting;
  }

  isReady(): boolean {
    return this.browser !== null;
  }

  async showStartFailure(title: string, text: string): Promise<void> {
    if (screenOfMachine() === 'none') return;
    // Once a start was tried, its browser or its error is reused. Otherwise this process may not
    // hold the lock, and a folder of its own keeps it out of the profile that another process is
    // using.
    const profile = this.starting !== null ? null : mkdtempSync(join(this.paths.temporary, 'velmor-failure-'));
    try {
      if (profile) this.launchOptions = await this.prepareLaunch(profile);
      await this.start();
      // Behind `DISPLAY` there may be no screen, and nobody to close the message.
      if (this.browser?.screen !== 'none') await this.dialogs.showFailure(title, text);
    } finally {
      if (profile) {
        this.browser?.stop();
        // It writes to its profile until it has ended.
        await this.browser?.chromium.ended;
        rmSync(profile, { recursive: true, force: true });
      }
    }
  }

  /**
   * Listeners can stop this only at `quit-requested`; `about-to-quit` carries a plain object and
   * its outcome is not read.
   */
  quit(): void {
    const request = new PreventableEvent();
    this.emit('quit-requested', request);
    if (request.defaultPrevented) return;
    for (const window of this.windows.all()) window.close();
    // A window that is still listed after `close` calls the quit off. Nothing here resumes it
    // later, so `quit` has to be called again.
    if (this.windows.all().length > 0) return;
    this.emit('about-to-quit', { defaultPrevented: false });
    this.emit('quit', { exitCode: 0 });
    this.exit(0);
  }

  /**
   * Runs in one go without awaiting anything, since `process.exit` would cut off whatever is still
   * pending.
   */
  exit(code: number): never {
    this.ended = true;
    this.browser?.stop();
    this.views.stop();
    // Before the lock is released: the next start of the program uses the same folders.
    if (this.deletesBrowserData) {
      // A set, because the launch options often name the same folder as `windows`: then two
      // folders are deleted, and three if the profile of this run lies elsewhere.
      const folders = new Set(Object.values(this.profileFolders));
      // On a full disk, it is in memory.
      if (this.launchOptions) folders.add(this.launchOptions.profileFolder);
      for (const folder of folders) deleteProfile(folder);
    }
    this.lock.release();
    this.server.stop();
    this.x11?.close();
    this.system.stop();
    this.updates?.finishAtExit();
    process.exit(code);
  }

  deleteBrowserDataAtExit(): void {
    this.deletesBrowserData = true;
  }

  graphicsFeatureStatus(): Record<string, string> {
    return this.graphicsStatus;
  }

  async loadUpdateClient(options: UpdateClientOptions): Promise<UpdateClient> {
    // Loaded on demand; the import at the top is of the type alone and loads nothing.
    const { FeedUpdateClient } = await import('./updates/feed-update-client.ts');
    this.updates = new FeedUpdateClient(options, () => this.quit());
    return this.updates;
  }

  /**
   * The debug port is read first, so a bad setting fails before the server listens or a profile is
   * touched.
   */
  private async prepareLaunch(lastingProfile: string): Promise<AppBrowserOptions> {
    const debugPort = debugPortSetting();
    const [port, profileFolder] = await Promise.all([
      this.server.listen(),
      AppBrowser.prepare(lastingProfile, this.paths.downloads),
    ]);
    const pageServer = { port, cookie: this.server.cookie };
    return { programName: this.name, profileFolder, lastingProfile, screen: screenOfMachine(), pageServer, debugPort };
  }

  private async startOnce(): Promise<void> {
    const options = this.launchOptions;
    if (!options) throw new Error('The shell starts only in the process that holds the single-instance lock.');
    const launched = AppBrowser.start(options);
    // While the browser starts. On other screens an X server may be present, but it holds none of our windows.
    const x11 = options.screen === 'x11' ? X11Windows.open() : null;
    this.system.start();
    // With `DISPLAY` set but no X server to connect to, `x11` gives null and a second, headless
    // start follows. If the connection worked, or the screen was not `x11`, the first error
    // stands.
    const browser = await launched.catch(async (error: unknown) => {
      // A `DISPLAY` behind which there is nothing, as containers inherit it, is no display.
      if (options.screen !== 'x11' || (await x11)) throw error;
      return AppBrowser.start({ ...options, screen: 'none' });
    });
    if (browser.screen === 'none') console.warn(headlessNotice(this.name, options.debugPort));
    this.x11 = await x11;
    // From here on `isReady` is true and `startedBrowser` no longer throws.
    this.browser = browser;
    this.windows.start(browser, this.x11);
    void browser.chromium.ended.then((end) => this.reportBrowserEnd('windows', end));
    this.reportGraphicsStatus(browser);
  }

  private reportGraphicsStatus(browser: AppBrowser): void {
    // Not awaited, so `start` may finish earlier; until then `graphicsFeatureStatus` gives an
    // empty object. A failure after the session has ended is expected and not reported.
    browser.readGraphicsStatus().then(
      (status) => {
        this.graphicsStatus = status;
        this.emit('graphics-info-updated');
      },
      (error) => browser.session.isEnded() || reportFailure('The graphics status could not be read', error),
    );
  }

  private startedBrowser(): AppBrowser {
    if (!this.browser) throw new Error('The shell has not started yet.');
    return this.browser;
  }

  private openLink(url: string): void {
    if (OUTSIDE_LINK.test(url)) this.system.openExternal(url).catch((error: Error) => console.warn(error.message));
  }

  private reportBrowserEnd(name: string, { exitCode, signal }: BrowserEnd): void {
    if (this.ended) return;
    // A signal outweighs the exit code: any signal gives `killed`, code 0 `clean-exit`, and code
    // 1, or neither code nor signal, `crashed`.
    const reason = signal ? 'killed' : exitCode === 0 ? 'clean-exit' : 'crashed';
    this.emit('child-process-gone', { type: 'Browser', name, reason, exitCode: exitCode ?? undefined });
  }
}

function screenOfMachine(): Screen {
  if (process.platform !== 'linux') return 'system';
  // `DISPLAY` comes first, so a Wayland session that also offers an X server counts as `x11`. An
  // empty variable counts as unset.
  if (process.env.DISPLAY) return 'x11';
  return process.env.WAYLAND_DISPLAY ? 'wayland' : 'none';
}

function debugPortSetting(): number | null {
  const setting = process.env.VELMOR_DEBUG_PORT;
  if (!setting) return null;
  // Digits only: `9222` and `0` are accepted, `70000`, `-1` and `92a` throw. Unset or empty means
  // no debug port.
  if (/^\d+$/.test(setting) && Number(setting) <= MAX_PORT) return Number(setting);
  throw new Error(`VELMOR_DEBUG_PORT is "${setting}", which is no port number.`);
}

function headlessNotice(name: string, debugPort: number | null): string {
  // Port 0 is falsy, so the notice then points to the `DevToolsActivePort` file for the real
  // number.
  const howToLook =
    debugPort === null
      ? 'To look at it, start it with VELMOR_DEBUG_PORT=9222 and open chrome://inspect in a Chromium on this machine.'
      : `To look at it, add 127.0.0.1:${debugPort || '<port in DevToolsActivePort>'} to chrome://inspect in a Chromium on this machine.`;
  return `There is no display: ${name} runs headless. ${howToLook}`;
}
