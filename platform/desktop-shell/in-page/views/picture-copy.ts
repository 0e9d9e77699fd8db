/* Runs in an unseen page of the views' browser. */
import { blobOf } from '../base64.ts';

/** The picture is a PNG as base64. */
export function copyPicture(picture: string, html: string): Promise<void> {
  const image = { 'image/png': blobOf(picture, 'image/png') };
  return navigator.clipboard.write([new ClipboardItem(html ? { 'text/html': html, ...image } : image)]);
}
