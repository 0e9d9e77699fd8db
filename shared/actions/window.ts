import type { Request, Send } from './action.ts';

export type WindowMode = 'login' | 'main';
export type CloseBehavior = 'auto' | 'tray' | 'quit';
export type ThemeMode = 'light' | 'dark' | 'system';
export type Language = 'zh' | 'en';

/** How large a window's page is drawn: `effectiveFactor` is `factor` times `contentFactor`. */
export interface ZoomFactors {
  /** The part that the shell applies to the whole page, at most 1.5. */
  factor: number;
  /** The part that the page applies to its own content on top. */
  contentFactor: number;
  effectiveFactor: number;
}

export interface WindowActions {
  'window:minimize': Send;
  'window:toggleMaximize': Send;
  'window:close': Send;
  'window:queryMaximized': Send;
  'window:setMode': Send<{ mode: WindowMode }>;
  /** Whether a form of the page holds text that is lost with the page. */
  'window:setUnsavedInput': Send<{ unsaved: boolean }>;
  /** Whether the page holds speech that is not yet text, and is lost with the page. */
  'window:setDictating': Send<{ dictating: boolean }>;
  'window:getZoomFactor': Request<undefined, ZoomFactors>;
  'app:getCloseBehavior': Request<undefined, { behavior: CloseBehavior }>;
  'app:setCloseBehavior': Request<{ behavior: CloseBehavior }>;
  'app:getTheme': Request<undefined, { theme: ThemeMode }>;
  'app:setTheme': Request<{ theme: ThemeMode }>;
  'app:getLanguage': Request<undefined, { language: Language }>;
  'app:setLanguage': Request<{ language: Language }>;
  'network-online': Send;
}

export interface DeepLink {
  url: string;
  path: '/open';
  query: Record<string, string>;
}

export interface WindowMessages {
  'window:maximizedChanged': { maximized: boolean };
  'window:zoomFactorChanged': ZoomFactors;
  /** The page opens a new task, and leaves the chat mode for it. */
  'window:newChat': undefined;
  /** The user has closed the window into the background or minimised it. Its page keeps running. */
  'window:hidden': undefined;
  'deep-link': DeepLink;
  logAtWeb: { message: string };
}
