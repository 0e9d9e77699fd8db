import { normalize } from 'node:path';
import { existingPathOf } from '@velmor/shared/existing-path';

/** The file behind "appfile://" and an absolute path, percent-encoded or not. Fails on a malformed encoding. */
export function resolveAppFile(url: string): string {
  return existingPathOf(normalize(decodeURIComponent(url.replace(/^appfile:\/\//i, ''))));
}
