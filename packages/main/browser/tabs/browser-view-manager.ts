import { setTimeout as sleep } from 'node:timers/promises';
import type { OpenerFrame, PageView, PageViews, Rectangle, ShellWindow, WindowRequest } from '@velmor/desktop-shell';
import type { BoardCapture, CreatedBrowserTab } from '@velmor/shared/actions/browser';
import {
  BROWSER_EVENT_CHANNEL,
  type BrowserPresentation,
  type BrowserSurfaceMode,
  type BrowserTabSummary,
} from '@velmor/shared/actions/browser-tab';
import type { Logger } from '../../core/base/host-logger.ts';
import type { BrowserAutomationCoordinator } from '../driving/automation-coordinator.ts';
import { BrowserAutomationError, runtimeReleasedError, tabClosedError } from '../driving/automation-errors.ts';
import { moveAgentCursor, showAgentCursor } from './agent-cursor.ts';
import { BLANK_URL, BrowserTabRecord, sentUrl, type TabEventSender } from './browser-tab.ts';
import { floatingZoomOf } from './floating-zoom.ts';
import { loggedAddress } from './logged-address.ts';
import type { UserQuestions } from './page-questions.ts';
import { finishedWorkTabs, MAX_TABS, type OpenTabs, tabToEvict, tabToReplace } from './tab-limit.ts';
import { TabPages } from './tab-pages.ts';
import { live, type TabSurface } from './tab-surface.ts';

const NO_SESSION_KEY = '__legacy__';
const PAGE_WAIT_MS = 10_000;
const PAGE_POLL_MS = 50;

/** A session as a caller names it: null or blank is "no session", undefined is "any session". */
type SessionArgument = string | null | undefined;

export interface RuntimeIdentity {
  runtimeId: string;
  /** The workspace folder. The default runtime has none. */
  directory?: string;
}

interface ViewManagerNeeds {
  surface: TabSurface;
  coordinator: BrowserAutomationCoordinator;
  views: Pick<PageViews, 'isOpening'>;
  questions: UserQuestions;
  /** Whether the agent is at work in a session, also while it waits for the user. */
  isRunning(sessionId: string): boolean;
  log: Logger;
}

/** The session whose agent has opened a tab, and for a sub-agent the one at the top of its parents. */
interface OpeningSession {
  sessionId: string;
  rootSessionId?: string;
}

interface NewTab {
  url?: string;
  isAiTab?: boolean;
  activate?: boolean;
  sessionId?: string | null;
  presentation?: BrowserPresentation;
  opener?: OpenerFrame;
  windowName?: string;
}

/** The tabs of one runtime: which session each belongs to, which one is shown, and which the agent drives. */
export class BrowserViewManager {
  readonly runtimeId: string;
  private readonly surface: TabSurface;
  private readonly log: Logger;
  private readonly pages: TabPages;
  private workspaceId: string | null = null;
  private parentWin: ShellWindow | null = null;
  private ghostCursorActive = false;
  private darkTheme = false;
  /** In creation order. */
  private readonly tabs = new Map<string, BrowserTabRecord>();
  private state = initialState();

  constructor(
    { runtimeId, directory }: RuntimeIdentity,
    private readonly needs: ViewManagerNeeds,
  ) {
    const { surface, coordinator, questions, log } = needs;
    this.runtimeId = runtimeId;
    this.surface = surface;
    this.log = log;
    this.pages = new TabPages({
      runtimeId,
      directory,
      surface,
      coordinator,
      questions,
      log,
      send: this.send,
      openWindow: (tab, request) => void this.openWindow(tab, request),
      onPageLost: (tab) => this.markAgentTabDone(tab.id),
      onDocumentReady: (tab) => {
        this.applyInteractionMode(tab);
        void this.injectGhostCursorIntoTab(tab.id);
      },
    });
  }

  setParentWindow(window: ShellWindow): void {
    this.parentWin = window;
    this.surface.setParentWindow(window);
  }

  setWorkspaceId(workspaceId?: string | null): void {
    if (workspaceId !== undefined) this.workspaceId = workspaceId;
  }

  // Tabs

