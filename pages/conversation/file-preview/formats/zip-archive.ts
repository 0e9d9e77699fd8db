/*
 * Reads the directory at the end of a ZIP archive held in memory and unpacks entries on request.
 * The constructor finds the end record, follows it to the directory and turns its records into
 * entries, taking large values from ZIP64 fields. An entry from that list then goes to `unpack`,
 * which finds its data through the local header and either returns the stored bytes or inflates
 * them in small slices. Both steps read the same bytes through one little-endian view.
 */
import { decodeText } from '@velmor/shared/text-encoding';
import { PreviewFailure } from './preview-failure.ts';

/** The limit for all unpacked data of one archive. */
const MAX_UNPACKED_BYTES = 256 * 1024 * 1024;

const END_SIGNATURE = 0x06054b50;
const END_BYTES = 22;
const MAX_COMMENT_BYTES = 0xffff;
const ZIP64_LOCATOR_SIGNATURE = 0x07064b50;
const ZIP64_LOCATOR_BYTES = 20;
const ZIP64_FIELD = 1;
/**
 * A 32-bit field with this value says that the real number is in the record's ZIP64 field.
 */
const IN_ZIP64_FIELD = 0xffffffff;
const ENTRY_SIGNATURE = 0x02014b50;
const ENTRY_BYTES = 46;
const LOCAL_HEADER_BYTES = 30;
const STORED = 0;

export interface ZipEntry {
  /** A folder's name ends with "/". */
  name: string;
  /** Unpacked, as the archive states it. */
  size: number;
  packedSize: number;
  /**
   * Where the local header starts, not the data; `unpack` works out the rest.
   */
  offset: number;
  method: number;
  encrypted: boolean;
}

/**
 * Input shorter than three bytes gives false, and so does an archive without entries: it begins
 * with its end record, whose third byte is 5.
 */
export function isZip(bytes: Uint8Array): boolean {
  return bytes[0] === 0x50 && bytes[1] === 0x4b && bytes[2] === 3;
}

/**
 * Lists a ZIP archive without unpacking it, and unpacks single entries. The libraries trust the sizes that an archive
 * states; here unpacking stops as soon as an entry outgrows its stated size.
 */
export class ZipArchive {
  readonly entries: ZipEntry[];
  readonly unpackedSize: number;
  private readonly view: DataView;

  /** Throws for anything but a whole archive. */
  constructor(private readonly bytes: Uint8Array<ArrayBuffer>) {
    // The bytes may be a part of a larger buffer, hence the offset. The view must exist before
    // `readDirectory` runs.
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
    this.entries = this.readDirectory();
    this.unpackedSize = this.entries.reduce((sum, { size }) => sum + size, 0);
  }

  async unpack({ name, size, packedSize, offset, method, encrypted }: ZipEntry): Promise<Uint8Array<ArrayBuffer>> {
    if (encrypted) throw new PreviewFailure('protected');
    // The sum of all stated sizes counts, so even a small entry is refused when the archive as a
    // whole is too large.
    if (this.unpackedSize > MAX_UNPACKED_BYTES) throw new PreviewFailure('tooLarge');
    // The local header has its own lengths for name and extra data, which can differ from the
    // directory's. With offset 100, a name of 8 bytes and 4 extra bytes, the data starts at 100 +
    // 30 + 8 + 4 = 142.
    const start = offset + LOCAL_HEADER_BYTES + this.u16(offset + 26) + this.u16(offset + 28);
    // This is a view of the archive's own memory, not a copy: writing to it would change the
    // archive.
    if (method === STORED) return this.bytes.subarray(start, start + size);

    const unpacked = new Uint8Array(size);
    let filled = 0;
    const write = (chunk: Uint8Array) => {
      // Throwing here makes `pipeTo` reject and cancels the stream, so no further slices are
      // inflated.
      if (filled + chunk.length > size) throw new Error(`"${name}" is larger than the archive states`);
      unpacked.set(chunk, filled);
      filled += chunk.length;
    };
    await slicesOf(this.bytes.subarray(start, start + packedSize))
      .pipeThrough(new DecompressionStream('deflate-raw'))
      .pipeTo(new WritableStream({ write }));
    return unpacked;
  }

