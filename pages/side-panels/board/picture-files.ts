import { getDataURL } from '@excalidraw/excalidraw';
import type { BinaryFileData, ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types';
import { scaledPicture } from '../../shell/base/scaled-picture.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';

/** A larger picture is drawn anew. All pictures of a board share 90 MB. */
const MAX_BYTES = 3_000_000;
/** The canvas keeps each picture decoded, which takes four bytes for a pixel. This is more than a 4K screen has. */
const MAX_PIXELS = 12_000_000;
/** Of the WebP format. */
const MAX_SIDE = 16_383;

/**
 * Adds the file of a new picture, and answers its id. The canvas would make every picture so small that the text of a
 * screenshot could not be read, unless it has a file with this id already. Without an answer it does that.
 */
export async function addPictureFile(canvas: ExcalidrawImperativeAPI, original: File): Promise<string> {
  const id = await idOf(original);
  if (canvas.getFiles()[id] || original.type === 'image/svg+xml') return id;
  try {
    const picture = await withinLimits(original);
    const file = { id, mimeType: picture.type, dataURL: await getDataURL(picture), created: Date.now() };
    // The canvas's types are branded.
    canvas.addFiles([file as BinaryFileData]);
  } catch (error) {
    rendererLogger.info('[board] The canvas reads a picture itself:', error);
  }
  return id;
}

/** Not the canvas's own kind of id: the board may have the same picture from a time when it was made smaller. */
async function idOf(file: File): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer());
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

async function withinLimits(original: File): Promise<Blob> {
  const bitmap = await createImageBitmap(original);
  try {
    const [pixels, side] = [bitmap.width * bitmap.height, Math.max(bitmap.width, bitmap.height)];
    if (original.size <= MAX_BYTES && pixels <= MAX_PIXELS) return original;
    for (let limit = MAX_PIXELS; ; limit *= 0.7) {
      // WebP keeps transparency, but takes ten times as long as JPEG.
      const picture = await scaledPicture(
        bitmap,
        Math.min(1, Math.sqrt(limit / pixels), MAX_SIDE / side),
        'image/webp',
      );
      if (picture.size <= MAX_BYTES) return picture;
    }
  } finally {
    bitmap.close();
  }
}
