import { accountClient } from '../../shell/host/account-client.ts';
import { callHost } from '../../shell/host/page-bridge.ts';

/** Null when the host refused. */
export async function fetchPublishedApps(params: { page: number; limit: number; ssoToken?: string }) {
  const { code, data } = await callHost('brantle:listPublishedApps', params);
  return code === 0 ? data : null;
}

/** Null when the host refused, and when the app has no web address. */
export async function fetchWebAppUrl(appId: string, mode: string, ssoToken?: string): Promise<string | null> {
  const { code, data } = await callHost('brantle:getWebAppUrl', { appId, mode, ssoToken });
  return code === 0 ? data : null;
}

/** Opens a page of the agent platform's console in the system's browser, signed in when there is a token. */
export async function openConsolePage(path: '/apps' | '/explore/apps', token?: string | null): Promise<void> {
  const { data: origin } = await callHost('brantle:getConsoleOrigin');
  if (!origin) return;
  const target = token ? `/console/api/sso/external?${new URLSearchParams({ token, redirect: path })}` : path;
  await accountClient.openBrowser({ url: origin + target });
}
