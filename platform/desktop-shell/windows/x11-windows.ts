import type { XClient, XEvent } from 'x11';
import type { Unsubscribe } from '../shell.ts';
import { EVENTS, X11Connection } from '../system/x11-connection.ts';

interface X11Window {
  id: number;
  title: string;
  /** The window's role, as its program sets it. */
  role: string;
  /** False while the window is taken off the screen by `hide`. */
  mapped: boolean;
}

export interface X11WindowWatcher {
  /** The size is in the screen's own pixels. */
  resized(width: number, height: number): void;
  /** It may have been minimised, maximised or restored, or have got or lost the keyboard. */
  stateChanged(): void;
  /** The window's title or size limits were changed. */
  hintsChanged(): void;
}

export interface SizeLimits {
  minWidth: number;
  minHeight: number;
  maxWidth?: number;
  maxHeight?: number;
}

/** Marks the request as the user's own choice, so that the window manager does not refuse it. */
const FROM_USER = 2;
const TO_MANAGER = EVENTS.substructureNotify | EVENTS.substructureRedirect;
const ICONIC_STATE = 3;
const REVERT_TO_PARENT = 2;
const MINIMUM_SIZE = 1 << 4;
const MAXIMUM_SIZE = 1 << 5;
const SIZE_HINT_FIELDS = 18;
const UNLIMITED_PX = 0x7fff;
const DECORATIONS = 1 << 1;
const MAXIMIZED_STATES = ['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ'] as const;

/**
 * Controls the browser's windows where only the window system can. Requests for a closed window are ignored, because
 * the browser may close it at any time.
 */
export class X11Windows {
  private constructor(private readonly display: X11Connection) {}

  /** Null without an X display: windows can then only be steered by the browser's own means. */
  static async open(display = process.env.DISPLAY): Promise<X11Windows | null> {
    const connection = await X11Connection.open(display);
    return connection && new X11Windows(connection);
  }

  close(): void {
    this.display.close();
  }

  /** Without one there are no frames, and windows can be neither minimised nor maximised. */
  async hasWindowManager(): Promise<boolean> {
    const [owner] = await this.display.numbers(this.display.root, '_NET_SUPPORTING_WM_CHECK');
    if (!owner) return false;
    // A window manager that ended may leave its mark on the root, but not the window that the mark names.
    const [self] = await this.display.numbers(owner, '_NET_SUPPORTING_WM_CHECK');
    return self === owner;
  }

  /** The main windows of a process, hidden ones included; its menus and tool tips are none. */
  async ofProcess(processId: number): Promise<X11Window[]> {
    const found = await this.search(this.display.root, processId, 0);
    return found.sort((a, b) => a.id - b.id);
  }

  async watch(window: number, watcher: X11WindowWatcher): Promise<Unsubscribe> {
    const [title, limits, ...states] = await Promise.all(
      ['_NET_WM_NAME', 'WM_NORMAL_HINTS', 'WM_STATE', '_NET_WM_STATE'].map((name) => this.display.atom(name)),
    );
    const hear = ({ name, wid, atom, width = 0, height = 0 }: XEvent) => {
      if (wid !== window) return;
      if (name === 'ConfigureNotify') watcher.resized(width, height);
      else if (name === 'PropertyNotify' && (atom === title || atom === limits)) watcher.hintsChanged();
      else if (name === 'PropertyNotify' && states.includes(atom ?? 0)) watcher.stateChanged();
      else if (name === 'FocusIn' || name === 'FocusOut') watcher.stateChanged();
    };
    this.display.client.on('event', hear);
    const eventMask = EVENTS.structureNotify | EVENTS.propertyChange | EVENTS.focusChange;
    await this.tell((client, done) => client.ChangeWindowAttributes(window, { eventMask }, done));
    return () => this.display.client.off('event', hear);
  }

  async isFocused(window: number): Promise<boolean> {
    const { focus } = await this.display.ask<{ focus: number }>((client, done) => client.GetInputFocus(done));
    return focus === window;
  }

  /** Writes nothing when the window has that title already. */
  async setTitle(window: number, title: string): Promise<void> {
    if ((await this.text(window, '_NET_WM_NAME')) === title) return;
    const type = await this.display.atom('UTF8_STRING');
    for (const name of await Promise.all([this.display.atom('WM_NAME'), this.display.atom('_NET_WM_NAME')])) {
      await this.tell((client, done) => client.ChangeProperty(0, window, name, type, 8, Buffer.from(title), done));
    }
  }

  show(window: number): Promise<void> {
    return this.tell((client, done) => client.MapWindow(window, done));
  }

  /** The page of the window keeps running. */
  async hide(window: number): Promise<void> {
    await this.tell((client, done) => client.UnmapWindow(window, done));
    // A window manager takes an unmapped window for a minimised one until it gets this message.
    const { root } = this.display;
    const event = { name: 'UnmapNotify', event: root, wid: window, fromConfigure: 0 };
    await this.tell((client, done) => client.SendEvent(root, 0, TO_MANAGER, event, done));
  }

  minimize(window: number): Promise<void> {
    return this.request(window, 'WM_CHANGE_STATE', [ICONIC_STATE]);
  }

  async isMinimized(window: number): Promise<boolean> {
    const [state] = await this.display.numbers(window, 'WM_STATE');
    return state === ICONIC_STATE;
  }

