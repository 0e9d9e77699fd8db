/*
 * Runs the work mode's side of the window. The service status decides between the work area and a
 * cover with a loading text, an error or the workspace guide; inside the work area, the page state
 * decides whether the session surface or a full page is seen. Window events and keys change that
 * page state through one hook, which goes through leaveTypedForms first when a full page is open.
 * The selected workspace and session live in the store.
 */
import { memo, type ReactNode, useCallback, useEffect, useEffectEvent, useState } from 'react';
import { SessionSurface } from '../../session/surface/session-surface.tsx';
import { EMPLOYEES_TAB, SettingsDialog } from '../../settings/workspace/settings-dialog.tsx';
import { useEverTrue } from '../../shell/base/ever-true.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { leaveTypedForms } from '../../shell/kit/typed-input.ts';
import { type AgentServiceStatus, useHalden, useHaldenStore } from '../../shell/state/halden-context.ts';
import { HaldenAppProvider, type SessionTarget, useHaldenApp } from '../../shell/state/work-page-state.tsx';
import { EmptyWorkspaceGuide } from './empty-workspace-guide.tsx';
import { ServiceStartError, StartupLoading } from './startup-views.tsx';

const ExtensionsPage = lazyView(async () => (await import('../../extensions/page/extensions-page.tsx')).ExtensionsPage);
const AutomationsPage = lazyView(
  async () => (await import('../../extensions/automations/automations-page.tsx')).AutomationsPage,
);

const EXTENSION_SUB_TABS = ['skills', 'mcp', 'agents'] as const;

/** The work mode's side of the frame. Memoised, because the frame renders at every step of a sidebar drag. */
export const WorkSurfaceHost = memo(function WorkSurfaceHost({ visible }: { visible: boolean }) {
  const store = useHaldenStore();
  const selectSession = useCallback(
    (target: SessionTarget) => {
      const { setSelectedWsId, setSelectedSessionId } = store.getState();
      // A bare string names a session and leaves the workspace as it is.
      if (typeof target === 'string') return setSelectedSessionId(target);
      if (target?.workspaceId) setSelectedWsId(target.workspaceId);
      // { workspaceId: 'w1', sessionId: 's1' } selects both; without a sessionId the session
      // becomes null. A sessionId without a workspaceId also gives null.
      setSelectedSessionId((target?.workspaceId && target.sessionId) || null);
    },
    [store],
  );
  useEffect(() => {
    if (visible) dispatchWindowEvent('composer:focus');
  }, [visible]);
  return (
    <HaldenAppProvider onGotoSession={selectSession}>
      <WorkspaceShell visible={visible} />
    </HaldenAppProvider>
  );
});

/** Once the server has been ready, the work area stays mounted: a restart only covers it, and loses nothing typed. */
function WorkspaceShell({ visible }: { visible: boolean }) {
  const status = useHalden((halden) => halden.status);
  const ready = status === 'ready';
  const everReady = useEverTrue(ready);
  // A restart takes about a second, in which a writing user goes on. An inert field would lose these letters.
  const [writesOn, setWritesOn] = useState(false);
  const [wasReady, setWasReady] = useState(ready);
  // Compared during render and not in an effect, because the field still has the focus now; an
  // inert area would already have lost it. If the user is typing as ready turns to loading,
  // writesOn becomes true and the area stays usable until the field is left. Setting wasReady
  // keeps the comparison from repeating.
  if (ready !== wasReady) {
    setWasReady(ready);
    setWritesOn(!ready && document.activeElement?.matches('[data-service-status] :read-write') === true);
  }
  // Called here and not in WorkArea, so that the commands are also heard before the service has
  // ever been ready.
  usePageCommands();

  return (
    <div data-service-status={status} className="relative h-full">
      {everReady && (
        // biome-ignore lint/a11y/noStaticElementInteractions: it only notes that the user has left the field.
        <div inert={!ready && !writesOn} onBlur={() => setWritesOn(false)} className="isolate h-full">
          <WorkArea visible={visible && ready} />
        </div>
      )}
      {!ready && (
        <Cover>
          <StatusView status={status} />
        </Cover>
      )}
    </div>
  );
}

