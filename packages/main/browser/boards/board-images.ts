/*
 * Puts a picture from disk into a board document. An import runs in two steps: readImage checks
 * the file and encodes it as a data URL before the board is locked, then embedImage adds it to the
 * board that was read under the lock. A slow or refused picture thus never holds the lock.
 */
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import type { BoardDocument } from '@velmor/shared/board-document';
import { filesToStore, filesWithoutRoom } from '@velmor/shared/board-pictures';
import { requireRegularFile } from '../../core/local-files/regular-file.ts';
import { createBoardElement, newId } from './board-document.ts';
import { BoardServiceError, boardFull } from './board-errors.ts';
import { finiteOr } from './board-operations.ts';

/** Images are embedded in the board file, which is read and written as a whole. */
const MAX_IMAGE_BYTES = 5_242_880;

const IMAGE_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.svg', 'image/svg+xml'],
]);

interface EncodedImage {
  mimeType: string;
  dataURL: string;
}

export interface ImagePlacement {
  operationId: string;
  imagePath: string;
  x?: number;
  y?: number;
  source?: Record<string, unknown>;
}

/**
 * The extension alone decides the type, in any letter case: photo.PNG gives image/png.
 */
export async function readImage(imagePath: string): Promise<EncodedImage> {
  const mimeType = IMAGE_TYPES.get(extname(imagePath).toLowerCase());
  if (!mimeType) throw new BoardServiceError('UNSUPPORTED_IMAGE', `unsupported image: ${imagePath}`);
  await requireRegularFile(imagePath);
  // Checked before the file is read. Exactly 5,242,880 bytes still pass, and base64 makes about
  // 6.99 million characters of them.
  if ((await stat(imagePath)).size > MAX_IMAGE_BYTES) {
    throw new BoardServiceError('IMAGE_TOO_LARGE', `image exceeds ${MAX_IMAGE_BYTES} bytes`);
  }
  return { mimeType, dataURL: `data:${mimeType};base64,${await readFile(imagePath, 'base64')}` };
}

/** Adds the file, its element and its source record to the board. */
export function embedImage(
  board: BoardDocument,
  fileId: string,
  { mimeType, dataURL }: EncodedImage,
  { operationId, imagePath, x, y, source }: ImagePlacement,
): void {
  const now = Date.now();
  const scene = board.canvas.document;
  const before = scene.files;
  // A new object, so that `before` still lists the files without the picture for the check below.
  scene.files = { ...before, [fileId]: { mimeType, id: fileId, dataURL, created: now, lastRetrieved: now } };
  scene.elements.push({
    ...createBoardElement(newId('image'), 'image', finiteOr(x, 80), finiteOr(y, 80)),
    width: 480,
    height: 320,
    strokeColor: 'transparent',
    roughness: 0,
    fileId,
    status: 'saved',
    scale: [1, 1],
  });
  // The board has already been changed here. The error keeps commitChange from reaching `store`,
  // so the file stays as it was.
  if (filesWithoutRoom(scene, before).size > 0) throw boardFull();
  scene.files = filesToStore(scene);
  // The operation's id leads a repeated import back to the first one's file: importImage looks for
  // it in these records.
  board.extensions.sources.push({
    id: newId('source'),
    operationId,
    fileId,
    path: imagePath,
    ...(source ?? { type: 'local-image' }),
  });
}
