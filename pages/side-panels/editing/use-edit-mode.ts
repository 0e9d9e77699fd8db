import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { EditMode, type EditSurroundings } from '../model/editing/edit-mode.ts';

/** The edited page is a document of its own: a press there is the picker's business. */
const KEEPS_EDIT_PANEL = '[data-testid="browser-edit-panel"], page-view';

/** Editing the active tab's page in place. */
export function useEditMode(surroundings: EditSurroundings, refreshBrowserTabs: () => unknown) {
  const { scope, browserVisible, activeTab, browserTabs } = surroundings;
  const onTabGone = useStableCallback(refreshBrowserTabs);
  const [mode] = useState(() => new EditMode(onTabGone));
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
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, [mode, hasTarget]);

  function toggleEditMode(): void {
    if (view.isEditing) void mode.exitByToggle();
    else if (activeTab && canEdit) mode.start(activeTab, scope);
  }
  return { ...view, canEdit, toggleEditMode, mode };
}

function useCanEdit({ scope, browserVisible, activeTab }: EditSurroundings): boolean {
  const [canEdit, setCanEdit] = useState(false);
  const { workspacePath, workspaceId, sessionId } = scope;
  const tabId = browserVisible && workspacePath && !activeTab?.agentControlled ? activeTab?.id : undefined;
  const url = activeTab?.url;

  useEffect(() => {
    if (!tabId || url === undefined) return;
    let isCurrent = true;
    callHost('browser:editEligibility', { workspacePath, workspaceId, sessionId, tabId }, SILENT).then(
      ({ code, data }) => isCurrent && setCanEdit(code === 0 && data?.editable === true),
      () => isCurrent && setCanEdit(false),
    );
    return () => {
      isCurrent = false;
      setCanEdit(false);
    };
  }, [tabId, url, workspacePath, workspaceId, sessionId]);
  return canEdit;
}
