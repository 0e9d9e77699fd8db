import type { WindowMode } from '@velmor/shared/actions/window';
import { dispatchWindowEvent, type OpenTarget } from '../base/window-events.ts';
import { type CallOptions, callHost, sendToHost } from './page-bridge.ts';
import { rendererLogger } from './page-logger.ts';

/** The signed-in user's account, as the host stores it, and a few small requests of the views. */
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
  /** Whether the agent works or waits for an approval. A failed check must not prevent the sign-out. */
  async checkLogoutRunning(): Promise<{ running: boolean }> {
    const answer = await callHost('logout:check-running').catch((error: unknown) => {
      rendererLogger.warn('[Account] The check for running tasks failed:', error);
    });
    return answer?.code === 0 && answer.data ? answer.data : { running: false };
  },

  setWindowMode: (mode: WindowMode) => sendToHost('window:setMode', { mode }),

  /** Hands any address to the system. For a link that a model or a web page wrote, use `openForeignLink`. */
  openBrowser: (params: { url: string }) => callHost('openBrowser', params),
  /** The session that is on screen opens it in its side panel. */
  openInBuiltInBrowser(target: OpenTarget): void {
    dispatchWindowEvent('browser:open-url-in-tab', target);
  },
};
