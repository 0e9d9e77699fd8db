/** Loopback requests contain the agent server's tokens, and never use a proxy. */
const LOOPBACK = '127.0.0.1,localhost,::1';
const PROXY_SCHEME = /^(https?|socks5?):\/\//i;

export interface ProxySettings {
  /** "" for a direct connection. */
  httpProxy: string;
  httpsProxy: string;
  noProxy: string;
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
  };
}
