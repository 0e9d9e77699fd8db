/**
 * Reads the pixel size of a PNG or JPEG from its header bytes, without decoding the picture. Where
 * no size can be found, both functions give 0 by 0 and do not throw.
 */
const PNG_SIGNATURE = 0x89504e47;
const PNG_HEADER_BYTES = 24;
const UNKNOWN_SIZE = { width: 0, height: 0 };
/** Markers in the range of the frame headers that are tables instead. */
const JPEG_TABLES = [0xc4, 0xc8, 0xcc];

export function pngSize(image: Buffer): { width: number; height: number } {
  if (image.length < PNG_HEADER_BYTES || image.readUInt32BE(0) !== PNG_SIGNATURE) return UNKNOWN_SIZE;
  return { width: image.readUInt32BE(16), height: image.readUInt32BE(20) };
}

/** Reads the segments up to the frame header. */
export function jpegSize(image: Buffer): { width: number; height: number } {
  let at = 2;
  while (at + 4 <= image.length) {
    const marker = image.readUInt8(at + 1);
    if (image[at] !== 0xff || marker === 0xff) {
      at += 1;
    } else if (marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9)) {
      at += 2;
    } else {
      const length = image.readUInt16BE(at + 2);
      if (length < 2 || at + 2 + length > image.length) break;
      if (marker >= 0xc0 && marker <= 0xcf && !JPEG_TABLES.includes(marker) && at + 9 <= image.length) {
        // The height comes before the width. For the bytes 02 58 03 20 from offset 5 on, the
        // height is 600 and the width 800.
        return { width: image.readUInt16BE(at + 7), height: image.readUInt16BE(at + 5) };
      }
      at += 2 + length;
    }
  }
  return UNKNOWN_SIZE;
}
