import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface LocalSite {
  origin: string;
  /** The path and query of every request, oldest first. */
  requests: string[];
  close(): void;
}

/** Serves pages on the loopback address. A text is sent as an HTML page; a function answers the request itself. */
export async function startLocalSite(pages: Record<string, string | RequestListener>): Promise<LocalSite> {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const { url = '' } = request;
    requests.push(url);
    const page = pages[url.replace(/\?.*/, '')];
    if (typeof page === 'function') return page(request, response);
    response.writeHead(page === undefined ? 404 : 200, { 'Content-Type': 'text/html; charset=utf-8' });
    response.end(`<!doctype html>${page ?? 'Not found'}`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    close: () => server.close().closeAllConnections(),
  };
}
