/**
 * The interface of the desktop shell for the host. It names no browser, window system or protocol, so that another
 * implementation can replace this one.
 */

import type { UpdateClient, UpdateClientOptions } from './update-contract.ts';

/** Ends a subscription. Calling it again does nothing. */
export type Unsubscribe = () => void;

/** Calls its listeners in the order in which they were added. */
export interface EventSource<Events> {
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Unsubscribe;
}

/** An event whose default action a listener can prevent while it is called. */
export interface Preventable {
  readonly defaultPrevented: boolean;
  preventDefault(): void;
}

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

// ---------------------------------------------------------------------------------------------------------- program

export interface ShellOptions {
  name: string;
  version: string;
  /** Holds "dist/index.html", the one document of all app windows, and "assets". */
  appFolder: string;
  /** For development: a server that delivers the pages in place of the folder "dist". */
  pagesUrl?: string;
  /**
   * The source of a function that runs in every app page, at every load, before the page's own scripts. It gets a
   * `PagePort` and whatever `bridgeSettings` holds, and is the only thing that puts host objects into the page.
   */
  bridge: string;
  bridgeSettings: Record<string, string>;
  /** The channels on which pages may send; everything else that a page sends is dropped. */
  channelsFromPages: readonly string[];
  /** Replaces the folder that the system gives the program for the user's data. */
  userDataFolder?: string;
}

export interface ShellEvents {
  /**
   * The program was started again, with the command line `argv`. The new process ends in favour of this one. If this is
   * prevented, it waits for the end of this one and takes its place.
   */
  'second-instance': Preventable & { argv: string[] };
  'open-url': Preventable & { url: string };
  /** The program is asked to quit. If this is prevented, it continues. */
  'quit-requested': Preventable;
  'about-to-quit': { defaultPrevented: boolean };
  quit: { exitCode: number };
  'all-windows-closed': undefined;
  activated: undefined;
  'child-process-gone': { type?: string; reason?: string; exitCode?: number; serviceName?: string; name?: string };
  'graphics-info-updated': undefined;
  suspend: undefined;
  resume: undefined;
  'screen-unlocked': undefined;
}

export interface DesktopShell extends EventSource<ShellEvents> {
  readonly name: string;
  readonly version: string;
  readonly versions: { readonly shell: string; readonly scriptRuntime: string; readonly webEngine: string };
  readonly locale: string;
  /** False while the program runs from its sources. */
  readonly packaged: boolean;
  /** An app store distributes and updates this build. */
  readonly storeBuild: boolean;
  readonly paths: {
    readonly app: string;
    readonly userData: string;
    /** The per-user folder of all applications. `userData` is inside it. */
    readonly applicationData: string;
    readonly home: string;
    readonly temporary: string;
    readonly downloads: string;
    readonly executable: string;
  };

  /** True for the first process on this user-data folder; any other hands its command line over and gets false. */
  requestSingleInstanceLock(): Promise<boolean>;
  /** Starts what windows need, in the process that holds the lock. Everything below "program" works only after it. */
  start(): Promise<void>;
  isReady(): boolean;
  /**
   * Shows why the program cannot start, also before `start` and without access to the user's data. Resolves when the user
   * has closed the message, and rejects or resolves at once where none can be shown.
   */
  showStartFailure(title: string, text: string): Promise<void>;
  quit(): void;
  /** Ends the process at once, without a further event. */
  exit(code: number): never;
  /** At its end, the program then deletes what the browser has stored for windows and views. */
  deleteBrowserDataAtExit(): void;
  graphicsFeatureStatus(): Record<string, string>;
  /** Called once. The client's code is read only now. */
  loadUpdateClient(options: UpdateClientOptions): Promise<UpdateClient>;

  readonly windows: WindowSystem;
  readonly pages: PageChannel;
  readonly views: PageViews;
  readonly dialogs: Dialogs;
  readonly system: SystemServices;
}

// ---------------------------------------------------------------------------------------------------------- windows

export interface WindowOptions {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  resizable?: boolean;
  /** Where the window's left upper corner goes; without it the shell chooses. */
  position?: { x: number; y: number };
  title: string;
  /** Whether the page's own title replaces `title`. */
  titleFollowsPage?: boolean;
  frame?: 'system' | 'hidden-title-bar' | 'none';
  /** Where macOS puts its window buttons when the title bar is hidden. */
  windowButtons?: { x: number; y: number };
  transparent?: boolean;
  alwaysOnTop?: boolean;
  background?: string;
  /** The location hash of the page document, without "#". */
  hash?: string;
  /** Whether the page may contain its own page views. */
  embeddedViews?: boolean;
}

