import { setTimeout as pause } from 'node:timers/promises';
import { loadError, loadFailureOf } from '../chromium/load-failure.ts';
import { addressOf, type PageTarget } from '../chromium/page-target.ts';
import type { PageViewEvents } from '../shell.ts';
import { askPage } from './page-functions.ts';
import type { PageQuestions } from './page-questions.ts';
import { BLANK, ViewHistory } from './view-history.ts';

type Tell = <Name extends keyof PageViewEvents>(name: Name, event: PageViewEvents[Name]) => void;

/** A page that is to be left and does not answer for this long is stuck in a script. */
const STUCK_AFTER_MS = 1500;
/** The same where it has been stuck a moment ago. */
const KNOWN_STUCK_AFTER_MS = 200;
/** What a page does later than this after the last act in it is its own doing. The browser counts the same. */
export const ACT_LASTS_MS = 5000;

/** Follows the navigation of a view's page and reports it. Of frames inside the page, only their history counts. */
export class ViewNavigation {
  url = BLANK;
  loading = false;
  /** Whether the shown document was requested with the data of a form. */
  isFormAnswer = false;
  /** Whether the user has typed into the shown document, or into the form whose answer it is. */
  isTyped = false;
  private readonly history: ViewHistory;
  /** When the user or the agent last pressed anything in the current document; 0 if they have not. */
  private lastUse = 0;
  /** Whether the next place is the one to which the user has gone "back" or "forward". */
  private going = false;
  private documentCount = 0;
  private request: { id: string; url: string; hasData: boolean } | null = null;
  /** False after a crash and while a document is on its way: the browser then holds every question back. */
  private canAnswer = true;
  private waitingForStop: (() => void)[] = [];
  /** Events leave in their order, although some wait for the history to be read. */
  private events: Promise<void> = Promise.resolve();

  constructor(
    private readonly target: PageTarget,
    private readonly questions: PageQuestions,
    private readonly tell: Tell,
  ) {
    this.history = new ViewHistory(target);
    this.followDocuments();
    this.followFailures();
    target.session.onEnd(() => this.stopWaiting());
    target.onCrash((crash) => {
      this.canAnswer = false;
      this.setLoading(false);
      this.inOrder(() => tell('render-process-gone', crash));
    });
  }

  canGo(direction: 'back' | 'forward'): boolean {
    return this.history.neighbours[direction] !== undefined;
  }

  /** Call this when a key or a mouse button is pressed in the page. */
  noteUse(): void {
    this.lastUse = Date.now();
    this.history.noteUse();
  }

  /** Whether what the page does now can be the effect of a key or a click. */
  isBeingUsed(): boolean {
    return Date.now() - this.lastUse < ACT_LASTS_MS;
  }

  async load(url: string): Promise<void> {
    this.noteUse();
    this.questions.beginStep();
    await this.endStuckScript();
    const { errorText, isDownload } = await this.target.session
      .send('Page.navigate', { url })
      // An address that the browser refuses begins no load.
      .finally(() => this.questions.endStep());
    // After an aborted load the page may be busy with the next one, which is not ours to wait for.
    if (this.loading && errorText !== 'net::ERR_ABORTED') {
      await new Promise<void>((resolve) => this.waitingForStop.push(resolve));
    }
    await this.events;
    if (errorText) {
      const error = loadError(loadFailureOf(errorText, url));
      throw isDownload ? Object.assign(error, { name: 'DownloadError' }) : error;
    }
    if (this.target.session.isEnded()) throw new Error(`The page was closed while it loaded '${url}'`);
  }

  /** A page that asks to stay is left only when its user agrees. */
  async go(direction: 'back' | 'forward'): Promise<void> {
    const entryId = this.history.neighbours[direction];
    if (entryId === undefined) return;
    this.questions.dismiss();
    await this.endStuckScript();
    this.going = true;
    this.target.postBetweenDocuments('Page.navigateToHistoryEntry', { entryId });
  }

  async reload(options?: { ignoreCache: boolean }): Promise<void> {
    this.questions.beginStep();
    await this.endStuckScript();
    this.target.postBetweenDocuments('Page.reload', options);
  }

  /**
   * A link in a frame is a step of the history, which "back" takes back while the page stays. An advertisement that
   * follows another is none, or the user could not leave the page.
   */
  followFrame(asked: boolean): void {
    this.inOrder(async () => {
      const before = this.history.neighbours;
      await this.history.read({ asked, byItself: false });
      const { back, forward } = this.history.neighbours;
      // While the page loads, the end of that tells the same.
      if (!this.loading && (back !== before.back || forward !== before.forward))
        this.tell('did-stop-loading', undefined);
    });
  }