  /** Gives null without a main window, and at the limit. */
  async createTab(options: NewTab = {}): Promise<CreatedBrowserTab | null> {
    if (!live(this.parentWin)) {
      this.log.error('[BrowserViewManager] Cannot create tab: parent window unavailable');
      return null;
    }
    const { isAiTab = false, activate, presentation = 'automation' } = options;
    const url = options.url || BLANK_URL;
    const inheritsSession = options.sessionId === undefined && isAiTab;
    const sessionId = inheritsSession ? this.state.activeSessionId : sessionOf(options.sessionId);
    if (isAiTab) this.closeFinishedWork(sessionId);
    // This waits only at the limit. Below it, tabs that open at the same time must count for each other.
    if (this.tabs.size >= MAX_TABS && !(isAiTab ? await this.makeRoomForAgent() : this.makeRoomForUser())) return null;

    const tab = new BrowserTabRecord(sessionId, url, isAiTab, presentation);
    tab.opener = options.opener;
    tab.windowName = options.windowName ?? '';
    const page = this.surface.createTab(tab.id, { initialUrl: url, dark: this.darkTheme }).webContents;
    this.tabs.set(tab.id, tab);
    if (page) this.pages.adopt(tab, page);
    if (activate ?? this.state.activeTabId === null) this.activateTab(tab);
    if (isAiTab) {
      this.state.aiCurrentTabId = tab.id;
      this.state.aiCurrentTabBySession.set(this.sessionKey(sessionId), tab.id);
    }
    if (page) await this.pages.fill(tab, page);
    // Announced after its "tab-closed", a tab that was closed during the load would stay in the pages' lists.
    if (!this.tabs.has(tab.id)) return null;

    const webContentsId = page?.id ?? null;
    const facts = `isAiTab=${isAiTab} presentation=${presentation} webContentsId=${webContentsId}`;
    this.log.info(`[BrowserViewManager] Tab created id=${tab.id} ${facts}`);
    const isActive = this.state.activeTabId === tab.id;
    this.send(tab, 'tab-created', { isAiTab, presentation, url: sentUrl(tab.url), title: tab.title, isActive });
    return { tabId: tab.id, webContentsId };
  }

  closeTab(tabId: string, options: { autoActivate?: boolean; sessionId?: SessionArgument } = {}): boolean {
    const tab = this.tabFor(tabId, options.sessionId);
    if (!tab) return false;
    const { state } = this;
    this.markAgentTabDone(tabId);
    this.needs.coordinator.releaseTab(this.runtimeId, tabId, tabClosedError(tabId));
    const closed = this.discard(tab);
    for (const bySession of [state.activeTabBySession, state.aiCurrentTabBySession]) {
      for (const [key, id] of bySession) if (id === tabId) bySession.delete(key);
    }
    if (closed.wasAiCurrent) state.aiCurrentTabId = null;
    if (closed.wasActive) {
      state.activeTabId = null;
      const next = this.records().findLast(({ sessionId }) => sessionId === tab.sessionId);
      if (next && options.autoActivate !== false) this.activateTab(next);
    }
    this.send(tab, 'tab-closed', closed);
    this.log.info(`[BrowserViewManager] Tab closed id=${tabId} wasActive=${closed.wasActive}`);
    return true;
  }

  /**
   * For a deleted session. Its pages would run on, and nobody could see or close them. Those that its agent has opened
   * while the user was elsewhere belong to no session yet.
   */
  closeTabsOf(sessionId: string): void {
    for (const tab of this.records()) {
      if ((tab.sessionId ?? tab.openedBy) === sessionId) this.closeTab(tab.id, { autoActivate: false });
    }
  }

  destroyAllTabs(): void {
    for (const tab of this.records()) {
      this.markAgentTabDone(tab.id);
      this.send(tab, 'tab-closed', this.discard(tab));
    }
    this.state = initialState();
    this.needs.coordinator.releaseRuntime(this.runtimeId, runtimeReleasedError(this.runtimeId));
    this.log.info('[BrowserViewManager] All tabs destroyed');
  }

  registerSurfaceWebContents(tabId: string, page: PageView, sessionId?: SessionArgument): boolean {
    const tab = this.tabFor(tabId, sessionId);
    if (!tab || !this.pages.register(tab, page)) return false;
    this.applyInteractionMode(tab);
    return true;
  }

  // Sessions

