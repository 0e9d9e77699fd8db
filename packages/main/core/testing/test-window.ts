/*
 * Replaces a real window and its page by plain state in memory. Tests set or read the public
 * fields, and the query methods answer from them, while window calls without a field of their own
 * are recorded as text. Window and page each own an emitter: a test raises an event with `tell`,
 * and the subscribed listeners run before `tell` returns. Changing the state raises no event by
 * itself, except that `close` emits 'close'.
 */
import { EventEmitter } from 'node:events';
import type {
  AppPage,
  AppPageEvents,
  Preventable,
  ShellWindow,
  Unsubscribe,
  WindowEvents,
} from '@velmor/desktop-shell';

/** A window without a screen, for tests that only call it and read its state. */
export class TestWindow implements ShellWindow {
  readonly id = 1;
  readonly page = new TestPage();
  size = { width: 0, height: 0 };
  minimumSize = { width: 0, height: 0 };
  resizable = true;
  visible = true;
  focused = false;
  minimized = false;
  maximized = false;
  destroyed = false;
  /** What was done to the window that no other field shows. */
  readonly calls: string[] = [];
  private readonly events = new EventEmitter();

  on<Name extends keyof WindowEvents>(name: Name, listener: (event: WindowEvents[Name]) => void): Unsubscribe {
    this.events.on(name, listener);
    return () => this.events.off(name, listener);
  }

  /** Closes the window like a click on its close button, unless a listener prevents it. */
  close(): void {
    // Listeners run inside `emit`, so a `preventDefault` counts only if it is called before the
    // listener first awaits. No 'closed' event follows; code that waits for one needs `tell`.
    const event = preventable();
    this.events.emit('close', event);
    this.destroyed = !event.defaultPrevented;
  }

  tell<Name extends keyof WindowEvents>(name: Name, event: WindowEvents[Name]): void {
    this.events.emit(name, event);
  }

  /**
   * These read the field at the time of the call, so a test may assign the field directly.
   */
  isDestroyed = () => this.destroyed;
  isVisible = () => this.visible;
  isFocused = () => this.focused;
  isMinimized = () => this.minimized;
  isMaximized = () => this.maximized;
  getSize = () => this.size;

  minimize(): void {
    this.minimized = true;
  }
  maximize(): void {
    this.maximized = true;
  }
  unmaximize(): void {
    this.maximized = false;
  }
  restore(): void {
    this.minimized = false;
  }
  show(): void {
    this.visible = true;
  }
  hide(): void {
    this.visible = false;
  }
  focus(): void {
    this.focused = true;
  }
  setSize(width: number, height: number): void {
    // A new object, so a size that `getSize` returned earlier keeps its old numbers.
    this.size = { width, height };
  }
  setMinimumSize(width: number, height: number): void {
    this.minimumSize = { width, height };
  }
  setResizable(resizable: boolean): void {
    this.resizable = resizable;
  }
  center(): void {
    this.calls.push('center');
  }
  setTitle(title: string): void {
    this.calls.push(`setTitle ${title}`);
  }
  toggleFullScreen(): void {
    this.calls.push('toggleFullScreen');
  }
  flash(on: boolean): void {
    this.calls.push(`flash ${on}`);
  }
  placeView(): void {
    this.calls.push('placeView');
  }
  removeView(): void {
    this.calls.push('removeView');
  }
}

class TestPage implements AppPage {
  url = 'app-page';
  destroyed = false;
  loading = false;
  zoom = 1;
  reloads = 0;
  /**
   * Oldest first. The data is kept by reference, so a later change to the same object shows here.
   */
  readonly sent: { channel: string; data: unknown }[] = [];
  private readonly events = new EventEmitter();

  on<Name extends keyof AppPageEvents>(name: Name, listener: (event: AppPageEvents[Name]) => void): Unsubscribe {
    this.events.on(name, listener);
    return () => this.events.off(name, listener);
  }

  tell<Name extends keyof AppPageEvents>(name: Name, event: AppPageEvents[Name]): void {
    this.events.emit(name, event);
  }

  isDestroyed = () => this.destroyed;
  isLoading = () => this.loading;
  /**
   * Depends on `loading` alone; setting `destroyed` does not change the answer.
   */
  isLive = () => !this.loading;
  getZoomFactor = () => this.zoom;

  async loadDocument(): Promise<void> {
    // Counted together with `reload`, so `reloads` is the sum of both.
    this.reloads += 1;
  }
  async reload(): Promise<void> {
    this.reloads += 1;
  }
  toggleDeveloperTools(): void {}
  setZoomFactor(factor: number): void {
    this.zoom = factor;
  }
  send(channel: string, data: unknown): void {
    this.sent.push({ channel, data });
  }
}

export function preventable(): Preventable {
  let defaultPrevented = false;
  return {
    // Must be a getter: a plain property would keep the `false` of the moment when the object was
    // built.
    get defaultPrevented() {
      return defaultPrevented;
    },
    preventDefault: () => {
      defaultPrevented = true;
    },
  };
}
