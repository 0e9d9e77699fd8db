/*
 * Chooses the surroundings of the current route from its path. A bare route gets its page alone
 * inside the kit, and the others also get the window controls and the configuration dialogs.
 */
import { Outlet, useLocation } from 'react-router';
import { arrangementOf } from '../shell/base/route-arrangement.ts';
import { KitProvider } from '../shell/kit/kit-provider.tsx';
import { useLostFocus } from '../shell/kit/lost-focus.ts';
import { useUndoOnlyInFocus } from '../shell/kit/undo-in-focus.ts';
import { MainFrame } from './frame/main-frame.tsx';
import { WindowControls } from './frame/window-controls.tsx';
import { ConfigPromptDialogs } from './service/config-prompt-dialogs.tsx';

/** Everything behind the login view: the kit, and the route's page in its arrangement. */
export function Workbench() {
  const arrangement = arrangementOf(useLocation().pathname);
  useLostFocus();
  useUndoOnlyInFocus();
  return (
    <KitProvider>
      {arrangement === 'bare' ? <Outlet /> : <SignedInLayout framed={arrangement === 'framed'} />}
    </KitProvider>
  );
}

/**
 * Controls and dialogs stand outside the choice between the two layouts, so both have them.
 * Without the frame, a fixed strip at the top carries the `drag` class instead.
 */
function SignedInLayout({ framed }: { framed: boolean }) {
  return (
    <>
      {framed ? (
        <MainFrame>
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
      <ConfigPromptDialogs />
    </>
  );
}
