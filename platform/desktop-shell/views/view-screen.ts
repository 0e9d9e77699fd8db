import type { PageTarget } from '../chromium/page-target.ts';
import { Emitter } from '../emitter.ts';
import type { Size } from '../windows/window-frame.ts';
import { askPage } from './page-functions.ts';
import { PictureStream } from './picture-stream.ts';
import type { FieldPopup, FrameReport, KeyInput, ViewEffect, ViewInput } from './view-calls.ts';
import { boxOfField, type FileChooser, type FrameScript, type ViewFrames } from './view-frames.ts';
import type { ViewWindow } from './view-window.ts';

/** The size of a view until it is shown. */
const FIRST_SIZE = { width: 1280, height: 720 };
/** What a page does later than this after the user's last act is not the user's. The browser counts the same. */
const USER_ACT_LASTS_MS = 5000;
const ESCAPE = { type: 'rawKeyDown', key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 } as const;
const SHIFT = 8;

interface ScreenNeeds {
  target: PageTarget;
  window: ViewWindow;
  frames: ViewFrames;
  chooseFiles(multiple: boolean): Promise<string[]>;
}

/** The side of a view that faces the user: its size, its pictures, mouse and keyboard. */
export class ViewScreen extends Emitter<{ effect: ViewEffect }> {
  private readonly pictures: PictureStream;
  private size: Size = FIRST_SIZE;
  private zoom = 1;
  private lastUserAct = 0;
  /** Counts the user's clicks and Tabs. */
  private focusMoves = 0;
  private lastTyping: Promise<unknown> = Promise.resolve();
  /** The document whose field the user is choosing for. */
  private popupOwner: FrameScript | null = null;
  /** Pop-ups are shown in the order of their reports, although each waits for its field to be measured. */
  private popups: Promise<unknown> = Promise.resolve();

  constructor(private readonly needs: ScreenNeeds) {
    super();
    this.pictures = new PictureStream(needs.target.session);
    needs.frames.on('report', ({ report, from }) => this.hear(report, from));
    needs.frames.on('file-chooser', (chooser) => void this.answerFileChooser(chooser));
  }

  setUp(): Promise<unknown> {
    return this.applySize();
  }

  nextPicture(): Promise<string | null> {
    return this.needs.window.whileAwake(() => this.pictures.next());
  }

  stopPictures(): void {
    this.pictures.stop();
  }

  resize(size: Size): void {
    this.size = size;
    void this.applySize();
  }

  /** The page gets a larger window and its picture is drawn smaller, so the page's own coordinates stay true. */
  setZoom(zoom: number): void {
    if (zoom === this.zoom) return;
    this.zoom = zoom;
    void this.applySize();
  }

  send(input: ViewInput): void {
    const { session } = this.needs.target;
    this.pictures.raiseRate();
    if ('mouse' in input) {
      const { mouse } = input;
      if (mouse.type === 'mousePressed') this.focusMoves += 1;
      if (mouse.type === 'mousePressed' || mouse.type === 'mouseReleased') this.lastUserAct = Date.now();
      session.post('Input.dispatchMouseEvent', { ...mouse, x: mouse.x / this.zoom, y: mouse.y / this.zoom });
      return;
    }
    this.lastUserAct = Date.now();
    if ('key' in input) {
      if (input.key.type === 'keyDown' && input.key.key === 'Tab') void this.pressTab(input.key);
      else this.noteTyping(session.send('Input.dispatchKeyEvent', input.key));
    } else if ('composing' in input) {
      const { length } = input.composing;
      session.post('Input.imeSetComposition', { text: input.composing, selectionStart: length, selectionEnd: length });
    } else if ('choice' in input) {
      const expression = `pageScript.choose(${JSON.stringify(input.choice)})`;
      this.popupOwner?.process.session.post('Runtime.evaluate', { expression, contextId: this.popupOwner.contextId });
    } else {
      this.noteTyping(session.send('Input.insertText', input));
    }
  }

  /** Resolves when the page has reported what it copied. */
  async copy(command: 'copy' | 'cut'): Promise<void> {
    this.send({ key: { type: 'rawKeyDown', commands: [command] } });
    await this.lastTyping;
    // The report can be a little later than the end of the key. It fails when the page has gone.
    await this.needs.target.session.send('Runtime.evaluate', { expression: '' }).catch(() => undefined);
  }

  /** Resolves when the page has had all that the user has typed so far. */
  afterTyping(): Promise<unknown> {
    return this.lastTyping;
  }

  cursorAt(x: number, y: number): Promise<string | null> {
    return askPage(this.needs.target.session, 'cursorAt', x / this.zoom, y / this.zoom);
  }

  private applySize(): Promise<unknown> {
    this.pictures.raiseRate();
    const { size, zoom } = this;
    return this.needs.window.resize({ width: Math.round(size.width / zoom), height: Math.round(size.height / zoom) });
  }

  private noteTyping(sent: Promise<unknown>): void {
    // This fails when the page has closed.
    this.lastTyping = sent.catch(() => undefined);
  }

  private isUserActing(): boolean {
    return Date.now() - this.lastUserAct < USER_ACT_LASTS_MS;
  }

  private async answerFileChooser({ multiple, fill }: FileChooser): Promise<void> {
    if (!this.isUserActing()) return;
    this.lastUserAct = 0;
    const files = await this.needs.chooseFiles(multiple);
    if (files.length > 0) fill(files);
  }

  private async pressTab(key: KeyInput): Promise<void> {
    const { session } = this.needs.target;
    const move = ++this.focusMoves;
    // It fails when the page has gone, which the question after it answers with null.
    await session.send('Input.dispatchKeyEvent', key).catch(() => undefined);
    const hasLeft = (await askPage(session, 'hasFocusLeft')) === 'true';
    // After a later Tab or click, the answer is about that one.
    if (!hasLeft || move !== this.focusMoves) return;
    this.emit('effect', { leave: (key.modifiers ?? 0) & SHIFT ? 'backward' : 'forward' });
  }

  private hear(report: FrameReport, from: FrameScript): void {
    if ('playing' in report) this.pictures.raiseRate();
    else if (!this.isUserActing()) return;
    else if ('copied' in report) this.emit('effect', report);
    else this.showPopup(report.popup, from);
  }

  /** The browser's own pop-up is a window that no picture shows. It is closed, and the app's page opens its own. */
  private showPopup(popup: FieldPopup, from: FrameScript): void {
    if (popup.kind !== 'suggestions') this.needs.target.session.post('Input.dispatchKeyEvent', ESCAPE);
    this.popups = this.popups
      .then(async () => {
        const { x, y, width, height } = await boxOfField(from);
        const { zoom } = this;
        this.popupOwner = from;
        this.emit('effect', { popup, at: { x: x * zoom, y: y * zoom, width: width * zoom, height: height * zoom } });
      })
      // The field has gone.
      .catch(() => undefined);
  }
}
