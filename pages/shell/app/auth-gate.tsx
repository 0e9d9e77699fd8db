/*
 * Chooses between spinner, login view and program by the state of the user, and tells the host
 * which window mode fits.
 */
import { type ReactNode, useEffect } from 'react';
import { accountClient } from '../base/account-client.ts';
import { useHubEvent } from '../base/hub-event.ts';
import { showHudToast } from '../base/hud-toast.ts';
import { i18n } from '../base/translation.ts';
import { useLoginOpen } from '../state/user-provider.tsx';
import { LoginView } from './login-view.tsx';
import { PageLoading } from './page-loading.tsx';

/** Nothing of the program shows before somebody is signed in. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { userLoading, isVisitor } = useLoginOpen();

  useEffect(() => {
    // Nothing is sent during loading, as the answer is not settled yet.
    if (!userLoading) accountClient.setWindowMode(isVisitor ? 'login' : 'main');
  }, [userLoading, isVisitor]);

  useHubEvent('auth:sessionExpired', () => showHudToast(i18n.t('login.sessionExpired')));

  if (userLoading) return <PageLoading />;
  // The children are mounted only for a signed-in user, so a sign-out drops their state.
  return isVisitor ? <LoginView /> : children;
}
