import { setTimeout as pause } from 'node:timers/promises';
import type { AppBrowser } from '../chromium/app-browser.ts';
import type { PageTarget } from '../chromium/page-target.ts';
import type { Rectangle } from '../shell.ts';
import { type FrameState, type Position, type Size, WindowFrame } from './window-frame.ts';
import { X11Frame } from './x11-frame.ts';
import type { X11Windows } from './x11-windows.ts';

/** What the browser calls a window without tabs and address bar. */
const BARE_WINDOW_ROLE = 'pop-up';
const FIND_TIMEOUT_MS = 5000;
const FIND_INTERVAL_MS = 10;

interface Opening {
  bounds: Size & Partial<Position>;
  /** Called as early as possible, so that the page loads while its window is still searched on the display. */
  onPage(page: PageTarget): void;
  onChange(change: Partial<FrameState>): void;
}

/** Gets new windows from the browser, and finds each again on the display. */
export class WindowOpener {
  /** A program numbers its windows on the display upwards. */
  private lastFoundId = 0;
  private queue: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly browser: AppBrowser,
    private readonly x11: X11Windows | null,
  ) {}

  /** Opens one window at a time, because a new page or window cannot be matched to its request. */
  open(opening: Opening): Promise<WindowFrame> {
    const frame = this.queue.then(() => this.openNow(opening));
    this.queue = frame.catch(() => undefined);
    return frame;
  }

  /** The work area of the display that holds a point, else of the first. */
  async workAreaAt({ x, y }: Position): Promise<Rectangle | undefined> {
    await this.browser.readDisplays();
    const areas = this.browser.displays.map(({ workArea }) => workArea);
    const holds = (area: Rectangle) =>
      x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height;
    return areas.find(holds) ?? areas[0];
  }

  private async openNow({ bounds: { x, y, ...size }, onPage, onChange }: Opening): Promise<WindowFrame> {
    const { session, displays } = this.browser;
    const page = await this.browser.openWindow();
    const found = session.send('Browser.getWindowForTarget', { targetId: page.id });
    onPage(page);
    const { windowId } = await found;
    await session.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, ...size } });

    const id = await this.findNewWindow();
    if (this.x11 && id !== undefined) {
      const frame = new X11Frame(session, windowId, onChange, {
        windows: this.x11,
        id,
        scale: displays[0]?.scale ?? 1,
      });
      await frame.watch();
      return frame;
    }
    const frame = new WindowFrame(session, windowId, onChange);
    await frame.resize(size);
    return frame;
  }

  private async findNewWindow(): Promise<number | undefined> {
    const deadline = Date.now() + FIND_TIMEOUT_MS;
    while (this.x11 && Date.now() < deadline) {
      const windows = await this.x11.ofProcess(this.browser.chromium.process.pid ?? 0);
      const newest = windows.findLast(({ role }) => role === BARE_WINDOW_ROLE);
      if (newest && newest.id > this.lastFoundId) {
        this.lastFoundId = newest.id;
        return newest.id;
      }
      await pause(FIND_INTERVAL_MS);
    }
    return undefined;
  }
}

export function centredIn(area: Rectangle, { width, height }: Size): Position {
  return {
    x: area.x + Math.round((area.width - width) / 2),
    // Never so high that its title bar is outside the screen.
    y: area.y + Math.max(0, Math.round((area.height - height) / 2)),
  };
}
