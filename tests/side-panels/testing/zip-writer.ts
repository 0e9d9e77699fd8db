import { constants, crc32, deflateRawSync, inflateRawSync } from 'node:zlib';

const MEGABYTE = 1024 * 1024;
const DEFLATED = 8;

interface PackedEntry {
  packed: Buffer;
  /** The unpacked size that the archive declares. */
  size: number;
  checksum: number;
}

/** An entry that unpacks to this many megabytes of blanks, created without holding them in memory. */
export function blanks(megabytes: number, size = megabytes * MEGABYTE): PackedEntry {
  const block = deflateRawSync(Buffer.alloc(MEGABYTE, ' '), { finishFlush: constants.Z_FULL_FLUSH });
  return { packed: Buffer.concat([...Array(megabytes).fill(block), deflateRawSync('')]), size, checksum: 0 };
}

/** Writes archives that no library would write: with false sizes, and with names in any encoding. */
export function zipOf(files: [name: string | Buffer, content: string | Uint8Array | PackedEntry][]): Buffer {
  let body = Buffer.alloc(0);
  let directory = Buffer.alloc(0);
  for (const [givenName, content] of files) {
    const name = Buffer.from(givenName);
    const { packed, size, checksum } = typeof content === 'object' && 'packed' in content ? content : pack(content);
    const common = Buffer.concat([u16(20, 0, DEFLATED, 0, 0), u32(checksum, packed.length, size), u16(name.length, 0)]);
    directory = Buffer.concat([directory, u32(0x02014b50), u16(20), common, u16(0, 0, 0), u32(0, body.length), name]);
    body = Buffer.concat([body, u32(0x04034b50), common, name, packed]);
  }
  const end = [u32(0x06054b50), u16(0, 0, files.length, files.length), u32(directory.length, body.length), u16(0)];
  return Buffer.concat([body, directory, ...end]);
}

/** A copy of an office file in which the texts of some parts are changed. The added parts are empty. */
export function edited(
  archive: Buffer,
  changes: Record<string, (text: string) => string>,
  added: string[] = [],
): Buffer {
  const files: [string, string | Buffer][] = added.map((name) => [name, '']);
  let at = archive.readUInt32LE(archive.length - 6);
  while (archive.readUInt32LE(at) === 0x02014b50) {
    const nameEnd = at + 46 + archive.readUInt16LE(at + 28);
    const name = archive.toString('utf8', at + 46, nameEnd);
    const header = archive.readUInt32LE(at + 42);
    const start = header + 30 + archive.readUInt16LE(header + 26) + archive.readUInt16LE(header + 28);
    const packed = archive.subarray(start, start + archive.readUInt32LE(at + 20));
    const content = archive.readUInt16LE(at + 10) === DEFLATED ? inflateRawSync(packed) : packed;
    files.push([name, changes[name]?.(content.toString()) ?? content]);
    at = nameEnd + archive.readUInt16LE(at + 30) + archive.readUInt16LE(at + 32);
  }
  return zipOf(files);
}

function pack(content: string | Uint8Array): PackedEntry {
  return { packed: deflateRawSync(content), size: Buffer.byteLength(content), checksum: crc32(content) };
}

const u16 = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
const u32 = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
