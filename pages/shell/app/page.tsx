import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { PageLoading } from '../kit/page-loading.tsx';
import { AppProviders } from './app-providers.tsx';
import { arrangementOf, pathOfHash } from './frame/route-arrangement.ts';
import { AuthGate } from './login/auth-gate.tsx';

/** Every window's page. The gate stands before the router and the kit, so that the login view waits for neither. */
export function Page() {
  const bare = useSyncExternalStore(followLocation, () => arrangementOf(pathOfHash(window.location.hash)) === 'bare');
  return (
    <AppProviders>
      {bare ? (
        <LazyWorkbench />
      ) : (
        <AuthGate>
          <LazyWorkbench />
        </AuthGate>
      )}
    </AppProviders>
  );
}

/** Not by `lazy`: React would hold the spinner for 300 ms, several times as long as the reading takes. */
function LazyWorkbench() {
  const [view, setView] = useState<ReactNode>(<PageLoading />);
  useEffect(() => {
    void import('./workbench.tsx').then(({ Workbench }) => setView(<Workbench />));
  }, []);
  return view;
}

/** Unlike "hashchange", this event also tells of the router's own moves. */
function followLocation(onChange: () => void): () => void {
  navigation.addEventListener('currententrychange', onChange);
  return () => navigation.removeEventListener('currententrychange', onChange);
}
