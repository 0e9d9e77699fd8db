import { fileUrlToPath, toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { isLargeFile } from '../../shell/host/large-file.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';

const MIME_TYPES = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['bmp', 'image/bmp'],
  ['svg', 'image/svg+xml'],
  ['ico', 'image/x-icon'],
]);

/** Object addresses by "file://" address, finished or on their way. They are kept for the life of the page. */
const loads = new Map<string, Promise<string | null>>();

/** A page may not load "file://" addresses, so these pictures are read through the host and shown from memory. */
export async function loadLocalImage(image: HTMLImageElement): Promise<void> {
  const address = image.getAttribute('src') ?? '';
  const load = loads.get(address) ?? readPicture(address);
  loads.set(address, load);
  const objectAddress = await load;
  if (objectAddress) image.src = objectAddress;
  else loads.delete(address);
}

async function readPicture(address: string): Promise<string | null> {
  const path = fileUrlToPath(address);
  try {
    if (await isLargeFile(path)) return toAppFileUrlOfPath(path);
    const { code, data, msg } = await callHost('filePreview:readLocal', { path }, SILENT);
    if (code !== 0 || !data) throw new Error(msg || 'read failed');
    const type = MIME_TYPES.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase()) ?? 'application/octet-stream';
    return URL.createObjectURL(new Blob([Uint8Array.from(data.buffer)], { type }));
  } catch (error) {
    rendererLogger.warn('[markdown] read file image failed:', address, error);
    return null;
  }
}