  switchTab(tabId: string, sessionId?: SessionArgument): boolean {
    const tab = this.tabFor(tabId, sessionId);
    if (tab && this.state.activeTabId !== tabId) this.activateTab(tab, sessionId);
    return tab !== null;
  }

  /** Shows the session's last tab and gives its id. The token keeps a late request from undoing a newer one. */
  activateSession(sessionId: SessionArgument, activationToken?: number): string | null {
    const { state } = this;
    if (activationToken !== undefined) {
      if (activationToken < state.lastSessionActivationToken) return null;
      state.lastSessionActivationToken = activationToken;
    }
    state.activeSessionId = sessionOf(sessionId);
    state.hasActivatedSession = true;
    for (const tab of this.records()) if (tab.sessionId === state.activeSessionId) tab.wasShown = true;
    const remembered = this.getActiveTabId(state.activeSessionId);
    if (remembered && this.switchTab(remembered, state.activeSessionId)) return remembered;
    this.setVisible(false);
    state.activeTabId = null;
    return null;
  }

  /**
   * Gives a tab without a session to this one, which then shows it. True also when it already belongs to it. The user
   * may come back after the end of a run: its work tabs must not cover its result, or the page that the user has left.
   */
  bindTabToSession(tabId: string, sessionId: string | null): boolean {
    const tab = this.tabs.get(tabId);
    const session = sessionOf(sessionId);
    if (!tab) return false;
    if (tab.sessionId !== null || session === null) return tab.sessionId === session;
    const { state } = this;
    tab.sessionId = session;
    tab.wasShown = state.activeSessionId === session;
    if (tab.isAiTab) state.aiCurrentTabBySession.set(session, tabId);
    const isActive = !state.activeTabBySession.has(session) || tab.presentation === 'panel' || !this.isFinished(tab);
    if (isActive) {
      state.activeTabBySession.set(session, tabId);
      if (state.activeSessionId === session) this.switchTab(tabId);
    }
    this.send(tab, 'tab-session-bound', { presentation: tab.presentation, isActive });
    return true;
  }

  sessionKey(sessionId: SessionArgument): string {
    return sessionOf(sessionId) ?? NO_SESSION_KEY;
  }

  // The agent's work

  async ensureAiTab(sessionId: SessionArgument): Promise<{ tabId: string } | null> {
    const tab = this.agentTabOf(sessionId);
    if (tab && !tab.aiTaskDone) {
      this.state.aiCurrentTabId = tab.id;
      return { tabId: tab.id };
    }
    const created = await this.createTab({ isAiTab: true, activate: true, sessionId: sessionOf(sessionId) });
    return created && { tabId: created.tabId };
  }

  aiTaskStart(sessionId: SessionArgument): void {
    const tab = this.agentTabOf(sessionId);
    if (!tab) return;
    this.state.aiCurrentTabId = tab.id;
    tab.aiTaskDone = false;
  }

  aiTaskEnd(sessionId: SessionArgument): void {
    const tab = this.agentTabOf(sessionId);
    if (!tab) return;
    this.state.aiCurrentTabId = tab.id;
    this.markAgentTabDone(tab.id);
    // The start of the task has marked the last task's tab as in use again, although the agent then opened another one.
    for (const each of this.records()) {
      if (each === tab || each.sessionId !== tab.sessionId) continue;
      if (each.isAiTab && !each.agentControlled) this.endWork(each);
    }
  }

  /**
   * For a tab that an agent has opened. A result for the user becomes the session's at once: the user may open the
   * session long after the agent's handle has ended, by which the pages would find the tab.
   */
  noteSession(tabId: string, { sessionId, rootSessionId = sessionId }: OpeningSession): void {
    const tab = this.tabs.get(tabId);
    if (!tab) return;
    tab.openedBy = sessionId;
    // The user sees a sub-agent's results in the session at the top, unless they are watching the sub-agent.
    const isWatched = this.state.activeSessionId === sessionId;
    if (tab.presentation === 'panel') this.bindTabToSession(tabId, isWatched ? sessionId : rootSessionId);
    // The agent opens a tab without naming its session, so `makeRoom` could not find the earlier tabs of this session.
    for (const { id } of finishedWorkTabs(this.openTabs(), sessionId)) {
      // The user may be reading it.
      if (id !== this.state.activeTabId) this.closeTab(id, { autoActivate: false });
    }
  }

