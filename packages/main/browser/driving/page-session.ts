import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';
import { raceWithAbort } from './abort-race.ts';
import { type AxNode, type ElementReference, outlineOf, type PageSnapshot } from './accessibility-outline.ts';
import { abortedError, BrowserAutomationError, invalidRequest } from './automation-errors.ts';
import { DebuggerLink } from './debugger-link.ts';
import { DRAWN_STYLES, type DrawnPage, drawnElementsOf } from './drawn-page.ts';
import { fieldOfFileChooser } from './file-chooser.ts';
import { type Decision, KnownSites, siteOf } from './known-sites.ts';
import { PageElement, type Point, staleReference } from './page-element.ts';
import { type KeyEvent, keyEventsOf, pressOf, SELECT_ALL } from './page-keys.ts';
import { type ConsoleEntry, type NetworkEntry, PageRecords } from './page-records.ts';
import wheelScript from './page-scripts/wheel-point.ts?page-script';

const MAX_TYPED_LENGTH = 10_000;
const MAX_SCROLL_DELTA = 5000;
/** An editor that has just got the focus puts its own selection back for a moment. */
const EDITOR_FOCUS_MS = 100;

export type ScreenshotFormat = 'png' | 'jpeg';

/** Reads and drives one tab's page through its debugger. The scheduler gives it one operation at a time. */
export class BrowserPageSession {
  readonly knownSites = new KnownSites();
  /** The site of the latest outline or picture. The agent gets it only when the operation succeeds. */
  seenSite: string | null = null;
  private readonly link: DebuggerLink;
  private readonly records = new PageRecords();
  private references = new Map<string, ElementReference>();
  /** The document of the references. */
  private documentId = '';
  /** Where the agent has put the mouse on purpose. */
  private hovered: Point | null = null;

  /** @param snapshotVersion That of the tab's last session, whose references must not stand for other elements now. */
  constructor(
    private readonly page: PageView,
    public snapshotVersion = 0,
  ) {
    const subscriptions = [
      // The references of another document need no event: they are compared with the shown one at each use.
      page.on('did-navigate', ({ url }) => {
        this.hovered = null;
        this.knownSites.noteNavigation(url);
      }),
      page.on('did-navigate-in-page', () => this.invalidateReferences()),
      page.debugger.on('message', ({ method, params }) => this.records.add(method, params)),
    ];
    this.link = new DebuggerLink(page, () => {
      this.references.clear();
      for (const unsubscribe of subscriptions) unsubscribe();
    });
  }

  isFor(page: PageView): boolean {
    return this.page === page && !this.link.closed;
  }

  invalidateReferences(): void {
    this.snapshotVersion += 1;
    this.references.clear();
    this.hovered = null;
  }

  /** Detaches the debugger until the next command. The references stay valid as long as the page stays. */
  rest(): void {
    this.link.rest();
  }

  /** Closes the session. It never opens again. */
  invalidate(detach = true): void {
    this.link.close(detach);
  }

  /** @param decision What the agent knew when it decided to read on. It has to see first what an unexpected page begins with. */
  async snapshot(signal: AbortSignal, fromLine?: number, decision?: Decision): Promise<PageSnapshot> {
    return (await this.outline(signal, { fromLine, decision })).snapshot;
  }

  /**
   * Takes a snapshot and looks for a text in the whole page, also where the snapshot does not reach. Gives the line
   * of the text in the outline, or 0.
   * @param timeoutMs In place of the usual limit of a command.
   */
  async find(text: string, signal: AbortSignal, timeoutMs: number): Promise<{ snapshot: PageSnapshot; line: number }> {
    const { snapshot, lineOf } = await this.outline(signal, { timeoutMs });
    return { snapshot, line: lineOf(text) };
  }

  async click(ref: string, signal: AbortSignal): Promise<Point> {
    const chosen = this.references.get(ref)?.role === 'option' && (await this.elementOf(ref, signal).chooseOption());
    return chosen || this.press(ref, signal);
  }

