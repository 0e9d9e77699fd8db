/*
 * Passes requests for one window on to the X connection, and to the browser's protocol for its
 * size. News comes back the other way: `watch` subscribes to the window's events, and sizes and
 * states go out through `report`. The wanted title and limits are kept here, because they have to
 * be written again after the browser overwrites them.
 */
import type { ProtocolSession } from '../chromium/protocol-client.ts';
import type { Unsubscribe } from '../shell.ts';
import { type FrameLook, type FrameState, type Size, WindowFrame } from './window-frame.ts';
import type { SizeLimits, X11Windows } from './x11-windows.ts';

export interface X11Handle {
  windows: X11Windows;
  id: number;
  /** The screen's pixels for one of the page's. */
  scale: number;
}

/** A window on an X display. The window manager draws its frame, so its size is that of its page. */
export class X11Frame extends WindowFrame {
  private title: string | null = null;
  /**
   * Already in the screen's pixels, unlike what `limitSize` is given.
   */
  private limits: SizeLimits | null = null;
  private stopWatching: Unsubscribe | undefined;

  constructor(
    browser: ProtocolSession,
    windowId: number,
    report: (change: Partial<FrameState>) => void,
    private readonly x11: X11Handle,
  ) {
    super(browser, windowId, report);
  }

  async watch(): Promise<void> {
    const { windows, id, scale } = this.x11;
    this.stopWatching = await windows.watch(id, {
      // At a scale of 1.5, an event of 1200 by 900 is reported as 800 by 600.
      resized: (width, height) => this.report({ width: Math.round(width / scale), height: Math.round(height / scale) }),
      // These calls fail only when the display is lost, and the browser ends with it.
      stateChanged: () => void this.readState().catch(() => undefined),
      // Our own writes raise this event too. It ends there, because `setTitle` and `limitSize`
      // write nothing when the values already match.
      hintsChanged: () => void this.writeHints().catch(() => undefined),
    });
    // Events tell only of changes, so the first state must be read. Reading after subscribing
    // leaves no gap in which a change goes unnoticed.
    await this.readState();
  }

  override async resize(size: Size): Promise<void> {
    await this.browser.send('Browser.setWindowBounds', { windowId: this.windowId, bounds: size });
  }

  override minimize(): Promise<void> {
    return this.x11.windows.minimize(this.x11.id);
  }

  override restore(): Promise<void> {
    return this.x11.windows.show(this.x11.id);
  }

  override setMaximized(maximized: boolean): Promise<void> {
    return this.x11.windows.setMaximized(this.x11.id, maximized);
  }

  override hide(): Promise<void> {
    return this.x11.windows.hide(this.x11.id);
  }

  override focus(): Promise<void> {
    return this.x11.windows.focus(this.x11.id);
  }

  override limitSize(limits: SizeLimits): Promise<void> {
    // At a scale of 1.5, a `minWidth` of 400 becomes 600. An omitted maximum stays omitted, which
    // means no limit.
    const scaled = Object.entries(limits).map(([name, length]) => [name, Math.round(length * this.x11.scale)]);
    this.limits = Object.fromEntries(scaled);
    return this.writeHints();
  }

  override keepTitle(title: string): Promise<void> {
    this.title = title;
    return this.writeHints();
  }

  override async decorate(look: FrameLook): Promise<void> {
    const { windows, id } = this.x11;
    if (look.frameless) await windows.removeFrame(id);
    if (look.alwaysOnTop) await windows.keepOnTop(id);
    // Only a parent of this class has an X id to attach to.
    if (look.parent instanceof X11Frame) await windows.attachTo(id, look.parent.x11.id);
  }

  override makeModal(): Promise<void> {
    return this.x11.windows.makeModal(this.x11.id);
  }

  override dispose(): void {
    this.stopWatching?.();
  }

  private async readState(): Promise<void> {
    const { windows, id } = this.x11;
    const [minimized, maximized, focused] = await Promise.all([
      windows.isMinimized(id),
      windows.isMaximized(id),
      windows.isFocused(id),
    ]);
    this.report({ minimized, maximized, focused });
  }

  /** The browser writes its own whenever the document's title changes or the window moves; ours then go over them. */
  private async writeHints(): Promise<void> {
    const { windows, id } = this.x11;
    // Null means that no title was asked for, so the browser's own stays.
    if (this.title !== null) await windows.setTitle(id, this.title);
    if (this.limits) await windows.limitSize(id, this.limits);
  }
}
