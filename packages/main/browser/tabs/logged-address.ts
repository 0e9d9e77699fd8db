import { messageOf } from '../../core/base/error-message.ts';

/** For the log: an address without its name and password, and without the query and fragment, which may be a sign-in. */
export function loggedAddress(url: string): string {
  return url.replace(/[?#].*/s, '').replace(/(:\/\/)[^/]*@/, '$1');
}

/** For the log: why an address could not be loaded. The message of such an error contains the address. */
export function loggedLoadFailure(error: unknown, url: string): string {
  return messageOf(error).replaceAll(url, () => loggedAddress(url));
}
