import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageTarget } from '../chromium/page-target.ts';
import type { ProtocolClient } from '../chromium/protocol-client.ts';
import { Emitter } from '../emitter.ts';
import type { Size } from '../windows/window-frame.ts';
import { askPage } from './page-functions.ts';
import { PictureStream } from './picture-stream.ts';
import type {
  ClipboardContent,
  FieldPopup,
  FrameReport,
  KeyInput,
  MouseInput,
  ViewEffect,
  ViewInput,
} from './view-calls.ts';
import {
  boxOfField,
  type FileChooser,
  type FrameScript,
  fillClipboard,
  type ViewFrames,
  type WantedFiles,
} from './view-frames.ts';
import { ACT_LASTS_MS } from './view-navigation.ts';
import type { ViewWindow } from './view-window.ts';

/** The size of a view until it is shown. */
const FIRST_SIZE = { width: 1280, height: 720 };
const ESCAPE = { type: 'rawKeyDown', key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 } as const;
const SHIFT = 8;
/** A page is not used by these keys alone. */
const UNCOUNTED_KEYS = ['Escape', 'Control', 'Shift', 'Alt', 'Meta'];
/** How long after a click a page may still be making a file that the user has asked for, and how many at once. */
const EXPORT_LASTS_MS = 60_000;
const MAX_FILES_AT_ONCE = 5;
const LARGE_FILE_BYTES = 4 * 1024 * 1024;
/** How long a page may take for a key before a reload no longer waits for it. */
const STUCK_MS = 500;

/** The text that the user has copied in a view, while the clipboard of its browser still holds it. */
const copiedTexts = new WeakMap<ProtocolClient, string>();

interface ScreenNeeds {
  target: PageTarget;
  window: ViewWindow;
  frames: ViewFrames;
  expectUpload(targetId: string): Promise<void>;
  chooseFiles(wanted: WantedFiles): Promise<string[]>;
}

interface ScreenEvents {
  effect: ViewEffect;
  /** The user presses or releases a key or a mouse button in the page, or a program uses it. */
  used: undefined;
  /** The user has typed or pasted something into the page, or has given it a file. */
  'text-entered': undefined;
  'print-refused': undefined;
}

/** The side of a view that faces the user: its size, its pictures, mouse and keyboard. */
export class ViewScreen extends Emitter<ScreenEvents> {
  /**
   * Whether the user has pressed anything in the shown document, or has been given it. The browser itself also counts what
   * programs press, and every script of the host.
   */
  isUsedByUser = false;
  /** Counts what the user presses. After each press, the focus can be elsewhere. */
  presses = 0;
  private readonly pictures: PictureStream;
  private size: Size = FIRST_SIZE;
  private zoom = 1;
  private lastUserAct = 0;
  /** Whether the keyboard has gone elsewhere since then. */
  private hasLeft = false;
  private filesSinceAct = 0;
  private lastTyping: Promise<unknown> = Promise.resolve();
  /** The last press or change of the clipboard, which later keys depend on. */
  private lastPress: Promise<unknown> = Promise.resolve();
  /** The document whose field the user is choosing for. */
  private popupOwner: FrameScript | null = null;
  /** Pop-ups are shown in the order of their reports, although each waits for its field to be measured. */
  private popups: Promise<unknown> = Promise.resolve();

