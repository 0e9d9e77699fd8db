import { type ReactNode, useEffect } from 'react';
import { accountClient } from '../../shell/host/account-client.ts';
import { PageLoading } from '../../shell/kit/page-loading.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { LoginView } from './login-view.tsx';

/** Hides the program until somebody is signed in. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { userLoading, isVisitor, sessionExpired } = useLoginOpen();

  useEffect(() => {
    if (!userLoading) accountClient.setWindowMode(isVisitor ? 'login' : 'main');
  }, [userLoading, isVisitor]);

  if (userLoading) return <PageLoading />;
  return isVisitor ? <LoginView sessionExpired={sessionExpired} /> : children;
}
