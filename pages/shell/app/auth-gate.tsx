import { type ReactNode, useEffect } from 'react';
import { sendToHost } from '../base/page-bridge.ts';
import { useLoginOpen } from '../state/user-provider.tsx';
import { LoginView } from './login-view.tsx';
import { PageLoading } from './page-loading.tsx';

/** Nothing of the program shows before somebody is signed in. */
export function AuthGate({ children }: { children: ReactNode }) {
  const { userLoading, isVisitor } = useLoginOpen();

  useEffect(() => {
    if (!userLoading) sendToHost('window:setMode', { mode: isVisitor ? 'login' : 'main' });
  }, [userLoading, isVisitor]);

  if (userLoading) return <PageLoading />;
  return isVisitor ? <LoginView /> : children;
}
