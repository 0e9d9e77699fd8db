import type { PageTarget } from '../chromium/page-target.ts';
import type { Size } from '../windows/window-frame.ts';
import { askPage, pageCall } from './page-functions.ts';
import { PictureStream } from './picture-stream.ts';
import type { ViewInput } from './view-calls.ts';

/** What a view measures until somebody shows it. */
const FIRST_SIZE = { width: 1280, height: 720 };
/** A file chooser that a page opens later than this after the user's last act is not the user's. */
const USER_ACT_LASTS_MS = 2000;

/** The side of a view that faces the user: its size, its pictures, mouse and keyboard. */
export class ViewScreen {
  readonly pictures: PictureStream;
  private size: Size = FIRST_SIZE;
  private zoom = 1;
  private windowId: number | undefined;
  private resizing: Promise<unknown> = Promise.resolve();
  private lastUserAct = 0;

  constructor(
    private readonly target: PageTarget,
    private readonly chooseFiles: (multiple: boolean) => Promise<string[]>,
  ) {
    this.pictures = new PictureStream(target.session);
    target.session.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
      if (Date.now() - this.lastUserAct < USER_ACT_LASTS_MS) void this.fillFileInput(backendNodeId, mode);
    });
  }

  async setUp(): Promise<void> {
    const { session } = this.target;
    await Promise.all([
      session.send('Page.setInterceptFileChooserDialog', { enabled: true }),
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageCall('drawListsInPage'),
        worldName: 'shell',
      }),
      this.applySize(),
    ]);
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
    const { session } = this.target;
    if ('mouse' in input) {
      const { mouse } = input;
      if (mouse.type === 'mouseReleased') this.lastUserAct = Date.now();
      session.post('Input.dispatchMouseEvent', { ...mouse, x: mouse.x / this.zoom, y: mouse.y / this.zoom });
    } else if ('key' in input) {
      this.lastUserAct = Date.now();
      session.post('Input.dispatchKeyEvent', input.key);
    } else if ('composing' in input) {
      const { length } = input.composing;
      session.post('Input.imeSetComposition', { text: input.composing, selectionStart: length, selectionEnd: length });
    } else {
      session.post('Input.insertText', input);
    }
  }

  cursorAt(x: number, y: number): Promise<string | null> {
    return askPage(this.target.session, 'cursorAt', x / this.zoom, y / this.zoom);
  }

  selectedText(): Promise<string | null> {
    return askPage(this.target.session, 'selectedText');
  }

  /** The real window, not an emulated one: a capture of the whole page through the debugger would reset that. */
  private applySize(): Promise<unknown> {
    const { id, client } = this.target;
    // One at a time, as the browser works out each step from the size before it.
    this.resizing = this.resizing
      .then(async () => {
        this.windowId ??= (await client.browser.send('Browser.getWindowForTarget', { targetId: id })).windowId;
        const width = Math.round(this.size.width / this.zoom);
        const height = Math.round(this.size.height / this.zoom);
        await client.browser.send('Browser.setContentsSize', { windowId: this.windowId, width, height });
      })
      // The page has gone.
      .catch(() => undefined);
    return this.resizing;
  }

  private async fillFileInput(backendNodeId: number | undefined, mode: string): Promise<void> {
    this.lastUserAct = 0;
    const files = await this.chooseFiles(mode === 'selectMultiple');
    if (files.length > 0) this.target.session.post('DOM.setFileInputFiles', { backendNodeId, files });
  }
}
