import type { BrowserEvent, BrowserEventPayloads, BrowserSurfaceMode } from '@velmor/shared/actions/browser-tab';
import { createStore } from 'zustand/vanilla';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { fileUrlToPath, relativeToRoot } from '../../shell/base/local-paths.ts';
import { i18n } from '../../shell/base/translation.ts';
import type { OpenTarget } from '../../shell/base/window-events.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { createdTab, type PanelTab, tabsAfter, withKnownErrors } from './browser/panel-tabs.ts';
import { callQuietly } from './browser/quiet-call.ts';
import { isPanelInUse } from './browser/typing.ts';
import { listedIdOrNull } from './listed-id.ts';
import { createBoard } from './new-board.ts';
import { isBoardPath, routeOf } from './open-target.ts';
import {
  activePageOf,
  NO_PAGES,
  type PageList,
  pagesWith,
  withActivePage,
  withoutPage,
  withPreviewStack,
  withRenamedBoard,
  withSelectedFile,
  withTabTitles,
} from './page-list.ts';
import { type PanelScope, panelScopeKey } from './panel-scope.ts';
import {
  ARTIFACT_LIST_PAGE,
  boardPage,
  browserPage,
  browserPageId,
  type ExternalPreview,
  isAtBrowserPageLimit,
  newArtifactPage,
  newFilesPage,
  type SidePanelPage,
  STANDING_FILES_PAGE,
} from './side-panel-page.ts';

interface PanelValues extends PageList {
  scope: PanelScope;
  open: boolean;
  fullscreen: boolean;
  /** An artifact that the work panel is to open. */
  focusArtifactPath: string | null;
  /** The session's tabs, and the active one even before it is bound to the session. */
  browserTabs: readonly PanelTab[];
  /** Every tab of the workspace's browser. */
  surfaceTabs: readonly PanelTab[];
  surfaceMode: BrowserSurfaceMode;
  activeBrowserTabId: string | null;
}

/** The part of the panel that is restored when the user returns to the session. Other pages are closed. */
type PanelScopeSnapshot = Pick<PanelValues, 'open' | 'pages' | 'activePageId'>;

interface NewTab {
  url?: string;
  filePath?: string;
  activate?: boolean;
}

/** Time to read two or three sentences. */
const ALERT_VISIBLE_MS = 8000;
const CLOSED = { ...NO_PAGES, open: false, fullscreen: false, focusArtifactPath: null };

/** Everything that the side panel shows, kept in step with the host's browser. Views call its `operations`. */
export class SidePanelStore {
  readonly values = createStore<PanelValues>(() => ({
    ...CLOSED,
    scope: { workspaceId: null, sessionId: null },
    browserTabs: [],
    surfaceTabs: [],
    surfaceMode: 'webview',
    activeBrowserTabId: null,
  }));

  /** The three maps are keyed by `panelScopeKey`. */
  private readonly snapshots = new Map<string, PanelScopeSnapshot>();
  private readonly selectedPaths = new Map<string, string>();
  private readonly activeTabs = new Map<string, string>();
  /** The agent's results for which the panel has opened. When the user has closed it since, it stays closed. */
  private readonly shownResults = new Set<string>();
  /** Lets the host ignore an activation that arrives after a newer one, also from an earlier load of the page. */
  private activationToken = Date.now() * 1000;

