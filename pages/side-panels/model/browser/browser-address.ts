import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { isAbsolutePath } from '../../../shell/base/local-paths.ts';

const SEARCH_PAGE: string = import.meta.env.VITE_WEB_SEARCH_URL || 'https://www.bing.com/search';

/** Mostly a device at home or a server that is being written, which rarely have a certificate. */
const IP_ADDRESS = /^\d{1,3}(?:\.\d{1,3}){3}(?=[:/?#]|$)/;
/** Drawing a longer text in one line takes so long that a page could block the window with ever new addresses. */
const MAX_SHOWN_LENGTH = 2000;

const LOAD_FAILURES = [
  ['dns', /ERR_NAME_NOT_RESOLVED/i],
  ['refused', /ERR_CONNECTION_REFUSED/i],
  ['timeout', /ERR_CONNECTION_TIMED_OUT|ERR_TIMED_OUT/i],
  ['offline', /ERR_INTERNET_DISCONNECTED|ERR_NETWORK_CHANGED/i],
  ['certificate', /ERR_CERT_/i],
  ['missing', /ERR_FILE_NOT_FOUND/i],
  // An error status with no page, a loop of redirects, or no HTTP at all.
  ['answered', /ERR_HTTP_RESPONSE_CODE_FAILURE|ERR_TOO_MANY_REDIRECTS|ERR_INVALID_(HTTP_)?RESPONSE/i],
  // "Back" leads to the answer of a form that the site forbids to keep.
  ['notKept', /ERR_CACHE_MISS/i],
  ['stopped', /^Browser renderer stopped/],
] as const;

/** What a text in the address field means: a local file, an address, or a web search. */
export function destinationOf(text: string): { path: string } | { url: string } {
  if (isAbsolutePath(text)) return { path: text };
  if (/^(?:https?|file):\/\//i.test(text) || text.startsWith('about:')) return { url: text };
  if (IP_ADDRESS.test(text)) return { url: `http://${text}` };
  if (text.includes('.') && !text.includes(' ')) return { url: `https://${text}` };
  return { url: `${SEARCH_PAGE}?q=${encodeURIComponent(text)}` };
}

/** The address for the user: none for an empty tab. */
export function addressFor(url: string | undefined): string {
  return !url || url === 'about:blank' ? '' : url;
}

/** As much of the address as is drawn. */
export function shownAddress(url: string | undefined): string {
  return addressFor(url).slice(0, MAX_SHOWN_LENGTH);
}

export function hasPageUrl(url: string | undefined): boolean {
  const address = url?.trim().toLowerCase() ?? '';
  return address !== '' && !address.startsWith('about:blank');
}

/** @param refusal Why the host has refused to open what the user has entered. */
export function classifyLoadError(error: string, refusal?: RefusalReason) {
  if (refusal?.key === 'localFileMissing') return 'missing';
  return LOAD_FAILURES.find(([, pattern]) => pattern.test(error))?.[0] ?? 'generic';
}
