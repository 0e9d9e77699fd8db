import { BROWSER_EVENT_CHANNEL, type BrowserEvent, type BrowserTabSummary } from '@velmor/shared/actions/browser-tab';

/** A tab of the built-in browser as the pages keep it. */
export interface PanelTab extends BrowserTabSummary {
  runtimeId: string | null;
  /** Why its page could not be loaded. */
  error?: string;
}

/** The tab that the panel shows. One that the agent has just opened is not among the session's tabs yet. */
export function activeTabOf(state: {
  browserTabs: readonly PanelTab[];
  surfaceTabs: readonly PanelTab[];
  activeBrowserTabId: string | null;
}): PanelTab | undefined {
  return [...state.browserTabs, ...state.surfaceTabs].find(({ id }) => id === state.activeBrowserTabId);
}

/** Returns the function that ends the subscription. */
export function onBrowserEvent(listener: (event: BrowserEvent) => void): () => void {
  const stop = window.rawChannels?.on(BROWSER_EVENT_CHANNEL, (data) => {
    // The host's sender is held to the same declaration.
    const event = data as BrowserEvent | null;
    if (event?.tabId) listener(event);
  });
  return stop ?? (() => {});
}

export function createdTab(event: Extract<BrowserEvent, { type: 'tab-created' }>): PanelTab {
  const { url, title, isAiTab, presentation } = event.payload;
  return {
    id: event.tabId,
    runtimeId: event.runtimeId,
    sessionId: event.sessionId,
    url: url || 'about:blank',
    title,
    isLoading: false,
    isAiTab,
    presentation,
    agentControlled: false,
    canGoBack: false,
    canGoForward: false,
  };
}

/** The same list when the event changes nothing in it. */
export function tabsAfter(tabs: readonly PanelTab[], event: BrowserEvent): readonly PanelTab[] {
  const change = changeOf(event);
  if (!change || !tabs.some(({ id }) => id === event.tabId)) return tabs;
  return tabs.map((tab) => (tab.id === event.tabId ? { ...tab, ...change } : tab));
}

/** The host's list knows crashes but no load errors, so a tab keeps its own and the address that failed. */
export function withKnownErrors(listed: readonly PanelTab[], known: readonly PanelTab[]): PanelTab[] {
  return listed.map((tab) => {
    const before = known.find(({ id }) => id === tab.id);
    if (before?.error) return { ...tab, error: before.error, url: before.url };
    return tab.crashReason ? { ...tab, error: crashText(tab.crashReason) } : tab;
  });
}

function changeOf(event: BrowserEvent): Partial<PanelTab> | null {
  switch (event.type) {
    case 'did-navigate':
    case 'did-navigate-in-page':
      return { ...event.payload, error: undefined };
    case 'view-needed':
      return { error: undefined };
    case 'did-start-loading':
      return { isLoading: true, error: undefined };
    case 'did-stop-loading':
      return { ...event.payload, isLoading: false };
    case 'page-title-set':
      return event.payload.title ? { title: event.payload.title } : null;
    case 'did-fail-load': {
      const { errorCode, errorDescription, url } = event.payload;
      const error = errorDescription || `Load failed (${errorCode ?? 'unknown'})`;
      return { isLoading: false, error, ...(url && { url }) };
    }
    case 'render-process-gone':
      return { isLoading: false, error: crashText(event.payload.reason) };
    case 'agent-control-started':
    case 'agent-control-ended':
      return { agentControlled: event.type === 'agent-control-started' };
    case 'tab-session-bound':
      return { sessionId: event.sessionId, presentation: event.payload.presentation };
    default:
      return null;
  }
}

function crashText(reason: string): string {
  return `Browser renderer stopped (${reason || 'unknown'})`;
}
