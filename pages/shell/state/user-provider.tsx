import type { CurrentUser, SignInState } from '@velmor/shared/actions/account';
import { createContext, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from '../base/translation.ts';
import { accountClient } from '../host/account-client.ts';
import { eventHub } from '../host/event-hub.ts';
import { useHubEvent } from '../host/hub-event.ts';
import { claimUnsentTexts } from '../host/unsent-texts.ts';
import defaultAvatar from './default-avatar.svg';
import { useProvided } from './provided.ts';

/** The current user. A visitor has no phone number and no token. */
type PageUser = Omit<CurrentUser, 'phone'> & { phone: string | null };

interface UserState {
  /** True until the host has first said who is signed in. Later loads leave the view, and what is typed in it, alone. */
  userLoading: boolean;
  userInfo: PageUser;
  isVisitor: boolean;
  /** Why there is nobody: the cloud has ended the session. */
  sessionExpired: boolean;
  setUserInfo(user: CurrentUser): void;
  setIsVisitor(isVisitor: boolean): void;
  resetUserInfo(): void;
  /** Asks the host for the signed-in user. Resolves to whether there is one. */
  updateUserInfo(): Promise<boolean>;
}

const UserContext = createContext<UserState | null>(null);

/** The page's copy of the signed-in user. */
export function UserProvider({ children }: { children: ReactNode }) {
  const { t } = useTranslation();
  const [user, setUser] = useState<CurrentUser | null>(null);
  const [isVisitor, setIsVisitor] = useState(true);
  const [sessionExpired, setSessionExpired] = useState(false);
  const [userLoading, setUserLoading] = useState(true);
  // A later load or a sign-out makes the answer to an earlier load worthless.
  const latestLoad = useRef(0);

  const settle = useCallback((settled: CurrentUser | null) => {
    latestLoad.current += 1;
    setUser(settled);
    setIsVisitor(settled === null);
    setUserLoading(false);
  }, []);
  const resetUserInfo = useCallback(() => settle(null), [settle]);

  const updateUserInfo = useCallback(async () => {
    latestLoad.current += 1;
    const load = latestLoad.current;
    const isLatest = () => load === latestLoad.current;
    const state = await readState();
    const loaded = userOf(state);
    // Before any view of the new user is shown.
    if (loaded && isLatest() && !claimUnsentTexts(loaded.phone)) {
      await eventHub.emit('otherUserSignedIn', undefined);
    }
    if (!isLatest()) return false;
    settle(loaded);
    setSessionExpired(state?.sessionExpired === true);
    return loaded !== null;
  }, [settle]);

  // Both at once: without its reason, the end of a session would look like a sign-out for one render.
  const end = (expired: boolean) => {
    setSessionExpired(expired);
    resetUserInfo();
  };
  useHubEvent('auth:loggedOut', () => end(false));
  useHubEvent('auth:sessionExpired', () => end(true));
  useEffect(() => {
    void updateUserInfo();
  }, [updateUserInfo]);

  const state = useMemo<UserState>(
    () => ({
      userLoading,
      userInfo: {
        ...(user ?? { phone: null, username: t('user.visitor'), token: '' }),
        avatar: user?.avatar || defaultAvatar,
      },
      isVisitor,
      sessionExpired,
      setIsVisitor,
      setUserInfo: setUser,
      resetUserInfo,
      updateUserInfo,
    }),
    [userLoading, user, isVisitor, sessionExpired, t, resetUserInfo, updateUserInfo],
  );
  return <UserContext value={state}>{children}</UserContext>;
}

export function useLoginOpen(): UserState {
  return useProvided(UserContext, 'useLoginOpen must be used within a UserProvider');
}

async function readState(): Promise<SignInState | null> {
  try {
    const { code, data } = await accountClient.getUserInfo();
    return code === 0 ? data : null;
  } catch {
    // Without an answer the user counts as signed out, and can continue in the login view.
    return null;
  }
}

function userOf(state: SignInState | null): CurrentUser | null {
  return state?.userInfo?.phone && !state.isVisitor ? state.userInfo : null;
}