  setMaximized(window: number, maximized: boolean): Promise<void> {
    return this.changeState(window, maximized, ...MAXIMIZED_STATES);
  }

  async isMaximized(window: number): Promise<boolean> {
    const wanted = await Promise.all(MAXIMIZED_STATES.map((name) => this.display.atom(name)));
    const states = await this.display.numbers(window, '_NET_WM_STATE');
    return wanted.every((state) => states.includes(state));
  }

  keepOnTop(window: number): Promise<void> {
    return this.changeState(window, true, '_NET_WM_STATE_ABOVE');
  }

  /** Puts the window before all others and gives it the keyboard. */
  async focus(window: number): Promise<void> {
    if (await this.hasWindowManager()) {
      await this.request(window, '_NET_ACTIVE_WINDOW', [FROM_USER]);
      return;
    }
    await this.tell((client, done) => client.RaiseWindow(window, done));
    await this.tell((client, done) => client.SetInputFocus(window, REVERT_TO_PARENT, done));
  }

  /** Keeps `window` before `parent`, as a dialog of it. */
  attachTo(window: number, parent: number): Promise<void> {
    return this.setNumbers(window, 'WM_TRANSIENT_FOR', 'WINDOW', [parent]);
  }

  /** The window to which this one is attached can't get the keyboard meanwhile. */
  makeModal(window: number): Promise<void> {
    return this.changeState(window, true, '_NET_WM_STATE_MODAL');
  }

  removeFrame(window: number): Promise<void> {
    return this.setNumbers(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [DECORATIONS, 0, 0, 0, 0]);
  }

  /** Limits what the user can drag the window to; the same least and greatest size make it fixed. */
  async limitSize(window: number, limits: SizeLimits): Promise<void> {
    const known = await this.display.numbers(window, 'WM_NORMAL_HINTS');
    const hints = Array.from({ length: SIZE_HINT_FIELDS }, (_, index) => known[index] ?? 0);
    const hasMaximum = limits.maxWidth !== undefined || limits.maxHeight !== undefined;
    hints[0] = ((hints[0] ?? 0) & ~MAXIMUM_SIZE) | MINIMUM_SIZE | (hasMaximum ? MAXIMUM_SIZE : 0);
    hints[5] = limits.minWidth;
    hints[6] = limits.minHeight;
    hints[7] = limits.maxWidth ?? UNLIMITED_PX;
    hints[8] = limits.maxHeight ?? UNLIMITED_PX;
    if (hints.every((hint, index) => hint === known[index])) return;
    await this.setNumbers(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints);
  }

  /** Window managers put a window into a frame of theirs, so the search goes a few levels down. */
  private async search(parent: number, processId: number, depth: number): Promise<X11Window[]> {
    const deepest = 3;
    const tree = await this.display
      .ask<{ children: number[] }>((client, done) => client.QueryTree(parent, done))
      .catch(() => ({ children: [] }));
    const found = await Promise.all(
      tree.children.map(async (id) => {
        const window = await this.describe(id, processId).catch(() => null);
        if (window) return [window];
        return depth < deepest ? this.search(id, processId, depth + 1) : [];
      }),
    );
    return found.flat();
  }

  private async describe(id: number, processId: number): Promise<X11Window | null> {
    const [owner] = await this.display.numbers(id, '_NET_WM_PID');
    if (owner !== processId) return null;
    const attributes = await this.display.ask<{ mapState: number; overrideRedirect: number }>((client, done) =>
      client.GetWindowAttributes(id, done),
    );
    if (attributes.overrideRedirect) return null;
    const [title, role] = await Promise.all([this.text(id, '_NET_WM_NAME'), this.text(id, 'WM_WINDOW_ROLE')]);
    return { id, title, role, mapped: attributes.mapState !== 0 };
  }

  private async text(window: number, name: string): Promise<string> {
    const property = await this.display.property(window, name).catch(() => null);
    return property?.data.toString() ?? '';
  }

  /** The window manager changes the state of a window on the screen; of a hidden one, the property is ours to write. */
  private async changeState(window: number, on: boolean, ...names: [string, string?]): Promise<void> {
    const states = await Promise.all(names.filter((name) => name !== undefined).map((name) => this.display.atom(name)));
    const [managed] = await this.display.numbers(window, 'WM_STATE');
    if (managed) {
      await this.request(window, '_NET_WM_STATE', [on ? 1 : 0, states[0] ?? 0, states[1] ?? 0, FROM_USER]);
      return;
    }
    const others = (await this.display.numbers(window, '_NET_WM_STATE')).filter((state) => !states.includes(state));
    await this.setNumbers(window, '_NET_WM_STATE', 'ATOM', on ? [...others, ...states] : others);
  }

  private async setNumbers(window: number, name: string, type: string, values: number[]): Promise<void> {
    const [nameAtom, typeAtom] = await Promise.all([this.display.atom(name), this.display.atom(type)]);
    await this.tell((client, done) => client.ChangeProperty(0, window, nameAtom, typeAtom, 32, values, done));
  }

  /** Asks the window manager for something. */
  private async request(window: number, message: string, data: number[]): Promise<void> {
    const type = await this.display.atom(message);
    await this.tell((client, done) =>
      client.SendClientMessage(this.display.root, window, type, 32, data, TO_MANAGER, done),
    );
  }

  private async tell(call: (client: XClient, done: (error: unknown) => true) => void): Promise<void> {
    await this.display.ask<void>(call).catch(() => undefined);
  }
}
