/*
 * Turns a zip archive into a map from paths to file contents, and throws when the archive departs
 * from the plain form. The end record gives the number of entries and the bounds of the central
 * directory. Each central header is then compared with its local header, which must begin where
 * the previous file's data ended. Unpacking waits until the whole layout has been accepted, so
 * nothing is inflated from an archive with a gap or a bad header.
 */
import { isUtf8 } from 'node:buffer';
import { crc32, inflateRawSync } from 'node:zlib';
import { messageOf } from '../../core/base/error-message.ts';
import { isPlainZipFile } from '../skills/skill-archive.ts';
import {
  checkPackagePath,
  clashes,
  decodePackageText,
  demand,
  invalidPackage,
  MANIFEST_FILE,
} from './package-rules.ts';
import {
  END_RECORD_BYTES,
  isAllowedArchiveSize,
  isAllowedFileSize,
  MAX_ENTRIES,
  MAX_UNPACKED_BYTES,
} from './team-package-files.ts';

// Team packages are zip archives of the plainest form, in which every byte is accounted for. Common zip readers skip
// gaps and prefer one of two headers that disagree, so this reader is our own. Offsets are those of the ZIP format.

const END_SIGNATURE = 0x06054b50;
const CENTRAL_SIGNATURE = 0x02014b50;
const LOCAL_SIGNATURE = 0x04034b50;
const CENTRAL_HEADER_BYTES = 46;
const LOCAL_HEADER_BYTES = 30;
const MAX_COMMENT_BYTES = 0xffff;
/**
 * Says that names are UTF-8. It is the one flag that an entry may have.
 */
const UTF8_NAMES_FLAG = 1 << 11;
const DOS_FOLDER_BIT = 0x10;
/**
 * The ZIP format writes version 4.5, the first with ZIP64, as 45.
 */
const ZIP64_VERSION = 45;
/**
 * In a 32-bit size field, this value says that the real size is in a ZIP64 field.
 */
const ZIP64_SIZE = 0xffffffff;
const STORED = 0;
const DEFLATE = 8;

interface CentralHeader {
  name: string;
  /**
   * Kept as raw bytes for the comparison with the name in the local header.
   */
  nameBytes: Buffer;
  flags: number;
  method: number;
  crc: number;
  packedSize: number;
  size: number;
  localOffset: number;
  /** The position of the next header. */
  end: number;
}

/** The archive's files by their paths. All of them are UTF-8 text. */
export function readTeamZip(zip: Buffer): Map<string, Buffer> {
  demand(isAllowedArchiveSize(zip.length), 'ZIP 压缩大小超限');
  const { count, directoryStart, directoryEnd } = readEndRecord(zip);
  const entries = new Map<string, { header: CentralHeader; packed: Buffer }>();
  let headerStart = directoryStart;
  // Starting at 0 means that the first local header must be at the very beginning, so nothing may
  // stand before it.
  let dataEnd = 0;
  let totalBytes = 0;
  for (let index = 0; index < count; index++) {
    const header = readCentralHeader(zip, headerStart, directoryEnd);
    // Adds up the declared sizes, which is enough because unpack holds each file to its own.
    totalBytes += header.size;
    demand(
      totalBytes <= MAX_UNPACKED_BYTES && !clashes(header.name, entries.keys()),
      'ZIP 总大小超限、重复路径或文件目录冲突',
    );
    const dataStart = checkLocalHeader(zip, header, dataEnd, directoryStart);
    dataEnd = dataStart + header.packedSize;
    entries.set(header.name, { header, packed: zip.subarray(dataStart, dataEnd) });
    headerStart = header.end;
  }
  // Both chains must close: the headers end where the end record begins, and the data end where
  // the directory begins. An entry count that is too low leaves a rest and fails here.
  demand(
    headerStart === directoryEnd && dataEnd === directoryStart && entries.has(MANIFEST_FILE),
    'ZIP 布局不完整或缺少 manifest.json',
  );
  return new Map([...entries].map(([name, { header, packed }]) => [name, unpack(header, packed)]));
}

function readEndRecord(zip: Buffer) {
  const last = zip.length - END_RECORD_BYTES;
  // The comment's length has two bytes, which limits how far back the record can be.
  const first = Math.max(0, last - MAX_COMMENT_BYTES);
  let at = last;
  while (at >= first && zip.readUInt32LE(at) !== END_SIGNATURE) at--;
  // The comment must fill the rest of the file exactly. If the last possible place is 978 and the
  // comment has 10 bytes, the record is at 968, and 968 + 10 is 978 again.
  demand(at >= first && at + zip.readUInt16LE(at + 20) === last, 'ZIP 尾目录无效');

  const count = zip.readUInt16LE(at + 10);
  const directoryStart = zip.readUInt32LE(at + 16);
  const oneDisk =
    zip.readUInt16LE(at + 4) === 0 && zip.readUInt16LE(at + 6) === 0 && zip.readUInt16LE(at + 8) === count;
  // The directory must end right at the end record: with a start of 500 and a length of 300, the
  // record has to be at 800.
  demand(
    oneDisk && count >= 1 && count <= MAX_ENTRIES && directoryStart + zip.readUInt32LE(at + 12) === at,
    'ZIP64、多卷或文件数量不支持',
  );
  return { count, directoryStart, directoryEnd: at };
}