  constructor(private readonly needs: ScreenNeeds) {
    super();
    this.pictures = new PictureStream(needs.target.session);
    needs.target.onDocument(() => {
      this.isUsedByUser = false;
      this.lastUserAct = 0;
    });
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

  setKeyboard(present: boolean): void {
    this.hasLeft = !present;
    this.needs.frames.showCaret(present);
  }

  send(input: ViewInput): void {
    this.pictures.raiseRate();
    this.isUsedByUser ||= isPress(input);
    if ('mouse' in input) {
      this.sendMouse(input.mouse);
      return;
    }
    this.noteUserAct();
    if (entersText(input)) this.emit('text-entered');
    if ('paste' in input) {
      const { paste, by } = input;
      this.lastPress = this.lastPress.then(() => paste && this.provide(paste, by)).catch(() => undefined);
    }
    // The browser sends keys to the frame that has the focus, and a press moves it only once its frame has handled it.
    const typed = this.lastPress.then(() => this.type(input));
    // This fails when the page has closed.
    this.lastTyping = typed.catch(() => undefined);
  }

  /** Resolves when the page has reported what it copied. */
  async copy(command: 'copy' | 'cut', by: KeyInput): Promise<void> {
    // The report can be a little later than the end of the key.
    const press = async (key: KeyInput) => {
      this.send({ key: { ...key, commands: [command] } });
      await this.lastTyping;
      return askPage(this.needs.target.session, 'contentType');
    };
    // The viewer of PDF files takes the key for itself, and then the page does not hear of the copy.
    if ((await press(by)) === 'application/pdf') await press({ type: 'rawKeyDown' });
  }

  /** Resolves when the page has had all that the user has typed so far. */
  afterTyping(): Promise<unknown> {
    return this.lastTyping;
  }

  /** What the page does from now on is not the user's, until the user's next act: a program is using the page. */
  endUserAct(): void {
    this.lastUserAct = 0;
    this.emit('used');
  }

  /** Whether a file that the page has made can be what the user has asked for. */
  takeFileWish(): boolean {
    if (Date.now() - this.lastUserAct > EXPORT_LASTS_MS || this.filesSinceAct >= MAX_FILES_AT_ONCE) return false;
    this.filesSinceAct += 1;
    return true;
  }

  cursorAt(x: number, y: number): Promise<string | null> {
    return askPage(this.needs.target.session, 'cursorAt', x / this.zoom, y / this.zoom);
  }

  private async applySize(): Promise<void> {
    this.pictures.raiseRate();
    const { size, zoom } = this;
    await this.needs.window.resize({ width: Math.round(size.width / zoom), height: Math.round(size.height / zoom) });
    this.pictures.renewSoon();
  }

  private sendMouse(mouse: MouseInput): void {
    const isPressed = mouse.type === 'mousePressed';
    if (isPressed) this.presses += 1;
    if (isPressed || mouse.type === 'mouseReleased') this.noteUserAct();
    const event = { ...mouse, x: mouse.x / this.zoom, y: mouse.y / this.zoom };
    const handled = this.needs.target.session.send('Input.dispatchMouseEvent', event).catch(() => undefined);
    if (isPressed) this.lastPress = handled;
  }

  private type(input: Exclude<ViewInput, { mouse: MouseInput }>): Promise<unknown> | undefined {
    const { session } = this.needs.target;
    if ('key' in input) {
      if (input.key.type !== 'keyUp') this.presses += 1;
      if (input.key.type === 'keyDown' && input.key.key === 'Tab') return this.pressTab(input.key);
      return session.send('Input.dispatchKeyEvent', input.key);
    }
    if ('reloadKey' in input) return this.pressReload(input.reloadKey);
    if ('text' in input) return session.send('Input.insertText', input);
    if ('paste' in input) return session.send('Input.dispatchKeyEvent', { ...input.by, commands: ['paste'] });
    if ('composing' in input) {
      const { length } = input.composing;
      const selection = { selectionStart: length, selectionEnd: length };
      return session.send('Input.imeSetComposition', { text: input.composing, ...selection });
    }
    const expression = `pageScript.choose(${JSON.stringify(input.choice)})`;
    const { process, contextId } = this.popupOwner ?? {};
    return process?.session.send('Runtime.evaluate', { expression, contextId });
  }

  /**
   * What comes from a view is still in its browser's clipboard, with all formats that its page has given it. Pictures
   * can't be recognised, since they have no text. Only the text is wanted with Control+Shift+V.
   */
  private async provide(content: ClipboardContent, { key, modifiers = 0 }: KeyInput): Promise<void> {
    const { target } = this.needs;
    const isTextOnly = key !== 'Insert' && (modifiers & SHIFT) !== 0;
    const { text, html, picture } = content;
    const isFromView = copiedTexts.get(target.client) === text && (text || html) !== '' && !picture;
    if (isFromView && !isTextOnly) return;
    copiedTexts.delete(target.client);
    await fillClipboard(target, content);
  }

  noteUserAct(): void {
    this.lastUserAct = Date.now();
    this.hasLeft = false;
    this.filesSinceAct = 0;
    this.emit('used');
  }

  isUserActing(): boolean {
    return Date.now() - this.lastUserAct < ACT_LASTS_MS;
  }

  /** Whether a box of the page may open, and take the keyboard. It must not get what the user types elsewhere. */
  isUserWaiting(): boolean {
    return this.isUserActing() && !this.hasLeft;
  }

  /** Call this before the page gets files. */
  async prepareUpload(files: string[]): Promise<void> {
    const { target, expectUpload } = this.needs;
    const isLarge = (file: string) => {
      const found = statSync(file, { throwIfNoEntry: false });
      return found !== undefined && (found.isDirectory() || found.size >= LARGE_FILE_BYTES);
    };
    if (files.some(isLarge)) await expectUpload(target.id);
  }

  private async answerFileChooser({ wanted, fill }: FileChooser): Promise<void> {
    if (!this.isUserWaiting()) return;
    this.lastUserAct = 0;
    const files = await this.needs.chooseFiles(wanted);
    if (files.length === 0) return;
    await this.prepareUpload(files);
    fill(files);
    this.emit('text-entered');
  }

  private async pressTab(key: KeyInput): Promise<void> {
    const { session } = this.needs.target;
    const press = this.presses;
    // It fails when the page has gone, which the question after it answers with null.
    await session.send('Input.dispatchKeyEvent', key).catch(() => undefined);
    // Such a page may leave the focus to its document, and read the next keys there.
    if (await this.needs.frames.hasHandledKey()) return;
    const hasLeft = (await askPage(session, 'hasFocusLeft')) === 'true';
    // After a later press, the answer is about that one, which may have sent a form or removed its field.
    if (!hasLeft || press !== this.presses) return;
    this.emit('effect', { leave: (key.modifiers ?? 0) & SHIFT ? 'backward' : 'forward' });
  }

  private async pressReload(key: KeyInput): Promise<void> {
    const { target, frames } = this.needs;
    const handled = target.session.send('Input.dispatchKeyEvent', key).then(() => frames.hasHandledKey());
    // A page that is stuck never answers, and a reload ends that.
    const isHandled = await Promise.race([handled, sleep(STUCK_MS, false)]).catch(() => false);
    if (!isHandled) this.emit('effect', { reload: true });
  }

  private hear(report: FrameReport, from: FrameScript): void {
    const { client } = this.needs.target;
    if ('copied' in report) copiedTexts.delete(client);
    if ('playing' in report) this.pictures.raiseRate();
    else if (!this.isUserActing()) return;
    else if ('copied' in report) {
      copiedTexts.set(client, report.copied.text);
      this.emit('effect', report);
    } else if ('printing' in report) this.emit('print-refused');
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

/** Releasing a key is no press, and neither are the keys that a browser does not count. */
function isPress(input: ViewInput): boolean {
  if ('mouse' in input) return input.mouse.type === 'mousePressed';
  if (!('key' in input)) return !('reloadKey' in input);
  return input.key.type !== 'keyUp' && !UNCOUNTED_KEYS.includes(input.key.key ?? '');
}

function entersText(input: Exclude<ViewInput, { mouse: MouseInput }>): boolean {
  if ('reloadKey' in input) return false;
  if (!('key' in input)) return true;
  // Enter, Tab and Space also move through a page.
  return (input.key.text ?? '') > ' ';
}
