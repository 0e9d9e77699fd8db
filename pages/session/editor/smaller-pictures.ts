import { MAX_IMAGE_BYTES } from '@velmor/shared/agent-server/prompt';
import { toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { scaledPicture } from '../../shell/base/scaled-picture.ts';
import { fileOpsClient } from '../../shell/host/file-ops-client.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { guessAttachmentMime } from '../model/prompt/attachment-mime.ts';
import type { EditorPart } from '../model/prompt/editor-parts.ts';
import { storeBytes } from './file-blocks.ts';

/** Model providers shrink larger pictures themselves. */
const MAX_SIDE_PX = 2048;
const SMALLEST_SIDE_PX = 256;
const SHOWN_TO_MODELS = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

/**
 * Gives each picture that no model would get, because of its size or its format, a copy that models can see. The picture
 * itself stays as it is. One that cannot be copied is sent as it is, and then the model gets only its path.
 */
export function withSmallerPictures(
  parts: readonly EditorPart[],
  workspaceRoot: string | undefined,
): Promise<EditorPart[]> {
  return Promise.all(
    parts.map(async (part) => {
      if (part.type !== 'file' || !workspaceRoot) return part;
      try {
        return { ...part, pictureForModel: await smallerCopyOf(part, workspaceRoot) };
      } catch (error) {
        rendererLogger.warn('[SessionSurface] Could not make a picture smaller:', error);
        return part;
      }
    }),
  );
}

async function smallerCopyOf(
  { path, label, mime }: Extract<EditorPart, { type: 'file' }>,
  workspaceRoot: string,
): Promise<string | undefined> {
  const type = guessAttachmentMime({ name: label || path, type: mime });
  if (!path.startsWith('/') || !type.startsWith('image/') || type === 'image/svg+xml') return undefined;
  const { data } = await fileOpsClient.info(path, SILENT);
  if (!data || (data.size <= MAX_IMAGE_BYTES && SHOWN_TO_MODELS.includes(type))) return undefined;
  const response = await fetch(toAppFileUrlOfPath(path));
  const picture = await shrink(await response.blob());
  const name = picture.type === 'image/png' ? 'picture.png' : 'picture.jpg';
  const stored = await storeBytes(new File([picture], name), workspaceRoot);
  return stored?.filePath;
}

async function shrink(original: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(original);
  try {
    for (let side = MAX_SIDE_PX; ; side /= 2) {
      const scale = Math.min(1, side / Math.max(bitmap.width, bitmap.height));
      // JPEG has no transparency: on any background that it gets, a drawing of the same colour would vanish.
      const picture = await scaledPicture(bitmap, scale, 'image/png');
      if (picture.size <= MAX_IMAGE_BYTES || side <= SMALLEST_SIDE_PX) return picture;
    }
  } finally {
    bitmap.close();
  }
}
