/*
 * Puts the login view in place of its children for a visitor, and keeps the host's window mode in
 * step.
 */
import { type ReactNode, useEffect } from 'react';
import { showHudToast } from '../../base/hud-toast.ts';
import { i18n } from '../../base/translation.ts';
import { accountClient } from '../../host/account-client.ts';
import { useHubEvent } from '../../host/hub-event.ts';
import { PageLoading } from '../../kit/page-loading.tsx';
import { useLoginOpen } from '../../state/user-provider.tsx';
import { LoginView } from './login-view.tsx';

/** Hides the program until somebody is signed in. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { userLoading, isVisitor } = useLoginOpen();

  useEffect(() => {
    // Waits for the user state, then runs again at each sign-in or sign-out.
    if (!userLoading) accountClient.setWindowMode(isVisitor ? 'login' : 'main');
  }, [userLoading, isVisitor]);

  // Translated when the event arrives, so the toast uses the language of that moment.
  useHubEvent('auth:sessionExpired', () => showHudToast(i18n.t('login.sessionExpired')));

  if (userLoading) return <PageLoading />;
  return isVisitor ? <LoginView /> : children;
}
