import { setTimeout as pause } from 'node:timers/promises';
import { loadError, loadFailureOf } from '../chromium/load-failure.ts';
import { addressOf, type PageTarget } from '../chromium/page-target.ts';
import type { PageViewEvents } from '../shell.ts';
import { askPage } from './page-functions.ts';

type Tell = <Name extends keyof PageViewEvents>(name: Name, event: PageViewEvents[Name]) => void;

const BLANK = 'about:blank';
/** A page that is to be left and does not answer for this long is stuck in a script. */
const STUCK_AFTER_MS = 1500;

/** Follows the navigation of a view's page and reports it. Of frames inside the page, only their history counts. */
export class ViewNavigation {
  url = BLANK;
  loading = false;
  /** The ids of the history's entries before and after the current one. */
  neighbours: { back?: number; forward?: number } = {};
  /** Whether the user went to each entry of the history. The others come from frames that go on by themselves. */
  private readonly steps = new Map<number, boolean>();
  /** The entries whose page has gone on by itself. It would do so again, and the user could not get past it. */
  private readonly movedOn = new Set<number>();
  /** The entry that the last event was about, and all those before it. */
  private currentEntry = 0;
  private readonly reached = new Set<number>();
  /** Whether the user or the agent has pressed anything in the current document. */
  private used = false;
  private documentCount = 0;
  private request: { id: string; url: string } | null = null;
  /** False after a crash and while a document is on its way: the browser then holds every question back. */
  private canAnswer = true;
  private waitingForStop: (() => void)[] = [];
  /** Events leave in their order, although some wait for the history to be read. */
  private events: Promise<void> = Promise.resolve();

  constructor(
    private readonly target: PageTarget,
    private readonly tell: Tell,
  ) {
    this.followDocuments();
    this.followFailures();
    target.session.onEnd(() => this.stopWaiting());
    target.onCrash((crash) => {
      this.canAnswer = false;
      this.setLoading(false);
      this.inOrder(() => tell('render-process-gone', crash));
    });
  }

  /** Call this when a key or a mouse button is pressed in the page: where it goes from now on is no accident. */
  noteUse(): void {
    this.used = true;
    this.movedOn.delete(this.currentEntry);
  }

  async load(url: string): Promise<void> {
    this.noteUse();
    await this.endStuckScript();
    const { errorText, isDownload } = await this.target.session.send('Page.navigate', { url });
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

  async go(direction: 'back' | 'forward'): Promise<void> {
    const entryId = this.neighbours[direction];
    if (entryId === undefined) return;
    await this.endStuckScript();
    this.target.postBetweenDocuments('Page.navigateToHistoryEntry', { entryId });
  }

  async reload(options?: { ignoreCache: boolean }): Promise<void> {
    await this.endStuckScript();
    this.target.postBetweenDocuments('Page.reload', options);
  }

  /**
   * A link in a frame is a step of the history, which "back" takes back while the page stays. An advertisement that
   * follows another is none, or the user could not leave the page.
   */
  followFrame(asked: boolean): void {
    this.inOrder(async () => {
      const before = this.neighbours;
      await this.readHistory(asked);
      const { back, forward } = this.neighbours;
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
    const answers = (question: Promise<unknown>) =>
      Promise.race([Promise.allSettled([question]).then(() => true), pause(STUCK_AFTER_MS, false, { ref: false })]);
    const document = this.documentCount;
    if (await answers(session.send('Runtime.evaluate', { expression: '0' }))) return;
    if (this.canAnswer && document === this.documentCount) await answers(session.send('Runtime.terminateExecution'));
  }

  private followDocuments(): void {
    const { id, session } = this.target;
    session.on('Page.frameStartedLoading', ({ frameId }) => frameId === id && this.setLoading(true));
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === id && this.setLoading(false));
    session.on('Page.domContentEventFired', () => {
      this.inOrder(() => this.tell('dom-ready', undefined));
      void this.followTitle();
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== id) return;
      this.documentCount += 1;
      this.canAnswer = true;
      // The browser's error page is no place that the user went to.
      this.arrive(addressOf(frame), frame.unreachableUrl ? null : 'did-navigate');
      this.used = false;
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === id) this.arrive(url, 'did-navigate-in-page');
    });
  }

  private followFailures(): void {
    const { id, session } = this.target;
    session.on('Network.requestWillBeSent', ({ requestId, frameId, type, request }) => {
      if (frameId !== id || type !== 'Document') return;
      this.request = { id: requestId, url: request.url };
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
    const isByItself = !this.used;
    this.inOrder(async () => {
      await this.readHistory(true, isByItself);
      this.url = url;
      if (event) this.tell(event, { url });
    });
  }

  private async readHistory(asked: boolean, isByItself = false): Promise<void> {
    // The title cannot be read when the page has closed.
    const history = await this.target.sendBetweenDocuments('Page.getNavigationHistory').catch(() => null);
    if (!history) return;
    const { entries, currentIndex } = history;
    const idAt = (index: number) => entries[index]?.id ?? 0;
    // The page may have gone on again since this event, so the entries are followed one by one.
    const left = Math.max(
      0,
      entries.findIndex(({ id }) => id === this.currentEntry),
    );
    const isNewEntry = left < currentIndex && !this.reached.has(idAt(left + 1));
    if (isNewEntry && isByItself) this.movedOn.add(idAt(left));
    this.currentEntry = idAt(isNewEntry ? left + 1 : currentIndex);
    this.reached.add(this.currentEntry);
    for (const [index, { id, url }] of entries.entries()) {
      const isStep = (asked && index === currentIndex) || url !== entries[index - 1]?.url;
      if (!this.steps.has(id)) this.steps.set(id, isStep);
    }
    const isPassedOver = (index: number) => this.steps.get(idAt(index)) === false;
    const before = (index: number): number => (isPassedOver(index) ? before(index - 1) : index - 1);
    let previous = before(currentIndex);
    while (this.movedOn.has(idAt(previous))) previous = before(previous);
    let next = currentIndex + 1;
    while (isPassedOver(next)) next += 1;
    // Every view begins on an empty page, which is nothing to go back to.
    const isAtFirstPage = previous === 0 && entries[0]?.url === BLANK;
    this.neighbours = { back: isAtFirstPage ? undefined : entries[previous]?.id, forward: entries[next]?.id };
  }

  private setLoading(loading: boolean): void {
    if (loading === this.loading) return;
    this.loading = loading;
    this.inOrder(() => this.tell(loading ? 'did-start-loading' : 'did-stop-loading', undefined));
    if (!loading) this.stopWaiting();
  }

  private stopWaiting(): void {
    for (const resume of this.waitingForStop.splice(0)) resume();
  }

  private inOrder(step: () => void | Promise<void>): void {
    this.events = this.events.then(step);
  }
}
