/*
 * Lets the shell use a page view at once, although the browser creates its page asynchronously.
 * The constructor starts open(), which wires the page's helpers together and fulfils `page`.
 * Commands wait for that promise, mostly through steer(), while synchronous getters read `opened`
 * and give a neutral answer until it is set. Events flow the other way, from the helpers to the
 * view's listeners, and `destroyed` holds back most of them once the view is closed. Where a
 * listener may forbid something, the view emits a preventable event and reads the verdict straight
 * after.
 */
import { toJpeg } from '../chromium/jpeg.ts';
import { type PageTarget, scriptValue, type ThemeSource } from '../chromium/page-target.ts';
import { ProtocolError } from '../chromium/protocol-client.ts';
import { Emitter, PreventableEvent } from '../emitter.ts';
import { reportFailure } from '../report-failure.ts';
import type { CapturedImage, OpenerFrame, PageView, PageViewEvents, Preventable, WindowRequest } from '../shell.ts';
import { ViewDebugger } from './debugger-channel.ts';
import { NewWindows } from './new-windows.ts';
import { PageQuestions } from './page-questions.ts';
import type { Gate, Gates } from './view-browser.ts';
import type { ViewEffect } from './view-calls.ts';
import { type DownloadFolders, ViewDownloads } from './view-downloads.ts';
import { ViewFrames, type WantedFiles } from './view-frames.ts';
import { ViewNavigation } from './view-navigation.ts';
import { ViewScreen } from './view-screen.ts';
import { ViewWindow } from './view-window.ts';

/** How the browser says that a script's page has left or died before the script was done. */
const PAGE_LEFT = /navigated or closed|context was destroyed|Target crashed/i;
/** The positions of width and height in a PNG file. */
const PNG_WIDTH_AT = 16;
/**
 * A PNG begins with 8 bytes of signature, followed by the length and the type of its first chunk
 * with 4 bytes each. So the width starts at 8 + 4 + 4 = 16, and the height 4 bytes later.
 */
const PNG_HEIGHT_AT = 20;

/**
 * What a view must get from outside. openPage() receives the gate that asks this view's listeners
 * about a navigation, so the question can be put while the page is still being made.
 */
interface ViewNeeds {
  openPage(gate: Gate): Promise<{ target: PageTarget; gates: Gates }>;
  expectUpload(targetId: string): Promise<void>;
  chooseFiles(wanted: WantedFiles): Promise<string[]>;
  downloadFolders: DownloadFolders;
}

/**
 * The parts of a finished page. They become available together, after the setup, so code that
 * holds a ViewPage need not check for a missing one.
 */
interface ViewPage {
  target: PageTarget;
  window: ViewWindow;
  navigation: ViewNavigation;
  questions: PageQuestions;
  screen: ViewScreen;
  newWindows: NewWindows;
}

interface ViewEvents extends PageViewEvents {
  'focus-wanted': undefined;
  'interactive-changed': undefined;
  effect: ViewEffect;
}

/** A foreign page. It can be used at once; what is asked of it waits until the browser has made it. */
export class BrowserView extends Emitter<ViewEvents> implements PageView {
  readonly debugger: ViewDebugger;
  interactive = true;
  /**
   * Rejects when the page cannot be made. Each user has to handle that or pass the rejection on to
   * its caller.
   */
  private readonly page: Promise<ViewPage>;
  /**
   * The same parts as in `page`, for getters that cannot wait. It is not cleared on destroy, so
   * `url` still gives the last address afterwards.
   */
  private opened: ViewPage | null = null;
  private destroyed = false;

  constructor(
    readonly id: number,
    readonly type: PageView['type'],
    private readonly needs: ViewNeeds,
  ) {
    super();
    this.page = this.open();
    this.page.catch((error: unknown) => {
      // A view that was closed while it was being made may fail for that very reason, so this is
      // not reported.
      if (!this.destroyed) reportFailure('A page view could not be created', error);
      this.destroy();
    });
    this.debugger = new ViewDebugger(this.page);
  }

  get url(): string {
    return this.opened?.navigation.url ?? 'about:blank';
  }

