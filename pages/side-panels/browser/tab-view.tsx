import { BROWSER_PARTITION } from '@velmor/shared/actions/browser-tab';
import { createElement, useEffect, useEffectEvent, useRef } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import type { KnownTab } from '../model/browser/known-tabs.ts';
import { callQuietly } from '../model/browser/quiet-call.ts';
import { noteKey, noteMouse, noteNextDocument } from '../model/browser/typing.ts';
import type { PanelScope } from '../model/panel-scope.ts';

const INPUT_REPORT_INTERVAL_MS = 100;

/** The desktop shell's `<page-view>`. Removing the element ends its page. */
interface PageViewElement extends HTMLElement {
  getViewId?(): number | null;
}

interface TabViewProps {
  tab: KnownTab;
  scope: PanelScope;
  shown: boolean;
  interactive: boolean;
}

/** The page of one tab. It hands the page to the host, and reports the user's input, which pauses the agent. */
export function TabView({ tab, scope, shown, interactive }: TabViewProps) {
  const view = useRef<PageViewElement>(null);
  const ownScope = useEffectEvent(() => ({
    ...scope,
    runtimeId: tab.runtimeId ?? undefined,
    sessionId: tab.sessionId,
    tabId: tab.id,
  }));

  useEffect(() => {
    const element = view.current;
    if (!element) return;
    let registeredId: number | null = null;
    let lastInput = Number.NEGATIVE_INFINITY;

    const register = async () => {
      const webContentsId = element.getViewId?.() ?? null;
      if (webContentsId === null || webContentsId === registeredId) return;
      registeredId = webContentsId;
      const answer = await callQuietly('browser:registerWebView', { ...ownScope(), webContentsId });
      // The next document tries again.
      if (answer?.code !== 0) registeredId = null;
    };
    const reportInput = ({ timeStamp }: Event) => {
      if (timeStamp - lastInput < INPUT_REPORT_INTERVAL_MS) return;
      lastInput = timeStamp;
      void callQuietly('browser:userActivity', ownScope());
    };

    const listening = new AbortController();
    const options = { signal: listening.signal, capture: true, passive: true };
    element.addEventListener('dom-ready', () => void register(), options);
    element.addEventListener('dom-ready', () => noteNextDocument(element), options);
    element.addEventListener('keydown', (event) => noteKey(element, event), options);
    for (const type of ['pointerdown', 'pointermove'] as const) {
      element.addEventListener(type, (event) => noteMouse(element, event), options);
    }
    for (const type of ['pointerdown', 'wheel', 'keydown']) element.addEventListener(type, reportInput, options);
    void register();
    return () => listening.abort();
  }, []);

  return createElement('page-view', {
    ref: view,
    // The host loads the tab's address when the view registers, and so misses no event of the first load.
    src: 'about:blank',
    partition: BROWSER_PARTITION,
    inert: !(shown && interactive),
    className: cn('absolute inset-0 bg-paper', !shown && 'invisible'),
  });
}
