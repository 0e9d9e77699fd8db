import { fileAddress, type PressedKey } from '../channel/calls.ts';
import { PageLink } from '../channel/page-link.ts';
import { APP_ORIGIN } from '../channel/page-server.ts';
import { failureReasonOf, loadError, loadFailureOf } from '../chromium/load-failure.ts';
import { addressOf, type PageTarget, type ThemeSource } from '../chromium/page-target.ts';
import type { EventPayload } from '../chromium/protocol-client.ts';
import { Emitter, PreventableEvent } from '../emitter.ts';
import { reportFailure } from '../report-failure.ts';
import type { AppPage, AppPageEvents, Unsubscribe } from '../shell.ts';
import { watchResponsiveness } from './responsiveness.ts';
import type { Size } from './window-frame.ts';

export interface PageContent {
  /** The one document that the window ever shows, with its first location hash. */
  address: string;
  /** Runs before the document's own scripts. */
  script: string;
  background?: string;
}

const TOOLS_BOUNDS = { left: 80, top: 80, width: 1000, height: 700 };

/** The page of a window. Calls of the host wait until the browser has created it. */
export class WindowPage extends Emitter<AppPageEvents> implements AppPage {
  readonly link = new PageLink();
  url: string;
  /** The user has pressed the window's close button; the window is still there. */
  onCloseAttempt: () => void = () => {};
  private target: PageTarget | null = null;
  private phase: 'opening' | 'navigating' | 'loading' | 'loaded' | 'failed' | 'destroyed' = 'opening';
  private waitingForLoad: ((failure?: Error) => void)[] = [];
  private size: Size = { width: 0, height: 0 };
  /** Why the last response for the document will end on the browser's error page, if it does. */
  private loadFailureReason = 'ERR_FAILED';
  private zoom = 1;
  private coveringDialogs = 0;

  constructor(
    private readonly content: PageContent,
    private theme: ThemeSource,
  ) {
    super();
    this.url = content.address;
    // The developer tools reset the emulated colour scheme when they attach and when they detach.
    this.link.serve({ noteColourScheme: () => this.target?.setTheme(this.theme) });
  }

  connect(target: PageTarget): void {
    if (this.isDestroyed()) {
      target.close();
      return;
    }
    this.target = target;
    target.session.onEnd(() => this.close());
    target.onCrash((crash) => {
      this.endLoad(new Error("The page's process has ended."));
      this.emit('process-gone', { ...crash, url: this.url });
    });
    const probe = () => target.session.send('Runtime.evaluate', { expression: '' });
    target.whileAlive(
      watchResponsiveness(probe, this.link, (answers) => {
        this.emit(answers ? 'responsive' : 'unresponsive', { url: this.url });
      }),
    );
    this.followLoads(target);
    this.guard(target);
    target.setTheme(this.theme);
    if (this.content.background) target.setBackground(this.content.background);
    if (this.zoom !== 1) this.applyZoom();
    this.link
      .connect(target, this.content.script)
      .then(() => this.navigate(target))
      .catch((error: unknown) => {
        if (this.isDestroyed()) return;
        reportFailure("A window's page could not be connected", error);
        this.failLoad('ERR_FAILED');
      });
  }

  isDestroyed(): boolean {
    return this.phase === 'destroyed';
  }

  isLoading(): boolean {
    return this.phase === 'opening' || this.phase === 'navigating' || this.phase === 'loading';
  }

  isLive(): boolean {
    return this.phase === 'loaded' && this.link.hasDocument();
  }

  loadDocument(): Promise<void> {
    return this.load((target) => this.navigate(target));
  }

  reload(): Promise<void> {
    return this.load((target) => target.sendBetweenDocuments('Page.reload'));
  }

  toggleDeveloperTools(): void {
    if (!this.target) return;
    this.toggleTools(this.target).catch((error) => reportFailure('The developer tools could not be toggled', error));
  }

  getZoomFactor(): number {
    return this.zoom;
  }

  setZoomFactor(factor: number): void {
    if (factor === this.zoom) return;
    this.zoom = factor;
    this.applyZoom();
  }

  send(channel: string, data: unknown): void {
    if (this.phase !== 'opening') this.link.tell('message', { channel, data });
  }

  /** The window's size has changed. */
  fit(size: Size): void {
    this.size = size;
    if (this.zoom !== 1) this.applyZoom();
  }

  setTheme(theme: ThemeSource): void {
    this.theme = theme;
    this.target?.setTheme(theme);
  }

  /** Gives the page the keyboard within its window. A window that was hidden may have lost it. */
  focus(): void {
    this.target?.session.post('Page.bringToFront');
  }

  /** True when a listener has consumed the key. */
  offerKey(key: PressedKey): boolean {
    const input = Object.assign(new PreventableEvent(), key, { type: 'keyDown' } as const);
    this.emit('key-input', input);
    return input.defaultPrevented;
  }

