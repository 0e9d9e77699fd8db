import { Activity, type ReactNode, useEffect, useRef, useState } from 'react';
import { accountClient } from '../../shell/host/account-client.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { PageLoading } from '../../shell/kit/page-loading.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { LoginView } from './login-view.tsx';

/**
 * Shows the program only while somebody is signed in. When the cloud ends the session, React hides the program with all
 * its dialogs and cleans up its effects, but keeps its state and its elements: the same user goes on with half-filled
 * forms and web pages. A sign-out, or the sign-in of another user, removes it.
 */
export function AuthGate({ children }: { children: ReactNode }) {
  const { userLoading, userInfo, isVisitor, sessionExpired } = useLoginOpen();
  const [lastUser, setLastUser] = useState<string | null>(null);
  const user = isVisitor && sessionExpired ? lastUser : userInfo.phone;
  if (user !== lastUser) setLastUser(user);

  const focused = useRef<Element>(null);
  useHubEvent('auth:sessionExpired', () => {
    focused.current = document.activeElement;
  });

  useEffect(() => {
    if (userLoading) return;
    accountClient.setWindowMode(isVisitor ? 'login' : 'main');
    if (isVisitor) return;
    // A dialog that is shown again has just selected its first field, where the next letter would replace the text.
    if (focused.current instanceof HTMLElement) focused.current.focus();
    focused.current = null;
  }, [userLoading, isVisitor]);

  if (userLoading) return <PageLoading />;
  return (
    <>
      {isVisitor && <LoginView sessionExpired={sessionExpired} />}
      {user !== null && (
        <Activity key={user} mode={isVisitor ? 'hidden' : 'visible'}>
          {children}
        </Activity>
      )}
    </>
  );
}
