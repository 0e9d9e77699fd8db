import { crc32, deflateRawSync } from 'node:zlib';

export interface ArchiveEntry {
  path: string;
  content: Uint8Array;
  /** What a sound archive never sets; for archives that have to be refused. */
  flaw?: { flags?: number; extra?: Uint8Array; crc?: number; attributes?: number; gapBefore?: number };
}

const VERSION_NEEDED = 20;
const MADE_BY_UNIX = 0x0314;
const DEFLATE = 8;
const FIRST_OF_JANUARY_1980 = 0x21;
const REGULAR_FILE = 0x81a40000;

/**
 * A zip archive in its plainest form: files only, one after the other without gaps, in the order of the directory,
 * without extra fields and data descriptors. The program refuses team packages in any richer form, and the common
 * libraries write one.
 */
export function zipArchive(entries: ArchiveEntry[]): Uint8Array {
  const files: Uint8Array[] = [];
  const directory: Uint8Array[] = [];
  let offset = 0;
  for (const { path, content, flaw = {} } of entries) {
    const name = Buffer.from(path);
    const packed = deflateRawSync(content);
    const extra = flaw.extra ?? new Uint8Array();
    const shared = fields(
      [2, VERSION_NEEDED],
      [2, flaw.flags ?? 0],
      [2, DEFLATE],
      [2, 0],
      [2, FIRST_OF_JANUARY_1980],
      [4, flaw.crc ?? crc32(content)],
      [4, packed.length],
      [4, content.length],
      [2, name.length],
      [2, extra.length],
    );
    const gap = new Uint8Array(flaw.gapBefore ?? 0);
    const file = Buffer.concat([gap, fields([4, 0x04034b50]), shared, name, extra, packed]);
    directory.push(
      fields([4, 0x02014b50], [2, MADE_BY_UNIX]),
      shared,
      fields([2, 0], [2, 0], [2, 0], [4, flaw.attributes ?? REGULAR_FILE], [4, offset + gap.length]),
      name,
      extra,
    );
    files.push(file);
    offset += file.length;
  }
  const size = directory.reduce((sum, part) => sum + part.length, 0);
  const counts: [2, number][] = [
    [2, entries.length],
    [2, entries.length],
  ];
  const end = fields([4, 0x06054b50], [2, 0], [2, 0], ...counts, [4, size], [4, offset], [2, 0]);
  return Buffer.concat([...files, ...directory, end]);
}

/** Little-endian numbers, each with its width in bytes. */
function fields(...values: [width: 2 | 4, value: number][]): Uint8Array {
  const bytes = Buffer.alloc(values.reduce((sum, [width]) => sum + width, 0));
  let at = 0;
  for (const [width, value] of values) at = bytes.writeUIntLE(value, at, width);
  return bytes;
}