function readCentralHeader(zip: Buffer, at: number, directoryEnd: number): CentralHeader {
  const nameStart = at + CENTRAL_HEADER_BYTES;
  // The bound is tested before the signature is read, so a header that is cut short is refused
  // here and does not fail in the read.
  demand(nameStart <= directoryEnd && zip.readUInt32LE(at) === CENTRAL_SIGNATURE, 'ZIP 中央目录损坏');
  const short = (offset: number) => zip.readUInt16LE(at + offset);
  const long = (offset: number) => zip.readUInt32LE(at + offset);
  const [nameLength, extraLength, commentLength] = [short(28), short(30), short(32)];
  const end = nameStart + nameLength + extraLength + commentLength;
  demand(end <= directoryEnd, 'ZIP 中央目录越界');

  const nameBytes = zip.subarray(nameStart, nameStart + nameLength);
  demand(isUtf8(nameBytes), 'ZIP 路径必须为 UTF-8');
  const name = checkPackagePath(nameBytes.toString());
  const attributes = long(38);
  // Entries for folders are refused as well; a folder exists just as part of a file's path.
  demand(isPlainZipFile(attributes) && !(attributes & DOS_FOLDER_BIT), '仅允许普通文件，不接受链接或特殊文件');

  const [versionNeeded, flags, method, disk] = [short(6), short(8), short(10), short(34)];
  const [crc, packedSize, size, localOffset] = [long(16), long(20), long(24), long(42)];
  // Allowing no flag but the one for names shuts out encryption and data descriptors, which would
  // put bytes after the data that the exact layout has no place for.
  demand(
    (flags & ~UTF8_NAMES_FLAG) === 0 &&
      (method === STORED || method === DEFLATE) &&
      versionNeeded < ZIP64_VERSION &&
      disk === 0 &&
      extraLength === 0 &&
      packedSize !== ZIP64_SIZE &&
      isAllowedFileSize(name, size),
    'ZIP 加密、扩展字段、ZIP64、描述符、压缩方法或大小无效',
  );
  return { name, nameBytes, flags, method, crc, packedSize, size, localOffset, end };
}

/** Returns where the entry's data begins. @param at Where the previous entry's data ended. */
function checkLocalHeader(zip: Buffer, header: CentralHeader, at: number, directoryStart: number): number {
  const short = (offset: number) => zip.readUInt16LE(at + offset);
  const long = (offset: number) => zip.readUInt32LE(at + offset);
  const nameStart = at + LOCAL_HEADER_BYTES;
  // The offset must be where the previous data ended, which rules out gaps and overlaps. Flags,
  // method, CRC, sizes and name length must agree with the central header, so that a reader that
  // goes by either header finds the same file.
  demand(
    header.localOffset === at &&
      nameStart <= directoryStart &&
      long(0) === LOCAL_SIGNATURE &&
      short(4) < ZIP64_VERSION &&
      short(6) === header.flags &&
      short(8) === header.method &&
      long(14) === header.crc &&
      long(18) === header.packedSize &&
      long(22) === header.size &&
      short(26) === header.nameBytes.length &&
      short(28) === 0,
    'ZIP 本地头与中央目录不一致',
  );
  // For the first file, "manifest.json" with its 13 bytes puts the data at 0 + 30 + 13 = 43.
  const dataStart = nameStart + header.nameBytes.length;
  demand(
    dataStart + header.packedSize <= directoryStart && zip.subarray(nameStart, dataStart).equals(header.nameBytes),
    'ZIP 文件边界或本地路径不一致',
  );
  return dataStart;
}

function unpack(header: CentralHeader, packed: Buffer): Buffer {
  const { content, usedBytes } =
    header.method === STORED ? { content: packed, usedBytes: packed.length } : inflate(header, packed);
  demand(usedBytes === packed.length, '压缩数据尾部含未声明内容');
  demand(
    content.length === header.size && crc32(content) === header.crc,
    `ZIP 文件大小或 CRC32 不一致：${header.name}`,
  );
  // Called for its refusals alone: the content must be text and not another archive. The decoded
  // text is dropped.
  decodePackageText(content, header.name);
  return content;
}

function inflate({ name, size }: CentralHeader, packed: Buffer) {
  try {
    // The limit keeps a small entry from filling the memory. With 100 bytes declared, more than
    // 101 throws here, and exactly 101 fails the size check in unpack.
    const result: unknown = inflateRawSync(packed, { info: true, maxOutputLength: size + 1 });
    // Node's types do not know the result that `info` asks for.
    const { buffer, engine } = result as { buffer: Buffer; engine: { bytesWritten: number } };
    // This counts the input that the engine consumed and not its output, so unpack can notice
    // bytes after the end of the stream.
    return { content: buffer, usedBytes: engine.bytesWritten };
  } catch (error) {
    throw invalidPackage(`文件解压失败：${name}；${messageOf(error)}`);
  }
}