  /** Null when the view could not be made. */
  screen(): Promise<ViewScreen | null> {
    return this.page.then(({ screen }) => screen).catch(() => null);
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isLoading(): boolean {
    return !this.destroyed && (this.opened?.navigation.loading ?? false);
  }

  canGoBack(): boolean {
    return this.opened?.navigation.canGo('back') === true;
  }

  canGoForward(): boolean {
    return this.opened?.navigation.canGo('forward') === true;
  }

  isFormAnswer(): boolean {
    return this.opened?.navigation.isFormAnswer === true;
  }

  isTyped(): boolean {
    return this.opened?.navigation.isTyped === true;
  }

  isUserActing(): boolean {
    return this.opened?.screen.isUserActing() === true;
  }

  giveToUser(): void {
    this.steer(({ screen }) => (screen.isUsedByUser = true));
  }

  async asksToStay(): Promise<boolean> {
    // A view that was closed meanwhile, or could not be made, holds nothing.
    const page = await this.page.catch(() => null);
    return !this.destroyed && page !== null && page.questions.asksToStay();
  }

  /**
   * Unlike the commands that go through steer(), this rejects if the page could not be made, so
   * the caller learns that nothing was loaded.
   */
  async loadUrl(url: string, opener?: OpenerFrame): Promise<void> {
    const { window, navigation, newWindows } = await this.page;
    await window.whileAwake(() => (opener ? newWindows.load(url, opener) : navigation.load(url)));
  }

  stop(): void {
    this.steer(({ target }) => target.postBetweenDocuments('Page.stopLoading'));
  }

  reload(options?: { ignoreCache: boolean }): void {
    this.steer(({ navigation }) => void navigation.reload(options));
  }

  goBack(): void {
    this.go('back');
  }

  goForward(): void {
    this.go('forward');
  }

  async runScript(source: string): Promise<unknown> {
    const { target, window, screen } = await this.page;
    const { session } = target;
    // Keys take another way into the page than scripts, and a script must not miss the last of them.
    await screen.afterTyping();
    // The wait for the last keys gives the page time to close, so this is tested after it and not
    // before.
    if (session.isEnded()) throw new Error('The page has been closed.');
    try {
      // A promise that the script returns is awaited, and the result arrives as a copied value
      // instead of a handle to an object in the page.
      const options = { userGesture: true, awaitPromise: true, returnByValue: true };
      const run = () => session.send('Runtime.evaluate', { expression: source, ...options });
      return scriptValue(await window.whileAwake(run));
    } catch (error) {
      // A script that navigates its own page away loses its answer, which is no failure of the
      // script: the caller gets null. Errors of other kinds are passed on.
      if (error instanceof ProtocolError && (session.isEnded() || PAGE_LEFT.test(error.message))) return null;
      throw error;
    }
  }

  async capture(): Promise<CapturedImage> {
    const { target, window } = await this.page;
    const { client, session } = target;
    const { data } = await window.whileAwake(() => session.send('Page.captureScreenshot', { format: 'png' }));
    const png = Buffer.from(data, 'base64');
    // An empty capture has no header, and reading at offset 16 would throw a range error, so both
    // lengths are 0 then.
    const lengthAt = (offset: number) => (png.length === 0 ? 0 : png.readUInt32BE(offset));
    return {
      isEmpty: () => png.length === 0,
      getSize: () => ({ width: lengthAt(PNG_WIDTH_AT), height: lengthAt(PNG_HEIGHT_AT) }),
      toPng: () => png,
      toJpeg: (quality) => toJpeg(client, png, quality),
    };
  }

  setZoomFactor(factor: number): void {
    this.steer(({ screen }) => screen.setZoom(factor));
  }

  /**
   * The view does not move the focus itself; it only tells its listeners that it wants it.
   */
  focus(): void {
    this.emit('focus-wanted');
  }

  setInteractive(interactive: boolean): void {
    // Stored before the event, because the event carries no value and a listener has to read the
    // property.
    this.interactive = interactive;
    this.emit('interactive-changed');
  }

  setBackground(colour: string): void {
    this.steer(({ target }) => target.setBackground(colour));
  }

  setTheme(theme: ThemeSource): void {
    this.steer(({ target }) => target.setTheme(theme));
  }

  destroy(): void {
    if (this.destroyed) return;
    // Set before anything else, so that a listener which calls destroy() again returns at once and
    // events caused by the closing are held back.
    this.destroyed = true;
    // If the page is still being made, this waits and closes it as soon as it exists.
    this.steer(({ target }) => target.close());
    this.emit('destroyed');
  }

  /**
   * Notes the user's act before the navigation starts, so that whatever the navigation triggers
   * already finds it noted.
   */
  private go(direction: 'back' | 'forward'): void {
    this.steer(({ screen, navigation }) => {
      screen.noteUserAct();
      void navigation.go(direction);
    });
  }

  /**
   * Builds the helpers in the order of their dependencies, and connects frames, downloads and
   * screen before the setup starts, so that what the setup sets off finds its listeners.
   * Navigation and new windows follow when the setup is done. If a step fails, `page` rejects and
   * the constructor's handler destroys the view.
   */
  private async open(): Promise<ViewPage> {
    const { target, gates } = await this.needs.openPage(({ url }) => this.isAllowed('will-navigate', { url }));
    const { session } = target;
    session.onEnd(() => this.endWithBrowser());
    const window = new ViewWindow(target);
    const frames = new ViewFrames(target, (url) => this.isAllowed('will-load-file', { url }));
    const downloads = new ViewDownloads(target, this.needs.downloadFolders, (url) => {
      // `screen` is declared further down. This callback may name it, but must not run before that
      // line has been reached, or the access would throw.
      const attempt = Object.assign(new PreventableEvent(), { url, byUser: screen.takeFileWish() });
      this.emit('will-save-file', attempt);
      return !attempt.defaultPrevented;
    });
    // The `destroyed ||` in these listeners is a short form of "unless destroyed": the right side
    // runs only while the view is alive.
    frames.on('download-begun', (download) => this.destroyed || downloads.begin(download));
    frames.on('download-progress', (progress) => void downloads.proceed(progress));
    downloads.on('download-refused', (request) => this.destroyed || this.emit('download-refused', request));
    downloads.on('file-saved', (file) => this.destroyed || this.emit('file-saved', file));
    const screen = new ViewScreen({ target, window, frames, ...this.needs });
    screen.on('effect', (effect) => this.emit('effect', effect));
    screen.on('print-refused', () => this.emit('print-refused'));
    const questions = new PageQuestions({
      target,
      frames,
      screen,
      tell: (name, event) => !this.destroyed && this.emit(name, ...([event] as never)),
    });
    await Promise.all([
      frames.setUp(),
      // Needed only for the reasons of failed loads, and to know what a page was requested with.
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      screen.setUp(),
    ]);
    const navigation = new ViewNavigation(target, questions, (name, event) => {
      // The compiler cannot see that name and event still belong together.
      if (!this.destroyed) this.emit(name, ...([event] as never));
    });
    screen.on('used', () => navigation.noteUse());
    screen.on('text-entered', () => (navigation.isTyped = true));
    frames.on('frame-navigated', ({ asked }) => navigation.followFrame(asked));
    const mayLead = (request: WindowRequest) => this.isAllowed('new-window', request);
    const newWindows = new NewWindows({ target, gates, frames, screen, navigation, questions, mayLead });
    // Assigned last, so that the synchronous getters see either no page or a complete one.
    this.opened = { target, window, navigation, questions, screen, newWindows };
    return this.opened;
  }

  /** The kernel ends the whole browser when the memory runs out. To the listeners that is a crash of each page. */
  private endWithBrowser(): void {
    // After destroy() the end of the session is expected, and the listeners have already had their
    // 'destroyed' event. Otherwise the crash is told first and 'destroyed' second.
    if (this.destroyed) return;
    this.destroyed = true;
    this.emit('render-process-gone', { reason: 'killed', exitCode: -1 });
    this.emit('destroyed');
  }

  /**
   * Puts a question to the listeners and permits the request unless one of them prevents it. The
   * verdict is read as soon as emit() returns, so a listener that decides later, after an await,
   * comes too late.
   */
  private isAllowed<Question extends 'will-navigate' | 'will-load-file' | 'new-window'>(
    question: Question,
    request: Omit<PageViewEvents[Question], keyof Preventable>,
  ): boolean {
    const attempt = Object.assign(new PreventableEvent(), request);
    // The compiler cannot see that question and request still belong together.
    this.emit(question, ...([attempt] as never));
    return !attempt.defaultPrevented;
  }

  /**
   * Runs the step once the page exists, and not at all if it could not be made. Even for an open
   * page the step runs only after the calling code has finished, and steps keep the order of their
   * calls. The second handler covers a failed page, not an error that the step itself throws.
   */
  private steer(step: (page: ViewPage) => void): void {
    // A view that could not be created has reported that with its "end" event.
    this.page.then(step, () => undefined);
  }
}
