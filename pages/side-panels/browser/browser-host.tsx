import type { BrowserSurfaceMode } from '@velmor/shared/actions/browser-tab';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Spinner } from '../../shell/kit/spinner.tsx';
import type { Rect } from '../model/browser/floating-rect.ts';
import { type KnownTabs, knownTabsAfter, mergeSurfaceTabs, tabKeyOf } from '../model/browser/known-tabs.ts';
import { onBrowserEvent, type PanelTab } from '../model/browser/panel-tabs.ts';
import { callQuietly } from '../model/browser/quiet-call.ts';
import { reportBounds } from '../model/browser/view-bounds.ts';
import type { PanelScope } from '../model/panel-scope.ts';
import { focusPageAfter } from './focus-shown-page.ts';
import { TabView } from './tab-view.tsx';

interface BrowserHostProps extends PanelScope {
  visible: boolean;
  /** Whether the user may use the page. The agent always may. */
  interactive?: boolean;
  isLoading: boolean;
  rect: Rect | null;
  surfaceMode?: BrowserSurfaceMode;
  surfaceTabs: readonly PanelTab[];
  activeTabId: string | null;
}

/** Holds a view for every tab and shows the active one. Where the host makes the views, it only marks their place. */
export function BrowserHost(props: BrowserHostProps) {
  const { visible, interactive = true, rect, surfaceMode = 'webview', surfaceTabs, activeTabId } = props;
  const { workspacePath, workspaceId, sessionId } = props;
  const { t } = useTranslation();
  const area = useRef<HTMLDivElement>(null);
  const scope = useMemo(() => ({ workspacePath, workspaceId, sessionId }), [workspacePath, workspaceId, sessionId]);
  const fallbackKey = workspaceId || workspacePath || 'default';
  const tabs = useKnownTabs(surfaceTabs, fallbackKey);
  const activeTab = surfaceTabs.find(({ id }) => id === activeTabId);
  const shownKey = visible && activeTab && tabKeyOf(activeTab, fallbackKey);
  useViewMode(scope, visible, interactive);

  // A page that has the keyboard may open another tab, such as a sign-in. What is typed there must not go to the prompt.
  const isUsersTab = activeTab?.isAiTab === false;
  useLayoutEffect(() => {
    if (shownKey && isUsersTab && document.activeElement?.matches('page-view[inert]')) void focusPageAfter();
  }, [shownKey, isUsersTab]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a native view is placed anew for each of these.
  useEffect(() => {
    if (rect) reportBounds(area.current, scope);
  }, [rect, scope, surfaceMode, tabs]);

  return (
    <div ref={area} className="relative size-full">
      {surfaceMode === 'webview' &&
        [...tabs].map(([key, tab]) => (
          <TabView
            key={`${key}:${tab.endedViews ?? 0}`}
            tab={tab}
            scope={scope}
            shown={key === shownKey}
            interactive={interactive}
          />
        ))}
      {props.isLoading && (
        <div
          role="status"
          className="pointer-events-none absolute top-3 left-1/2 flex h-7 -translate-x-1/2 animate-fade-in items-center gap-1.5 rounded-full bg-raised px-3 text-cap text-ink-2 shadow-floating"
        >
          <Spinner size={12} />
          {t('halden.browser.loading')}
        </div>
      )}
    </div>
  );
}

function useKnownTabs(surfaceTabs: readonly PanelTab[], fallbackKey: string): KnownTabs {
  const [tabs, setTabs] = useState<KnownTabs>(new Map());
  useEffect(() => setTabs((known) => mergeSurfaceTabs(known, surfaceTabs, fallbackKey)), [surfaceTabs, fallbackKey]);
  useEffect(
    () => onBrowserEvent((event) => setTabs((known) => knownTabsAfter(known, event, fallbackKey))),
    [fallbackKey],
  );
  return tabs;
}

/** Keeps the host informed of how the session's browser is shown. */
function useViewMode(scope: PanelScope, visible: boolean, interactive: boolean): void {
  const dark = useDarkMode();
  useEffect(() => void callQuietly('browser:setTheme', { dark, ...scope }), [dark, scope]);
  useEffect(() => {
    void callQuietly('browser:setVisible', { visible, ...scope });
    void callQuietly('browser:setInteractive', { interactive: visible && interactive, ...scope });
  }, [scope, visible, interactive]);
  // Before the next session is activated, after which the host would ignore this one.
  useLayoutEffect(
    () => () => {
      void callQuietly('browser:setInteractive', { interactive: true, ...scope });
      void callQuietly('browser:setVisible', { visible: false, ...scope });
    },
    [scope],
  );
}
