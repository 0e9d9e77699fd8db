import type { WindowMode } from '@velmor/shared/actions/window';
import { isOpenableLink } from '../base/foreign-links.ts';
import { dispatchWindowEvent, type OpenTarget } from '../base/window-events.ts';
import { type CallOptions, callHost, sendToHost } from './page-bridge.ts';

/** The signed-in user's account, as the host keeps it, and the few small things that views ask beside it. */
export const accountClient = {
  getVerifyCode: (params: { phone: string }, options?: CallOptions) => callHost('getVerifyCode', params, options),
  verifyCode: (params: { phone: string; code: string }, options?: CallOptions) =>
    callHost('verifyCode', params, options),
  getUserInfo: () => callHost('getUserInfo'),
  editUserInfo: (params: { username: string; avatar: string }) => callHost('editUserInfo', params),
  uploadAvatar: () => callHost('uploadAvatar'),
  getModelList: () => callHost('getModelList'),

  fetchLogout: () => callHost('logout'),
  forceLogout: () => callHost('logout:force'),
  /** Whether the agent works or waits for an approval. A check that fails must not keep anybody from leaving. */
  async checkLogoutRunning(): Promise<{ running: boolean }> {
    const { code, data } = await callHost('logout:check-running');
    return code === 0 && data ? data : { running: false };
  },

  setWindowMode: (mode: WindowMode) => sendToHost('window:setMode', { mode }),

  /** Opens the system's browser or mail program. A link for any other program stays closed. */
  async openBrowser({ url }: { url: string }): Promise<void> {
    if (isOpenableLink(url)) await callHost('openBrowser', { url });
  },
  /** The session that is on screen opens it in its side panel. */
  openInBuiltInBrowser(target: OpenTarget): void {
    dispatchWindowEvent('browser:open-url-in-tab', target);
  },
};
