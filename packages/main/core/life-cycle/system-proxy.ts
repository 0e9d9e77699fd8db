import { proxySettingsOf } from '@velmor/shared/proxy-settings';

/** Sends every `fetch` of the host through the user's proxy, without a timeout for slow streams. */
export async function applySystemProxy(): Promise<void> {
  // Imported late: the module is large, and the window does not need it.
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici');
  // The log has not started yet. The address itself may contain a password.
  const proxy = proxySettingsOf(process.env, (name) =>
    console.warn(`[Main] Ignoring ${name}: not a usable proxy address`),
  );
  setGlobalDispatcher(new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0, ...proxy }));
}
