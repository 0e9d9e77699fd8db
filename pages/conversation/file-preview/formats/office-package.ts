import { zipSync } from 'fflate';
import { ZipArchive } from './zip-archive.ts';

/** The same office file without compression, so that a library cannot be made to unpack gigabytes. */
export async function uncompressedPackage(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const archive = new ZipArchive(bytes);
  const files: Record<string, Uint8Array> = {};
  for (const entry of archive.entries) files[entry.name] = await archive.unpack(entry);
  return zipSync(files, { level: 0 });
}
