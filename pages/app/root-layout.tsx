import { type ComponentType, useEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { arrangementOf } from '../shell/base/route-arrangement.ts';
import { useDoubleClicks } from '../shell/kit/double-click.ts';
import { PageLoading } from '../shell/kit/page-loading.tsx';
import { AppProviders } from './app-providers.tsx';
import { AuthGate } from './login/auth-gate.tsx';

/** What every route's page is drawn in. The kit and the frame are loaded behind the gate: the login view needs neither. */
export function RootLayout() {
  useDoubleClicks();
  const bare = arrangementOf(useLocation().pathname) === 'bare';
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

/** Not by `lazy`: React would hold the spinner for 300 ms, several times as long as the loading takes. */
function LazyWorkbench() {
  const [{ Workbench, error }, setLoaded] = useState<{ Workbench?: ComponentType; error?: unknown }>({});
  useEffect(() => {
    import('./workbench.tsx').then(
      (module) => setLoaded({ Workbench: module.Workbench }),
      (failure) => setLoaded({ error: failure }),
    );
  }, []);
  // The route's error boundary logs it and offers a reload.
  if (error) throw error;
  return Workbench ? <Workbench /> : <PageLoading />;
}
