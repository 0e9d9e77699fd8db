import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { finished } from 'node:stream/promises';
import { checkOAuthUrl } from './oauth-fetch.ts';

/** The browser's request after the consent. It stays open until the result for the user is known. */
export interface OAuthCallback {
  query: URLSearchParams;
  answer(page: keyof typeof RESULT_PAGES): Promise<void>;
}

const DEFAULT_PATH = '/mcp/oauth/callback';

const RESULT_PAGES = {
  wrongState: [400, '授权链接无效', '请返回Velmor，重新打开授权页面。'],
  denied: [200, '授权已取消', '如需连接，可返回Velmor重新发起授权。'],
  authorized: [200, '授权成功', '可以关闭此页面，返回Velmor使用 MCP。'],
  failed: [502, '授权未完成', '请返回Velmor重试。'],
} as const;

const PAGE_STYLE = `:root{color-scheme:light dark}
body{display:grid;place-items:center;min-height:100vh;margin:0;font:16px/1.6 system-ui,sans-serif}
main{box-sizing:border-box;width:calc(100% - 2rem);max-width:24rem;padding:2rem;border:1px solid #8885;border-radius:12px}
h1{margin:1rem 0 .5rem;font-size:1.375rem}p{margin:0;opacity:.75}`;

/** Receives the one redirect of an authorisation, on the loopback interface. */
export class OAuthCallbackServer {
  /** Proves that a redirect belongs to this authorisation. */
  readonly state = randomBytes(32).toString('base64url');
  private readonly server = createServer((request, response) => this.handle(request, response));
  private readonly fixedRedirect: URL | undefined;
  private deliver: ((callback: OAuthCallback) => void) | undefined;

  constructor(private readonly settings: { redirectUri?: string; callbackPort?: number }) {
    this.fixedRedirect = settings.redirectUri ? checkRedirectUri(settings.redirectUri) : undefined;
  }

  /** Resolves to the redirect URL. */
  async listen(): Promise<string> {
    const port = this.fixedRedirect ? Number(this.fixedRedirect.port || 80) : (this.settings.callbackPort ?? 0);
    await once(this.server.listen(port, '127.0.0.1'), 'listening');
    // A server on a port always has an address of this form.
    const address = this.server.address() as AddressInfo;
    return this.settings.redirectUri || `http://127.0.0.1:${address.port}${DEFAULT_PATH}`;
  }

  nextCallback(): Promise<OAuthCallback> {
    return new Promise((resolve) => {
      this.deliver = resolve;
    });
  }

  /** Browsers keep spare connections open, which would hold the port. */
  close(): void {
    this.server.close().closeAllConnections();
  }

  private handle({ method, url = '' }: IncomingMessage, response: ServerResponse): void {
    const [path, ...rest] = url.split('?');
    const query = new URLSearchParams(rest.join('?'));
    const answer: OAuthCallback['answer'] = (page) => writeOAuthResultPage(response, RESULT_PAGES[page]);
    if (!this.deliver || method !== 'GET' || path !== (this.fixedRedirect?.pathname ?? DEFAULT_PATH)) {
      response.writeHead(404).end();
    } else if (query.get('state') !== this.state) {
      void answer('wrongState');
    } else {
      this.deliver({ query, answer });
      this.deliver = undefined;
    }
  }
}

function checkRedirectUri(address: string): URL {
  const url = checkOAuthUrl(address);
  if (url.protocol !== 'http:' || !['127.0.0.1', 'localhost'].includes(url.hostname) || url.search || url.hash) {
    throw new Error('MCP OAuth redirect must use a local HTTP callback');
  }
  return url;
}

/** Resolves when the page has been sent, or the user has closed the tab. */
async function writeOAuthResultPage(
  response: ServerResponse,
  [status, title, text]: readonly [number, string, string],
): Promise<void> {
  response.writeHead(status, {
    'Content-Type': 'text/html; charset=utf-8',
    'Cache-Control': 'no-store',
    'Referrer-Policy': 'no-referrer',
    'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'; frame-ancestors 'none'",
  });
  response.end(`<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Velmor · ${title}</title>
<style>${PAGE_STYLE}</style>
<main><strong>Velmor</strong><h1>${title}</h1><p>${text}</p></main>
</html>`);
  // A closed tab changes nothing about the authorisation.
  await finished(response).catch(() => {});
}