  async hover(ref: string, signal: AbortSignal): Promise<Point> {
    this.hovered = await this.elementOf(ref, signal).moveMouseOver();
    return this.hovered;
  }

  async type(ref: string, text: string, clear: boolean, submit: boolean, signal: AbortSignal): Promise<void> {
    if (text.length > MAX_TYPED_LENGTH) throw invalidRequest(`text must be at most ${MAX_TYPED_LENGTH} characters`);
    const field = this.elementOf(ref, signal);
    const way = await field.focusAndSelect(clear);
    if (way === 'keys') {
      for (const key of text) await this.pressIn(field, pressOf({ key }, key), signal);
    } else if (way === 'value') {
      await field.setDate(text);
    } else if (way === 'editor') {
      await this.typeInEditor(field, text, clear, signal);
    } else {
      await this.insertIn(field, text, signal);
    }
    if (submit) await this.pressIn(field, keyEventsOf('Enter'), signal);
  }

  /** @param decision What the agent knew when it decided on the key. A page that it does not expect gets no key. */
  async pressKey(key: string, decision: Decision, signal: AbortSignal): Promise<void> {
    const events = keyEventsOf(key);
    const { url, isNew } = await this.link.document(signal);
    if (isNew) this.knownSites.forget();
    const site = siteOf(url);
    if (isNew || site !== decision.site)
      throw staleReference(`${key} was not pressed: first look at the page of ${site} that the tab shows now`);
    await this.sendKeyEvents(events, signal);
  }

  async scroll(deltaX: number, deltaY: number, signal: AbortSignal): Promise<void> {
    if (![deltaX, deltaY].every(Number.isFinite)) throw invalidRequest('Scroll deltas must be finite numbers');
    const limited = (delta: number) => Math.max(-MAX_SCROLL_DELTA, Math.min(MAX_SCROLL_DELTA, delta));
    const values = JSON.stringify([deltaX, deltaY, this.hovered]);
    const expression = `(() => { ${wheelScript}\nreturn pageScript.wheelPoint(...${values}); })()`;
    const { result } = await this.link.send<{ result: { value?: Point } }>(
      'Runtime.evaluate',
      { expression, returnByValue: true },
      signal,
    );
    const point = result.value ?? { x: 1, y: 1 };
    const wheel = { type: 'mouseWheel', ...point, deltaX: limited(deltaX), deltaY: limited(deltaY) };
    await this.link.send('Input.dispatchMouseEvent', wheel, signal);
  }

  /**
   * Fills a file field, or the file chooser that opens when the element is pressed: most pages hide their field behind
   * a button or an area. The caller has checked that the agent may upload these files.
   */
  async upload(ref: string, files: string[], signal: AbortSignal): Promise<void> {
    if (await this.elementOf(ref, signal).setFiles(files)) return;
    const field = await fieldOfFileChooser(this.page.debugger, this.link, signal, () => this.press(ref, signal));
    if (field === null) {
      throw invalidRequest(`Element ${ref} is no file field, and no file chooser opened when it was pressed`);
    }
    await new PageElement(this.link, ref, field, this.documentId, signal).setFiles(files);
  }

  readConsole(clear: boolean, signal: AbortSignal): Promise<{ entries: ConsoleEntry[] }> {
    return this.read(this.records.consoleEntries, clear, signal);
  }

  readNetwork(clear: boolean, signal: AbortSignal): Promise<{ entries: NetworkEntry[] }> {
    return this.read(this.records.networkEntries, clear, signal);
  }

  async captureScreenshot(format: ScreenshotFormat, quality: number, signal: AbortSignal): Promise<Buffer> {
    // The engine would not name the document before a slow server has sent the next one, but it takes the picture at once.
    this.seenSite = siteOf(this.page.url);
    for (const captureBeyondViewport of [false, true]) {
      const params = { format, captureBeyondViewport, ...(format === 'jpeg' && { quality }) };
      const { data } = await this.link.send<{ data?: string }>('Page.captureScreenshot', params, signal);
      if (data) return Buffer.from(data, 'base64');
    }
    throw new BrowserAutomationError('TAB_NOT_READY', 'Screenshot capture returned an empty frame', {
      suggestedAction: 'take_snapshot',
    });
  }

