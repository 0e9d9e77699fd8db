import type { BrowserTabRecord } from './browser-tab.ts';

/** The limit for one runtime with all its sessions. */
export const MAX_TABS = 8;

// These functions take the tabs in creation order.

/** The work tabs of a session that the agent has finished with, except the newest. */
export function finishedWorkTabs(tabs: BrowserTabRecord[], sessionId: string | null): BrowserTabRecord[] {
  return tabs
    .filter((tab) => tab.sessionId === sessionId && tab.isAiTab && tab.presentation === 'automation')
    .filter((tab) => tab.aiTaskDone && !tab.agentControlled)
    .slice(0, -1);
}

/** The tab that is closed when the agent opens one more than the limit. */
export function tabToEvict(tabs: BrowserTabRecord[]): BrowserTabRecord | undefined {
  return tabs.find((tab) => !tab.isAiTab) ?? tabs.find((tab) => tab.aiTaskDone);
}

/**
 * The tab that is closed when the user opens one more than the limit. The side panel has no page for most tabs in which
 * the agent has worked, so the user could not make room.
 */
export function tabToReplace(tabs: BrowserTabRecord[], shownId: string | null): BrowserTabRecord | undefined {
  return tabs.find((tab) => tab.aiTaskDone && tab.presentation === 'automation' && tab.id !== shownId);
}
