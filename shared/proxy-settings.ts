/** Loopback requests contain the agent server's tokens, and never use a proxy. */
const LOOPBACK = '127.0.0.1,localhost,::1';
const PROXY_SCHEME = /^(https?|socks5?):\/\//i;

export interface ProxySettings {
  /** "" for a direct connection. */
  httpProxy: string;
  httpsProxy: string;
  noProxy: string;
  /** Only https goes through a tunnel: many company proxies refuse one to port 80. */
  proxyTunnel: false;
}

interface AnswerHandler {
  onHeaders?(status: number, headers: Buffer[], resume: () => void, statusText: string): boolean;
}

/**
 * Reads the usual proxy variables as command-line tools do: an address without a scheme means HTTP, and "*" among the
 * exceptions switches the proxy off. A variable with an unusable address is ignored and named to `onUnusable`.
 */
export function proxySettingsOf(
  variables: Readonly<Record<string, string | undefined>>,
  onUnusable: (variable: string) => void,
): ProxySettings {
  const read = (name: string) => (variables[name] || variables[name.toUpperCase()] || '').trim();
  const exceptions = read('no_proxy')
    .split(/[,\s]+/)
    .filter(Boolean);
  const addressIn = (name: string) => {
    const value = read(name);
    if (!value || exceptions.includes('*')) return '';
    // The HTTP client always lets a SOCKS proxy resolve names, which is what the "h" asks for.
    const address = value.includes('://') ? value.replace(/^socks5h:/i, 'socks5:') : `http://${value}`;
    if (PROXY_SCHEME.test(address) && URL.canParse(address)) return address;
    onUnusable(name);
    return '';
  };
  return {
    httpProxy: addressIn('http_proxy'),
    httpsProxy: addressIn('https_proxy'),
    noProxy: [LOOPBACK, ...exceptions].join(','),
    proxyTunnel: false,
  };
}

/**
 * Wraps the function through which the HTTP client sends every request. Without a tunnel, the client applies its own
 * time-outs instead of the agent's, and leaves out the status text, which `fetch` then reports as "undefined".
 */
export function withoutTimeouts<Options extends object, Handler extends AnswerHandler>(
  dispatch: (options: Options, handler: Handler) => boolean,
): (options: Options, handler: Handler) => boolean {
  return (options, handler) => {
    const { onHeaders } = handler;
    if (onHeaders) {
      handler.onHeaders = (status, headers, resume, statusText = '') =>
        onHeaders.call(handler, status, headers, resume, statusText);
    }
    return dispatch({ headersTimeout: 0, bodyTimeout: 0, ...options }, handler);
  };
}
