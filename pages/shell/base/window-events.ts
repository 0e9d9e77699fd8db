import type { AgentSession } from '@velmor/shared/agent-server/session';

/** A link or a local file to show in the side panel. */
export interface OpenTarget {
  url?: string;
  path?: string;
  filename?: string;
  mime?: string;
  kind?: string;
  /** What a relative `path` of a web page is resolved against. */
  workspaceRoot?: string;
}

/** Every event that page parts send each other on the window, with its detail. */
interface WindowEvents {
  'halden:openSettings': { tab?: string } | undefined;
  'halden:openExtensions': { subTab?: string } | undefined;
  'halden:openAutomations': undefined;
  /** The last full page over the work area was closed. */
  'halden:pagesClosed': undefined;
  /** Closes the full pages of the work area. The sender selects the session itself. */
  'halden:gotoSession': { workspaceId: string; sessionId: string } | undefined;
  /** The id of the workspace. */
  'halden:projectCreated': string;
  'halden:providers-changed': undefined;
  'halden:sharing-restored': undefined;
  'halden:mcp-pending-changed': undefined;
  'halden:mcp-goto-pending': undefined;
  'velmor:open-system-settings': { tab?: string } | undefined;

  /** The open session's run has ended. */
  'session:idle': { workspaceId: string; sessionId: string };
  /** Contains a created session, and nothing when one was deleted. */
  'session:list-changed': AgentSession | undefined;
  'session:forked': { sessionId: string; forkId: string };
  /** The text that replaces the editor's content. */
  'composer:prefill': string;
  'composer:clearSlashes': undefined;
  /** The id of the workspace that the user has chosen for the new task, also if its text was written for another one. */
  'composer:chooseWorkspace': string;
  'composer:focus': undefined;
  'artifact:focus': { path: string };
  'artifact:list': undefined;
  /** A session id. */
  'cron-run:open': string;
  /** A message id. */
  'message-list:scroll-to': string;

  'browser:open-url-in-tab': OpenTarget;
  'browser:command': { action: 'navigate' | 'goBack' | 'goForward' | 'reload'; url?: string; tabId?: string };
  'browser:focus-address': undefined;
  'panel-resize:start': undefined;
  'panel-resize:end': undefined;
}

export type WindowEventName = keyof WindowEvents;
export type WindowEventListener<Name extends WindowEventName> = (detail: WindowEvents[Name]) => void;

type DetailArgument<Detail> = undefined extends Detail ? [detail?: Detail] : [detail: Detail];

export function dispatchWindowEvent<Name extends WindowEventName>(
  name: Name,
  ...[detail]: DetailArgument<WindowEvents[Name]>
): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

/** Returns the function that removes the listener. Views use `useWindowEvent`. */
export function onWindowEvent<Name extends WindowEventName>(
  name: Name,
  listener: WindowEventListener<Name>,
): () => void {
  // A custom event turns a missing detail into null.
  const pass = (event: Event) => listener((event as CustomEvent).detail ?? undefined);
  window.addEventListener(name, pass);
  return () => window.removeEventListener(name, pass);
}
