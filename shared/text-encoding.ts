/** From 0x80 on. Five of these bytes have no character of their own. */
const WINDOWS_1252 = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ';

/** The encoding that an XML, HTML or CSS file names at its start. */
const DECLARATION =
  /^\s*<\?xml\s[^>]*?\bencoding\s*=\s*["']([\w.:-]+)|<meta\s[^>]*?\bcharset\s*=\s*["']?([\w.:-]+)|^@charset "([\w.:-]+)"/i;
/** Browsers look no further for it. */
const DECLARATION_WITHIN = 1024;

/**
 * Decodes by the byte order mark, else as UTF-8, else as the text itself declares, else as one of the encodings that
 * Windows programs write: GBK in China, Windows-1252 in the West.
 * @param complete False for the start of a longer file, which may end inside a character.
 */
export function decodeText(bytes: Uint8Array, complete = true): string {
  const decode = (encoding: string) => decodeAs(encoding, bytes, complete);
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode('utf-16le');
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode('utf-16be');
  const utf8 = decode('utf-8');
  const invalid = countOf(utf8, /\uFFFD/g);
  // A UTF-8 file that is cut off or has a few stray bytes is still UTF-8. In GBK text most characters are invalid.
  if (invalid * 3 <= countOf(utf8, /[\u0080-\uFFFC]/g) || isUtf8(bytes, complete)) return utf8;
  return decode(declaredEncoding(utf8) ?? (isGbk(bytes) ? 'gb18030' : 'windows-1252'));
}

/** Also a text that contains the replacement character itself, as exports with lost letters do. */
function isUtf8(bytes: Uint8Array, complete: boolean): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: !complete });
    return true;
  } catch {
    return false;
  }
}

/** @param start Read as UTF-8, which is enough for the declaration. */
function declaredEncoding(start: string): string | undefined {
  const name = DECLARATION.exec(start.slice(0, DECLARATION_WITHIN))?.slice(1).find(Boolean);
  try {
    const encoding = new TextDecoder(name).encoding;
    // The text is in neither of these, whatever it says. Without a name, the encoding is UTF-8.
    return encoding.startsWith('utf-') ? undefined : encoding;
  } catch {
    return undefined;
  }
}

/**
 * Decodes as browsers do. Older versions of Node.js leave 0x80 to 0x9F of Windows-1252 undecoded, and all refuse the
 * characters of four bytes in GBK, which browsers read as GB18030.
 * @param encoding Any name of an encoding. Throws when it is unknown.
 */
export function decodeAs(encoding: string, bytes: Uint8Array, complete = true): string {
  const decoder = new TextDecoder(encoding);
  if (decoder.encoding === 'gbk') return decodeAs('gb18030', bytes, complete);
  const text = decoder.decode(bytes, { stream: !complete });
  if (decoder.encoding !== 'windows-1252') return text;
  return text.replace(/[\x80-\x9F]/g, (character) => WINDOWS_1252[character.charCodeAt(0) - 0x80] ?? character);
}

/** Common Chinese characters are two bytes above ASCII, while accented letters and signs such as "£" stand alone. */
function isGbk(bytes: Uint8Array): boolean {
  let [paired, single] = [0, 0];
  for (let index = 0; index < bytes.length; index++) {
    const [first = 0, second = 0] = [bytes[index], bytes[index + 1]];
    if (first < 0x80) continue;
    if (first > 0xa0 && second > 0xa0) {
      paired++;
      index++;
    } else single++;
  }
  return paired >= single;
}

function countOf(text: string, pattern: RegExp): number {
  return text.length - text.replace(pattern, '').length;
}
