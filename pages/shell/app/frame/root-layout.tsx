/*
 * Picks the surroundings of a page from its path: none, the main frame, or a plain full-screen
 * area with window controls.
 */
import { Outlet, useLocation } from 'react-router';
import { useAgentService } from '../../state/agent-service.ts';
import { MainFrame } from './main-frame.tsx';
import { arrangementOf } from './route-arrangement.ts';
import { WindowControls } from './window-controls.tsx';

/** What every route's page is drawn in. */
export function RootLayout() {
  const arrangement = arrangementOf(useLocation().pathname);
  return arrangement === 'bare' ? <Outlet /> : <SignedInLayout framed={arrangement === 'framed'} />;
}

/**
 * A component of its own, so that a bare window never calls the agent service hook. Going between
 * framed and full-screen mounts the main frame anew.
 */
function SignedInLayout({ framed }: { framed: boolean }) {
  const agentService = useAgentService();
  return (
    <>
      {framed ? (
        <MainFrame agentService={agentService}>
          <Outlet />
        </MainFrame>
      ) : (
        <main className="h-full">
          <div className="drag fixed inset-x-0 top-0 h-14" />
          <Outlet />
        </main>
      )}
      <div className="fixed top-0 right-0 z-50 h-14">
        <WindowControls />
      </div>
    </>
  );
}
