import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { BrowserAutomationCoordinator } from '../driving/automation-coordinator.ts';
import { BrowserAutomationError } from '../driving/automation-errors.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import { BLANK_URL, type BrowserTabRecord, type TabEventSender } from './browser-tab.ts';
import { isFileUrl } from './local-file-check.ts';
import { loggedAddress, loggedLoadFailure } from './logged-address.ts';
import { answerPageQuestions, type UserQuestions } from './page-questions.ts';
import { bindWebContentsEvents, configureWebContents, type WindowOpening } from './tab-page-events.ts';
import type { TabSurface } from './tab-surface.ts';
import { confineToWorkspace } from './workspace-guard.ts';

const FIRST_DOCUMENT_TIMEOUT_MS = 10_000;

interface TabPagesNeeds {
  runtimeId: string;
  directory: string | undefined;
  surface: TabSurface;
  coordinator: BrowserAutomationCoordinator;
  questions: UserQuestions;
  send: TabEventSender;
  openWindow: WindowOpening;
  onDocumentReady(tab: BrowserTabRecord): void;
  onPageLost(tab: BrowserTabRecord): void;
  log: Logger;
}

/** Gives the tabs of a runtime their pages, loads addresses into them, and handles their loss. */
export class TabPages {
  constructor(private readonly needs: TabPagesNeeds) {}

  adopt(tab: BrowserTabRecord, page: PageView): void {
    const { runtimeId, directory, coordinator, questions, send, openWindow, log } = this.needs;
    const tabKey = tabKeyOf(runtimeId, tab.id);
    const isUserActive = () => coordinator.userActivity.pauseErrorOf(tabKey) !== null;
    const endRecords = () => coordinator.sessions.invalidate(tabKey);
    tab.releasePage();
    tab.webContents = page;
    tab.crashedPage = null;
    tab.eventBindings = [
      configureWebContents(tab, page, openWindow),
      ...answerPageQuestions(tab, page, questions),
      ...confineToWorkspace(tab, page, { directory, isUserActive, endRecords, log }),
      ...bindWebContentsEvents(tab, page, {
        send,
        log,
        onDocumentReady: () => this.needs.onDocumentReady(tab),
        onCrash: ({ reason, exitCode }) => {
          log.warn(`[BrowserViewManager] render-process-gone tab=${tab.id} reason=${reason || 'unknown'}`);
          tab.crashedPage = page;
          tab.crashReason = reason || 'unknown';
          this.lose(tab, page, 'exited');
          send(tab, 'render-process-gone', { reason, exitCode });
        },
        onDestroyed: () => {
          log.warn(`[BrowserViewManager] WebContents destroyed tab=${tab.id}`);
          tab.canGoBack = false;
          tab.canGoForward = false;
          tab.isFormAnswer = false;
          this.lose(tab, page, 'was destroyed');
        },
      }),
    ];
    coordinator.attachTab(runtimeId, tab.id, page);
  }

  /** Registers a page that the main page has created for the tab. Only the first live one is used. */
  register(tab: BrowserTabRecord, page: PageView): boolean {
    const { surface, log } = this.needs;
    if (surface.mode !== 'webview' || !surface.registerWebContents(tab.id, page)) return false;
    if (tab.page === page) return true;
    this.adopt(tab, page);
    // A local page that the element has loaded itself was not restricted to the workspace.
    const mustLoad = page.url === BLANK_URL || (tab.confined && isFileUrl(page.url));
    if (tab.url !== BLANK_URL && mustLoad) {
      const loading = this.loadFirst(tab, page, `initial webview load failed tab=${tab.id}`);
      tab.firstDocument = waitForDomReady(page, loading);
    }
    log.info(`[BrowserViewManager] Surface WebContents registered tab=${tab.id} webContentsId=${page.id}`);
    return true;
  }