  private async outline(
    signal: AbortSignal,
    { fromLine = 1, decision, timeoutMs }: { fromLine?: number; decision?: Decision; timeoutMs?: number },
  ) {
    const styles = { computedStyles: DRAWN_STYLES };
    // Named first: when another document comes in between, the references fail instead of meeting its elements.
    const [document, drawn] = await Promise.all([
      this.link.document(signal, timeoutMs),
      this.link.send<DrawnPage>('DOMSnapshot.captureSnapshot', styles, signal, timeoutMs),
    ]);
    const site = siteOf(document.url);
    if (fromLine > 1 && site !== decision?.site)
      throw staleReference(`Not read on: first look at the top of the page of ${site} that the tab shows now`);
    const { nodes } = await this.link.send<{ nodes: AxNode[] }>('Accessibility.getFullAXTree', {}, signal, timeoutMs);
    this.documentId = document.id;
    this.seenSite = site;
    this.snapshotVersion += 1;
    const outline = outlineOf(nodes, this.snapshotVersion, fromLine, drawnElementsOf(drawn));
    this.references = outline.references;
    return outline;
  }

  private async press(ref: string, signal: AbortSignal): Promise<Point> {
    this.hovered = null;
    const element = this.elementOf(ref, signal);
    let point: Point;
    try {
      point = await element.moveMouseOver();
    } finally {
      // An element that has gone with its document can also fail in other ways. A time-out has closed the session.
      if (!this.link.closed) await element.assertSameDocument();
    }
    for (const type of ['mousePressed', 'mouseReleased']) {
      await this.link.send('Input.dispatchMouseEvent', { type, ...point, button: 'left', clickCount: 1 }, signal);
    }
    return point;
  }

  private async typeInEditor(field: PageElement, text: string, clear: boolean, signal: AbortSignal): Promise<void> {
    await raceWithAbort(sleep(EDITOR_FOCUS_MS), signal, () => abortedError('Typing'));
    if (clear) {
      await this.pressIn(field, SELECT_ALL, signal);
      // Some editors read a new selection only when a key changes the text. They would paste beside the old text.
      const isEmptiedFirst = text === '' || (text.includes('\n') && (await field.hasSelectedText()));
      if (isEmptiedFirst) await this.pressIn(field, keyEventsOf('Delete'), signal);
    }
    if (text !== '' && !(await field.paste(text))) await this.insertIn(field, text, signal);
  }

  private async insertIn(field: PageElement, text: string, signal: AbortSignal): Promise<void> {
    await field.assertSameDocument();
    await this.link.send('Input.insertText', { text }, signal);
  }

  private async pressIn(field: PageElement, events: KeyEvent[], signal: AbortSignal): Promise<void> {
    await field.assertSameDocument();
    await this.sendKeyEvents(events, signal);
  }

  private async sendKeyEvents(events: KeyEvent[], signal: AbortSignal): Promise<void> {
    for (const event of events) await this.link.send('Input.dispatchKeyEvent', event, signal);
  }

  private async read<Entry>(record: Entry[], clear: boolean, signal: AbortSignal): Promise<{ entries: Entry[] }> {
    // Recording begins with the attach.
    await this.link.attach(signal);
    return { entries: clear ? record.splice(0) : structuredClone(record) };
  }

  private elementOf(ref: string, signal: AbortSignal): PageElement {
    const reference = this.references.get(ref);
    if (!reference) throw staleReference(`Element reference ${ref} is stale or unknown`);
    return new PageElement(this.link, ref, reference.backendNodeId, this.documentId, signal);
  }
}
