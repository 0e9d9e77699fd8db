/** "automation" is a tab in which the agent works, "panel" one that it opens for the user. */
export type BrowserPresentation = 'automation' | 'panel';

/** Who makes a tab's view: the main page with its `<page-view>` elements, or the host. */
export type BrowserSurfaceMode = 'webview' | 'webcontents-view';

/** The storage that all tabs share. It is kept in memory only. */
export const BROWSER_PARTITION = 'cdp-browser';

export interface BrowserTabSummary {
  id: string;
  sessionId: string | null;
  url: string;
  title: string;
  isLoading: boolean;
  /** The agent opened the tab. */
  isAiTab: boolean;
  presentation: BrowserPresentation;
  /** An agent client holds the tab now. */
  agentControlled: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** A reload would send the form again that has led to the page. */
  isFormAnswer?: boolean;
  /** Why the tab's page has ended, until it is loaded again. */
  crashReason?: string;
}

interface PlaceInHistory {
  canGoBack: boolean;
  canGoForward: boolean;
  isFormAnswer: boolean;
}

type NoPayload = Record<string, never>;

export interface BrowserEventPayloads {
  'tab-created': { isAiTab: boolean; presentation: BrowserPresentation; url: string; title: string; isActive: boolean };
  'tab-closed': { wasActive: boolean; wasAiCurrent: boolean };
  /** `isActive` when the session now shows the tab. */
  'tab-session-bound': { presentation: BrowserPresentation; isActive: boolean };
  'agent-control-started': NoPayload;
  'agent-control-ended': { presentation: BrowserPresentation };
  /** Of the main frame only, and never for an aborted load. */
  'did-fail-load': { errorCode: number; errorDescription: string; url: string };
  /** A file that the page has made is in the user's download folder. */
  'file-saved': { path: string };
  /** The user wanted to download anything else from the page. */
  'download-refused': { url: string };
  'print-refused': NoPayload;
  /** The page says this to the user, for example what is missing in a form. */
  'page-alerted': { text: string };
  /** What the page wanted in a new window has got a tab of its own; null at the limit of tabs. */
  'new-window': { newTabId: string | null; inFront: boolean };
  'render-process-gone': { reason: string; exitCode: number };
  /** The tab's view has ended with its browser. The main page makes a new one in its place. */
  'view-needed': NoPayload;
  'did-navigate': PlaceInHistory & { url: string };
  'did-navigate-in-page': PlaceInHistory & { url: string };
  'did-start-loading': NoPayload;
  'did-stop-loading': PlaceInHistory;
  'page-title-set': { title: string };
  'dom-ready': NoPayload;
}

export type BrowserEventType = keyof BrowserEventPayloads;

/** One change of a tab. The events of every runtime reach the main page on one raw channel. */
export type BrowserEvent = {
  [Type in BrowserEventType]: {
    runtimeId: string;
    workspaceId: string | null;
    sessionId: string | null;
    tabId: string;
    type: Type;
    payload: BrowserEventPayloads[Type];
  };
}[BrowserEventType];

export const BROWSER_EVENT_CHANNEL = 'browser:event';
