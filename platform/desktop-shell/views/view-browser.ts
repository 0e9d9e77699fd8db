import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { type ChromiumProcess, startChromium } from '../chromium/chromium-process.ts';
import { PageTarget } from '../chromium/page-target.ts';
import { prepareProfile } from '../chromium/profile.ts';
import type { EventPayload, ProtocolSession } from '../chromium/protocol-client.ts';
import { withoutOutsidePrograms } from './outside-programs.ts';

type PausedRequest = EventPayload<'Fetch.requestPaused'>;
export type MayLoad = (request: { url: string; method: string }) => boolean;

/** All kinds of requests but those of scripts, which send large files. */
const WITHOUT_SCRIPTS = ['Document', 'Stylesheet', 'Image', 'Media', 'Font', 'Script', 'Other'] as const;

/** Windows for an address of another program never load anything. */
const POPUP_CLOSES_AFTER_MS = 1000;
/** A form that a page sends to its new window follows at once. */
export const FORM_FOLLOWS_MS = 250;
/** A page may first ask its server which address the empty window gets. */
export const EMPTY_WINDOW_WAITS_MS = 2000;
/** Long enough for the host to open a tab. */
const KEEP_FORM_MS = 10_000;

export interface ViewBrowserOptions {
  profileFolder: string;
  userAgent: string;
  /** Of the user's display, so that pictures are as sharp as the window around them. */
  scale: number;
}

/** They can have some megabytes each. */
const MAX_TAKEN_FORMS = 20;

/** Where the browser writes downloads, each under its id, until they are saved or deleted. */
export const incomingFolder = (profileFolder: string) => join(profileFolder, 'incoming');

/**
 * The browser of the foreign pages. It has no windows, no debugging port, and neither the name nor the cookie of the
 * page server; what its pages store stays in memory.
 */
