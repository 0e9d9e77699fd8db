import type { Request } from './action.ts';
import type { BrowserEditActions } from './browser-edit.ts';
import type { BrowserSurfaceMode, BrowserTabSummary } from './browser-tab.ts';

/** Names the browser that an action concerns. Without a runtime and a folder it is the host's default one. */
export interface BrowserScope {
  runtimeId?: string | null;
  workspacePath?: string | null;
  workspaceId?: string | null;
  /** Null means "no session"; leaving it out means "any session". */
  sessionId?: string | null;
}

export interface BrowserStatus {
  runtimeId: string | null;
  hasWebContents: boolean;
  bridgeConnected: boolean;
  serverRunning: boolean;
  wsEndpoint: null;
  runningOperations: number;
  pendingOperations: number;
  tabCount: number;
  activeTabId: string | null;
  aiCurrentTabId: string | null;
}

export interface BoardCapture {
  imagePath: string;
  url: string;
  viewport: { width: number; height: number; deviceScaleFactor: number };
  /** ISO 8601. */
  capturedAt: string;
}

export interface CreatedBrowserTab {
  tabId: string;
  /** Null until the tab's page view has registered. */
  webContentsId: number | null;
}

type Scoped<Params = unknown, Data = null> = Request<BrowserScope & Params, Data>;
type ScopeOnly<Data = null> = Request<BrowserScope | undefined, Data>;
/** Without an id, the shown tab. */
type InTab<Params = unknown> = Scoped<Params & { tabId?: string }>;

/** These fail with code -1, or with -2 for a refused local path or page view. */
export interface BrowserTabActions {
  'browser:getSurfaceMode': ScopeOnly<{ mode: BrowserSurfaceMode }>;
  'browser:activateRuntime': Scoped<unknown, { runtimeId: string }>;
  'browser:activateSession': Scoped<{ activationToken?: number }, { restored: boolean; activeTabId: string | null }>;
  'browser:createTab': Scoped<
    { url?: string; filePath?: string; isAiTab?: boolean; activate?: boolean },
    CreatedBrowserTab
  >;
  'browser:registerWebView': Scoped<{ tabId: string; webContentsId: number }>;
  'browser:closeTab': Scoped<{ tabId: string }>;
  /** Whether a page asks its user to stay: the one of this tab, one of this session, or any of all workspaces. */
  'browser:holdsUnsentText': Request<{ tabId?: string; sessionId?: string }, { holdsText: boolean }>;
  'browser:switchTab': Scoped<{ tabId: string }>;
  'browser:listTabs': ScopeOnly<(BrowserTabSummary & { runtimeId: string })[]>;
  'browser:ensureAiTab': ScopeOnly<{ tabId: string }>;
  'browser:aiTaskStart': ScopeOnly;
  'browser:aiTaskEnd': ScopeOnly;
  'browser:bindHandleToSession': Scoped<{ pageHandle: string; sessionId: string | null }>;
  'browser:destroyAllTabs': ScopeOnly;
  'browser:userActivity': Scoped<{ tabId: string }, { activeUntil: number }>;
  'browser:setBounds': Scoped<{ x?: number; y?: number; width?: number; height?: number }>;
  'browser:setVisible': Scoped<{ visible: boolean }>;
  'browser:setInteractive': Scoped<{ interactive: boolean }>;
  'browser:setTheme': Scoped<{ dark: boolean }>;
  'browser:loadURL': InTab<{ url: string }>;
  'browser:loadFile': InTab<{ path: string }>;
  'browser:goBack': InTab;
  'browser:goForward': InTab;
  'browser:reload': InTab;
  'browser:ghostCursor': Scoped<{ active: boolean }>;
  'browser:getStatus': ScopeOnly<BrowserStatus>;
  'browser:resetBridge': ScopeOnly;
  'browser:captureForBoard': Scoped<unknown, BoardCapture>;
}

export type BrowserActions = BrowserTabActions & BrowserEditActions;
