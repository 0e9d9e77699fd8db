import type { ProtocolSession } from '../chromium/protocol-client.ts';
import type { SizeLimits } from './x11-windows.ts';

export interface Size {
  width: number;
  height: number;
}

export interface Position {
  x: number;
  y: number;
}

/** The state of a window that can change without the host. */
export interface FrameState extends Size {
  minimized: boolean;
  maximized: boolean;
  focused: boolean;
}

export interface FrameLook {
  frameless: boolean;
  alwaysOnTop: boolean;
  /** The window that this one is a dialog of. */
  parent?: WindowFrame;
}

/** The window around a page, steered by the browser's own means. They are all there is without an X display. */
export class WindowFrame {
  constructor(
    protected readonly browser: ProtocolSession,
    protected readonly windowId: number,
    protected readonly report: (change: Partial<FrameState>) => void,
  ) {}

  /** The size of the page, without whatever the browser draws around it. */
  async resize(size: Size): Promise<void> {
    await this.browser.send('Browser.setContentsSize', { windowId: this.windowId, ...size });
  }

  async move({ x, y }: Position): Promise<void> {
    await this.browser.send('Browser.setWindowBounds', { windowId: this.windowId, bounds: { left: x, top: y } });
  }

  async position(): Promise<Position> {
    const { left = 0, top = 0 } = await this.bounds();
    return { x: left, y: top };
  }

  minimize(): Promise<void> {
    return this.setState('minimized');
  }

  restore(): Promise<void> {
    return this.setState('normal');
  }

  setMaximized(maximized: boolean): Promise<void> {
    return this.setState(maximized ? 'maximized' : 'normal');
  }

  async toggleFullScreen(): Promise<void> {
    const { windowState } = await this.bounds();
    const bounds = { windowState: windowState === 'fullscreen' ? 'normal' : 'fullscreen' } as const;
    await this.browser.send('Browser.setWindowBounds', { windowId: this.windowId, bounds });
  }

  /** The browser cannot take a window off the screen; minimising comes nearest. */
  hide(): Promise<void> {
    return this.minimize();
  }

  show(): Promise<void> {
    return this.restore();
  }

  async focus(): Promise<void> {
    this.report({ focused: true });
  }

  // These functions need a window system.
  async limitSize(_limits: SizeLimits): Promise<void> {}
  async keepTitle(_title: string): Promise<void> {}
  async decorate(_look: FrameLook): Promise<void> {}
  async makeModal(): Promise<void> {}
  dispose(): void {}

  private async setState(windowState: 'normal' | 'minimized' | 'maximized'): Promise<void> {
    await this.browser.send('Browser.setWindowBounds', { windowId: this.windowId, bounds: { windowState } });
    this.report({ minimized: windowState === 'minimized', maximized: windowState === 'maximized' });
  }

  private async bounds() {
    return (await this.browser.send('Browser.getWindowBounds', { windowId: this.windowId })).bounds;
  }
}
