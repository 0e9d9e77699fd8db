import { isReloadKey } from '@velmor/shared/reload-key';
import type { ClipboardContent, KeyInput, ViewEffect, ViewInput } from '../../views/view-calls.ts';
import { blobOf, decodeImage, toBase64 } from '../base64.ts';
import { draw, styleSheet } from '../draw.ts';
import type { HostLink } from '../host-link.ts';
import look from '../look.css?raw';
import { FieldPopups } from './field-popups.ts';
import { focusNeighbour } from './tab-order.ts';
import surfaceStyle from './view-surface.css?raw';

/** There is no event for a change of an element's inherited visibility. */
const VISIBILITY_LOOK_MS = 50;
/** The thumb buttons of the mouse lead to other pages, which is left to the app. */
const BUTTONS = ['left', 'middle', 'right'] as const;
/** The code of every key that an input method takes for itself. */
const INPUT_METHOD_KEY = 229;
/** There, Alt types characters. Elsewhere, Control and Alt do so together. */
const IS_MAC = navigator.platform.startsWith('Mac');
/** Screen sharing and programs that type for the user send a letter that the keyboard lacks as such a key. */
const UNNAMED_KEY = /^(\0|Unidentified)?$/;
/** More than a screenshot in 4K needs. A larger picture would block the connections to both browsers for long. */
const MAX_PICTURE_BYTES = 16_000_000;

/** Shows the picture of a view inside an element, and sends back what the user does there. */
export class ViewSurface {
  private readonly canvas = draw('canvas');
  /** Receives the keyboard input for the view, because input methods and the clipboard only work with a text field. */
  private readonly keyboard = draw('textarea', {
    ariaLabel: document.documentElement.lang.startsWith('en') ? 'Web page' : '网页',
  });
  private readonly sizes = new ResizeObserver(() => void this.reportSize());
  private readonly popups = new FieldPopups((choice) => this.send({ choice }));
  /** Resolves when no mouse button is down. */
  private release: Promise<unknown> = Promise.resolve();
  private stopped = false;
  private hasSize = false;
  private waitsToReportSize = false;
  private askingForCursor = false;
  /** Input is sent in its order, also when a pasted picture has to be read first. */
  private sending: Promise<unknown> = Promise.resolve();
  /** The key to which the next event of the clipboard belongs. */
  private clipboardKey: KeyInput = { type: 'rawKeyDown' };
  /** The app hears of the last one only if the page has no use for it. */
  private reloadKey: KeyboardEvent | null = null;
  /** How many copies from the view have not reached the clipboard yet. */
  private copiesUnderWay = 0;

  constructor(
    private readonly element: HTMLElement,
    private readonly link: HostLink,
    private readonly id: number,
  ) {
    const root = element.shadowRoot ?? element.attachShadow({ mode: 'open', delegatesFocus: true });
    root.adoptedStyleSheets = [styleSheet(look, surfaceStyle)];
    root.replaceChildren(this.canvas, this.keyboard, this.popups.element);
    this.sizes.observe(element);
    this.forwardPointer();
    this.forwardKeys();
    this.forwardClipboard();
    void this.drawPictures();
  }

  focus(): void {
    this.keyboard.focus({ preventScroll: true });
  }

  stop(): void {
    this.stopped = true;
    this.sizes.disconnect();
    this.canvas.remove();
    this.keyboard.remove();
    this.popups.element.remove();
  }

  closePopups(): void {
    this.popups.close();
  }

  async apply(effect: ViewEffect): Promise<void> {
    // Copy the text even if the user has moved the focus elsewhere meanwhile.
    if (!this.element.matches(':focus-within') && !('copied' in effect && this.copiesUnderWay > 0)) return;
    if ('leave' in effect) focusNeighbour(this.element, effect.leave);
    else if ('reload' in effect) this.element.dispatchEvent(new KeyboardEvent('keydown', this.reloadKey ?? {}));
    else if ('copied' in effect) await this.followCopy(writeClipboard(effect.copied));
    else {
      // A pop-up takes over the mouse, so the view would not get the release of the button.
      await this.release;
      this.popups.show(effect.popup, effect.at);
    }
  }

