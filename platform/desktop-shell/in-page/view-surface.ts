import type { ViewInput } from '../views/view-calls.ts';
import { decodeImage } from './base64.ts';
import { draw, styleSheet } from './draw.ts';
import type { HostLink } from './host-link.ts';

const STYLE = `
  :host { display: block; position: relative; overflow: hidden; }
  canvas { position: absolute; inset: 0; width: 100%; height: 100%; object-fit: cover; object-position: 0 0; }
  textarea { position: absolute; width: 1px; height: 16px; padding: 0; border: 0; opacity: 0; pointer-events: none; }
`;
/** Nothing tells a page when an element's inherited visibility changes. */
const VISIBILITY_LOOK_MS = 50;
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
/** The code of every key that an input method takes for itself. */
const INPUT_METHOD_KEY = 229;

/** Shows the picture of a view inside an element, and sends back what the user does there. */
export class ViewSurface {
  private readonly canvas = draw('canvas');
  /** Holds the keyboard for the view: input methods and the clipboard speak only to a text field. */
  private readonly keyboard = draw('textarea', {
    ariaLabel: document.documentElement.lang.startsWith('en') ? 'Web page' : '网页',
  });
  private readonly sizes = new ResizeObserver(() => this.reportSize());
  private stopped = false;
  private askingForCursor = false;

  constructor(
    private readonly element: HTMLElement,
    private readonly link: HostLink,
    private readonly id: number,
  ) {
    const root = element.shadowRoot ?? element.attachShadow({ mode: 'open' });
    root.adoptedStyleSheets = [styleSheet(STYLE)];
    root.replaceChildren(this.canvas, this.keyboard);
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
  }

  /** Asks for the next picture only when the last is drawn and somebody can see it. */
  private async drawPictures(): Promise<void> {
    while (!this.stopped) {
      if (document.hidden || !this.element.checkVisibility({ visibilityProperty: true })) {
        await new Promise((resolve) => setTimeout(resolve, VISIBILITY_LOOK_MS));
        continue;
      }
      const data = await this.link.ask('nextViewPicture', this.id);
      if (!data) return;
      const picture = await decodeImage(data);
      this.canvas.width = picture.width;
      this.canvas.height = picture.height;
      this.canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
    }
  }

  private reportSize(): void {
    const { clientWidth: width, clientHeight: height } = this.element;
    if (width > 0 && height > 0) this.link.tell('resizeView', { id: this.id, width, height });
  }

  private forwardPointer(): void {
    const { canvas, keyboard } = this;
    canvas.onpointerdown = ({ pointerId }) => canvas.setPointerCapture(pointerId);
    canvas.onmousedown = (event) => {
      event.preventDefault();
      // An input method shows its candidates beside the field.
      Object.assign(keyboard.style, { left: `${event.offsetX}px`, top: `${event.offsetY}px` });
      this.focus();
      this.sendMouse('mousePressed', event);
    };
    canvas.onmouseup = (event) => {
      // The mouse's back button is meant for the view.
      event.preventDefault();
      this.sendMouse('mouseReleased', event);
    };
    canvas.onmousemove = (event) => {
      this.sendMouse('mouseMoved', event);
      void this.followCursor(event);
    };
    canvas.onwheel = (event) => {
      event.preventDefault();
      this.sendMouse('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY });
    };
  }

  private forwardKeys(): void {
    const { keyboard } = this;
    const forward = (type: 'keyDown' | 'keyUp') => (event: KeyboardEvent) => {
      const { key, code, keyCode, repeat, location } = event;
      const withCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
      // These come back as events of the input method and of the clipboard.
      if (event.isComposing || keyCode === INPUT_METHOD_KEY || (withCommand && /^[cvx]$/i.test(key))) return;
      event.preventDefault();
      const text = type === 'keyUp' || withCommand ? undefined : textOf(key);
      const modifiers = modifiersOf(event);
      this.send({
        key: { type, key, code, text, modifiers, location, windowsVirtualKeyCode: keyCode, autoRepeat: repeat },
      });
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

  /** The views' browser has a clipboard of its own, which is not the user's. Pasted text arrives as typed text. */
  private forwardClipboard(): void {
    const copy = async ({ type }: ClipboardEvent) => {
      const text = await this.link.ask('viewSelection', this.id);
      if (!text) return;
      await navigator.clipboard.writeText(text);
      if (type === 'cut') this.send({ key: { type: 'rawKeyDown', commands: ['delete'] } });
    };
    this.keyboard.oncopy = copy;
    this.keyboard.oncut = copy;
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
    const button = isButton ? BUTTONS[event.button] : buttons & 1 ? 'left' : 'none';
    this.send({ mouse: { type, x, y, button, buttons, clickCount, modifiers: modifiersOf(event), ...deltas } });
  }

  private send(input: ViewInput): void {
    this.link.tell('sendViewInput', { id: this.id, input });
  }
}

function textOf(key: string): string | undefined {
  if (key === 'Enter') return '\r';
  return [...key].length === 1 ? key : undefined;
}

function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
}
