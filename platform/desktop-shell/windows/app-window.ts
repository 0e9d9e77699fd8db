import { Emitter, PreventableEvent } from '../emitter.ts';
import { reportFailure } from '../report-failure.ts';
import type { PageView, Rectangle, ShellWindow, WindowEvents, WindowOptions } from '../shell.ts';
import type { FrameState, Position, Size, WindowFrame } from './window-frame.ts';
import { centredIn, type WindowOpener } from './window-opener.ts';
import type { WindowPage } from './window-page.ts';

/** Places views over a window's page. */
interface ViewLayer {
  place(view: PageView, at: Rectangle): void;
  remove(view: PageView): void;
}

/**
 * The window object of the host, which can use it at once. Its calls are queued here, and run in order as soon as the
 * browser has created the window.
 */
export class AppWindow extends Emitter<WindowEvents> implements ShellWindow {
  views: ViewLayer | null = null;
  private readonly state: FrameState;
  private readonly frame: Promise<WindowFrame>;
  private steps: Promise<unknown>;
  private minimumSize: Size;
  private resizable: boolean;
  private visible = true;
  private destroyed = false;

  constructor(
    readonly id: number,
    readonly page: WindowPage,
    private readonly opener: WindowOpener,
    options: WindowOptions,
    parent?: AppWindow,
  ) {
    super();
    const { width, height, minWidth = 1, minHeight = 1, resizable = true, position } = options;
    this.state = { width, height, minimized: false, maximized: false, focused: false };
    this.minimumSize = { width: minWidth, height: minHeight };
    this.resizable = resizable;

    page.fit({ width, height });
    page.on('destroyed', () => this.destroy());
    page.onCloseAttempt = () => this.close();
    page.link.serve({ moveWindow: (to) => this.move(to) });
    this.frame = opener.open({
      bounds: { width, height, ...position },
      onPage: (target) => page.connect(target),
      onChange: (change) => this.update(change),
    });
    this.steps = this.frame.catch((error: unknown) => this.failToOpen(error));

    const look = { frameless: options.frame === 'none', alwaysOnTop: options.alwaysOnTop ?? false };
    this.steer(async (frame) => frame.decorate({ ...look, parent: await parent?.frame }));
    if (!options.titleFollowsPage) this.setTitle(options.title);
    this.applyLimits();
    this.steer(async () => this.visible && this.emit('shown'));
    this.focus();
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isVisible(): boolean {
    return this.visible && !this.destroyed;
  }

  isFocused(): boolean {
    return this.state.focused && this.isVisible() && !this.state.minimized;
  }

  isMinimized(): boolean {
    return this.state.minimized;
  }

  isMaximized(): boolean {
    return this.state.maximized;
  }

  minimize(): void {
    if (this.visible) this.steer((frame) => frame.minimize());
  }

  maximize(): void {
    this.steer((frame) => frame.setMaximized(true));
  }

  unmaximize(): void {
    this.steer((frame) => frame.setMaximized(false));
  }

  restore(): void {
    if (this.visible) this.steer((frame) => frame.restore());
    else this.show();
  }

  show(): void {
    if (this.visible || this.destroyed) return;
    this.visible = true;
    this.steer((frame) => frame.show());
    this.steer(async () => this.page.focus());
    this.emit('shown');
  }

  hide(): void {
    this.visible = false;
    this.loseFocus();
    this.steer((frame) => frame.hide());
  }

  focus(): void {
    if (!this.visible) return;
    this.steer((frame) => frame.focus());
    this.steer(async () => this.page.focus());
  }

  close(): void {
    if (this.destroyed) return;
    const attempt = new PreventableEvent();
    this.emit('close', attempt);
    if (!attempt.defaultPrevented) this.destroy();
  }

  getSize(): Size {
    return { width: this.state.width, height: this.state.height };
  }

  setSize(width: number, height: number): void {
    const size = { width: Math.max(width, this.minimumSize.width), height: Math.max(height, this.minimumSize.height) };
    this.update(size);
    this.applyLimits();
    this.steer((frame) => frame.resize(size));
  }

  setMinimumSize(width: number, height: number): void {
    this.minimumSize = { width, height };
    if (this.state.width < width || this.state.height < height) this.setSize(this.state.width, this.state.height);
    else this.applyLimits();
  }

  setResizable(resizable: boolean): void {
    this.resizable = resizable;
    this.applyLimits();
  }

  center(): void {
    const size = this.getSize();
    this.steer(async (frame) => {
      const area = await this.opener.workAreaAt(await frame.position());
      if (area) await frame.move(centredIn(area, size));
    });
  }

  setTitle(title: string): void {
    this.steer((frame) => frame.keepTitle(title));
  }

  toggleFullScreen(): void {
    this.steer((frame) => frame.toggleFullScreen());
  }

  /** The browser gives no way to the task bar of Windows. */
  flash(): void {}

  placeView(view: PageView, at: Rectangle): void {
    this.views?.place(view, at);
  }

  removeView(view: PageView): void {
    this.views?.remove(view);
  }

  makeModal(): void {
    this.steer((frame) => frame.makeModal());
  }

  /** The position of the window on the screen. */
  async bounds(): Promise<Rectangle> {
    return { ...(await (await this.frame).position()), ...this.getSize() };
  }

  move(position: Position): void {
    if (!this.state.maximized) this.steer((frame) => frame.move(position));
  }

  /** For window systems that do not report this. */
  loseFocus(): void {
    this.state.focused = false;
  }

  /** Closes the window without a question. */
  destroy(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.page.close();
    this.frame.then((frame) => frame.dispose()).catch(() => undefined);
    this.emit('closed');
  }

  private applyLimits(): void {
    const { width, height } = this.resizable ? this.minimumSize : this.state;
    const limits = {
      minWidth: width,
      minHeight: height,
      ...(!this.resizable && { maxWidth: width, maxHeight: height }),
    };
    this.steer((frame) => frame.limitSize(limits));
  }

  private steer(step: (frame: WindowFrame) => Promise<unknown>): void {
    this.steps = this.steps
      .then(async () => this.destroyed || step(await this.frame))
      .catch((error: unknown) => {
        // The user may close the window at any time, and one that is maximised refuses new bounds.
        if (!this.destroyed && !this.state.maximized) reportFailure('A window could not be changed', error);
      });
  }

  private update(change: Partial<FrameState>): void {
    if (this.destroyed) return;
    const before = { ...this.state };
    const now = Object.assign(this.state, change);
    if (now.width !== before.width || now.height !== before.height) this.page.fit(this.getSize());
    if (now.minimized !== before.minimized) this.emit(now.minimized ? 'minimized' : 'restored');
    if (now.maximized !== before.maximized) this.emit(now.maximized ? 'maximized' : 'unmaximized');
    if (now.focused && !before.focused) this.emit('focused');
  }

  private failToOpen(error: unknown): void {
    if (this.destroyed) return;
    reportFailure('A window could not be opened', error);
    this.destroy();
  }
}
