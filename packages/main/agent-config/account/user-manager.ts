import { join } from 'node:path';
import type { WindowSystem } from '@velmor/desktop-shell';
import type { ActionResult } from '@velmor/shared/action-message';
import type { CloudResult, CurrentUser, LoginReply, SignInState } from '@velmor/shared/actions/account';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { success } from '../../core/channel/action-results.ts';
import { sendToPage } from '../../core/channel/page-addressing.ts';
import { JsonDocument } from '../../core/storage/json-document.ts';
import type { SecureStorage } from '../../core/storage/secure-storage.ts';
import type { MainWindow } from '../../core/windows/main-window.ts';
import { setWindowMode } from '../../core/windows/window-actions.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';
import { PLEXA_PROVIDER } from '../models/plexa-models.ts';

/** The user's file. The session token is not in it, except in one that an earlier version wrote. */
interface UserInfoFile {
  phone: string | null;
  username: string;
  avatar: string;
  token?: string;
}

/** The state of the router key that the program may have created for the account. */
interface ProvisionedRouterKey {
  isPlexaKeyAutoProvisioned(): boolean;
  isPlexaKeyUserModified(): boolean;
  resetPlexaAutoConfigFlags(): void;
}

export interface UserManagerNeeds {
  userDataFolder: string;
  cloudApi: CloudApi;
  secrets: Pick<SecureStorage, 'saveSecureObject' | 'loadSecureObject' | 'deleteSecureObject' | 'removeApiKey'>;
  routerKey: ProvisionedRouterKey;
  actions: Pick<ActionDispatcher, 'emitWithReturn'>;
  windows: Pick<WindowSystem, 'all'>;
  mainWindow: Pick<MainWindow, 'current'>;
  log: Logger;
}

type Profile = Pick<CurrentUser, 'username' | 'avatar'>;

const SESSION_RECORD = 'account-session';

/** Knows who is signed in, and signs in and out. */
export class UserManager {
  private readonly file: JsonDocument<UserInfoFile>;
  private currentUser: CurrentUser | null = null;
  private sessionExpired = false;
  /** Increases with every login and sign-out, so that a response to an earlier request can be discarded. */
  private authRevision = 0;
  /** The last one since the start who has signed out, or whose session has ended. */
  private lastPhone: string | null = null;
  private readonly expiryListeners: (() => void)[] = [];
  private readonly otherUserListeners: (() => Promise<void>)[] = [];

  constructor(private readonly needs: UserManagerNeeds) {
    const { userDataFolder, cloudApi, log } = needs;
    this.file = new JsonDocument(join(userDataFolder, 'userInfo.json'), { accept: userInfoOrNull, log });
    cloudApi.setSession({
      token: () => this.getCurrentUserToken(),
      expired: () => this.clearUserInfo(),
    });
  }

  /** The stored user is there when this returns, the newest profile when its promise resolves. */
  async loadUserInfo(): Promise<void> {
    const revision = this.authRevision;
    try {
      this.currentUser = this.readStoredUser();
      if (!this.currentUser) return;
      const { code, data } = await this.needs.cloudApi.get<Partial<Profile>>('/api/v1/account/getUserInfo');
      if (code === 0 && data) this.updateProfile(revision, data);
    } catch (error) {
      this.needs.log.error('[UserManager] Failed to load the user:', error);
    }
  }

  /** Returns whether the user will still be signed in after a restart. */
  saveUserInfo(user: CurrentUser): boolean {
    this.currentUser = user;
    try {
      this.needs.secrets.saveSecureObject(SESSION_RECORD, { token: user.token });
      this.file.write({ phone: user.phone, username: user.username, avatar: user.avatar });
      return true;
    } catch (error) {
      this.needs.log.error('[UserManager] Failed to save the user:', error);
      return false;
    }
  }

  getCurrentUser(): ActionResult<SignInState> {
    const { currentUser: userInfo, sessionExpired } = this;
    const isVisitor = userInfo === null;
    return success({ userInfo, isVisitor, ...(isVisitor && sessionExpired && { sessionExpired }) });
  }

  getCurrentUserToken(): string | null {
    return this.currentUser?.token ?? null;
  }

  /** Changes with every login and sign-out. */
  getAuthRevision(): number {
    return this.authRevision;
  }

  async editUserInfo(change: Partial<Profile>): Promise<CloudResult<Partial<Profile>>> {
    const revision = this.authRevision;
    const result = await this.needs.cloudApi.post<Partial<Profile>>('/api/v1/account/update', change);
    if (result.code === 0 && result.data) this.updateProfile(revision, result.data);
    return result;
  }

  getVerifyCode(params: { phone: string }): Promise<CloudResult> {
    return this.needs.cloudApi.post('/api/v1/account/code', { ...params, type: 'login' });
  }

