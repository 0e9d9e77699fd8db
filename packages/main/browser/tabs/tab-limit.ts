import type { BrowserTabRecord } from './browser-tab.ts';

/** The limit for one runtime with all its sessions. */
export const MAX_TABS = 8;

/** The tabs in creation order, and what is known of them at this moment. */
export interface OpenTabs {
  tabs: BrowserTabRecord[];
  shownId: string | null;
  /** Whether the agent has ended its work in a tab of its own. */
  isFinished(tab: BrowserTabRecord): boolean;
}

/** The work tabs of a session that the agent has finished with, except the newest. */
export function finishedWorkTabs(open: OpenTabs, sessionId: string | null): BrowserTabRecord[] {
  return open.tabs
    .filter((tab) => tab.sessionId === sessionId && isFinishedWork(tab, open))
    .slice(0, -1)
    .filter((tab) => !tab.holdsUserWork);
}

/**
 * The tab that is closed when the agent opens one more than the limit: its finished work first, then the work that it has
 * left in an earlier run and could go on with, then a page of the user, then a result that it has made for them, and last
 * what they see. A page into which they have typed or which they are editing is never closed: the agent is refused, and can
 * ask them.
 */
export function tabToEvict(open: OpenTabs): BrowserTabRecord | undefined {
  const rank = (tab: BrowserTabRecord) => {
    if (tab.id === open.shownId) return 4;
    if (!tab.isAiTab) return 2;
    if (tab.presentation === 'panel') return 3;
    return open.isFinished(tab) ? 0 : 1;
  };
  const isUnused = (tab: BrowserTabRecord) => !tab.isAiTab || tab.isLeft || open.isFinished(tab);
  const unused = open.tabs.filter((tab) => !tab.holdsUserWork && isUnused(tab));
  return unused.sort((a, b) => rank(a) - rank(b))[0];
}

/**
 * The tab that is closed when the user opens one more than the limit. The side panel has no page for most tabs in which
 * the agent has worked, so the user could not make room. It has one for every tab into which they have typed.
 */
export function tabToReplace(open: OpenTabs): BrowserTabRecord | undefined {
  return open.tabs.find((tab) => isFinishedWork(tab, open) && tab.id !== open.shownId && !tab.holdsUserWork);
}

function isFinishedWork(tab: BrowserTabRecord, { isFinished }: OpenTabs): boolean {
  return tab.presentation === 'automation' && isFinished(tab);
}
