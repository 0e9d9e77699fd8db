/*
 * Classifies the files of a conversation by MIME type or name ending, and turns their references
 * into addresses.
 */
import { DIRECTORY_MIME } from '@velmor/shared/attachment-marker';
import { BOARD_MIME } from '@velmor/shared/board-document';
import { toFileUrl } from '../../shell/base/local-paths.ts';

/**
 * The ending may be followed by a query or fragment: "a.vboard?x" matches, "a.vboards" does not.
 */
const BOARD_ENDING = /\.vboard(?:[?#]|$)/i;
const IMAGE_ENDING = /\.(?:png|jpe?g|gif|webp|svg)$/i;

export interface FileReference {
  url?: string;
  filename?: string;
  mime?: string;
  source?: { path?: string; uri?: string };
}

/**
 * The directory type is checked first, so a folder named "a.png" is no image.
 */
export function isImageFile(mime: string | undefined, address: string): boolean {
  return mime !== DIRECTORY_MIME && (Boolean(mime?.startsWith('image/')) || IMAGE_ENDING.test(address));
}

export function isBoardFile({ url = '', filename = '', mime }: FileReference): boolean {
  return mime === BOARD_MIME || BOARD_ENDING.test(url) || BOARD_ENDING.test(filename);
}

/** A page may not load "file://" addresses. The host serves local files under "appfile://". */
export function toAppFileUrl(address: string): string {
  return address.replace(/^file:\/\//i, 'appfile://');
}

/**
 * An empty `url` counts as missing. Then the path comes before the URI, and "" means that there is
 * no address.
 */
export function fileUrlOfPart({ url, source }: FileReference): string {
  return url || (source?.path ? toFileUrl(source.path) : (source?.uri ?? ''));
}
