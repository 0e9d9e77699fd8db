import { zipSync } from 'fflate';
import { ZipArchive } from './zip-archive.ts';

export type PackageParts = Record<string, Uint8Array>;

/** The same office file without compression, so that a library cannot be made to unpack gigabytes. */
export async function uncompressedPackage(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  return packageOf(await partsOf(bytes));
}

export async function partsOf(bytes: Uint8Array<ArrayBuffer>): Promise<PackageParts> {
  const archive = new ZipArchive(bytes);
  const parts: PackageParts = {};
  for (const entry of archive.entries) parts[entry.name] = await archive.unpack(entry);
  return parts;
}

export function packageOf(parts: PackageParts): Uint8Array {
  return zipSync(parts, { level: 0 });
}
