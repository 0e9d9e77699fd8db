/*
 * Walks the central directory, found through the end record, and inflates the data that its
 * entries point to.
 */
import { inflateRawSync } from 'node:zlib';

const END_RECORD_BYTES = 22;

/** The texts of a small, deflated archive by their names, in its order. */
export function zipEntries(zip: Buffer): Record<string, string> {
  const entries: Record<string, string> = {};
  // Holds only for an archive without a trailing comment.
  const end = zip.length - END_RECORD_BYTES;
  for (let at = zip.readUInt32LE(end + 16); at < end; ) {
    const nameEnd = at + 46 + zip.readUInt16LE(at + 28);
    const header = zip.readUInt32LE(at + 42);
    // The lengths come from the local header, whose extra field can differ from the central one.
    const start = header + 30 + zip.readUInt16LE(header + 26) + zip.readUInt16LE(header + 28);
    const content = inflateRawSync(zip.subarray(start, start + zip.readUInt32LE(at + 20)));
    entries[zip.toString('utf8', at + 46, nameEnd)] = content.toString();
    at = nameEnd + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
  return entries;
}