  /** Answers only after the handlers of "user:loggedIn" have finished. */
  async verifyCode(params: { phone: string; code: string }): Promise<CloudResult<LoginReply>> {
    const origin = { source: 'terminal', timestamp: String(Date.now()), type: 'login' };
    const result = await this.needs.cloudApi.post<LoginReply>('/api/v1/account/msg_login', { ...params, ...origin });
    const { phone, username = '', session_id: token = '', avatar = '' } = result.data ?? {};
    if (result.code === 0 && phone && token) {
      this.authRevision += 1;
      const isOther = this.lastPhone !== null && this.lastPhone !== phone;
      if (isOther) await Promise.all(this.otherUserListeners.map((forget) => forget()));
      const userInfo = { phone, username, token, avatar };
      this.saveUserInfo(userInfo);
      await this.needs.actions.emitWithReturn('user:loggedIn', { userInfo });
    }
    return result;
  }

  async logout(): Promise<ActionResult<null>> {
    const token = this.currentUser?.token;
    // A key that cannot be removed now is removed when another account signs in.
    this.persistLogout(() => this.removeProvisionedRouterKey());
    this.clearUserInfo('logout');
    if (token) void this.endRemoteSession(token);
    return success(null);
  }

  /** Called when the cloud has ended the session. A sign-out by the user stops the agent server instead. */
  onSessionExpired(listener: () => void): void {
    this.expiryListeners.push(listener);
  }

  /** Called before another user than the last one is signed in. The sign-in waits for the listener. */
  onOtherUser(listener: () => Promise<void>): void {
    this.otherUserListeners.push(listener);
  }

  /** Forgets the user and turns the main window back to the sign-in view. */
  clearUserInfo(reason: 'logout' | 'expired' = 'expired'): void {
    this.authRevision += 1;
    this.lastPhone = this.currentUser?.phone ?? this.lastPhone;
    this.currentUser = null;
    this.sessionExpired = reason === 'expired';
    // Each of the two alone already means "signed out" at the next start.
    this.persistLogout(() => this.needs.secrets.deleteSecureObject(SESSION_RECORD));
    this.persistLogout(() => this.file.write({ phone: null, username: '', avatar: '' }));
    if (reason === 'expired') for (const listener of this.expiryListeners) listener();
    for (const window of this.needs.windows.all()) {
      if (window.isDestroyed()) continue;
      try {
        // The other windows show a file or an update, also to nobody: nothing would ever enlarge them again.
        if (window === this.needs.mainWindow.current) setWindowMode(window, 'login');
        sendToPage(window.page, reason === 'logout' ? 'auth:loggedOut' : 'auth:sessionExpired', {});
      } catch (error) {
        this.needs.log.warn('[UserManager] Logout broadcast failed:', error);
      }
    }
  }

  private readStoredUser(): CurrentUser | null {
    const stored = this.file.read();
    if (!stored?.phone) return null;
    const { phone, username, avatar, token: earlierToken } = stored;
    if (earlierToken) {
      const user = { phone, username, avatar, token: earlierToken };
      this.saveUserInfo(user);
      return user;
    }
    const token = this.needs.secrets.loadSecureObject(SESSION_RECORD)?.token;
    return typeof token === 'string' && token ? { phone, username, avatar, token } : null;
  }

  private updateProfile(revision: number, { username, avatar }: Partial<Profile>): void {
    const user = this.currentUser;
    if (!user || this.authRevision !== revision) return;
    this.saveUserInfo({ ...user, username: username ?? user.username, avatar: avatar ?? user.avatar });
  }

  /** The key was fetched for this account; the next one must not work at its expense. One entered by hand stays. */
  private removeProvisionedRouterKey(): void {
    const { routerKey, secrets, log } = this.needs;
    const autoProvisioned = routerKey.isPlexaKeyAutoProvisioned();
    const userModified = routerKey.isPlexaKeyUserModified();
    if (autoProvisioned && !userModified) {
      secrets.removeApiKey(PLEXA_PROVIDER);
      routerKey.resetPlexaAutoConfigFlags();
      log.info('[UserManager] Auto-provisioned plexa-cn key cleaned on logout');
    } else {
      log.info(
        `[UserManager] plexa-cn key kept on logout (autoProvisioned=${autoProvisioned}, userModified=${userModified})`,
      );
    }
  }

  private async endRemoteSession(token: string): Promise<void> {
    const headers = { Authorization: `Bearer ${token}` };
    const result = await this.needs.cloudApi.post('/api/v1/account/logout', undefined, { headers });
    if (result.code !== 0) this.needs.log.warn('[UserManager] Remote logout failed:', result);
  }

  private persistLogout(step: () => void): void {
    try {
      step();
    } catch (error) {
      this.needs.log.warn('[UserManager] Failed to persist logout:', error);
    }
  }
}

function userInfoOrNull(value: unknown): UserInfoFile | null {
  if (typeof value !== 'object' || value === null) return null;
  const { phone, username, avatar, token } = fieldsOf(value);
  return {
    phone: firstText(phone) || null,
    username: firstText(username),
    avatar: firstText(avatar),
    token: firstText(token),
  };
}
