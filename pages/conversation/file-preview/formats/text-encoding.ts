/**
 * Decodes by the byte order mark, else as UTF-8, else as GBK, which Chinese Windows programs write.
 * @param complete False for the start of a longer file, which may end inside a character.
 */
export function decodeText(bytes: Uint8Array, complete = true): string {
  const decode = (encoding: string) => new TextDecoder(encoding).decode(bytes, { stream: !complete });
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode('utf-16le');
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode('utf-16be');
  const utf8 = decode('utf-8');
  const invalid = countOf(utf8, /\uFFFD/g);
  // A UTF-8 file that is cut off or has a few stray bytes is still UTF-8. In GBK text most characters are invalid.
  return invalid * 3 <= countOf(utf8, /[\u0080-\uFFFC]/g) ? utf8 : decode('gb18030');
}

function countOf(text: string, pattern: RegExp): number {
  return text.length - text.replace(pattern, '').length;
}