  /** Fills a new view of the host, which shows an empty document first. */
  async fill(tab: BrowserTabRecord, page: PageView): Promise<void> {
    const { url } = tab;
    const loading = page.loadUrl(BLANK_URL).catch((error: unknown) => {
      this.needs.log.warn(`[BrowserViewManager] waitForDomReady(tab=${tab.id}) failed: ${messageOf(error)}`);
    });
    await waitForDomReady(page, loading);
    if (url === BLANK_URL) return;
    // The empty document has replaced the address. Set it again, so that a reload works if the page fails to load.
    tab.url = url;
    await this.loadFirst(tab, page, `loadURL(tab=${tab.id}) failed`);
  }

  reload(tab: BrowserTabRecord): void {
    const page = this.revive(tab);
    // A view that has taken the place of an ended one is still empty.
    if (page?.url === BLANK_URL && tab.url !== BLANK_URL) void this.load(tab, tab.url);
    else page?.reload();
  }

  /** Loads an address that the user gave. Never fails. */
  async load(tab: BrowserTabRecord, url: string): Promise<void> {
    tab.url = url;
    // Without a page yet, the address is loaded when the main page registers one.
    tab.isLoading = this.revive(tab) !== null;
    tab.typedUrl = url;
    try {
      await this.needs.surface.loadURL(tab.id, url);
    } catch (error) {
      const failure = `url=${loggedAddress(url)}: ${loggedLoadFailure(error, url)}`;
      this.needs.log.error(`[BrowserViewManager] loadURL failed ${failure}`);
      // A download or an address that the engine refuses ends without any event of the page.
      tab.isLoading = tab.page?.isLoading() ?? false;
    } finally {
      if (tab.typedUrl === url) tab.typedUrl = null;
    }
  }

  /** The tab's page, for a step of the user that loads a document: that gives a crashed view a new renderer. */
  private revive(tab: BrowserTabRecord): PageView | null {
    const { surface, send } = this.needs;
    const { crashedPage } = tab;
    if (crashedPage && !crashedPage.isDestroyed()) {
      surface.registerWebContents(tab.id, crashedPage);
      this.adopt(tab, crashedPage);
    } else if (crashedPage) {
      // The view has ended with its browser. Only now, as eight new pages at once would use up the memory again.
      const page = surface.renewTab(tab.id);
      if (page) this.adopt(tab, page);
      else {
        send(tab, 'view-needed', {});
        // The start of the browser takes seconds, in which the user would press the button again.
        if (tab.url !== BLANK_URL) send(tab, 'did-start-loading', {});
      }
    }
    return tab.page;
  }

  /** Loads the tab's first address, as the page would that has asked for the tab. Never fails. */
  private async loadFirst(tab: BrowserTabRecord, page: PageView, failure: string): Promise<void> {
    const { url, opener } = tab;
    tab.opener = undefined;
    await page.loadUrl(url, opener).catch((error: unknown) => {
      tab.firstError = error;
      this.needs.log.warn(`[BrowserViewManager] ${failure}: ${loggedLoadFailure(error, url)}`);
    });
  }

  private lose(tab: BrowserTabRecord, page: PageView, how: string): void {
    const { runtimeId, surface, coordinator } = this.needs;
    surface.unregisterWebContents(tab.id, page);
    tab.releasePage();
    tab.isLoading = false;
    this.needs.onPageLost(tab);
    const error = new BrowserAutomationError('RENDERER_GONE', `Browser renderer for tab ${tab.id} ${how}`, {
      suggestedAction: 'list_tabs_then_claim_or_open',
    });
    coordinator.webContentsGone(runtimeId, tab.id, error);
  }
}

/** Ends when the document that is being loaded is ready, when the load has ended, or when the time is up. */
async function waitForDomReady(page: PageView, loading: Promise<void>): Promise<void> {
  const timer = new AbortController();
  let unsubscribe = () => {};
  const ready = new Promise<void>((resolve) => {
    // The event of the empty page before it may still be on its way.
    unsubscribe = page.on('dom-ready', () => page.url !== BLANK_URL && resolve());
  });
  await Promise.race([ready, loading, sleep(FIRST_DOCUMENT_TIMEOUT_MS, undefined, { signal: timer.signal })]);
  unsubscribe();
  timer.abort();
}
