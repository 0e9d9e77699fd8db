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

  const returnFocus = useRef<() => void>(null);
  useHubEvent('auth:sessionExpired', () => {
    returnFocus.current = rememberFocus();
  });

  useEffect(() => {
    if (userLoading) return;
    accountClient.setWindowMode(isVisitor ? 'login' : 'main');
    if (isVisitor) return;
    // A dialog that is shown again has just selected its first field, where the next letter would replace the text.
    returnFocus.current?.();
    returnFocus.current = null;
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

/** Gives a function that puts the focus back where it is now, in a text field with the same cursor or selection. */
function rememberFocus(): () => void {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLInputElement || focused instanceof HTMLTextAreaElement)) {
    return () => focused instanceof HTMLElement && focused.focus();
  }
  const { selectionStart, selectionEnd } = focused;
  return () => {
    focused.focus();
    // Checkboxes, for example, have none.
    if (selectionStart !== null) focused.setSelectionRange(selectionStart, selectionEnd);
  };
}
