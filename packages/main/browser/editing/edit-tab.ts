/*
 * Turns the loose parameters of an edit action into the tab they mean. resolveEditPlace needs only
 * the ids and builds the key under which the tab's session is kept, so it also works for a tab
 * that has gone. resolveBrowserTab starts from that place, then requires the tab to exist and to
 * belong to the asking session.
 */
import type { PageView } from '@velmor/desktop-shell';
import type { EditScope } from '@velmor/shared/actions/browser-edit';
import type { BrowserTabSummary } from '@velmor/shared/actions/browser-tab';
import { EDIT_FAILURES } from '@velmor/shared/page-editing';
import { trimmedText } from '../../core/base/json-texts.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import { resolveScopeRuntimeId } from '../tabs/browser-scope.ts';
import type { BrowserViewManager } from '../tabs/browser-view-manager.ts';
import { DEFAULT_RUNTIME_ID } from '../tabs/runtime-id.ts';

/**
 * Narrowed to three methods, so a plain object can take the manager's place.
 */
type TabSource = Pick<BrowserViewManager, 'getTabSummary' | 'getTabWebContents' | 'recordOf'>;

export interface EditScopes {
  resolveScopeViewManager(scope: Partial<EditScope>): TabSource;
}

interface EditPlace {
  key: string;
  manager: TabSource;
  tabId: string;
  workspacePath: string;
}

export interface EditTabContext extends EditPlace {
  tab: BrowserTabSummary;
  url: string;
  /**
   * Null while the tab has a summary but no page; url then comes from the summary.
   */
  webContents: PageView | null;
}

/** Where the tab of an edit action would be, whether or not it still exists. */
export function resolveEditPlace(scopes: EditScopes, params: Partial<EditScope>): EditPlace {
  const workspacePath = trimmedText(params.workspacePath);
  const tabId = trimmedText(params.tabId);
  if (!workspacePath || !tabId) throw new Error('workspacePath and tabId are required');
  const manager = scopes.resolveScopeViewManager(params);
  const key = tabKeyOf(resolveScopeRuntimeId(params) ?? DEFAULT_RUNTIME_ID, tabId);
  return { key, manager, tabId, workspacePath };
}

/** Refuses the tab of another session. An agent's tab that no session holds yet is open to all. */
export function resolveBrowserTab(scopes: EditScopes, params: Partial<EditScope>): EditTabContext {
  const place = resolveEditPlace(scopes, params);
  const tab = place.manager.getTabSummary(place.tabId);
  if (!tab) throw new Error(EDIT_FAILURES.tabNotFound);
  // A missing or blank session id becomes null, so it matches tabs that have no session. A tab of
  // session 'a' refuses a caller from 'b', even if it is an agent's tab.
  const isOwn = tab.sessionId === (trimmedText(params.sessionId) || null) || (tab.isAiTab && tab.sessionId === null);
  if (!isOwn) throw new Error('Browser tab does not belong to this session');
  const webContents = place.manager.getTabWebContents(place.tabId);
  // With || an empty address of the page also falls back to the one in the summary.
  return { ...place, tab, webContents, url: webContents?.url || tab.url };
}