  /** Hands the results of ended runs to the user. A page does so only for the session that it shows. */
  deliverResults(): void {
    for (const tab of this.records()) {
      if (!this.isFinished(tab)) continue;
      tab.isLeft = true;
      // After two minutes without a call the agent no longer controls the page, but only the end of its work gives it away.
      if (tab.presentation !== 'panel' || !tab.confined) continue;
      // The page of a sub-agent may still be used by the session that has started it.
      if (tab.sessionId === null || !this.needs.isRunning(tab.sessionId)) this.endWork(tab);
    }
  }

  markAgentTabActive(tabId: string): void {
    const tab = this.tabs.get(tabId);
    if (!tab) return;
    tab.aiTaskDone = false;
    tab.isLeft = false;
    tab.confined = true;
    if (tab.agentControlled) return;
    tab.agentControlled = true;
    this.send(tab, 'agent-control-started', {});
  }

  markAgentTabDone(tabId: string): void {
    const tab = this.tabs.get(tabId);
    if (!tab) return;
    tab.aiTaskDone = tab.isAiTab;
    tab.confined = false;
    // What it has written there is now the user's to lose. Its work pages the agent can fill in again.
    if (tab.presentation === 'panel') tab.page?.giveToUser();
    this.endControl(tab);
  }

  /** Call this before the agent uses the page. Fails while it waits for an answer of its user. */
  assertAnswered(tabId: string): void {
    const question = this.tabs.get(tabId)?.openQuestion ?? null;
    if (question === null) return;
    throw new BrowserAutomationError('USER_ACTIVE', `The page waits for the user's answer to "${question}"`, {
      suggestedAction: 'retry_after_user_is_idle',
    });
  }

  /** Call this before the agent replaces or closes the page. Fails while the user would lose text with it. */
  async assertReplaceable(tabId: string): Promise<void> {
    this.assertAnswered(tabId);
    const tab = this.tabs.get(tabId);
    if (!tab?.holdsUserWork || !(await tab.page?.asksToStay())) return;
    throw new BrowserAutomationError('USER_ACTIVE', 'The user has unsaved text in this page, and would lose it', {
      suggestedAction: 'open_new_tab',
    });
  }

  /** Whether the agent is at work in a tab. */
  holdsAgentWork(): boolean {
    return this.records().some((tab) => tab.agentControlled || (tab.isAiTab && !this.isFinished(tab)));
  }

  /** For the edit mode, and for what the agent is told about the page. */
  recordOf(tabId: string): BrowserTabRecord | undefined {
    return this.tabs.get(tabId);
  }

  /** Whether the page of this tab, or one of this session's or of all pages, asks its user to stay. */
  async asksToStay({ tabId, sessionId }: { tabId?: string; sessionId?: string } = {}): Promise<boolean> {
    const tabs = this.records().filter(
      (tab) =>
        (tabId === undefined || tab.id === tabId) &&
        (sessionId === undefined || tab.sessionId === sessionOf(sessionId)),
    );
    return (await Promise.all(tabs.map(({ page }) => page?.asksToStay()))).includes(true);
  }

  /**
   * The agent has not used the tab for a while, and leaves it to the user. It may wait for an answer and then come back,
   * so the page still reads no files outside the workspace.
   */
  markAgentTabResting(tabId: string): void {
    const tab = this.tabs.get(tabId);
    if (!tab) return;
    this.endControl(tab);
    if (tab.openedBy === null) tab.aiTaskDone = tab.isAiTab;
    else if (this.isFinished(tab)) this.endWork(tab);
  }

  /** The agent's results in sessions that the user has not opened since. */
  unseenResults(): string[] {
    return this.records()
      .filter((tab) => tab.presentation === 'panel' && tab.sessionId !== null && !tab.wasShown && this.isFinished(tab))
      .map(({ id }) => id);
  }

  /** Closes the pages that the agent has finished with and that no session shows. */
  closeForgottenWork(): void {
    for (const tab of this.records()) {
      if (this.isFinished(tab) && tab.sessionId === null) this.closeTab(tab.id, { autoActivate: false });
    }
  }