export interface WindowEvents {
  /** The window is about to close. If this is prevented, it stays open. */
  close: Preventable;
  closed: undefined;
  shown: undefined;
  minimized: undefined;
  restored: undefined;
  maximized: undefined;
  unmaximized: undefined;
  focused: undefined;
}

export interface ShellWindow extends EventSource<WindowEvents> {
  readonly id: number;
  readonly page: AppPage;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  minimize(): void;
  maximize(): void;
  unmaximize(): void;
  restore(): void;
  show(): void;
  hide(): void;
  focus(): void;
  /** Asks the window to close, which a "close" listener can prevent. */
  close(): void;
  getSize(): { width: number; height: number };
  setSize(width: number, height: number): void;
  setMinimumSize(width: number, height: number): void;
  setResizable(resizable: boolean): void;
  center(): void;
  setTitle(title: string): void;
  toggleFullScreen(): void;
  /** Windows only: highlights the window in the task bar until it is switched off. */
  flash(on: boolean): void;
  /** Puts a view over the page at a rectangle in the page's coordinates; again to move it. */
  placeView(view: PageView, at: Rectangle): void;
  removeView(view: PageView): void;
}

/** A key that is pressed with Control or Command, on its way to the page; held back, the page never sees it. */
export interface KeyInput extends Preventable {
  type: 'keyDown' | 'rawKeyDown' | 'char';
  key: string;
  control: boolean;
  /** Command on macOS. */
  meta: boolean;
  alt: boolean;
  shift: boolean;
}

export interface AppPageEvents {
  'navigation-started': { url: string };
  /** The document has arrived; its scripts and pictures are still being loaded. */
  'document-received': { url: string };
  'load-finished': { url: string };
  'load-failed': { code: number; description: string; url: string };
  unresponsive: { url: string };
  responsive: { url: string };
  'process-gone': { reason: string; exitCode: number; url: string };
  destroyed: undefined;
  'key-input': KeyInput;
}

/** The page of an app window. */
export interface AppPage extends EventSource<AppPageEvents> {
  readonly url: string;
  isDestroyed(): boolean;
  isLoading(): boolean;
  /** Whether a message sent now reaches the page's scripts. */
  isLive(): boolean;
  /** Loads the page document again, from its beginning. */
  loadDocument(): Promise<void>;
  reload(): Promise<void>;
  toggleDeveloperTools(): void;
  getZoomFactor(): number;
  /** A navigation may forget it. */
  setZoomFactor(factor: number): void;
  /** Does nothing when the page is gone. */
  send(channel: string, data: unknown): void;
}

export interface Display {
  id: number;
  workArea: Rectangle;
}

export interface WindowSystem {
  /** Returns at once. The window appears and loads its page later. */
  open(options: WindowOptions): ShellWindow;
  all(): ShellWindow[];
  focused(): ShellWindow | null;
  displays(): Display[];
  setApplicationMenu(menus: MenuEntry[]): void;
  /** Windows only. */
  createTray(tray: { icon: string; tooltip: string; menu: MenuEntry[]; onClick: () => void }): void;
  setThemeSource(theme: 'system' | 'light' | 'dark'): void;
}

export type MenuRole =
  | 'hide'
  | 'hideOthers'
  | 'showAll'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'delete'
  | 'selectAll'
  | 'toggleFullScreen'
  | 'minimize'
  | 'zoomWindow';

export type MenuEntry =
  | { separator: true }
  | { label: string; submenu: MenuEntry[] }
  | {
      label: string;
      /** "CmdOrCtrl+Q": Command on macOS, Control elsewhere. */
      shortcut?: string;
      /** False shows the shortcut without claiming the keys. */
      claimsShortcut?: boolean;
      /** Leaves the keys to the page while one of its embedded views has the keyboard, or is shown at all. */
      yieldsToViews?: 'focused' | 'shown';
      action: MenuRole | (() => void);
    };

// ----------------------------------------------------------------------------------------------------- page channel

export interface PageMessage {
  channel: string;
  data: unknown;
  page: AppPage;
  window: ShellWindow;
}

export interface LocalRequest {
  method: string;
  /** The part after "app://" up to the first slash. */
  host: string;
  path: string;
  query: URLSearchParams;
  body: string;
}

export interface LocalResponse {
  status: number;
  headers: Record<string, string>;
  body: string;
}

/** How the pages of the app windows, and no others, reach the host. */
export interface PageChannel {
  /** Messages of one page arrive in the order in which it sent them. */
  onMessage(channel: string, listener: (message: PageMessage) => void): Unsubscribe;
  /** The one handler of the requests on a channel. What it returns, or the message of what it throws, goes back. */
  handleRequests(channel: string, handler: (data: unknown) => Promise<unknown>): void;
  /** Answers what pages fetch from `app://`. */
  serveApp(handler: (request: LocalRequest) => Promise<LocalResponse>): void;
  /** Returns the file of an `appfile://` address. If it throws, the page gets the error of a missing file. */
  serveFiles(resolve: (url: string) => string): void;
}

