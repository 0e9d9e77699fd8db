import type { PageView } from '@velmor/desktop-shell';
import { type AxNode, type ElementReference, outlineOf, type PageSnapshot } from './accessibility-outline.ts';
import { BrowserAutomationError, invalidRequest } from './automation-errors.ts';
import { DebuggerLink } from './debugger-link.ts';
import { PageElement, type Point, staleReference } from './page-element.ts';
import { type KeyEvent, keyEventsOf, pressOf } from './page-keys.ts';
import { type ConsoleEntry, type NetworkEntry, PageRecords } from './page-records.ts';

const MAX_TYPED_LENGTH = 10_000;
const MAX_SCROLL_DELTA = 5000;

export type ScreenshotFormat = 'png' | 'jpeg';

/** Reads and drives one tab's page through its debugger. The scheduler gives it one operation at a time. */
export class BrowserPageSession {
  private readonly link: DebuggerLink;
  private readonly records = new PageRecords();
  private snapshotVersion = 0;
  private references = new Map<string, ElementReference>();

  constructor(private readonly page: PageView) {
    // The debugger reports a new document in order with its answers. The view's event may come after its snapshot.
    let isNavigationHandled = false;
    const subscriptions = [
      page.on('did-navigate', () => {
        if (!isNavigationHandled) this.invalidateReferences();
        isNavigationHandled = false;
      }),
      page.on('did-navigate-in-page', () => this.invalidateReferences()),
      page.debugger.on('message', ({ method, params }) => {
        this.records.add(method, params);
        if (method !== 'Runtime.executionContextsCleared') return;
        isNavigationHandled = true;
        this.invalidateReferences();
      }),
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
  }

  /** Closes the session. It never opens again. */
  invalidate(detach = true): void {
    this.link.close(detach);
  }

  /** @param timeoutMs In place of the usual limit of a command. */
  async snapshot(signal: AbortSignal, timeoutMs?: number): Promise<PageSnapshot> {
    const { nodes } = await this.link.send<{ nodes: AxNode[] }>('Accessibility.getFullAXTree', {}, signal, timeoutMs);
    this.snapshotVersion += 1;
    const { snapshot, references } = outlineOf(nodes, this.snapshotVersion);
    this.references = references;
    return snapshot;
  }

  async click(ref: string, signal: AbortSignal): Promise<Point> {
    const chosen = this.references.get(ref)?.role === 'option' && (await this.elementOf(ref, signal).chooseOption());
    if (chosen) return chosen;
    const point = await this.elementOf(ref, signal).moveMouseOver();
    for (const type of ['mousePressed', 'mouseReleased']) {
      await this.link.send('Input.dispatchMouseEvent', { type, ...point, button: 'left', clickCount: 1 }, signal);
    }
    return point;
  }

  async hover(ref: string, signal: AbortSignal): Promise<Point> {
    return this.elementOf(ref, signal).moveMouseOver();
  }

  async type(ref: string, text: string, clear: boolean, submit: boolean, signal: AbortSignal): Promise<void> {
    if (text.length > MAX_TYPED_LENGTH) throw invalidRequest(`text must be at most ${MAX_TYPED_LENGTH} characters`);
    if ((await this.elementOf(ref, signal).focusAndSelect(clear)) === 'insert') {
      await this.link.send('Input.insertText', { text }, signal);
    } else {
      for (const key of text) await this.sendKeyEvents(pressOf({ key }, key), signal);
    }
    if (submit) await this.pressKey('Enter', signal);
  }

  async pressKey(key: string, signal: AbortSignal): Promise<void> {
    const events = keyEventsOf(key);
    if (!events) throw invalidRequest(`Unsupported key: ${key}`);
    await this.sendKeyEvents(events, signal);
  }

  async scroll(deltaX: number, deltaY: number, signal: AbortSignal): Promise<void> {
    if (![deltaX, deltaY].every(Number.isFinite)) throw invalidRequest('Scroll deltas must be finite numbers');
    const limited = (delta: number) => Math.max(-MAX_SCROLL_DELTA, Math.min(MAX_SCROLL_DELTA, delta));
    const wheel = { type: 'mouseWheel', x: 1, y: 1, deltaX: limited(deltaX), deltaY: limited(deltaY) };
    await this.link.send('Input.dispatchMouseEvent', wheel, signal);
  }

  /** The caller has checked that the agent may upload these files. */
  async upload(ref: string, files: string[], signal: AbortSignal): Promise<void> {
    await this.elementOf(ref, signal).setFiles(files);
  }

  readConsole(clear: boolean, signal: AbortSignal): Promise<{ entries: ConsoleEntry[] }> {
    return this.read(this.records.consoleEntries, clear, signal);
  }

  readNetwork(clear: boolean, signal: AbortSignal): Promise<{ entries: NetworkEntry[] }> {
    return this.read(this.records.networkEntries, clear, signal);
  }

  async captureScreenshot(format: ScreenshotFormat, quality: number, signal: AbortSignal): Promise<Buffer> {
    for (const captureBeyondViewport of [false, true]) {
      const params = { format, captureBeyondViewport, ...(format === 'jpeg' && { quality }) };
      const { data } = await this.link.send<{ data?: string }>('Page.captureScreenshot', params, signal);
      if (data) return Buffer.from(data, 'base64');
    }
    throw new BrowserAutomationError('TAB_NOT_READY', 'Screenshot capture returned an empty frame', {
      suggestedAction: 'take_snapshot',
    });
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
    return new PageElement(this.link, ref, reference.backendNodeId, signal);
  }
}
