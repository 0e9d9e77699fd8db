import { normalize } from 'node:path';

/** The file behind "appfile://" and an absolute path, percent-encoded or not. Fails on a malformed encoding. */
export function resolveAppFile(url: string): string {
  return normalize(decodeURIComponent(url.replace(/^appfile:\/\//i, '')));
}
