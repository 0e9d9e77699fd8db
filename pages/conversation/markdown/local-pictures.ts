import { fileUrlToPath, toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { fileVersion } from '../../shell/host/file-version.ts';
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

interface Picture {
  fileVersion: string;
  /** The address that an element can show. */
  address: Promise<string | null>;
}

/** What was last read for each "file://" address. It is kept for the life of the page. */
const pictures = new Map<string, Picture>();
/** The "file://" addresses of the elements that show a picture from memory. */
const fileAddresses = new WeakMap<HTMLImageElement, string>();

/**
 * A page may not load "file://" addresses, so these pictures are read through the host and shown from memory. A file that
 * has changed since is read again.
 */
export async function loadLocalImage(image: HTMLImageElement): Promise<void> {
  const fileAddress = fileAddresses.get(image) ?? image.getAttribute('src') ?? '';
  fileAddresses.set(image, fileAddress);
  // The picture must not disappear while the host is asked.
  await show(image, pictures.get(fileAddress));

  const path = fileUrlToPath(fileAddress);
  const version = await fileVersion(path).catch(() => '');
  const known = pictures.get(fileAddress);
  if (known?.fileVersion === version) return show(image, known);
  const picture = { fileVersion: version, address: readPicture(path, version) };
  pictures.set(fileAddress, picture);
  await show(image, picture);
  // Elements that show the former picture keep it.
  const formerAddress = await known?.address;
  if (formerAddress) URL.revokeObjectURL(formerAddress);
}

/** Shows the present state of the files whose pictures are in the element. */
export function refreshLocalImages(root: Element): void {
  for (const image of root.querySelectorAll('img')) if (fileAddresses.has(image)) void loadLocalImage(image);
}

/** Undefined for a picture that is not a local file. */
export function fileAddressOf(image: HTMLImageElement): string | undefined {
  return fileAddresses.get(image);
}

async function show(image: HTMLImageElement, picture: Picture | undefined): Promise<void> {
  const address = await picture?.address;
  if (address && image.getAttribute('src') !== address) image.src = address;
}

async function readPicture(path: string, version: string): Promise<string | null> {
  try {
    if (await isLargeFile(path)) {
      // Where the file really comes from: the page may show a picture of another origin, but not copy it.
      const { url } = await fetch(toAppFileUrlOfPath(path), { method: 'HEAD' });
      // The page loads a picture only once from the same address.
      return `${url}#${encodeURIComponent(version)}`;
    }
    const { code, data, msg } = await callHost('filePreview:readLocal', { path }, SILENT);
    if (code !== 0 || !data) throw new Error(msg || 'read failed');
    const type = MIME_TYPES.get(path.slice(path.lastIndexOf('.') + 1).toLowerCase()) ?? 'application/octet-stream';
    return URL.createObjectURL(new Blob([Uint8Array.from(data.buffer)], { type }));
  } catch (error) {
    rendererLogger.warn('[markdown] read file image failed:', path, error);
    return null;
  }
}