export class ViewBrowser {
  private readonly partitions = new Map<string, Promise<string>>();
  /** For each of our pages, whether it may load a document. */
  private readonly gates = new Map<string, MayLoad>();
  /** Our pages that have got a large file to send. */
  private readonly uploading = new Set<string>();
  /** The new windows that pages have asked for. */
  private readonly popups = new Set<string>();
  /** Those of which it is not known yet whether a form sends its data there. */
  private readonly openingPopups = new Set<string>();
  private readonly waitingForPopups: PausedRequest[] = [];
  /** What forms have sent to new windows, by address. The view that loads the address instead sends the same. */
  private readonly sentForms = new Map<string, PausedRequest['request']>();
  /** Those that a view has sent, by address and content. A reload sends them again. */
  private readonly takenForms = new Map<string, { form: PausedRequest['request']; isText: boolean }>();
  private pagesBeingOpened = 0;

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
      // A request for a window must arise, to be reported.
      '--disable-popup-blocking',
      '--disable-background-timer-throttling',
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
    ];
    const environment = withoutOutsidePrograms(profileFolder);
    const browser = new ViewBrowser(startChromium({ profileFolder, switches, environment }), profileFolder);
    await browser.setUp();
    return browser;
  }

  async openPage(partition: string, mayLoad: MayLoad): Promise<PageTarget> {
    const { client } = this.chromium;
    const browserContextId = await this.contextOf(partition);
    this.pagesBeingOpened += 1;
    // Each view needs its own window, because only one tab of a window paints.
    const { targetId } = await this.session
      .send('Target.createTarget', { url: 'about:blank', browserContextId, newWindow: true })
      .finally(() => (this.pagesBeingOpened -= 1));
    this.gates.set(targetId, mayLoad);
    const page = new PageTarget(client, targetId, await client.attach(targetId));
    // A page may ask for a passkey although it sees that there are none. Without a dialog, that fails at once.
    page.session.post('WebAuthn.enable', { enableUI: false });
    page.session.on('Page.frameNavigated', ({ frame: { id } }) => {
      if (this.uploading.delete(id)) this.holdRequests();
    });
    // A form is on its way to a new window, perhaps after the window's first request.
    page.session.on('Page.frameRequestedNavigation', ({ frameId }) => {
      if (this.popups.has(frameId)) this.openingPopups.add(frameId);
    });
    return page;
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

  private get session(): ProtocolSession {
    return this.chromium.client.browser;
  }

  private async setUp(): Promise<void> {
    const { session } = this;
    session.on('Target.targetCreated', ({ targetInfo: { targetId, type, openerId } }) => {
      if (type !== 'page' || (this.pagesBeingOpened > 0 && !openerId)) return;
      this.popups.add(targetId);
      this.openingPopups.add(targetId);
      setTimeout(() => this.closePopup(targetId), POPUP_CLOSES_AFTER_MS).unref();
    });
    // An empty window has no request.
    session.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
      if (url) this.closePopup(targetId, url === 'about:blank' ? EMPTY_WINDOW_WAITS_MS : FORM_FOLLOWS_MS);
    });
    session.on('Target.targetDestroyed', ({ targetId }) => {
      this.gates.delete(targetId);
      if (this.uploading.delete(targetId)) this.holdRequests();
      this.closePopup(targetId);
      this.popups.delete(targetId);
    });
    session.on('Fetch.requestPaused', (paused) => this.pass(paused));
    session.on('Fetch.authRequired', ({ requestId }) => {
      session.post('Fetch.continueWithAuth', { requestId, authChallengeResponse: { response: 'CancelAuth' } });
    });
    this.holdRequests();
    await session.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
  }

  /** Every request if possible, since only one that has been held is asked about when its server wants a password. */
  private holdRequests(): void {
    const patterns = this.uploading.size > 0 ? WITHOUT_SCRIPTS.map((resourceType) => ({ resourceType })) : undefined;
    this.session.post('Fetch.enable', { handleAuthRequests: true, patterns });
  }

  private pass(paused: PausedRequest): void {
    const { requestId, request, frameId, resourceType } = paused;
    const mayLoad = resourceType === 'Document' ? this.gates.get(frameId) : undefined;
    if (mayLoad && this.openingPopups.size > 0) {
      this.waitingForPopups.push(paused);
      return;
    }
    if (this.popups.has(frameId)) {
      // The receiver of this event loads the popup's address. A link that works only once must not be used before, so
      // the request is held until the popup is closed.
      this.keepForm(request);
      this.closePopup(frameId, request.method === 'POST' ? 0 : FORM_FOLLOWS_MS);
    } else if (mayLoad?.(request) === false) {
      this.session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (mayLoad && request.method === 'GET' && this.sentForms.has(request.url)) {
      this.session.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
        body: Buffer.from(this.takeForm(request.url)).toString('base64'),
      });
    } else {
      this.session.post('Fetch.continueRequest', { requestId, ...this.changesOf(request) });
    }
  }

  private closePopup(targetId: string, delay = FORM_FOLLOWS_MS): void {
    if (!this.openingPopups.delete(targetId)) return;
    setTimeout(() => this.session.post('Target.closeTarget', { targetId }), delay).unref();
    if (this.openingPopups.size === 0) for (const paused of this.waitingForPopups.splice(0)) this.pass(paused);
  }

  private keepForm(request: PausedRequest['request']): void {
    // The browser does not tell the content of files.
    if (request.method !== 'POST' || request.postDataEntries?.some(({ bytes }) => bytes === undefined)) return;
    this.sentForms.set(request.url, request);
    const forget = () => this.sentForms.get(request.url) === request && this.sentForms.delete(request.url);
    setTimeout(forget, KEEP_FORM_MS).unref();
  }

  /**
   * A page that sends the form itself. Only then does the browser ask before a reload. With the real fields, it also keeps
   * the answer for "back". Other contents than plain texts are put into the request.
   */
  private takeForm(url: string): string {
    const form = this.sentForms.get(url);
    if (!form) return '';
    this.sentForms.delete(url);
    const content = contentOf(form).toString();
    const fields = new URLSearchParams(content);
    const isText = fields.toString() === content;
    const sent = isText ? fields : new URLSearchParams({ [randomUUID()]: '' });
    this.takenForms.set(`${url} ${sent}`, { form, isText });
    const [oldest = ''] = this.takenForms.keys();
    if (this.takenForms.size > MAX_TAKEN_FORMS) this.takenForms.delete(oldest);
    const inputs = Array.from(
      sent,
      ([name, value]) => `<input type="hidden" name="${escaped(name)}" value="${escaped(value)}">`,
    );
    return `<meta charset="utf-8"><form method="post">${inputs.join('')}</form>
      <script>HTMLFormElement.prototype.submit.call(document.querySelector('form'))</script>`;
  }

  /** The headers say which site the form is from, and hold only the cookies that may be sent from there. */
  private changesOf({ method, url, postData }: PausedRequest['request']) {
    const taken = method === 'POST' ? this.takenForms.get(`${url} ${postData}`) : undefined;
    if (!taken) return undefined;
    const headers = Object.entries(taken.form.headers).map(([name, value]) => ({ name, value }));
    return { headers, ...(!taken.isText && { postData: contentOf(taken.form).toString('base64') }) };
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

function contentOf({ postDataEntries = [] }: PausedRequest['request']): Buffer {
  return Buffer.concat(postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')));
}

function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('"', '&quot;');
}
