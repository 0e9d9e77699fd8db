import { callHost } from './page-bridge.ts';

/** The signed-in user's account, as the host keeps it. */
export const accountClient = {
  getVerifyCode: (params: { phone: string }) => callHost('getVerifyCode', params),
  verifyCode: (params: { phone: string; code: string }) => callHost('verifyCode', params),
  getUserInfo: () => callHost('getUserInfo'),
  getModelList: () => callHost('getModelList'),
  /** An address without a scheme is a page of the maker's own site. */
  openBrowser: (params: { url: string }) => callHost('openBrowser', params),
};
