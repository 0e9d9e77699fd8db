import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { type ChromiumProcess, startChromium } from '../chromium/chromium-process.ts';
import { PageTarget } from '../chromium/page-target.ts';
import { prepareProfile } from '../chromium/profile.ts';
import type { EventPayload, ProtocolSession } from '../chromium/protocol-client.ts';
import { withoutOutsidePrograms } from './outside-programs.ts';

type PausedRequest = EventPayload<'Fetch.requestPaused'>;
/** Whether a page may load a document. "empty" shows an empty one under the same address, without a request. */
export type Gate = (request: PausedRequest['request']) => boolean | 'empty';
/** By the ids of the pages. */
export type Gates = Map<string, Gate>;

/** All kinds of requests but those of scripts, which send large files. */
const WITHOUT_SCRIPTS = ['Document', 'Stylesheet', 'Image', 'Media', 'Font', 'Script', 'Other'] as const;

export interface ViewBrowserOptions {
  profileFolder: string;
  userAgent: string;
  /** Of the user's display, so that pictures are as sharp as the window around them. */
  scale: number;
}

/** Where the browser writes downloads, each under its id, until they are saved or deleted. */
export const incomingFolder = (profileFolder: string) => join(profileFolder, 'incoming');

/**
 * The browser of the foreign pages. It has no windows, no debugging port, and neither the name nor the cookie of the
 * page server; what its pages store stays in memory.
 */
export class ViewBrowser {
  private readonly partitions = new Map<string, Promise<string>>();
  private readonly gates: Gates = new Map();
  /** Our pages that have got a large file to send. */
  private readonly uploading = new Set<string>();

  private constructor(
    readonly chromium: ChromiumProcess,
    private readonly profileFolder: string,
  ) {}

  static async start({ profileFolder, userAgent, scale }: ViewBrowserOptions): Promise<ViewBrowser> {
    await prepareProfile(profileFolder, {
      credentials_enable_service: false,
      // An exception for one page would hold for all pages, also for those of the user.
      ssl: { error_override_allowed: false },
    });
    // Of a browser that was killed.
    rmSync(incomingFolder(profileFolder), { recursive: true, force: true });
    const switches = [
      '--headless=new',
      '--no-startup-window',
      `--screen-info={${1920 * scale}x${1080 * scale} devicePixelRatio=${scale}}`,
      `--user-agent=${userAgent.replace('HeadlessChrome', 'Chrome')}`,
      '--deny-permission-prompts',
      // The preview would crash the viewer of PDF files when the user prints one.
      '--disable-print-preview',
      // A headless browser reports to its pages that there is no mouse, and that it is controlled by a program.
      '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
      // The pickers of the File System Access API always fail here. Without them, pages use downloads and file fields. For
      // the others, the browser would open a dialog that nobody sees, and the page would get no clicks and keys any more.
      '--disable-blink-features=AutomationControlled,FileSystemAccessLocal,WebAuth,FedCm,GetDisplayMedia',
      // The browser would repeat a failed load automatically, and report the failure again each time.
      '--disable-auto-reload',
      '--disable-background-timer-throttling',
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
    ];
    const environment = withoutOutsidePrograms(profileFolder);
    const browser = new ViewBrowser(startChromium({ profileFolder, switches, environment }), profileFolder);
    await browser.setUp();
    return browser;
  }

  /** With the page come the gates of all pages, for the windows that it opens. */
  async openPage(partition: string, gate: Gate): Promise<{ target: PageTarget; gates: Gates }> {
    const { client } = this.chromium;
    const browserContextId = await this.contextOf(partition);
    // Each view needs its own window, because only one tab of a window paints.
    const { targetId } = await this.session.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      newWindow: true,
    });
    this.gates.set(targetId, gate);
    const target = new PageTarget(client, targetId, await client.attach(targetId));
    // A page may ask for a passkey although it sees that there are none. Without a dialog, that fails at once.
    target.session.post('WebAuthn.enable', { enableUI: false });
    target.session.on('Page.frameNavigated', ({ frame: { id } }) => {
      if (this.uploading.delete(id)) this.holdRequests();
    });
    return { target, gates: this.gates };
  }

  /**
   * Call this before a page gets a large file. The browser reports the whole content of each request that it holds, which
   * would take it minutes and gigabytes, and end it with all its pages. So no request of a script is held until the page has
   * gone.
   */
  expectUpload(targetId: string): void {
    this.uploading.add(targetId);
    this.holdRequests();
  }

  async forgetPartitions(): Promise<void> {
    const contexts = [...this.partitions.values()];
    this.partitions.clear();
    const forget = async (context: Promise<string>) =>
      this.session.send('Target.disposeBrowserContext', { browserContextId: await context });
    await Promise.all(contexts.map(forget));
  }

  private get session(): ProtocolSession {
    return this.chromium.client.browser;
  }

  private async setUp(): Promise<void> {
    const { session } = this;
    // A service worker would send the first request of a new window before it can be stopped.
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo, waitingForDebugger }) => {
      if (!waitingForDebugger) return;
      const page = this.chromium.client.session(sessionId);
      if (targetInfo.openerId) {
        page.post('Network.enable', {});
        page.post('Network.setBypassServiceWorker', { bypass: true });
      }
      page.post('Runtime.runIfWaitingForDebugger');
    });
    session.on('Target.targetDestroyed', ({ targetId }) => {
      this.gates.delete(targetId);
      if (this.uploading.delete(targetId)) this.holdRequests();
    });
    session.on('Fetch.requestPaused', (paused) => this.pass(paused));
    session.on('Fetch.authRequired', ({ requestId }) => {
      session.post('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } });
    });
    this.holdRequests();
    const filter = [{ type: 'page' }];
    await session.send('Target.setDiscoverTargets', { discover: true, filter });
    await session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
  }

  /** Every request if possible, since only one that has been held is asked about when its server wants a password. */
  private holdRequests(): void {
    const patterns = this.uploading.size > 0 ? WITHOUT_SCRIPTS.map((resourceType) => ({ resourceType })) : undefined;
    this.session.post('Fetch.enable', { handleAuthRequests: true, patterns });
  }

  private pass({ requestId, request, frameId, resourceType }: PausedRequest): void {
    const answer = resourceType !== 'Document' || (this.gates.get(frameId)?.(request) ?? true);
    if (answer === 'empty') {
      const responseHeaders = [{ name: 'Content-Type', value: 'text/html' }];
      // From any other document, the browser would only scroll to a next address that differs in nothing but its "#…".
      const body = btoa('<frameset>');
      this.session.post('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
    } else if (answer) this.session.post('Fetch.continueRequest', { requestId });
    else this.session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  private contextOf(partition: string): Promise<string> {
    const known = this.partitions.get(partition);
    if (known !== undefined) return known;
    const context = this.createContext();
    this.partitions.set(partition, context);
    // The caller gets the failure; the next view of this partition tries again.
    context.catch(() => this.partitions.delete(partition));
    return context;
  }

  private async createContext(): Promise<string> {
    const { browserContextId } = await this.session.send('Target.createBrowserContext', {});
    const downloadPath = incomingFolder(this.profileFolder);
    await this.session.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      browserContextId,
      downloadPath,
    });
    return browserContextId;
  }
}