  /**
   * The next document of the same site needs the page's process, which an endless loop never gives up. The loop has to
   * be ended first: once a navigation has begun, no command reaches the old document.
   */
  private async endStuckScript(): Promise<void> {
    // The empty page that a view begins with has no scripts.
    if (!this.canAnswer || this.url === BLANK) return;
    const { session } = this.target;
    const limit = this.questions.isStuck ? KNOWN_STUCK_AFTER_MS : STUCK_AFTER_MS;
    const answers = (question: Promise<unknown>) =>
      Promise.race([Promise.allSettled([question]).then(() => true), pause(limit, false, { ref: false })]);
    const [document, request] = [this.documentCount, this.request];
    if (await answers(session.send('Runtime.evaluate', { expression: '0' }))) return;
    const hasGoneOn = !this.canAnswer || document !== this.documentCount || request !== this.request;
    if (hasGoneOn || this.questions.isOpen()) return;
    session.post('Runtime.terminateExecution');
    // A step of the page that has waited for the script begins now, and would replace one of the host.
    await answers(session.send('Runtime.evaluate', { expression: '0' }));
  }

  private followDocuments(): void {
    const { id, session } = this.target;
    session.on('Page.frameStartedLoading', ({ frameId }) => frameId === id && this.setLoading(true));
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === id && this.setLoading(false));
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId !== id || /SameDocument$/i.test(navigationType)) return;
      // The next document is requested only after the handlers of "beforeunload", one of which may never end.
      void this.endStuckScript();
    });
    session.on('Page.domContentEventFired', () => {
      this.inOrder(() => this.tell('dom-ready', undefined));
      void this.followTitle();
    });
    this.target.onDocument((frame) => {
      this.documentCount += 1;
      this.canAnswer = true;
      const request = this.request?.id === frame.loaderId ? this.request : null;
      this.isFormAnswer = request?.hasData === true;
      // A preview still holds their text.
      this.isTyped &&= this.isFormAnswer;
      // The browser's error page is no place that the user went to.
      this.arrive(addressOf(frame), frame.unreachableUrl ? null : 'did-navigate');
      this.lastUse = 0;
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url, navigationType }) => {
      if (frameId !== id) return;
      // A script that sets the address makes it one that is loaded without the form's data.
      if (navigationType === 'historyApi') this.isFormAnswer = false;
      this.arrive(url, 'did-navigate-in-page');
    });
  }

  private followFailures(): void {
    const { id, session } = this.target;
    session.on('Network.requestWillBeSent', ({ requestId, frameId, type, request }) => {
      if (frameId !== id || type !== 'Document') return;
      this.request = { id: requestId, url: request.url, hasData: request.method === 'POST' };
      this.canAnswer = false;
    });
    session.on('Network.loadingFailed', ({ requestId, errorText }) => {
      if (this.request?.id !== requestId) return;
      this.canAnswer = true;
      const failure = loadFailureOf(errorText, this.request.url);
      this.inOrder(() => this.tell('did-fail-load', failure));
    });
  }

  /** There is no event for a changed title, so the document is asked for the next one until it is unloaded. */
  private async followTitle(): Promise<void> {
    const document = this.documentCount;
    let title = await askPage(this.target.session, 'nextTitle', '');
    // A question that was on its way during a navigation is answered by the next document.
    while (title !== null && document === this.documentCount) {
      const event = { title };
      this.inOrder(() => this.tell('page-title-set', event));
      title = await askPage(this.target.session, 'nextTitle', title);
    }
  }

  private arrive(url: string, event: 'did-navigate' | 'did-navigate-in-page' | null): void {
    // The browser gives a new entry to a page that had failed before and now loads, also when the user has gone back to it.
    const byItself = this.lastUse === 0 && !this.going;
    this.going = false;
    this.inOrder(async () => {
      await this.history.read({ asked: true, byItself });
      this.url = url;
      if (event) this.tell(event, { url });
    });
  }

  private setLoading(loading: boolean): void {
    if (loading === this.loading) return;
    this.loading = loading;
    this.inOrder(() => this.tell(loading ? 'did-start-loading' : 'did-stop-loading', undefined));
    if (loading) return;
    this.questions.endStep();
    this.stopWaiting();
  }

  private stopWaiting(): void {
    for (const resume of this.waitingForStop.splice(0)) resume();
  }

  private inOrder(step: () => void | Promise<void>): void {
    this.events = this.events.then(step);
  }
}
