import type { ReactNode } from 'react';
import { LanguageProvider } from '../state/language-provider.tsx';
import { LoginOpenProvider } from '../state/layout-state.tsx';
import { UserProvider } from '../state/user-provider.tsx';

/** What lives as long as the page, whoever is signed in. A provider may use the hooks of those outside of it. */
export function AppProviders({ children }: { children: ReactNode }) {
  return (
    <LanguageProvider>
      <LoginOpenProvider>
        <UserProvider>{children}</UserProvider>
      </LoginOpenProvider>
    </LanguageProvider>
  );
}
