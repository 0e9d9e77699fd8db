/*
 * Creates one `EditMode` for each mounted component and joins it to React: the surroundings flow
 * in through `follow` when they change, and the state to draw flows out through the mode's store.
 * While there is a target, a press outside the panel and the page hides it. Whether editing may
 * start is asked of the host, and a yes counts just for the page it was given for.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { EditMode, type EditSurroundings } from '../model/editing/edit-mode.ts';

/** The edited page is a separate document, in which the element picker handles the clicks. */
const KEEPS_EDIT_PANEL = '[data-testid="browser-edit-panel"], page-view';

/** Editing the active tab's page in place. */
export function useEditMode(
  surroundings: EditSurroundings,
  needs: { refreshBrowserTabs(): unknown; mayDiscard(): Promise<boolean> },
) {
  const { scope, browserVisible, activeTab, browserTabs } = surroundings;
  const onTabGone = useStableCallback(needs.refreshBrowserTabs);
  const mayDiscard = useStableCallback(needs.mayDiscard);
  // The initializer runs once, so the mode keeps the first callbacks it gets; that is why both are
  // wrapped as stable ones.
  const [mode] = useState(() => new EditMode(onTabGone, mayDiscard));
  const view = useStore(mode.view);
  const canEdit = useCanEdit(surroundings);
  const hasTarget = view.target !== null;

  useEffect(() => () => mode.dispose(), [mode]);
  useEffect(
    () => mode.follow({ scope, browserVisible, activeTab, browserTabs }),
    [mode, scope, browserVisible, activeTab, browserTabs],
  );
  useEffect(() => {
    if (!hasTarget) return;
    const onPress = ({ target }: Event) => {
      if (!(target instanceof Element && target.closest(KEEPS_EDIT_PANEL))) mode.hideTarget();
    };
    // Listens while capturing, so that an element which stops the event on its way cannot keep the
    // press from being noticed.
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, [mode, hasTarget]);

  // Leaving works even after `canEdit` has turned false; starting needs both it and an active tab.
  function toggleEditMode(): void {
    if (view.isEditing) void mode.exitByToggle();
    else if (activeTab && canEdit) mode.start(activeTab, scope);
  }
  return { ...view, canEdit, toggleEditMode, mode };
}

function useCanEdit({ scope, browserVisible, activeTab }: EditSurroundings): boolean {
  /** The page for which the host last said yes. */
  const [editablePage, setEditablePage] = useState<string | null>(null);
  const { workspacePath, workspaceId, sessionId } = scope;
  const isUsable = browserVisible && !activeTab?.agentControlled && !activeTab?.error;
  const tabId = isUsable && workspacePath ? activeTab?.id : undefined;
  // The yes is stored under this key. When the tab goes from one address to another, the keys
  // differ in the very same render, so the old yes stops counting before the host has answered.
  const page = JSON.stringify([workspacePath, sessionId, tabId, activeTab?.url]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: while a tab loads, the host may still see the page before.
  useEffect(() => {
    if (!tabId) return;
    let isCurrent = true;
    const answer = (editable: boolean) => isCurrent && setEditablePage(editable ? page : null);
    callHost('browser:editEligibility', { workspacePath, workspaceId, sessionId, tabId }, SILENT).then(
      ({ code, data }) => answer(code === 0 && data?.editable === true),
      () => answer(false),
    );
    // Drops an answer that arrives after the page has changed; a late no for the old page would
    // otherwise erase the yes for the new one.
    return () => {
      isCurrent = false;
    };
  }, [page, tabId, workspacePath, workspaceId, sessionId, activeTab?.isLoading]);
  return editablePage === page;
}