  private readDirectory(): ZipEntry[] {
    let { count, position } = this.locateDirectory();
    const entries: ZipEntry[] = [];
    for (; count > 0; count--) {
      if (this.u32(position) !== ENTRY_SIGNATURE) throw new Error('The ZIP directory is damaged');
      const nameEnd = position + ENTRY_BYTES + this.u16(position + 28);
      const extraEnd = nameEnd + this.u16(position + 30);
      const wideValues = this.zip64Values(nameEnd, extraEnd);
      // Each marked field takes the next ZIP64 value, so the calls below must keep their order. If
      // just the offset is marked, the first value belongs to it.
      const wide = (at: number) => (this.u32(at) === IN_ZIP64_FIELD ? (wideValues.shift() ?? 0) : this.u32(at));
      entries.push({
        name: decodeText(this.bytes.subarray(position + ENTRY_BYTES, nameEnd)),
        // In the order in which the ZIP64 field holds them.
        size: wide(position + 24),
        packedSize: wide(position + 20),
        offset: wide(position + 42),
        method: this.u16(position + 10),
        encrypted: (this.u16(position + 8) & 1) === 1,
      });
      position = extraEnd + this.u16(position + 32);
    }
    return entries;
  }

  private locateDirectory(): { count: number; position: number } {
    const last = this.bytes.length - END_BYTES;
    // Searches backwards, since a comment of up to 65,535 bytes may follow the end record. With
    // fewer than 22 bytes of input the loop never runs, and the error below is thrown.
    for (let end = last; end >= Math.max(0, last - MAX_COMMENT_BYTES); end--) {
      if (this.u32(end) !== END_SIGNATURE) continue;
      const locator = end - ZIP64_LOCATOR_BYTES;
      if (locator < 0 || this.u32(locator) !== ZIP64_LOCATOR_SIGNATURE) {
        return { count: this.u16(end + 10), position: this.u32(end + 16) };
      }
      const zip64End = this.u64(locator + 8);
      return { count: this.u64(zip64End + 32), position: this.u64(zip64End + 48) };
    }
    throw new Error('The file has no ZIP directory');
  }

  private zip64Values(start: number, end: number): number[] {
    // A field is an id and a length of two bytes each, then its data. A length of 16 gives 16 >> 3
    // = 2 values, and the next field starts 20 bytes on.
    for (let field = start; field + 4 <= end; field += 4 + this.u16(field + 2)) {
      if (this.u16(field) !== ZIP64_FIELD) continue;
      return Array.from({ length: Math.min(3, this.u16(field + 2) >> 3) }, (_, at) => this.u64(field + 4 + at * 8));
    }
    return [];
  }

  /**
   * Like the other two readers, throws a RangeError for a position outside the bytes, so a cut-off
   * archive fails instead of yielding wrong numbers.
   */
  private u16(position: number): number {
    return this.view.getUint16(position, true);
  }

  private u32(position: number): number {
    return this.view.getUint32(position, true);
  }

  private u64(position: number): number {
    return Number(this.view.getBigUint64(position, true));
  }
}

/** The browser inflates each piece of input in one go, and a piece can grow a thousandfold. */
function slicesOf(bytes: Uint8Array<ArrayBuffer>, sliceBytes = 16 * 1024): ReadableStream<BufferSource> {
  let position = 0;
  return new ReadableStream({
    // Runs when the stream wants more: 40 KiB arrive as slices of 16, 16 and 8 KiB.
    pull(controller) {
      if (position >= bytes.length) return controller.close();
      controller.enqueue(bytes.subarray(position, position + sliceBytes));
      position += sliceBytes;
    },
  });
}
