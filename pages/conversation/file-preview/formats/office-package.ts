import { decodeText } from '@velmor/shared/text-encoding';
import { zipSync } from 'fflate';
import { PreviewFailure } from './preview-failure.ts';
import { isZip, ZipArchive } from './zip-archive.ts';

export type PackageParts = Record<string, Uint8Array>;

/**
 * The same office file without compression, so that a library cannot be made to unpack gigabytes.
 * @param changes What is to be changed in the text of a part, by the part's name.
 */
export async function uncompressedPackage(
  bytes: Uint8Array<ArrayBuffer>,
  changes: Record<string, (xml: string) => string>,
): Promise<Uint8Array> {
  const parts = await partsOf(bytes);
  for (const [name, change] of Object.entries(changes)) {
    if (parts[name]) parts[name] = new TextEncoder().encode(change(decodeText(parts[name])));
  }
  return packageOf(parts);
}

/** What the previews of workbooks and documents leave out. Pictures are missing only in workbooks. */
const OMITTED_PARTS = /^(?:xl\/(?:charts|diagrams|media)|word\/(?:charts|diagrams))\/[^/]+$/;

/** False for the old formats. */
export function hasOmittedDrawings(bytes: Uint8Array<ArrayBuffer>): boolean {
  return isZip(bytes) && new ZipArchive(bytes).entries.some(({ name }) => OMITTED_PARTS.test(name));
}

export async function partsOf(bytes: Uint8Array<ArrayBuffer>): Promise<PackageParts> {
  // A protected office file is wrapped in a compound file.
  if (bytes[0] === 0xd0 && bytes[1] === 0xcf) throw new PreviewFailure('protected');
  const archive = new ZipArchive(bytes);
  const parts: PackageParts = {};
  for (const entry of archive.entries) parts[entry.name] = await archive.unpack(entry);
  return parts;
}

export function packageOf(parts: PackageParts): Uint8Array {
  return zipSync(parts, { level: 0 });
}

export function elementFrom(xml: string): Element {
  return new DOMParser().parseFromString(xml, 'application/xml').documentElement;
}
