import { fileAddress } from '../channel/calls.ts';
import type { HostLink } from './host-link.ts';

const APP = /^app:\/\//i;
/** The browser gives a page of a server no "file://" address, so these go the same way. */
const FILE = /^(app)?file:\/\//i;
const STATUSES_WITHOUT_BODY = [204, 205, 304];

/** Makes `app://` and `appfile://` work for scripts: the browser refuses unknown schemes before the host could help. */
export function installSchemes(link: HostLink): void {
  const browserFetch = fetch;
  window.fetch = async (input, init) => {
    const url = input instanceof Request ? input.url : String(input);
    if (APP.test(url)) return fetchApp(link, new Request(input, init));
    if (!FILE.test(url)) return browserFetch(input, init);
    const { method, headers, signal } = new Request(input, init);
    return browserFetch(servedAddress(url), { method, headers, signal });
  };

  const { open } = XMLHttpRequest.prototype;
  XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, url: string | URL, ...rest: []) {
    Reflect.apply(open, this, [method, FILE.test(String(url)) ? servedAddress(String(url)) : url, ...rest]);
  };

  addEventListener('error', retryFileSource, true);
}

/**
 * Uses the link and not HTTP, so that no port gives access to `app://`, and a request that waits for the user needs no
 * connection.
 */
async function fetchApp(link: HostLink, request: Request): Promise<Response> {
  const { url, method, signal } = request;
  const sent = request.body ? await request.text() : '';
  signal.throwIfAborted();
  return new Promise((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason));
    link
      .ask('fetchApp', { url, method, body: sent })
      .then(({ status, headers, body }) => {
        resolve(new Response(STATUSES_WITHOUT_BODY.includes(status) ? null : body, { status, headers }));
      })
      .catch((cause: unknown) => reject(new TypeError('Failed to fetch', { cause })));
  });
}

function servedAddress(url: string): string {
  return fileAddress(url.replace(FILE, 'appfile://').replace(/#.*/, ''));
}

/**
 * A picture or video with a "file://" source fails at once. This hides the failure from the page and loads the file
 * another way.
 */
function retryFileSource(event: Event): void {
  const { target } = event;
  if (!(target instanceof HTMLImageElement || target instanceof HTMLMediaElement)) return;
  if (!target.src.startsWith('file://')) return;
  event.stopImmediatePropagation();
  target.src = servedAddress(target.src);
}