function WorkArea({ visible }: { visible: boolean }) {
  const pages = useHaldenApp();
  // The other settings are a dialog over the work area.
  const dialogOpen = pages.settingsOpen && pages.settingsTab !== EMPLOYEES_TAB;
  // With settings open on a tab other than EMPLOYEES_TAB, dialogOpen is true and replaced is
  // false, so the session surface stays in view behind the dialog even if fullPageOpen is true.
  const replaced = pages.fullPageOpen && !dialogOpen;
  useEffect(() => {
    if (!replaced) dispatchWindowEvent('halden:pagesClosed');
  }, [replaced]);
  return (
    <>
      <div hidden={replaced} className="h-full">
        <SessionSurface visible={visible && !replaced && !pages.settingsOpen} />
      </div>
      {pages.extensionsPageOpen && (
        <ExtensionsPage
          initialSubTab={pages.extensionSubTab}
          onSubTabChange={pages.setExtensionSubTab}
          onClose={pages.closeExtensionsPage}
        />
      )}
      {pages.automationsPageOpen && <AutomationsPage onClose={pages.closeAutomationsPage} />}
      <SettingsDialog />
    </>
  );
}

function StatusView({ status }: { status: Exclude<AgentServiceStatus, 'ready'> }) {
  const { t } = useTranslation();
  const { errorMsg, startService } = useHalden(({ errorMsg, startService }) => ({ errorMsg, startService }));
  switch (status) {
    case 'idle':
      return <StartupLoading text={t('halden.waitingInit')} />;
    case 'loading':
      return (
        <StartupLoading text={t('halden.startingService')} tips={t('halden.startingTips', { returnObjects: true })} />
      );
    case 'error':
      return <ServiceStartError message={errorMsg} onRetry={() => void startService()} />;
    case 'no-workspace':
      return <EmptyWorkspaceGuide />;
  }
}

/** The covered work area loses the focus. It gets it back when the cover goes. */
function Cover({ children }: { children: ReactNode }) {
  // Read in the first render, before the work area turns inert and gives up the focus.
  const [focused] = useState(document.activeElement);
  useEffect(
    () => () => {
      // This clean-up runs after the commit, when the work area is no longer inert and can take
      // the focus. A focus that has meanwhile gone elsewhere is left alone.
      if (focused instanceof HTMLElement && document.activeElement === document.body) focused.focus();
    },
    [focused],
  );
  return (
    <div className="absolute inset-0 bg-surface">
      <div className="drag absolute inset-x-0 top-0 h-14" />
      {children}
    </div>
  );
}

/** The keys and window events that open and close the full pages. They also work in chat mode. */
function usePageCommands(): void {
  const pages = useHaldenApp();
  /** Without a full page, nothing is unmounted. */
  const leavePage = (next: () => void) => (pages.fullPageOpen ? leaveTypedForms(next) : next());

  useWindowEvent('halden:openSettings', (detail) => {
    // Asking for the tab that is already shown does nothing, so a form being filled in there is
    // not left.
    const isShown = pages.settingsOpen && pages.settingsTab === detail?.tab;
    if (!isShown) leavePage(() => pages.openSettings(detail?.tab));
  });
  // A sub-tab that is not in the list is passed on as undefined.
  useWindowEvent('halden:openExtensions', (detail) =>
    leavePage(() => pages.openExtensionsPage(EXTENSION_SUB_TABS.find((subTab) => subTab === detail?.subTab))),
  );
  useWindowEvent('halden:openAutomations', () => leavePage(pages.openAutomationsPage));
  // The frame also sends this event when chat mode is entered, so an open full page is closed then
  // too.
  useWindowEvent('halden:gotoSession', () => leavePage(pages.closeFullPage));

  useEscape(pages.fullPageOpen, () => leavePage(pages.closeFullPage));

  // As an effect event it sees the current pages, although the listener below is added only once.
  const toggleSettings = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== ',' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    leavePage(pages.settingsOpen ? pages.closeSettings : pages.openSettings);
  });
  useEffect(() => {
    const hear = (event: KeyboardEvent) => toggleSettings(event);
    window.addEventListener('keydown', hear);
    return () => window.removeEventListener('keydown', hear);
  }, []);
}