  async setGhostCursorActive(active: boolean): Promise<void> {
    if (this.ghostCursorActive === active) return;
    this.ghostCursorActive = active;
    const page = this.getAiCurrentWebContents();
    if (!page) this.log.warn(`[GhostCursor] setGhostCursorActive(${active}) skipped: no AI webContents`);
    else if (page.isLoading())
      this.log.debug(`[GhostCursor] setGhostCursorActive(${active}) deferred: page is loading`);
    else await showAgentCursor(page, active, this.log);
  }

  /** @public */
  async moveGhostCursor(x: number, y: number, ripple = false): Promise<void> {
    const page = this.getAiCurrentWebContents();
    if (page) await moveAgentCursor(page, x, y, ripple, this.log);
  }

  async injectGhostCursorIntoTab(tabId: string): Promise<void> {
    const page = this.getTabWebContents(tabId);
    if (page) await showAgentCursor(page, this.ghostCursorActive && tabId === this.state.aiCurrentTabId, this.log);
  }

  // The shown view

  setTheme(dark: boolean): void {
    this.darkTheme = dark;
    this.surface.setTheme(dark);
  }

  setBounds(rect: Rectangle, sessionId?: SessionArgument): void {
    if (!this.acceptSessionScopedRequest(sessionId) || rect.width <= 0 || rect.height <= 0) return;
    this.state.lastBounds = rect;
    const tab = this.activeTab();
    if (!tab) {
      this.log.info(`[BrowserViewManager] setBounds cached (no active tab) rect=${JSON.stringify(rect)}`);
      return;
    }
    this.surface.setBounds(tab.id, rect);
    this.applyFloatingZoom(tab);
  }

  setVisible(visible: boolean, sessionId?: SessionArgument): void {
    if (!this.acceptSessionScopedRequest(sessionId)) return;
    this.state.visibleFlag = visible;
    const tab = this.activeTab();
    this.surface.setVisible(visible, tab?.id ?? null);
    if (!tab) this.log.debug(`[BrowserViewManager] setVisible(${visible}) cached (no active tab)`);
  }

  setInteractive(interactive: boolean, sessionId?: SessionArgument): void {
    if (!this.acceptSessionScopedRequest(sessionId)) return;
    this.state.interactionBlocked = !interactive;
    const tab = this.activeTab();
    if (tab) this.applyInteractionMode(tab);
  }

  /** This and the next three act on the shown tab when they get no id. */
  async loadURL(url: string, tabId?: string): Promise<void> {
    this.log.info(`[BrowserViewManager] loadURL(url=${loggedAddress(url)})`);
    const tab = this.activeTab(tabId);
    if (tab) await this.pages.load(tab, url);
    else this.log.warn('[BrowserViewManager] loadURL skipped: no active tab');
  }

  goBack(tabId?: string): void {
    this.activeTab(tabId)?.page?.goBack();
  }

  goForward(tabId?: string): void {
    this.activeTab(tabId)?.page?.goForward();
  }

  reload(tabId?: string): void {
    const tab = this.activeTab(tabId);
    if (tab) this.pages.reload(tab);
  }

  async captureActivePage(): Promise<{ png: Buffer } & Pick<BoardCapture, 'url' | 'viewport'>> {
    const page = this.getActiveWebContents();
    if (!page) throw new Error('No active browser page');
    const image = await page.capture();
    return { png: image.toPng(), url: page.url, viewport: { ...image.getSize(), deviceScaleFactor: 1 } };
  }

  // Queries

  getSurfaceMode(): BrowserSurfaceMode {
    return this.surface.mode;
  }

  tabCount(): number {
    return this.tabs.size;
  }

  isGhostCursorActive(): boolean {
    return this.ghostCursorActive;
  }

  listTabs(sessionId?: SessionArgument): BrowserTabSummary[] {
    return this.records()
      .filter((tab) => sessionId === undefined || tab.sessionId === sessionOf(sessionId))
      .map((tab) => tab.summary());
  }

  getTabSummary(tabId: string): BrowserTabSummary | null {
    return this.tabs.get(tabId)?.summary() ?? null;
  }

  getActiveTabId(sessionId?: SessionArgument): string | null {
    if (sessionId === undefined) return this.state.activeTabId;
    return this.state.activeTabBySession.get(this.sessionKey(sessionId)) ?? null;
  }

