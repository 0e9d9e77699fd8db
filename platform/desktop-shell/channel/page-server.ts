import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, get, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join, sep } from 'node:path';
import { json } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { BLOCKING_CALL_PATH, FILE_PATH } from './calls.ts';
import { sendFile } from './send-file.ts';

/** The app's browser alone knows this name, and leads it to whatever port the server has: storage outlives the port. */
export const APP_HOST = 'velmor.localhost';
export const APP_ORIGIN = `http://${APP_HOST}`;
export const APP_DOCUMENT = `${APP_ORIGIN}/index.html`;
/** A window opens on this address, which has no content, and stays empty until it is ready for its document. */
export const EMPTY_DOCUMENT = `${APP_ORIGIN}/empty`;
/** The script of a dialog draws all of it. */
export const DIALOG_DOCUMENT = `${APP_ORIGIN}/dialog`;

const DIALOG_HTML = '<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark">';
const COOKIE_NAME = 'shell';
const ICON_PATH = '/favicon.ico';

/** The names of the built assets hold a hash of their content. */
const ASSET_HEADERS = { 'Cache-Control': 'max-age=31536000, immutable' };
const DOCUMENT_HEADERS = { 'Cache-Control': 'no-store' };
/** The browser must not cache the user's files, and a file that is shown as a page has no access to the app. */
const USER_FILE_HEADERS = {
  'Cache-Control': 'no-store',
  'Content-Security-Policy': 'sandbox',
  'X-Content-Type-Options': 'nosniff',
};

interface PageServerNeeds {
  appFolder: string;
  pagesUrl: string | undefined;
  /** The file behind an `appfile://` address; throws when there is none. */
  resolveFile(address: string): string;
  /** Resolves to JSON. */
  answerBlocking(pageId: number, name: string, argument: unknown): Promise<string | undefined>;
}

/**
 * Serves the pages and the user's files to the app's browser only. A secret that is new at every start identifies the
 * browser.
 */
export class PageServer {
  readonly cookie = { name: COOKIE_NAME, value: randomBytes(32).toString('hex') };
  private readonly server = createServer((request, response) => {
    this.answer(request, response).catch(() => (response.headersSent ? response.destroy() : refuse(response, 404)));
  });

  constructor(private readonly needs: PageServerNeeds) {}

  /** Resolves to the port. */
  async listen(): Promise<number> {
    await once(this.server.listen(0, '127.0.0.1'), 'listening');
    return (this.server.address() as AddressInfo).port;
  }

  stop(): void {
    this.server.close();
    this.server.closeAllConnections();
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.headers.host !== APP_HOST) return refuse(response, 403);
    const { href, pathname, searchParams } = new URL(request.url ?? '', APP_ORIGIN);
    // The first window opens before the browser has its cookie.
    if (href === EMPTY_DOCUMENT) {
      response.writeHead(204, DOCUMENT_HEADERS).end();
      return;
    }
    if (!this.hasCookie(request)) return refuse(response, 403);
    if (href === DIALOG_DOCUMENT) {
      response.writeHead(200, { ...DOCUMENT_HEADERS, 'Content-Type': 'text/html' }).end(DIALOG_HTML);
    } else if (pathname === BLOCKING_CALL_PATH) {
      const [pageId, name, argument] = (await json(request)) as [number, string, unknown];
      response.end((await this.needs.answerBlocking(pageId, name, argument)) ?? 'null');
    } else if (pathname === FILE_PATH) {
      await sendFile(request, response, this.needs.resolveFile(searchParams.get('address') ?? ''), USER_FILE_HEADERS);
    } else if (this.needs.pagesUrl && pathname !== ICON_PATH) {
      await passOn(request, response, this.needs.pagesUrl);
    } else {
      const headers = pathname.startsWith('/assets/') ? ASSET_HEADERS : DOCUMENT_HEADERS;
      await sendFile(request, response, this.pageFile(pathname), headers);
    }
  }

  private hasCookie({ headers }: IncomingMessage): boolean {
    const expected = Buffer.from(`${COOKIE_NAME}=${this.cookie.value}`);
    const cookies = (headers.cookie ?? '').split('; ').map((cookie) => Buffer.from(cookie));
    return cookies.some((cookie) => cookie.length === expected.length && timingSafeEqual(cookie, expected));
  }

  private pageFile(pathname: string): string {
    // The browser makes a window's icon from it.
    if (pathname === ICON_PATH) return join(this.needs.appFolder, 'assets', 'icon.png');
    const folder = join(this.needs.appFolder, 'dist');
    const file = join(folder, decodeURIComponent(pathname));
    if (!file.startsWith(folder + sep)) throw new Error(`"${pathname}" is no file of the pages.`);
    return file;
  }
}

/** Answers with what the development server has under the same path. The cookie stays here. */
async function passOn(request: IncomingMessage, response: ServerResponse, server: string): Promise<void> {
  const { cookie: _cookie, ...headers } = request.headers;
  // A new connection for each request: the development server may be closing an idle one at this moment.
  const options = { path: request.url, headers, agent: false };
  const [answer] = (await once(get(server, options), 'response')) as [IncomingMessage];
  await pipeline(answer, response.writeHead(answer.statusCode ?? 502, answer.headers));
}

function refuse(response: ServerResponse, status: number): void {
  response.writeHead(status, DOCUMENT_HEADERS).end();
}
