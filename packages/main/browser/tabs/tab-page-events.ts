import type { PageView, PageViewEvents, Unsubscribe, WindowRequest } from '@velmor/desktop-shell';
import type { Logger } from '../../core/base/host-logger.ts';
import { type BrowserTabRecord, sentUrl, type TabEventSender } from './browser-tab.ts';

/** The engine's code for a load that was stopped or replaced by another. */
export const ABORTED_LOAD = -3;
/** The notice has room for a few sentences. */
const MAX_ALERT_LENGTH = 500;
/** A local file, or a server on this machine: what the agent makes for the user. */
const PAGE_OF_THIS_MACHINE = /^(file:|https?:\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d+)?\/)/i;

/** Opens a tab for what the page of another one wants in a new window. */
export type WindowOpening = (tab: BrowserTabRecord, request: WindowRequest) => void;

interface TabPageListener {
  send: TabEventSender;
  onDocumentReady(): void;
  onCrash(crash: PageViewEvents['render-process-gone']): void;
  onDestroyed(): void;
  log: Logger;
}

/** Keeps a tab's record in step with its page, and forwards the page's events. */
export function bindWebContentsEvents(tab: BrowserTabRecord, page: PageView, listener: TabPageListener): Unsubscribe[] {
  const { send, log } = listener;
  const readHistory = () => {
    const place = {
      canGoBack: page.canGoBack(),
      canGoForward: page.canGoForward(),
      isFormAnswer: page.isFormAnswer(),
    };
    Object.assign(tab, place);
    return place;
  };
  return [
    ...(['did-navigate', 'did-navigate-in-page'] as const).map((type) =>
      page.on(type, ({ url }) => {
        tab.url = url;
        send(tab, type, { url: sentUrl(url), ...readHistory() });
      }),
    ),
    page.on('did-fail-load', ({ code, description, url }) => {
      if (code === ABORTED_LOAD) return;
      log.warn(`[BrowserViewManager] did-fail-load tab=${tab.id} code=${code} ${description}`);
      tab.isLoading = false;
      send(tab, 'did-fail-load', { errorCode: code, errorDescription: description, url: sentUrl(url) });
    }),
    page.on('will-save-file', (request) => {
      // The agent has tools for files, and no site may fill the user's folder by itself.
      const maySaveByItself = !tab.agentControlled && PAGE_OF_THIS_MACHINE.test(page.url);
      if (!request.byUser && !maySaveByItself) request.preventDefault();
    }),
    page.on('file-saved', ({ path }) => send(tab, 'file-saved', { path })),
    page.on('download-refused', ({ url }) => {
      if (!tab.isUsedByAgent) send(tab, 'download-refused', { url: sentUrl(url) });
    }),
    page.on('print-refused', () => send(tab, 'print-refused', {})),
    page.on('alerted', ({ text }) => send(tab, 'page-alerted', { text: text.slice(0, MAX_ALERT_LENGTH) })),
    page.on('did-start-loading', () => {
      tab.isLoading = true;
      send(tab, 'did-start-loading', {});
    }),
    page.on('did-stop-loading', () => {
      tab.isLoading = false;
      send(tab, 'did-stop-loading', readHistory());
    }),
    page.on('page-title-set', ({ title }) => {
      tab.title = title;
      send(tab, 'page-title-set', { title });
    }),
    page.on('dom-ready', () => {
      send(tab, 'dom-ready', {});
      listener.onDocumentReady();
    }),
    page.on('render-process-gone', listener.onCrash),
    page.on('destroyed', listener.onDestroyed),
  ];
}

/**
 * A tab stays one view: what the page wants in a new window is loaded in its place. It gets a tab of its own when the page
 * has to stay. The agent always expects it in the tab in which it has clicked.
 */
export function configureWebContents(tab: BrowserTabRecord, page: PageView, openWindow: WindowOpening): Unsubscribe {
  return page.on('new-window', (request) => {
    if (tab.isUsedByAgent || !request.keepsPage) return;
    request.preventDefault();
    openWindow(tab, request);
  });
}
