import { isRecord } from '@velmor/shared/is-record';
import { isProtectedUrl } from '../entry-values.ts';

export type Fetch = (address: string | URL, init?: RequestInit) => Promise<Response>;

/** One provider's protected-resource metadata lacks the required `resource`. These are its two addresses. */
export interface MetadataRepair {
  endpoint: string;
  metadataUrl: string;
}

export function checkOAuthUrl(address: string | URL): URL {
  const url = URL.canParse(String(address)) ? new URL(address) : undefined;
  if (!url || !isProtectedUrl(url) || url.username || url.password) throw new Error('Invalid MCP OAuth URL');
  return url;
}

/** An HTTPS server may not send us to a plain address: that would let it reach programs on this machine. */
export function isDowngrade(serverUrl: string, url: URL): boolean {
  return new URL(serverUrl).protocol === 'https:' && url.protocol !== 'https:';
}

/** Every request of one authorisation goes through this function. */
export function oauthFetch(serverUrl: string, signal: AbortSignal, repair?: MetadataRepair): Fetch {
  const checked: Fetch = async (address, init) => {
    const url = checkOAuthUrl(address);
    if (isDowngrade(serverUrl, url)) throw new Error('Insecure OAuth endpoint');
    return fetch(url, { ...init, redirect: 'error', signal });
  };
  return repair?.endpoint === serverUrl ? withRepairedMetadata(checked, repair) : checked;
}

function withRepairedMetadata(request: Fetch, { endpoint, metadataUrl }: MetadataRepair): Fetch {
  const metadata = withoutQuery(new URL(metadataUrl));
  return async (address, init) => {
    let response = await request(address, init);
    const url = new URL(address);
    if ((init?.method ?? 'GET').toUpperCase() !== 'GET' || withoutQuery(url) !== metadata) return response;
    if (response.status === 404 && url.searchParams.get('resource') === endpoint) {
      await response.body?.cancel();
      response = await request(metadata, init);
    }
    return response.ok ? withResource(response, endpoint) : response;
  };
}

async function withResource(response: Response, endpoint: string): Promise<Response> {
  // What is no JSON passes unchanged, and the library reports it.
  const document: unknown = await response
    .clone()
    .json()
    .catch(() => null);
  if (!isRecord(document) || 'resource' in document) return response;
  const servers = document.authorization_servers;
  if (!Array.isArray(servers) || servers.length !== 1 || servers[0] !== new URL(endpoint).origin) return response;
  const headers = new Headers(response.headers);
  headers.delete('content-length');
  headers.delete('content-encoding');
  headers.set('Content-Type', 'application/json');
  return new Response(JSON.stringify({ ...document, resource: endpoint }), { status: response.status, headers });
}

function withoutQuery({ origin, pathname }: URL): string {
  return origin + pathname;
}