  readonly operations = {
    setOpen: (open: boolean) => this.set({ open }),
    toggle: () => this.set({ open: !this.state.open }),
    setFullscreen: (fullscreen: boolean) => this.set({ fullscreen }),
    toggleFullscreen: () => this.set({ fullscreen: !this.state.fullscreen }),

    setTab: (tab: 'browser' | 'files') =>
      this.activate(tab === 'files' ? STANDING_FILES_PAGE : this.pageOfTab(this.state.activeBrowserTabId)),
    activatePage: (id: string) => this.set(withActivePage(this.state.pages, id)),
    openFilesPage: () => this.show(newFilesPage()),
    openArtifactPage: (path: string) => this.show(newArtifactPage(path)),
    openArtifactListPage: () => this.show(ARTIFACT_LIST_PAGE),
    openBoardPage: (path: string) => this.show(this.pageOfBoard(path)),
    createBoardPage: this.createBoardPage.bind(this),
    renameBoardPage: (pageId: string, newPath: string) => this.set(withRenamedBoard(this.state, pageId, newPath)),
    openBrowserPage: this.openBrowserPage.bind(this),
    ensureBrowserPage: this.ensureBrowserPage.bind(this),
    closePage: this.closePage.bind(this),

    setSelectedPath: this.setSelectedPath.bind(this),
    popPreview: () => this.set(withPreviewStack(this.state, this.state.previewStack.slice(0, -1))),
    setExternalPreview: (preview: ExternalPreview | null) =>
      preview ? this.show(newFilesPage(preview)) : this.set({ externalPreview: null }),
    setFocusArtifactPath: (focusArtifactPath: string | null) => this.set({ focusArtifactPath }),
    showArtifact: (focusArtifactPath: string) => this.set({ open: true, focusArtifactPath }),
    openFile: this.openFile.bind(this),

    setActiveBrowserTabId: this.setActiveBrowserTabId.bind(this),
    refreshBrowserTabs: this.refreshBrowserTabs.bind(this),
    createBrowserTab: this.createBrowserTab.bind(this),
    openTab: this.openTab.bind(this),
    closeBrowserTab: this.closeBrowserTab.bind(this),
    switchBrowserTab: this.switchBrowserTab.bind(this),
  };

  setScope(scope: PanelScope): void {
    const before = this.state.scope;
    const key = panelScopeKey(scope);
    this.set({ ...(key !== this.key && this.valuesOnEntering(key)), scope });
    const movedFolder = scope.workspacePath !== before.workspacePath;
    if (scope.workspacePath && (movedFolder || scope.workspaceId !== before.workspaceId)) void this.activateWorkspace();
    // Each folder has its own browser, and a session's folder may become known later than the session.
    if (key && (movedFolder || key !== panelScopeKey(before))) void this.activateSession();
  }

  applyBrowserEvent(event: BrowserEvent): void {
    const { scope, surfaceTabs, browserTabs, pages } = this.state;
    const { tabId } = event;
    if (event.type === 'tab-closed') this.forgetTab(tabId);
    if (event.type === 'tab-closed' || event.type === 'agent-control-started') this.shownResults.delete(tabId);
    if (scope.workspaceId && event.workspaceId !== scope.workspaceId) return;
    // The agent's tabs begin without a session, and the view for a new session has no panel that could open for them.
    const own = scope.sessionId !== null && event.sessionId === scope.sessionId;

    if (event.type === 'tab-closed') {
      this.dropTab(tabId);
      this.closePage(browserPageId(tabId));
    } else if (event.type === 'tab-created') {
      const adding = (tabs: readonly PanelTab[]) => (listedIdOrNull(tabs, tabId) ? tabs : [...tabs, createdTab(event)]);
      this.setTabs(adding(surfaceTabs), own ? adding(browserTabs) : browserTabs);
      if (own && event.payload.isAiTab) this.showAgentTab(tabId);
    } else {
      if (event.type === 'page-title-set') this.set({ pages: withTabTitles(pages, [{ ...event.payload, id: tabId }]) });
      this.setTabs(tabsAfter(surfaceTabs, event), tabsAfter(browserTabs, event));
    }

    if (event.type === 'download-refused' && own) this.answerDownload(event.payload.url);
    if (event.type === 'new-window' && own) this.showNewWindow(event.payload);
    if (event.type === 'print-refused' && own) showHudToast(i18n.t('halden.browser.printRefused'));
    if (event.type === 'page-alerted' && own) {
      showHudToast(i18n.t('halden.browser.pageSays', event.payload), ALERT_VISIBLE_MS);
    }
    if (event.type === 'file-saved' && own) showHudToast(i18n.t('halden.browser.fileSaved', event.payload));
    if (event.type === 'tab-session-bound') {
      if (own && event.payload.isActive) this.showAgentTab(tabId);
      void this.refreshBrowserTabs();
    }
    // An agent that releases its page at once does so before the tab has a session.
    const isDelivered =
      event.type === 'agent-control-ended' ||
      (event.type === 'tab-session-bound' && surfaceTabs.find(({ id }) => id === tabId)?.agentControlled === false);
    if (isDelivered && own && event.payload.presentation === 'panel') this.showAgentTab(tabId, true);
  }