// ------------------------------------------------------------------------------------------------------- page views

export interface PageViewEvents {
  /** The page is about to load another document, for any reason, including redirects. If this is prevented, it stays. */
  'will-navigate': Preventable & { url: string };
  /**
   * A link, a form or a script of the page leads away, or a step back or forward, and the page asks its user whether to
   * leave. It waits, with all that it would send, until `answer` is called. Nobody is asked about what the host loads.
   * `signal` aborts when the page no longer waits, also because it has gone.
   */
  'leave-asked': { answer(leave: boolean): void; signal: AbortSignal };
  /**
   * The page asks its user by `confirm()`, or by `prompt()` with a text to begin with. It waits until `answer` is called:
   * null is "Cancel", and a text the user's answer to `prompt()`. `signal` as above. `url` is the address of the document
   * that asks, which may be in a frame of another site. `isAwaited` tells whether the user has just pressed something in the
   * page and has not gone elsewhere since, where a box would get what they type.
   */
  'question-asked': {
    url: string;
    text: string;
    input: string | null;
    isAwaited: boolean;
    answer(input: string | null): void;
    signal: AbortSignal;
  };
  /**
   * The page or one of its frames is about to read a local file: as a frame, an image, a script or in any other way
   * than the page's own navigation. Held back, that one request fails.
   */
  'will-load-file': Preventable & { url: string };
  /** For the page itself, not for its frames. */
  'did-fail-load': { code: number; description: string; url: string };
  'render-process-gone': { reason: string; exitCode: number };
  'did-navigate': { url: string };
  'did-navigate-in-page': { url: string };
  'did-start-loading': undefined;
  /** Also comes when a frame of the page has changed the history. */
  'did-stop-loading': undefined;
  'page-title-set': { title: string };
  'dom-ready': undefined;
  /**
   * The page has asked for a new window after somebody has used it, and the browser allows it. A view never gets one. Unless
   * this is prevented, the page goes to the address itself.
   */
  'new-window': Preventable & WindowRequest;
  /**
   * A script of the page offers a file that it has made. Unless this is prevented, the file is saved in the user's
   * download folder. `byUser` tells that the user can have asked for it: they have pressed a key or a button in this
   * document within the last minute, and only a few files were saved since.
   */
  'will-save-file': Preventable & { url: string; byUser: boolean };
  'file-saved': { path: string };
  /** The page has begun any other download, or its file could not be saved. */
  'download-refused': { url: string };
  /** After a click of the user, the page wanted to print. A view has no printer. */
  'print-refused': undefined;
  /** The page has told this to its user, who is using it, in a box that a view doesn't show. */
  alerted: { text: string };
  destroyed: undefined;
}

export interface WindowRequest {
  url: string;
  /** By which the page can use the same window again, or "". */
  name: string;
  /**
   * The page should not be replaced: its user has typed into it, or has gone on while the window was empty, or the page asks
   * to stay.
   */
  keepsPage: boolean;
  /** Somebody has just asked for it, and may see it at once. */
  inFront: boolean;
  /** For `loadUrl` of another view. */
  opener: OpenerFrame;
}

/** What the frame that has asked for a window would send there. */
export interface OpenerFrame {
  /** Of its document. "about:blank" is a frame that no site trusts. */
  address: string;
  hasReferrer: boolean;
  /** Of a form that it sends with the method POST. A field for files is null. */
  enctype?: string;
  form?: { charset: string; fields: (readonly [name: string, value: string | null])[] };
}

/**
 * A foreign page, kept apart from the app's own: no bridge, no machine access, storage in memory only. It follows no
 * link that belongs to another program, and paints only while it is shown or used.
 */