  /** Does to the page's selection what the keys for that would: "undo", "paste". */
  edit(command: string): void {
    this.target?.session.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /** For as long as a dialog covers the window: until the answered function is called. */
  ignoreInput(): Unsubscribe {
    const count = (change: number) => {
      this.coveringDialogs += change;
      this.target?.session.post('Input.setIgnoreInputEvents', { ignore: this.coveringDialogs > 0 });
    };
    count(1);
    return () => count(-1);
  }

  close(): void {
    if (this.isDestroyed()) return;
    this.endLoad();
    this.phase = 'destroyed';
    this.target?.close();
    this.emit('destroyed');
  }

  /** Resolves when the document has loaded, or the window has been closed. */
  private load(begin: (target: PageTarget) => Promise<unknown>): Promise<void> {
    if (this.isDestroyed()) return Promise.resolve();
    return new Promise((resolve, reject) => {
      this.waitingForLoad.push((failure) => (failure ? reject(failure) : resolve()));
      if (this.target && this.phase !== 'opening') begin(this.target).catch((error: Error) => this.endLoad(error));
    });
  }

  private async navigate({ session }: PageTarget): Promise<void> {
    const { loaderId } = await session.send('Page.navigate', { url: this.content.address });
    // Only the location hash has changed.
    if (!loaderId) await session.send('Page.reload');
  }

  private followLoads(target: PageTarget): void {
    const { id, session } = target;
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      if (frameId !== id || /sameDocument/i.test(navigationType) || !this.isOwnDocument(url)) return;
      this.phase = 'navigating';
      this.emit('navigation-started', { url });
    });
    target.onDocument((document) => {
      if (!this.isOwnDocument(addressOf(document))) return;
      this.url = addressOf(document);
      if (document.unreachableUrl) return this.failLoad(this.loadFailureReason);
      this.phase = 'loading';
      // The browser asks only a page that the user has touched before it closes the window.
      session.post('Runtime.evaluate', { expression: '', userGesture: true });
      this.emit('document-received', { url: this.url });
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === id) this.url = url;
    });
    session.on('Page.loadEventFired', () => {
      if (this.phase !== 'loading') return;
      this.endLoad();
      this.emit('load-finished', { url: this.url });
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== id || (this.phase !== 'navigating' && this.phase !== 'loading')) return;
      // Escape is the browser's key to stop a load, and would leave the window white.
      this.navigate(target).catch((error: Error) => this.endLoad(error));
    });
  }

  private failLoad(reason: string): void {
    const failure = loadFailureOf(reason, this.url);
    this.endLoad(loadError(failure));
    this.emit('load-failed', failure);
  }

  private endLoad(failure?: Error): void {
    if (this.isDestroyed()) return;
    this.phase = failure ? 'failed' : 'loaded';
    for (const settle of this.waitingForLoad.splice(0)) settle(failure);
  }

  /** Keeps the window on its document and in the host's hand, and leads `appfile://` to the page server. */
  private guard(target: PageTarget): void {
    const { session } = target;
    session.on('Fetch.requestPaused', (paused) => this.route(target, paused));
    session.post('Fetch.enable', {
      patterns: [
        { urlPattern: 'appfile:*' },
        { resourceType: 'Document' },
        { urlPattern: `${APP_ORIGIN}/*`, resourceType: 'Document', requestStage: 'Response' },
      ],
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      // The page's script objects to every unloading. When no navigation is the cause, the close button is.
      const accept = type === 'beforeunload' && this.phase === 'navigating';
      session.post('Page.handleJavaScriptDialog', { accept });
      if (type === 'beforeunload' && !accept) this.onCloseAttempt();
    });
  }

  private route({ id, session }: PageTarget, paused: EventPayload<'Fetch.requestPaused'>): void {
    const { requestId, request, frameId, responseErrorReason, responseStatusCode } = paused;
    if (responseErrorReason || responseStatusCode) {
      if (frameId === id) this.loadFailureReason = failureReasonOf(responseErrorReason, responseStatusCode);
      session.post('Fetch.continueRequest', { requestId });
      return;
    }
    const isFile = request.url.startsWith('appfile:');
    const isDocument = paused.resourceType === 'Document';
    // Frames inside the page may go anywhere, but get none of the user's files.
    const allowed = frameId === id ? !isDocument || this.isOwnDocument(request.url) : !isFile;
    if (!allowed) session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    else if (isFile) session.post('Fetch.continueRequest', { requestId, url: APP_ORIGIN + fileAddress(request.url) });
    else session.post('Fetch.continueRequest', { requestId });
  }

  private isOwnDocument(url: string): boolean {
    return url.split(/[?#]/)[0] === this.content.address.split('#')[0];
  }

  /** The page is laid out for a smaller or larger window, and drawn to fill the real one. */
  private applyZoom(): void {
    if (this.zoom === 1) {
      this.target?.session.post('Emulation.clearDeviceMetricsOverride');
      return;
    }
    this.target?.session.post('Emulation.setDeviceMetricsOverride', {
      width: Math.ceil(this.size.width / this.zoom),
      height: Math.ceil(this.size.height / this.zoom),
      scale: this.zoom,
      deviceScaleFactor: 0,
      mobile: false,
      dontSetVisibleSize: true,
    });
  }

  private async toggleTools({ id, client: { browser } }: PageTarget): Promise<void> {
    const { targetId } = await browser.send('Target.getDevToolsTarget', { targetId: id });
    if (targetId) {
      await browser.send('Target.closeTarget', { targetId });
      return;
    }
    const tools = await browser.send('Target.openDevTools', { targetId: id });
    // Like every window of this browser, theirs opens one pixel large.
    const { windowId } = await browser.send('Browser.getWindowForTarget', tools);
    await browser.send('Browser.setWindowBounds', { windowId, bounds: TOOLS_BOUNDS });
  }
}
