import type { UpdateNetwork } from '@velmor/desktop-shell';
import { fieldsOf } from '@velmor/shared/is-record';
import type { ProxySettings } from '@velmor/shared/proxy-settings';
import { Agent, type Dispatcher, EnvHttpProxyAgent, interceptors, request } from 'undici';
import { messageOf } from '../base/error-message.ts';

const MAX_REDIRECTS = 5;

/** The HTTP client's own error codes, and the system's codes for the same failures. */
const USUAL_CODES: Partial<Record<string, string>> = {
  UND_ERR_SOCKET: 'socket hang up',
  UND_ERR_RES_CONTENT_LENGTH_MISMATCH: 'socket hang up',
  UND_ERR_CONNECT_TIMEOUT: 'ETIMEDOUT',
};

/** The updater's own connections, so that it can drop a failing proxy without affecting other requests. */
export class UpdateSession implements UpdateNetwork {
  private dispatcher: Dispatcher;
  private proxies: URL[];

  constructor(proxy: ProxySettings) {
    this.dispatcher = new EnvHttpProxyAgent(proxy);
    this.proxies = [proxy.httpProxy, proxy.httpsProxy].filter(Boolean).map((address) => new URL(address));
  }

  async *get(url: string, signal: AbortSignal): AsyncIterable<Uint8Array> {
    const dispatcher = this.dispatcher.compose(interceptors.redirect({ maxRedirections: MAX_REDIRECTS }));
    try {
      const headers = { 'Cache-Control': 'no-cache' };
      const { statusCode, body } = await request(url, { dispatcher, signal, headers });
      if (statusCode !== 200) {
        await body.dump();
        throw new Error(`HTTP ${statusCode}: ${url}`);
      }
      yield* body;
    } catch (error) {
      throw this.withCode(error);
    }
  }

  async switchToDirectConnections(): Promise<void> {
    const proxied = this.dispatcher;
    this.dispatcher = new Agent();
    this.proxies = [];
    await proxied.destroy();
  }

  /** The updater decides by the code in the message whether a failure pauses the download or ends it. */
  private withCode(failure: unknown): Error {
    // For a name with several addresses, the error contains one error for each and has no message.
    const error: unknown = failure instanceof AggregateError ? failure.errors[0] : failure;
    const message = messageOf(error);
    if (this.isProxyUnreachable(error)) return new Error(`ERR_PROXY_CONNECTION_FAILED: ${message}`);
    const { code } = fieldsOf(error);
    const usual = typeof code === 'string' ? (USUAL_CODES[code] ?? code) : '';
    return new Error(message.includes(usual) ? message : `${usual}: ${message}`);
  }

  private isProxyUnreachable(error: unknown): boolean {
    const { syscall, hostname, port } = fieldsOf(error);
    return this.proxies.some((proxy) => {
      if (syscall === 'getaddrinfo') return hostname === proxy.hostname;
      return syscall === 'connect' && port === Number(proxy.port || (proxy.protocol === 'https:' ? 443 : 80));
    });
  }
}