export interface PageView extends EventSource<PageViewEvents> {
  readonly id: number;
  readonly type: 'embedded' | 'native';
  readonly url: string;
  isDestroyed(): boolean;
  isLoading(): boolean;
  canGoBack(): boolean;
  canGoForward(): boolean;
  /** Whether the page is a server's answer to a sent form, which a reload would send again. */
  isFormAnswer(): boolean;
  /**
   * Whether the user has typed or pasted something into the document, or has given it a file. It outlasts the answer to a
   * form: a preview still holds their text.
   */
  isTyped(): boolean;
  /**
   * A program that has used the page leaves it to its user. Until the next document, the page may ask before it is left, as if
   * they had pressed something in it: what the program has written there is theirs.
   */
  giveToUser(): void;
  /**
   * Whether the page would ask its user before it is left, as it does in every browser while it holds text that is not saved.
   * Never when the user has pressed nothing in it and has not been given it, or when it does not answer. A `confirm()` or
   * `prompt()` that it waits for gets "Cancel".
   */
  asksToStay(): Promise<boolean>;
  /**
   * Whether what the page does now can be the effect of its user's key or click: they have just pressed it, and no program
   * has pressed anything in the page since.
   */
  isUserActing(): boolean;
  /**
   * Resolves when loading has ended; rejects with the engine's error. A view takes no downloads: the error of such an
   * address has the name "DownloadError".
   * @param opener Loads the address as this frame would, which has asked for it in a new window.
   */
  loadUrl(url: string, opener?: OpenerFrame): Promise<void>;
  stop(): void;
  reload(options?: { ignoreCache: boolean }): void;
  /** This and the next are steps of the user, whom the page may then ask whether to leave it. */
  goBack(): void;
  goForward(): void;
  /** Runs as if the user had acted, waits for a promise and gives its JSON value; null when the page leaves first. */
  runScript(source: string): Promise<unknown>;
  capture(): Promise<CapturedImage>;
  setZoomFactor(factor: number): void;
  focus(): void;
  /** While off, a view that the host has placed takes none of the user's input. An element has its style for that. */
  setInteractive(interactive: boolean): void;
  setBackground(colour: string): void;
  destroy(): void;
  readonly debugger: DebuggerChannel;
}

export interface CapturedImage {
  isEmpty(): boolean;
  getSize(): { width: number; height: number };
  toPng(): Buffer;
  toJpeg(quality: number): Promise<Buffer>;
}

export interface DebuggerEvents {
  message: { method: string; params: unknown };
  detached: { reason: string };
}

/** The debugging protocol of one page view, for one user at a time. */
export interface DebuggerChannel extends EventSource<DebuggerEvents> {
  isAttached(): boolean;
  attach(version: '1.3'): Promise<void>;
  sendCommand(method: string, params?: Record<string, unknown>): Promise<unknown>;
  detach(): void;
}

export interface PageViews {
  /** Makes a view that the host places on a window itself. */
  create(options: { partition: string; background?: string }): PageView;
  /** Finds a view by its id, embedded ones included. */
  find(id: number): PageView | null;
  /** Whether any view still waits for its page. The first one also waits for the start of the views' browser. */
  isOpening(): boolean;
  /** Ends the pages of all views, and forgets their sign-ins and everything else that they have stored. */
  forgetStorage(): Promise<void>;
}

// --------------------------------------------------------------------------------------------------------- dialogs

export interface MessageBoxOptions {
  kind: 'information' | 'warning';
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton?: number;
  cancelButton?: number;
  /** The box belongs to this window and covers it. */
  window?: ShellWindow;
  /** In place of `window`: the box stays in front of this window, which can still be used. */
  inFrontOf?: ShellWindow;
  /** Closes the box. */
  signal?: AbortSignal;
}

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface OpenResult {
  canceled: boolean;
  filePaths: string[];
}

export interface Dialogs {
  /** Resolves to the index of the chosen button; closing the box gives `cancelButton`. */
  showMessage(options: MessageBoxOptions): Promise<number>;
  /** Asks for one line of text. Null when the user cancels, as with the second button. */
  askText(options: {
    title: string;
    message: string;
    detail?: string;
    text: string;
    buttons: [string, string];
    inFrontOf?: ShellWindow;
    signal?: AbortSignal;
  }): Promise<string | null>;
  showError(title: string, text: string): void;
  openFiles(options: { title?: string; filters?: FileFilter[]; multiple?: boolean }): Promise<OpenResult>;
  openFolder(options: { title?: string; canCreate?: boolean }): Promise<OpenResult>;
  saveFile(options: {
    title?: string;
    defaultPath?: string;
    filters?: FileFilter[];
  }): Promise<{ canceled: boolean; filePath?: string }>;
}

// ---------------------------------------------------------------------------------------------------------- system

export interface SystemServices {
  /** Hands an address to the system. Rejects late, if at all. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder with its default application: "" on success, else an error text. */
  openPath(path: string): Promise<string>;
  revealInFolder(path: string): void;
  /** The clipboard's first image as JPEG, or null when it holds none. */
  readClipboardImage(quality: number): Promise<Buffer | null>;
  notificationsSupported(): boolean;
  notify(options: { title: string; body: string; silent?: boolean; onClick?: () => void }): void;
  /** macOS only. */
  bounceDock(): void;
  /** Keeps the display awake until `stopSleepBlocker` is called with the answered id. */
  startSleepBlocker(mode: 'prevent-display-sleep'): number;
  isSleepBlockerStarted(id: number): boolean;
  stopSleepBlocker(id: number): void;
}
