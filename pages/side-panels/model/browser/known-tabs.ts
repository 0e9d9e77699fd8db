/* The tabs that have a page view in this window. They stay known across workspaces, so that their pages keep running. */
import type { BrowserEvent } from '@velmor/shared/actions/browser-tab';
import type { PanelTab } from './panel-tabs.ts';

export type KnownTab = Pick<PanelTab, 'id' | 'runtimeId' | 'sessionId'> & {
  /** How many views the tab has had before this one. Each ended with its browser. */
  endedViews?: number;
};

/** The tabs by runtime key and tab id. */
export type KnownTabs = ReadonlyMap<string, KnownTab>;

/** @param fallbackKey The runtime key for a tab without one. */
export function tabKeyOf(tab: Pick<KnownTab, 'id' | 'runtimeId'>, fallbackKey: string): string {
  return `${runtimeKeyOf(tab, fallbackKey)}:${tab.id}`;
}

export function mergeSurfaceTabs(known: KnownTabs, tabs: readonly KnownTab[], fallbackKey: string): KnownTabs {
  const changed = tabs.filter((tab) => known.get(tabKeyOf(tab, fallbackKey))?.sessionId !== tab.sessionId);
  if (changed.length === 0) return known;
  return new Map([
    ...known,
    ...changed.map((tab) => {
      const key = tabKeyOf(tab, fallbackKey);
      return [key, { ...known.get(key), ...tab }] as const;
    }),
  ]);
}

export function knownTabsAfter(known: KnownTabs, event: BrowserEvent, fallbackKey: string): KnownTabs {
  const tab = { id: event.tabId, runtimeId: event.runtimeId, sessionId: event.sessionId };
  if (event.type === 'tab-created') return mergeSurfaceTabs(known, [tab], fallbackKey);
  const tabKey = tabKeyOf(tab, fallbackKey);
  const before = known.get(tabKey);
  if (event.type === 'view-needed' && before) {
    return new Map([...known, [tabKey, { ...before, endedViews: (before.endedViews ?? 0) + 1 }]]);
  }
  return event.type === 'tab-closed' ? new Map([...known].filter(([key]) => key !== tabKey)) : known;
}

function runtimeKeyOf({ runtimeId }: Pick<KnownTab, 'runtimeId'>, fallbackKey: string): string {
  return runtimeId?.trim() || fallbackKey;
}