  private get state(): PanelValues {
    return this.values.getState();
  }

  private get key(): string | null {
    return panelScopeKey(this.state.scope);
  }

  private set(change: Partial<PanelValues>): void {
    this.values.setState(change);
  }

  private valuesOnEntering(key: string | null): Partial<PanelValues> {
    const leftKey = this.key;
    const { open, pages, activePageId } = this.state;
    if (leftKey) this.snapshots.set(leftKey, snapshotOf(open, pages, activePageId));
    if (!key) return { ...CLOSED, browserTabs: [], surfaceTabs: [], activeBrowserTabId: null };
    const selectedPath = this.selectedPaths.get(key) ?? null;
    const activeBrowserTabId = this.activeTabs.get(key) ?? null;
    return { ...CLOSED, ...this.snapshots.get(key), selectedPath, activeBrowserTabId, browserTabs: [] };
  }

  private async activateWorkspace(): Promise<void> {
    const { workspacePath, workspaceId } = this.state.scope;
    const [answer] = await Promise.all([
      callQuietly('browser:getSurfaceMode', { workspacePath, workspaceId }),
      callQuietly('browser:activateRuntime', { workspacePath, workspaceId }),
    ]);
    const mode = answer?.data?.mode;
    if (mode === 'webview' || mode === 'webcontents-view') this.set({ surfaceMode: mode });
  }

  private async activateSession(): Promise<void> {
    const { scope } = this.state;
    this.activationToken = Math.max(this.activationToken + 1, Date.now() * 1000);
    const answer = await callQuietly('browser:activateSession', { ...scope, activationToken: this.activationToken });
    if (answer?.code !== 0 || this.state.scope !== scope) return;
    const tabId = answer.data?.activeTabId ?? null;
    this.setActiveBrowserTabId(tabId);
    const tabs = await this.refreshBrowserTabs();
    // The view for a new session has no panel.
    if (scope.sessionId === null) return;
    // The host keeps its tabs when the window is reloaded. Without a page, the user could neither see nor close them.
    for (const { id, sessionId, isAiTab, presentation, agentControlled } of tabs) {
      const isForUser = !isAiTab || (presentation === 'panel' && !agentControlled);
      if (isForUser && sessionId === scope.sessionId) this.ensureBrowserPage(id, undefined, !activePageOf(this.state));
    }
    const tab = tabs.find(({ id }) => id === tabId);
    const markedId = listedIdOrNull(tabs, activePageOf(this.state)?.browserTabId);
    if (tab) this.followTab(tab.id);
    // The tab that the session showed last was closed meanwhile, as the host does at its limit.
    else if (markedId) void this.switchBrowserTab(markedId);
    // The agent opened it for the user, who was in another session then.
    const isResult = tab?.sessionId === scope.sessionId && tab.presentation === 'panel' && !tab.agentControlled;
    if (isResult && !this.shownResults.has(tab.id)) this.showResult(tab.id);
  }

  private activate(page: SidePanelPage): void {
    this.set(withActivePage(pagesWith(this.state.pages, page), page.id));
  }

  private show(page: SidePanelPage): void {
    this.activate(page);
    this.set({ open: true });
  }

  /** A page into which the user is typing, or a board, stays in front. Otherwise, what they do next would be lost. */
  private showAgentTab(tabId: string, isResult = false): void {
    const replacesPage = isResult || activePageOf(this.state)?.type === 'browser';
    if (replacesPage && isPanelInUse()) {
      this.ensureBrowserPage(tabId, undefined, false);
    } else if (isResult) {
      this.setActiveBrowserTabId(tabId);
      // Otherwise, the buttons above the page would work on the tab that was shown before.
      void callQuietly('browser:switchTab', { ...this.state.scope, tabId });
      this.showResult(tabId);
    } else {
      this.followTab(tabId);
    }
  }

  private showNewWindow({ newTabId, inFront }: BrowserEventPayloads['new-window']): void {
    if (!newTabId) showHudToast(i18n.t('refusals.tooManyTabs'));
    else if (inFront) this.followTab(newTabId);
    else this.ensureBrowserPage(newTabId, undefined, false);
  }