  /** Requests the next picture only when the last one is drawn and the view is visible. */
  private async drawPictures(): Promise<void> {
    while (!this.stopped) {
      await this.untilSeen();
      const data = await this.link.ask('nextViewPicture', this.id);
      if (!data) return;
      // A picture that cannot be decoded is skipped: the next one replaces it anyway.
      const picture = await decodeImage(data).catch(() => null);
      if (!picture) continue;
      this.canvas.width = picture.width;
      this.canvas.height = picture.height;
      this.canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
    }
  }

  private async untilSeen(): Promise<void> {
    while (!this.stopped && !this.isSeen()) await new Promise((resolve) => setTimeout(resolve, VISIBILITY_LOOK_MS));
  }

  private isSeen(): boolean {
    return !document.hidden && this.element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  }

  /**
   * A hidden view keeps its size until it is seen again. Its element may follow a place that shows other views, and some
   * pages lose what the user has typed when they change their layout.
   */
  private async reportSize(): Promise<void> {
    // They would stay where the field was.
    this.popups.closeSuggestions();
    if (this.waitsToReportSize) return;
    this.waitsToReportSize = true;
    if (this.hasSize) await this.untilSeen();
    this.waitsToReportSize = false;
    const { clientWidth: width, clientHeight: height } = this.element;
    if (this.stopped || width === 0 || height === 0) return;
    this.hasSize = true;
    this.link.tell('resizeView', { id: this.id, width, height });
  }

