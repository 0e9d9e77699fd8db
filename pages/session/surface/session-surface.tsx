/*
 * Decides what fills the centre of the work area and wires together the state behind it. The
 * selection feeds the runtime's consumers: prompt setup, side panel, sending and creation, each
 * built from the results of those before it, so the order of the hooks matters. Their results then
 * go down as properties to either the new-session view or the open session. The model picker and
 * the browser host sit beside that content, so they don't depend on which view is shown.
 */
import { CircleX, FolderOpen } from 'lucide-react';
import { type ReactNode, useCallback, useState } from 'react';
import { RemotePicturesContext } from '../../conversation/markdown/remote-pictures-context.ts';
import { WorkingDirContext } from '../../conversation/markdown/working-dir-context.ts';
import { openSystemSettings } from '../../settings/model/open-system-settings.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import { FloatingBrowser } from '../../side-panels/browser/floating-browser.tsx';
import { PlacedBrowserHost } from '../../side-panels/browser/placed-browser-host.tsx';
import { SessionSplitLayout } from '../../side-panels/browser/session-split-layout.tsx';
import { LazyWorkPanel } from '../../side-panels/panel/lazy-work-panel.tsx';
import { ModelPicker } from '../pickers/model-picker.tsx';
import { useFullAccess } from '../pickers/permission-mode-switch.tsx';
import { useSessionRuntime } from '../runtime/use-session-runtime.ts';
import { NewSessionView } from './new-session-view.tsx';
import { SessionView } from './session-view.tsx';
import { useAgentBrowsing } from './state/use-agent-browsing.ts';
import { useBrowserPlacement } from './state/use-browser-placement.ts';
import { useDeleteAllowed } from './state/use-delete-allowed.ts';
import { usePromptSetup } from './state/use-prompt-setup.ts';
import { useSelection } from './state/use-selection.ts';
import { useSessionCreation } from './state/use-session-creation.ts';
import { useSessionSending } from './state/use-session-sending.ts';
import { useSidePanel } from './state/use-side-panel.ts';

/**
 * The centre of the work area: the selected session, or the view for a new one. It stays mounted while it is not
 * `visible`, and holds what outlives a selection: the runtime, the prompt queues, the browser's views, and each
 * session's draft, model and agent.
 */
export function SessionSurface({ visible = true }: { visible?: boolean }) {
  const { t } = useTranslation();
  // The store itself, read only inside an event handler, so that its changes don't render this
  // component.
  const halden = useHaldenStore();
  const selection = useSelection();
  const hasFullAccess = useFullAccess(selection.workspaceId);
  const runtime = useSessionRuntime();
  const [pickingModel, setPickingModel] = useState(false);
  const onPickModel = useCallback(() => setPickingModel(true), []);
  const setup = usePromptSetup(selection, runtime, onPickModel);
  const { models } = setup;
  const closePicker = useCallback(() => setPickingModel(false), []);
  // `sending` is declared further down, which works only because this runs after the render has
  // finished; calling it during the render would throw. The model is picked before `sending` is
  // told to follow it.
  const pickModel = useStableCallback((provider: string, model: string, displayName: string) => {
    models.pick(provider, model, displayName);
    sending.followPickedModel();
    closePicker();
    // The dialog gives the focus back to its button first.
    requestAnimationFrame(() => dispatchWindowEvent('composer:focus'));
  });
  // A session that has loaded once stays on screen through every reload, and with it what is typed in it.
  const showsSession = selection.sessionId !== null && (runtime.session !== null || runtime.messages.length > 0);
  // These three form a chain: the panel's state goes into the agent's browsing, and both decide
  // where the browser is placed. The browser counts as visible only while a session is really on
  // screen, so not behind the new-session view or a loading error.
  const { panel, controls: sidePanel } = useSidePanel(selection, visible);
  const browsing = useAgentBrowsing(panel, runtime);
  const browser = useBrowserPlacement(panel, browsing, visible && showsSession);
  const sending = useSessionSending(selection, runtime, setup, browsing.tracker);
  const creation = useSessionCreation(selection, setup, runtime);
  const deleteAllowed = useDeleteAllowed(selection.client);
  // Reads the store when the event comes, and selects the session whose id the event carries.
  useWindowEvent('cron-run:open', (sessionId) => halden.getState().setSelectedSessionId(sessionId));

  // The order of the checks matters: each one relies on what the earlier ones have ruled out. No
  // client shows nothing, no workspace asks for one, no session offers a new one, and only then
  // does the runtime's state count.
  function content(): ReactNode {
    // Without a connection nobody is signed in. The next one begins with a new view, which restores the draft.
    if (!selection.client) return null;
    if (!selection.workspaceId) return <EmptyState icon={FolderOpen} title={t('session.selectWorkspaceFirst')} />;
    if (!selection.sessionId) return <NewSessionView setup={setup} creation={creation} />;
    // Also while it is being loaded: the user may be writing already.
    if (showsSession || runtime.loading || !runtime.error) {
      const parts = { selection, runtime, setup, sending, deleteAllowed, sidePanel };
      // The key gives each selection a fresh view, so search, open panels and the composer's local
      // state don't carry over to the next session. A panel that covers the session makes it
      // invisible as well, even if the surface is shown.
      return <SessionView key={selection.key} {...parts} visible={visible && !panel.covering} />;
    }
    // Reached only when nothing has loaded, no load is running and there is an error. A failed
    // reload of a session already on screen doesn't come here; the session view shows that error
    // as a notice.
    return (
      <EmptyState failed icon={CircleX} title={t('session.loadSessionFailed')} description={runtime.error}>
        <Button size="small" onClick={() => void runtime.refresh()}>
          {t('common.retry')}
        </Button>
      </EmptyState>
    );
  }

  // The session area is hidden under a covering panel rather than removed, so the view inside
  // keeps its state, such as a text being written. Whether remote pictures may appear in the
  // content follows the workspace's full access.
  return (
    <WorkingDirContext value={selection.workingDir}>
      <SessionSplitLayout
        outerRef={browser.outerRef}
        content={
          <>
            <div ref={browser.sessionAreaRef} hidden={panel.covering} className="relative flex min-w-0 flex-1 flex-col">
              <RemotePicturesContext value={hasFullAccess}>{content()}</RemotePicturesContext>
            </div>
            {selection.sessionId && <LazyWorkPanel state={panel} browserSlotRef={browser.browserSlotRef} />}
            {browser.floatingProps && <FloatingBrowser {...browser.floatingProps} />}
          </>
        }
        browserHost={<PlacedBrowserHost {...browser.hostProps} />}
      />
      <ModelPicker
        open={pickingModel}
        currentModel={models.model}
        externalProviders={models.providers}
        externalConfiguredIds={models.configuredProviderIds}
        onClose={closePicker}
        onOpenSettings={openKeySettings}
        onPick={pickModel}
      />
    </WorkingDirContext>
  );
}

/**
 * Outside the component, so the picker gets the same function on every render.
 */
function openKeySettings(): void {
  openSystemSettings('developer');
}
