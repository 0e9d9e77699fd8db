import { PanelLeft } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { cn } from '../../base/class-names.ts';
import { isMacPlatform } from '../../base/platform.ts';
import { useTranslation } from '../../base/translation.ts';
import { useEscape } from '../../kit/escape.ts';
import { IconButton } from '../../kit/icon-button.tsx';
import type { AgentService } from '../../state/agent-service.ts';
import { useLayout } from '../../state/layout-state.tsx';
import { useWindowZoom } from '../../state/window-zoom.ts';
import { HaldenAppProvider } from '../../state/work-page-state.tsx';
import { AppSidebar } from './app-sidebar.tsx';
import { WorkspaceShell } from './work-shell.tsx';

interface MainFrameProps {
  agentService: AgentService;
  /** The route's page, which belongs to the chat mode. The work mode has no routes. */
  children: ReactNode;
}

/** The sidebar and, beside it, one of the two modes. The other is only hidden, so that it keeps what is typed in it. */
export function MainFrame({ agentService, children }: MainFrameProps) {
  const { t } = useTranslation();
  const { appMode, smallScreen, sideOpen, setSideOpen } = useLayout();
  const { contentFactor } = useWindowZoom();
  const toggle = useRef<HTMLButtonElement>(null);
  const covered = smallScreen && sideOpen;

  const uncover = () => {
    setSideOpen(false);
    toggle.current?.focus();
  };
  useEscape(covered, uncover);

  return (
    <div className="relative flex h-full">
      {/* One button for both ways: it stays put, and keeps the focus, while the sidebar comes and goes. */}
      <IconButton
        ref={toggle}
        title={t(sideOpen ? 'common.collapse' : 'halden.expandSidebar')}
        aria-expanded={sideOpen}
        className={cn(
          'absolute top-3 z-30',
          isMacPlatform ? 'left-[calc(5.5rem/var(--velmor-zoom-ratio,1))]' : 'left-2',
        )}
        onClick={() => setSideOpen(!sideOpen)}
      >
        <PanelLeft />
      </IconButton>
      <AppSidebar />
      {covered && (
        <div aria-hidden="true" className="absolute inset-0 z-10 animate-fade-in bg-scrim" onClick={uncover} />
      )}

      <main inert={covered} className="relative min-w-0 flex-1">
        <div className="drag absolute inset-x-0 top-0 h-14" />
        <div hidden={appMode !== 'chat'} className="h-full">
          {children}
        </div>
        <div hidden={appMode !== 'work'} className="h-full" style={{ zoom: contentFactor }}>
          <HaldenAppProvider>
            <WorkspaceShell agentService={agentService} />
          </HaldenAppProvider>
        </div>
      </main>
    </div>
  );
}