  getAiCurrentTabId(sessionId?: SessionArgument): string | null {
    return sessionId === undefined ? this.state.aiCurrentTabId : (this.agentTabOf(sessionId)?.id ?? null);
  }

  getTabWebContents(tabId: string): PageView | null {
    return this.tabs.get(tabId)?.page ?? null;
  }

  getActiveWebContents(): PageView | null {
    return this.activeTab()?.page ?? null;
  }

  getAiCurrentWebContents(): PageView | null {
    return this.getTabWebContents(this.state.aiCurrentTabId ?? '');
  }

  /**
   * The tab's page, once it has one and its first document is ready; null when the tab goes or the time is up. The
   * limit is for a main page that makes no view, so it does not run while the shell opens one, however slowly.
   */
  async waitForTabWebContents(tabId: string, timeoutMs = PAGE_WAIT_MS): Promise<PageView | null> {
    let deadline = Date.now() + timeoutMs;
    while (this.tabs.has(tabId) && !this.getTabWebContents(tabId)) {
      if (this.needs.views.isOpening()) deadline = Date.now() + timeoutMs;
      else if (Date.now() >= deadline) break;
      await sleep(PAGE_POLL_MS);
    }
    await this.tabs.get(tabId)?.firstDocument;
    return this.getTabWebContents(tabId);
  }

  /** Why the tab's first address could not be loaded, or null. */
  firstErrorOf(tabId: string): unknown {
    return this.tabs.get(tabId)?.firstError ?? null;
  }

  /** A page can use a window again by its name, which then takes the place of the former one. */
  private async openWindow(tab: BrowserTabRecord, { url, name, inFront, opener }: WindowRequest): Promise<void> {
    const windowName = name && `${tab.id} ${name}`;
    const former = this.records().find((each) => windowName && each.windowName === windowName && !each.isTyped);
    const activate = inFront && this.state.activeTabId === tab.id;
    if (former) this.closeTab(former.id, { autoActivate: false });
    const created = await this.createTab({ url, sessionId: tab.sessionId, activate, opener, windowName });
    this.send(tab, 'new-window', { newTabId: created?.tabId ?? null, inFront: activate });
  }

  private records(): BrowserTabRecord[] {
    return [...this.tabs.values()];
  }

  private activeTab(tabId = this.state.activeTabId ?? ''): BrowserTabRecord | undefined {
    return this.tabs.get(tabId);
  }

  private agentTabOf(sessionId: SessionArgument): BrowserTabRecord | undefined {
    return this.tabs.get(this.state.aiCurrentTabBySession.get(this.sessionKey(sessionId)) ?? '');
  }

  /** The tab, unless it belongs to another session than the caller's. */
  private tabFor(tabId: string, sessionId: SessionArgument): BrowserTabRecord | null {
    const tab = this.tabs.get(tabId);
    return tab && (sessionId === undefined || tab.isOpenTo(sessionOf(sessionId))) ? tab : null;
  }

  private closeFinishedWork(sessionId: string | null): void {
    for (const { id } of finishedWorkTabs(this.openTabs(), sessionId)) this.closeTab(id, { autoActivate: false });
  }

  private makeRoomForUser(): boolean {
    const replaced = tabToReplace(this.openTabs());
    if (replaced) return this.closeTab(replaced.id, { autoActivate: false });
    this.log.info('[BrowserViewManager] User tab limit reached, reject');
    return false;
  }

  /** A page that warns its user of losing something is not closed for a page of the agent. */
  private async makeRoomForAgent(): Promise<boolean> {
    const staying = new Set<BrowserTabRecord>();
    while (this.tabs.size >= MAX_TABS) {
      const open = this.openTabs();
      const tab = tabToEvict({ ...open, tabs: open.tabs.filter((each) => !staying.has(each)) });
      if (!tab) {
        this.log.warn('[BrowserViewManager] AI tab limit reached, all tabs busy');
        return false;
      }
      if (await tab.page?.asksToStay()) staying.add(tab);
      // The user may have typed into it meanwhile.
      else if (!tab.holdsUserWork) this.closeTab(tab.id, { autoActivate: false });
    }
    return true;
  }

  private openTabs(): OpenTabs {
    return { tabs: this.records(), shownId: this.state.activeTabId, isFinished: this.isFinished };
  }