  private showResult(tabId: string): void {
    this.shownResults.add(tabId);
    this.show(this.pageOfTab(tabId));
  }

  private closePage(id: string): void {
    const { pages, activePageId } = this.state;
    // A tab that never had a page must not close a panel that is open without pages.
    if (!listedIdOrNull(pages, id)) return;
    this.set(pages.length === 1 ? CLOSED : withoutPage(this.state, id));
    const nextTabId = activePageId === id && activePageOf(this.state)?.browserTabId;
    if (nextTabId) void this.switchBrowserTab(nextTabId);
  }

  private async createBoardPage(): Promise<void> {
    const { key } = this;
    const path = await createBoard(this.state.scope);
    if (path && this.key === key) this.show(this.pageOfBoard(path));
  }

  private setSelectedPath(path: string | null): void {
    if (path && isBoardPath(path)) {
      this.show(this.pageOfBoard(path));
      return;
    }
    remember(this.selectedPaths, this.key, path);
    this.set(path ? withSelectedFile(this.state, path) : withPreviewStack(this.state, []));
  }

  /** Reports link to their tables. Such a file is already on this computer, so it opens beside the page. */
  private answerDownload(url: string): void {
    const path = fileUrlToPath(url);
    // A script can begin the same download again and again.
    const known = this.state.pages.find((page) => page.type === 'artifact' && page.artifactPath === path);
    if (!path) showHudToast(i18n.t('halden.browser.downloadRefused'));
    else if (known) this.show(known);
    else void this.openFile({ path });
  }

  /** Resolves to whether something was opened. */
  private async openFile(target: OpenTarget): Promise<boolean> {
    const route = routeOf(target);
    if (!route) return false;
    if (route.in === 'web-tab') return this.openTab({ url: route.url }, route.title);
    if (route.in === 'file-tab') return this.openTab({ filePath: route.filePath }, route.title);
    if (route.in === 'preview') this.show(newFilesPage(route.preview));
    else this.show(route.in === 'board' ? this.pageOfBoard(route.path) : newArtifactPage(route.path));
    return true;
  }

  /** A new tab with its page. No tab stays behind when there is no room for the page. */
  private async openTab(content: NewTab = {}, title?: string): Promise<boolean> {
    const { key } = this;
    this.set({ open: true });
    const tabId = await this.createBrowserTab({ ...content, activate: true });
    if (!tabId || this.key !== key) return false;
    if (this.openBrowserPage(tabId, title)) return true;
    await this.closeBrowserTab(tabId);
    return false;
  }

  /** A card names a board by its absolute path, the tree and the menu by its relative one. */
  private pageOfBoard(path: string): SidePanelPage {
    return boardPage(relativeToRoot(path, this.state.scope.workspacePath) || path);
  }

  private pageOfTab(tabId: string | null, title?: string): SidePanelPage {
    return browserPage(tabId, title || (this.state.browserTabs.find(({ id }) => id === tabId)?.title ?? ''));
  }

  private openBrowserPage(tabId: string, title?: string): boolean {
    if (isAtBrowserPageLimit(this.state.pages)) return false;
    this.show(this.pageOfTab(tabId, title));
    return true;
  }

  private ensureBrowserPage(tabId: string, title?: string, activate = true): string {
    const page = this.pageOfTab(tabId, title);
    this.set({ pages: withTabTitles(pagesWith(this.state.pages, page), [{ id: tabId, title: page.title }]) });
    if (activate) this.activate(page);
    return page.id;
  }

  private setActiveBrowserTabId(tabId: string | null): void {
    remember(this.activeTabs, this.key, tabId);
    this.set({ activeBrowserTabId: tabId });
  }

  /** The browser area always shows the active tab, so the marked page has to change with it. */
  private followTab(tabId: string): void {
    this.setActiveBrowserTabId(tabId);
    if (activePageOf(this.state)?.type === 'browser') this.ensureBrowserPage(tabId);
  }

  private setTabs(surfaceTabs: readonly PanelTab[], browserTabs: readonly PanelTab[]): void {
    this.set({ surfaceTabs, browserTabs, pages: withTabTitles(this.state.pages, browserTabs) });
  }