  private forwardPointer(): void {
    const { canvas, keyboard } = this;
    canvas.onpointerdown = ({ pointerId }) => {
      canvas.setPointerCapture(pointerId);
      this.release = new Promise((resolve) => canvas.addEventListener('lostpointercapture', resolve, { once: true }));
      this.popups.close();
    };
    canvas.onmousedown = (event) => {
      event.preventDefault();
      // An input method shows its candidates beside the field.
      Object.assign(keyboard.style, { left: `${event.offsetX}px`, top: `${event.offsetY}px` });
      this.focus();
      this.sendMouse('mousePressed', event);
    };
    canvas.onmouseup = (event) => {
      // The back button would leave the app's own page.
      event.preventDefault();
      this.sendMouse('mouseReleased', event);
    };
    canvas.onmousemove = (event) => {
      this.sendMouse('mouseMoved', event);
      void this.followCursor(event);
    };
    canvas.onwheel = (event) => {
      event.preventDefault();
      this.popups.close();
      this.sendMouse('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY });
    };
  }

  private forwardKeys(): void {
    const { keyboard } = this;
    const pressed = new Set<string>();
    const forward = (type: 'keyDown' | 'keyUp') => (event: KeyboardEvent) => {
      const { key, code, keyCode, repeat, location } = event;
      // A key can be pressed in the address field or a dialog, which then gives the keyboard to the page. Many pages send a
      // text when Enter is released.
      if (type === 'keyDown' && !repeat) pressed.add(code);
      if (!pressed.has(code)) return event.preventDefault();
      if (type === 'keyUp') pressed.delete(code);
      const withCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
      const modifiers = modifiersOf(event);
      const input = { key, code, modifiers, location, windowsVirtualKeyCode: keyCode, autoRepeat: repeat };
      // These come back as events of the input method and of the field. But a spreadsheet may open its cell at the key.
      if (type === 'keyDown' && keyCode === INPUT_METHOD_KEY) this.send({ key: { type: 'rawKeyDown', ...input } });
      if (event.isComposing || keyCode === INPUT_METHOD_KEY || UNNAMED_KEY.test(key)) return;
      if (type === 'keyDown' && (withCommand ? /^([cvx]|Insert)$/i.test(key) : event.shiftKey && key === 'Insert')) {
        // It comes back as an event of the clipboard.
        this.clipboardKey = { type: 'rawKeyDown', ...input };
        return;
      }
      event.preventDefault();
      if (type === 'keyDown' && this.popups.takeKey(key)) return;
      if (type === 'keyDown' && isReloadKey(event)) {
        event.stopPropagation();
        this.reloadKey = event;
        this.send({ reloadKey: { type, ...input } });
        return;
      }
      const isShortcut = withCommand || (event.altKey && !event.ctrlKey && !IS_MAC);
      const text = type === 'keyUp' || isShortcut ? undefined : textOf(key);
      this.send({ key: { type, text, ...input } });
    };
    keyboard.onfocus = () => this.link.tell('setViewKeyboard', { id: this.id, present: true });
    keyboard.onblur = () => {
      pressed.clear();
      this.popups.closeSuggestions();
      this.link.tell('setViewKeyboard', { id: this.id, present: false });
    };
    keyboard.onkeydown = forward('keyDown');
    keyboard.onkeyup = forward('keyUp');
    keyboard.addEventListener('compositionupdate', ({ data }) => this.send({ composing: data }));
    keyboard.addEventListener('compositionend', ({ data }) => {
      this.send(data === '' ? { composing: '' } : { text: data });
      keyboard.value = '';
    });
    keyboard.addEventListener('input', (event) => {
      if (event.isComposing || keyboard.value === '') return;
      this.send({ text: keyboard.value });
      keyboard.value = '';
    });
  }

  /** The page gets the key and the browser's own command. What it then copies is returned as an effect. */
  private forwardClipboard(): void {
    const { keyboard, link, id } = this;
    const copy = (command: 'copy' | 'cut') => {
      const by = this.clipboardKey;
      return this.followCopy(this.sending.then(() => link.ask('copyInView', { id, command, by })));
    };
    keyboard.oncopy = () => copy('copy');
    keyboard.oncut = () => copy('cut');
    keyboard.onpaste = (event) => {
      event.preventDefault();
      const by = this.clipboardKey;
      // While a copy is under way, the clipboard still holds an older content.
      if (this.copiesUnderWay > 0 || !event.clipboardData) this.send({ paste: null, by });
      else this.send(readClipboard(event.clipboardData).then((paste) => ({ paste, by })));
    };
  }

  private async followCopy(copying: Promise<unknown>): Promise<void> {
    this.copiesUnderWay += 1;
    try {
      await copying;
    } finally {
      this.copiesUnderWay -= 1;
    }
  }

  private async followCursor({ offsetX: x, offsetY: y }: MouseEvent): Promise<void> {
    if (this.askingForCursor) return;
    this.askingForCursor = true;
    this.canvas.style.cursor = await this.link.ask('viewCursor', { id: this.id, x, y });
    this.askingForCursor = false;
  }

  private sendMouse(type: `mouse${'Pressed' | 'Released' | 'Moved' | 'Wheel'}`, event: MouseEvent, deltas = {}): void {
    const { offsetX: x, offsetY: y, buttons, detail: clickCount } = event;
    const isButton = type === 'mousePressed' || type === 'mouseReleased';
    if (isButton && !BUTTONS[event.button]) return;
    const button = isButton ? BUTTONS[event.button] : buttons & 1 ? 'left' : 'none';
    this.send({ mouse: { type, x, y, button, buttons, clickCount, modifiers: modifiersOf(event), ...deltas } });
  }

  private send(input: ViewInput | Promise<ViewInput>): void {
    this.sending = this.sending
      .then(async () => this.link.tell('sendViewInput', { id: this.id, input: await input }))
      // The picture is no longer there.
      .catch(() => undefined);
  }
}

/** Takes the texts at once, because they are there only during the event. */
async function readClipboard(data: DataTransfer): Promise<ClipboardContent> {
  const [text, html] = [data.getData('text/plain'), data.getData('text/html')];
  // What is copied from a spreadsheet is text with a picture of it.
  const picture = text ? undefined : [...data.files].find(({ type }) => type === 'image/png');
  if (!picture || picture.size > MAX_PICTURE_BYTES) return { text, html };
  return { text, html, picture: toBase64(new Uint8Array(await picture.arrayBuffer())) };
}

function writeClipboard({ text, html, picture }: ClipboardContent): Promise<void> {
  if (!html && !picture) return navigator.clipboard.writeText(text);
  const item = { 'text/plain': text, 'text/html': html || `<img src="data:image/png;base64,${picture}">` };
  const image = picture && { 'image/png': blobOf(picture, 'image/png') };
  return navigator.clipboard.write([new ClipboardItem({ ...item, ...image })]);
}

function textOf(key: string): string | undefined {
  if (key === 'Enter') return '\r';
  return [...key].length === 1 ? key : undefined;
}

function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
}
