/*
 * Joins the panel's store, its stored width and the size of the window into the one state object
 * that the panel's components receive. The selected session flows into the store as a scope, and
 * the store's values flow back out together with its operations. Browser events are passed to the
 * store for as long as the hook is mounted.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { onBrowserEvent } from '../model/browser/panel-tabs.ts';
import { activePageOf } from '../model/page-list.ts';
import { panelScopeKey } from '../model/panel-scope.ts';
import { clampSidePanelWidth, isTooNarrowForBoth, SIDE_PANEL_DEFAULT_WIDTH } from '../model/panel-width.ts';
import { type SidePanelState, SidePanelStore } from '../model/side-panel-store.ts';
import { usePersistentState } from './use-persistent-state.ts';

const WIDTH_KEY = 'halden.filesPanel.width';

/** The side panel of the selected session. The result keeps its identity until the panel changes. */
export function useSidePanelTabs(
  sessionId: string | null,
  workspaceId: string | null,
  workspacePath: string,
): SidePanelState {
  // The initializer runs once per mount, so one store serves all sessions and a change of session
  // changes just its scope.
  const [store] = useState(() => new SidePanelStore());
  const [width, storeWidth] = usePersistentState(WIDTH_KEY, SIDE_PANEL_DEFAULT_WIDTH);
  const setWidth = useCallback(
    (pixels: number) => storeWidth(clampSidePanelWidth(pixels, window.innerWidth)),
    [storeWidth],
  );
  const values = useStore(store.values);
  // A blank path becomes undefined. The object must keep its identity, or the effect below would
  // set the scope on each render.
  const scope = useMemo(
    () => ({ workspacePath: workspacePath.trim() || undefined, workspaceId, sessionId }),
    [sessionId, workspaceId, workspacePath],
  );
  // A layout effect runs before the browser paints, which a plain effect does not promise.
  useLayoutEffect(() => store.setScope(scope), [store, scope]);
  useEffect(() => onBrowserEvent((event) => store.applyBrowserEvent(event)), [store]);

  // For one render after a switch the values are still those of the session that was left.
  const open = values.open && panelScopeKey(values.scope) === panelScopeKey(scope);
  // The snapshot is a boolean, so a resize renders again just when the window crosses the limit.
  const narrow = useSyncExternalStore(followWindowSize, () => isTooNarrowForBoth(window.innerWidth));
  // The order matters: `scope` and `open` come after the spread and replace the store's own, which
  // may lag behind by one render.
  return useMemo(
    () => ({
      ...values,
      ...store.operations,
      width,
      setWidth,
      scope,
      open,
      covering: open && (values.fullscreen || narrow),
      tab: activePageOf(values)?.type === 'browser' ? 'browser' : 'files',
    }),
    [store, values, width, setWidth, scope, open, narrow],
  );
}

function followWindowSize(onChange: () => void): () => void {
  window.addEventListener('resize', onChange);
  return () => window.removeEventListener('resize', onChange);
}
