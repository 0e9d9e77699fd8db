import { PanelLeft, SquarePen } from 'lucide-react';
import { type CSSProperties, type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { useBlocker, useLocation, useNavigate } from 'react-router';
import { LeaveRecordingQuestion } from '../../classic-chat/dictation/leave-recording-question.tsx';
import { BEGIN_CHAT } from '../../classic-chat/model/new-chat.ts';
import { useResearchContext } from '../../classic-chat/sources/research-provider.tsx';
import { cn } from '../../shell/base/class-names.ts';
import { useEverTrue } from '../../shell/base/ever-true.ts';
import { isMacPlatform } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { useAnalyticsEvents } from '../../shell/host/analytics/analytics-events.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useWindowZoom } from '../../shell/state/window-zoom.ts';
import { AppSidebar } from './app-sidebar.tsx';
import { WorkSurfaceHost } from './work-shell.tsx';

const CitePanel = lazyView(async () => (await import('../../classic-chat/sources/cite-panel.tsx')).CitePanel);

/**
 * The sidebar and, beside it, one of the two modes. The other is only hidden, so that it keeps what is typed in it.
 * @param children The route's page, which belongs to the chat mode. The work mode has no routes.
 */
export function MainFrame({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const { appMode, smallScreen, sideOpen, setSideOpen } = useLayout();
  const { contentFactor } = useWindowZoom();
  const contentZoom = { zoom: contentFactor, '--content-zoom': contentFactor } as CSSProperties;
  const { isOpenKeyPoints } = useResearchContext();
  const analytics = useAnalyticsEvents();
  const navigate = useNavigate();
  const location = useLocation();
  const pageHasOwnTopBar = location.pathname.startsWith('/agentMarket');
  const toggle = useRef<HTMLButtonElement>(null);
  const inWorkMode = appMode === 'work';
  const covered = smallScreen && sideOpen;

  const workMounted = useEverTrue(inWorkMode);
  const chatMounted = useEverTrue(!inWorkMode);
  useEffect(() => {
    if (!inWorkMode) dispatchWindowEvent('halden:gotoSession');
  }, [inWorkMode]);

  // The mouse's back button, for one, would open another conversation in the hidden chat mode.
  const blocker = useBlocker(({ historyAction }) => inWorkMode && historyAction === 'POP');
  useEffect(() => {
    if (blocker.state === 'blocked') blocker.reset();
  }, [blocker]);

  const toggleSidebar = () => {
    if (sideOpen) analytics.ui.closeSidebar();
    else analytics.ui.openSidebar();
    setSideOpen(!sideOpen);
  };
  const uncover = () => {
    setSideOpen(false);
    toggle.current?.focus();
  };
  useEscape(covered, uncover);

  // Otherwise the sidebar would hide what the user has just chosen in it.
  const showChosen = () => covered && setSideOpen(false);
  const showWork = () => inWorkMode && showChosen();
  useWindowEvent('halden:gotoSession', showWork);
  useWindowEvent('halden:openExtensions', showWork);
  useWindowEvent('halden:openAutomations', showWork);
  useWindowEvent('halden:openSettings', showWork);
  const showRoute = useEffectEvent(showChosen);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a conversation is opened by its route.
  useEffect(() => void showRoute(), [location]);

  return (
    <div className="relative flex h-full">
      <div
        className={cn(
          'absolute top-3 z-30 flex gap-1',
          isMacPlatform ? 'left-[calc(env(safe-area-inset-left)+5.5rem/var(--velmor-zoom-ratio,1))]' : 'left-2',
        )}
      >
        {/* One button for both ways: it stays put, and keeps the focus, while the sidebar comes and goes. */}
        <IconButton
          ref={toggle}
          title={t(sideOpen ? 'common.collapse' : 'halden.expandSidebar')}
          aria-expanded={sideOpen}
          data-layout-control
          onClick={toggleSidebar}
        >
          <PanelLeft />
        </IconButton>
        {!inWorkMode && !sideOpen && !pageHasOwnTopBar && (
          <IconButton title={t('chat.newChat')} onClick={() => void navigate('/', BEGIN_CHAT)}>
            <SquarePen />
          </IconButton>
        )}
      </div>
      <AppSidebar />
      <div
        aria-hidden="true"
        className={cn(
          'absolute inset-0 z-10 bg-scrim starting:opacity-0 transition-[opacity,display] transition-discrete duration-180',
          !covered && 'hidden opacity-0',
        )}
        onClick={uncover}
      />

      <main inert={covered} className="relative isolate min-w-0 flex-1">
        <div hidden={inWorkMode} className={cn('h-full', !pageHasOwnTopBar && 'pt-14')}>
          {!pageHasOwnTopBar && <div className="drag absolute inset-x-0 top-0 h-14" />}
          {chatMounted && children}
        </div>
        {workMounted && (
          // Percentages are not zoomed, so the box still fills the area.
          <div hidden={!inWorkMode} className="h-full" style={contentZoom}>
            <WorkSurfaceHost visible={inWorkMode} />
          </div>
        )}
      </main>
      {!inWorkMode && isOpenKeyPoints && <CitePanel />}
      <LeaveRecordingQuestion />
    </div>
  );
}
