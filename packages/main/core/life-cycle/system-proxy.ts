/** The host talks to the agent server on this machine: no proxy may see those calls and their tokens. */
const NEVER_PROXIED = '127.0.0.1,localhost,::1';

/** Lets every `fetch` of the host go through the user's proxy, and wait for slow streams for as long as they last. */
export async function applySystemProxy(): Promise<void> {
  // Loaded here and not at the top: it is large, and the window does not need it.
  const { EnvHttpProxyAgent, setGlobalDispatcher } = await import('undici');
  const exceptions = process.env.NO_PROXY ?? process.env.no_proxy;
  const noProxy = exceptions ? `${NEVER_PROXIED},${exceptions}` : NEVER_PROXIED;
  setGlobalDispatcher(new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0, noProxy }));
}