  /** The host also closes tabs of sessions that are not on screen, which must not come back to a page without a tab. */
  private forgetTab(tabId: string): void {
    for (const [key, activeId] of this.activeTabs) if (activeId === tabId) this.activeTabs.delete(key);
    for (const [key, snapshot] of this.snapshots) {
      const pages = snapshot.pages.filter(({ browserTabId }) => browserTabId !== tabId);
      if (pages.length < snapshot.pages.length) {
        this.snapshots.set(key, snapshotOf(snapshot.open && pages.length > 0, pages, snapshot.activePageId));
      }
    }
  }

  private dropTab(tabId: string): void {
    const others = ({ id }: PanelTab) => id !== tabId;
    this.setTabs(this.state.surfaceTabs.filter(others), this.state.browserTabs.filter(others));
    if (this.state.activeBrowserTabId === tabId) this.setActiveBrowserTabId(null);
  }

  /** Resolves to all tabs of the workspace, or to none when the user has left the session meanwhile. */
  private async refreshBrowserTabs(): Promise<PanelTab[]> {
    const { key } = this;
    const { workspacePath, workspaceId, sessionId } = this.state.scope;
    const answer = await callHost('browser:listTabs', { workspacePath, workspaceId }).catch(logFailure);
    if (!Array.isArray(answer?.data) || this.key !== key) return [];

    const tabs = withKnownErrors(answer.data, this.state.surfaceTabs);
    const tabId = listedIdOrNull(tabs, this.activeTabs.get(key ?? ''));
    this.setTabs(
      tabs,
      tabs.filter((tab) => tab.sessionId === sessionId || tab.id === tabId),
    );
    this.setActiveBrowserTabId(tabId);
    if (tabId) void callQuietly('browser:switchTab', { ...this.state.scope, tabId });
    return tabs;
  }

  private async createBrowserTab(options: NewTab = {}): Promise<string | null> {
    const { key } = this;
    const answer = await callHost('browser:createTab', { ...options, ...this.state.scope }).catch(logFailure);
    const tabId = answer?.data?.tabId;
    if (!tabId) return null;
    if (options.activate !== false) remember(this.activeTabs, key, tabId);
    await this.refreshBrowserTabs();
    return tabId;
  }

  /** The tab's page goes when the host reports the tab as closed. */
  private async closeBrowserTab(tabId: string): Promise<void> {
    const { scope, activeBrowserTabId } = this.state;
    if (!(await callQuietly('browser:closeTab', { ...scope, tabId })) || this.state.scope !== scope) return;
    this.dropTab(tabId);
    if (activeBrowserTabId === tabId) {
      const { browserTabs } = this.state;
      const shown = listedIdOrNull(browserTabs, activePageOf(this.state)?.browserTabId);
      this.setActiveBrowserTabId(shown ?? browserTabs.at(-1)?.id ?? null);
    }
    await this.refreshBrowserTabs();
  }

  private async switchBrowserTab(tabId: string): Promise<void> {
    const { scope } = this.state;
    const answer = await callQuietly('browser:switchTab', { ...scope, tabId });
    if (answer && this.state.scope === scope) this.setActiveBrowserTabId(tabId);
  }
}

/** What `useSidePanelTabs` returns. The operations keep their identities. */
export type SidePanelState = PanelValues &
  SidePanelStore['operations'] & {
    /** In pixels. Kept after a restart of the program. */
    width: number;
    setWidth(pixels: number): void;
    tab: 'browser' | 'files';
    /** The panel is open in the conversation's place: in full screen, or for lack of room. */
    covering: boolean;
  };

function snapshotOf(open: boolean, all: readonly SidePanelPage[], activeId: string | null): PanelScopeSnapshot {
  const pages = all.filter(({ type }) => type === 'browser');
  return { open, pages, activePageId: listedIdOrNull(pages, activeId) ?? pages.at(-1)?.id ?? null };
}

function remember(memory: Map<string, string>, key: string | null, value: string | null): void {
  if (!key) return;
  if (value) memory.set(key, value);
  else memory.delete(key);
}

function logFailure(error: unknown): undefined {
  rendererLogger.warn('[BrowserSurface] tab request failed', error);
}
