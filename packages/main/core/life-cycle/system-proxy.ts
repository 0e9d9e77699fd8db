import { proxySettingsOf, withoutTimeouts } from '@velmor/shared/proxy-settings';

/** Sends every `fetch` of the host through the user's proxy, without a timeout for slow streams. */
export async function applySystemProxy(): Promise<void> {
  // Imported late: the module is large, and the window does not need it.
  const { Dispatcher, EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici');
  // The log has not started yet. The address itself may contain a password.
  const proxy = proxySettingsOf(process.env, (name) =>
    console.warn(`[Main] Ignoring ${name}: not a usable proxy address`),
  );
  const agent = new EnvHttpProxyAgent(proxy);
  // A WebSocket gets through a proxy only in a tunnel.
  const tunnels = new EnvHttpProxyAgent({ ...proxy, proxyTunnel: true });
  const dispatch: typeof agent.dispatch = (options, handler) =>
    (options.upgrade ? tunnels : agent).dispatch(options, handler);
  setGlobalDispatcher(Object.assign(new Dispatcher(), { dispatch: withoutTimeouts(dispatch) }));
}