  /** The pages report the end of a task only for the session that the user has open. */
  private readonly isFinished = (tab: BrowserTabRecord): boolean =>
    tab.isAiTab && (tab.aiTaskDone || (tab.openedBy !== null && !this.needs.isRunning(tab.openedBy)));

  /** Also ends a handle that has expired, which could be used again. */
  private endWork({ id }: BrowserTabRecord): void {
    this.markAgentTabDone(id);
    this.needs.coordinator.releaseTab(this.runtimeId, id, tabClosedError(id));
  }

  private endControl(tab: BrowserTabRecord): void {
    if (!tab.agentControlled) return;
    tab.agentControlled = false;
    this.send(tab, 'agent-control-ended', { presentation: tab.presentation });
  }

  private discard(tab: BrowserTabRecord): { wasActive: boolean; wasAiCurrent: boolean } {
    tab.releasePage();
    tab.crashedPage?.destroy();
    this.surface.destroyTab(tab.id);
    this.tabs.delete(tab.id);
    return { wasActive: this.state.activeTabId === tab.id, wasAiCurrent: this.state.aiCurrentTabId === tab.id };
  }

  private activateTab(tab: BrowserTabRecord, sessionId: SessionArgument = tab.sessionId): void {
    const { state, surface } = this;
    surface.activateTab(state.activeTabId, tab.id);
    state.activeTabId = tab.id;
    state.activeSessionId = sessionOf(sessionId);
    state.activeTabBySession.set(this.sessionKey(sessionId), tab.id);
    surface.setVisible(state.visibleFlag, tab.id);
    surface.setBounds(tab.id, state.lastBounds);
    this.applyInteractionMode(tab);
    const { page } = tab;
    if (tab.isAiTab && this.ghostCursorActive && page && !page.isLoading()) void showAgentCursor(page, true, this.log);
  }

  /** The preview blocks the user at the view. A block inside the page would stop the agent's clicks too. */
  private applyInteractionMode(tab: BrowserTabRecord): void {
    tab.page?.setInteractive(!this.state.interactionBlocked);
    this.applyFloatingZoom(tab);
  }

  private applyFloatingZoom({ page }: BrowserTabRecord): void {
    const { interactionBlocked, visibleFlag, lastBounds } = this.state;
    // A hidden page keeps its zoom: at the preview's own size the agent would get the layout for a phone.
    if (visibleFlag) page?.setZoomFactor(interactionBlocked && lastBounds ? floatingZoomOf(lastBounds) : 1);
  }

  /** A session that is no longer shown must not move or hide the browser of the shown one. */
  private acceptSessionScopedRequest(sessionId: SessionArgument): boolean {
    const { hasActivatedSession, activeSessionId, activeTabId } = this.state;
    if (sessionId === undefined || !hasActivatedSession || sessionOf(sessionId) === activeSessionId) return true;
    const facts = `requested=${sessionId} shown=${activeSessionId} tab=${activeTabId}`;
    this.log.warn(`[BrowserViewManager] scoped request ignored runtime=${this.runtimeId} ${facts}`);
    return false;
  }

  private readonly send: TabEventSender = ({ id: tabId, sessionId }, type, payload) => {
    const { runtimeId, workspaceId } = this;
    const facts = `runtime=${runtimeId} workspace=${workspaceId} session=${sessionId} tab=${tabId}`;
    this.log.debug(`[BrowserViewManager] event ${facts} type=${type}`);
    live(this.parentWin)?.page.send(BROWSER_EVENT_CHANNEL, { runtimeId, workspaceId, sessionId, tabId, type, payload });
  };
}

/** The state that `destroyAllTabs` resets. */
function initialState() {
  return {
    activeTabId: null as string | null,
    activeSessionId: null as string | null,
    hasActivatedSession: false,
    lastSessionActivationToken: -1,
    /** The tab that each session showed last. */
    activeTabBySession: new Map<string, string>(),
    /** The tab that shows the agent's cursor. */
    aiCurrentTabId: null as string | null,
    aiCurrentTabBySession: new Map<string, string>(),
    lastBounds: null as Rectangle | null,
    visibleFlag: false,
    /** The shown tab is a read-only preview. */
    interactionBlocked: false,
  };
}

function sessionOf(sessionId: SessionArgument): string | null {
  return sessionId?.trim() || null;
}
