import { isAscii, isUtf8 } from 'node:buffer';

/** Text without any blank or punctuation is decoded at the latest when this much has arrived. */
const MAX_PENDING_BYTES = 256 * 1024;
/** Bytes below this are never part of a longer character, in UTF-8 or in GB18030. */
const FIRST_TRAIL_BYTE = 0x30;
/** In UTF-16 without a byte order mark, at least this share of the characters must be Latin for it to be recognised. */
const MIN_LATIN_SHARE = 0.4;
/** Two bytes of a common Chinese character. Western single-byte text is often valid GBK too, but rarely has these. */
const COMMON_GBK_CHARACTER = /[\xA1-\xF7][\xA1-\xFE]/;

/** Decodes a stream of UTF-16, or of lines in UTF-8 and GBK. Undecodable bytes become U+FFFD. */
export class StreamDecoder {
  private utf16: InstanceType<typeof TextDecoder> | undefined;
  private started = false;
  private pending: Buffer = Buffer.alloc(0);

  write(chunk: Buffer): string {
    const encoding = this.started ? undefined : utf16Of(chunk);
    this.started = true;
    if (encoding) this.utf16 = new TextDecoder(encoding);
    if (this.utf16) return this.utf16.decode(chunk, { stream: true });

    const bytes = Buffer.concat([this.pending, chunk]);
    const boundary = bytes.findLastIndex((byte) => byte < FIRST_TRAIL_BYTE) + 1;
    const end = isAscii(bytes.subarray(boundary)) || bytes.length > MAX_PENDING_BYTES ? bytes.length : boundary;
    this.pending = bytes.subarray(end);
    return decodeLines(bytes.subarray(0, end));
  }

  end(): string {
    return this.utf16 ? this.utf16.decode() : decodeLines(this.pending);
  }
}

/** The text of a whole file; undefined when it is binary or in an unknown encoding. */
export function decodeText(bytes: Buffer): string | undefined {
  const utf16 = utf16Of(bytes);
  if (utf16) return decodeStrictly(utf16, bytes);
  if (bytes.includes(0)) return undefined;
  return isUtf8(bytes) ? bytes.toString() : decodeGbk(bytes);
}

/** The byte order, when the bytes begin a text in UTF-16. */
export function utf16Of(bytes: Buffer): 'utf-16le' | 'utf-16be' | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return 'utf-16be';
  const sample = bytes.subarray(0, 512);
  if (sample.length < 8 || sample.some((byte) => byte > 0 && byte < 9)) return undefined;
  const zeros = (parity: number) => sample.filter((byte, index) => byte === 0 && index % 2 === parity).length;
  const enough = (sample.length / 2) * MIN_LATIN_SHARE;
  if (zeros(0) === 0 && zeros(1) >= enough) return 'utf-16le';
  return zeros(1) === 0 && zeros(0) >= enough ? 'utf-16be' : undefined;
}

/** Line by line: one command may print both encodings, and a search prints a UTF-8 name, NUL and a GBK line. */
function decodeLines(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString();
  const lines = bytes
    .toString('latin1')
    .split(/(?<=[\n\0])/)
    .map((line) => Buffer.from(line, 'latin1'));
  // A short GBK line can be valid UTF-8. It is taken for GBK only beside a line that can be nothing else.
  const hasGbk = lines.some((line) => !isUtf8(line) && gbkOf(line) !== undefined);
  const isFileName = (line: Buffer) => line.at(-1) === 0 && isUtf8(line);
  return lines.map((line) => (hasGbk && !isFileName(line) ? gbkOf(line) : undefined) ?? line.toString()).join('');
}

/** UTF-8 that was cut can be valid GBK, so a line with whole CJK characters in UTF-8 is not taken for GBK. */
function gbkOf(line: Buffer): string | undefined {
  const text = line.toString();
  const count = (pattern: RegExp) => text.match(pattern)?.length ?? 0;
  return count(/[\u2000-\uFFEF]/g) > count(/\uFFFD/g) ? undefined : decodeGbk(line);
}

function decodeGbk(bytes: Buffer): string | undefined {
  return COMMON_GBK_CHARACTER.test(bytes.toString('latin1')) ? decodeStrictly('gb18030', bytes) : undefined;
}

function decodeStrictly(encoding: string, bytes: Buffer): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
