import { lazy, Suspense, useEffect } from 'react';
import { LanguageProvider, useLanguage } from '../state/language-provider.tsx';
import { LoginOpenProvider } from '../state/layout-state.tsx';
import { UserProvider } from '../state/user-provider.tsx';
import { AuthGate } from './auth-gate.tsx';
import { PageLoading } from './page-loading.tsx';

/** The update window and the file preview work without a signed-in user. */
const OPEN_TO_GUESTS = /^#?\/?(?:update|file-preview)(?:\?|$)/;

// The login view is drawn before anything of the program behind it is read.
const Workbench = lazy(() => import('./workbench.tsx'));

export function Page() {
  const workbench = (
    <Suspense fallback={<PageLoading />}>
      <Workbench />
    </Suspense>
  );
  return (
    <LanguageProvider>
      <RootLanguage />
      <LoginOpenProvider>
        <UserProvider>
          {OPEN_TO_GUESTS.test(window.location.hash) ? workbench : <AuthGate>{workbench}</AuthGate>}
        </UserProvider>
      </LoginOpenProvider>
    </LanguageProvider>
  );
}

/** Fonts, hyphenation and screen readers go by the root's language. */
function RootLanguage() {
  const { language } = useLanguage();
  useEffect(() => {
    document.documentElement.lang = language;
  }, [language]);
  return null;
}
