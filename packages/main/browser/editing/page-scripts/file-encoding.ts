/* The file's bytes as text and back. The browser does both, so that the text is the one that the page shows. */

/** As it reaches the host: the text itself, or bytes as characters up to U+00FF. */
export interface FileContent {
  content: string;
  encoding: 'utf8' | 'latin1';
}

/** Null when some bytes do not belong to the encoding. As text they would be lost. */
export function decodeFile(base64: string, encoding: string): string | null {
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes);
  } catch {
    return null;
  }
}

/** The non-breaking space, which browsers read in GBK pages, but do not write. */
const GBK_SPACE = ['\xA0', '\x810\x842'] as const;

/** Null when a character does not exist in the encoding, which has to be that of the page. */
export function encodeFile(text: string, encoding: string): FileContent | null {
  if (isUtf16(encoding)) return { content: utf16BytesOf(text, encoding), encoding: 'latin1' };
  const link = document.createElement('a');
  const known = new Map<string, string>(encoding === 'GBK' ? [GBK_SPACE] : []);
  const content = text.replace(/[^\0-\x7F]/gu, (character) => {
    const bytes = known.get(character) ?? bytesOf(character, link);
    known.set(character, bytes);
    return bytes;
  });
  return decodeFile(btoa(content), encoding) === text ? { content, encoding: 'latin1' } : null;
}

/** Browsers read a page in UTF-16 only when it begins with the byte order mark, and ignore what it declares. */
export function isUtf16(encoding: string): boolean {
  return encoding.startsWith('UTF-16');
}

function utf16BytesOf(text: string, encoding: string): string {
  const isBigEndian = encoding === 'UTF-16BE';
  return `\uFEFF${text}`.replace(/./gs, (unit) => {
    const [high, low] = [unit.charCodeAt(0) >> 8, unit.charCodeAt(0) & 0xff];
    return isBigEndian ? String.fromCharCode(high, low) : String.fromCharCode(low, high);
  });
}

/** Only the query of an address is ever written in the page's encoding. A missing character becomes a reference there. */
function bytesOf(character: string, link: HTMLAnchorElement): string {
  link.href = `http://localhost/?${character}`;
  return link.search.slice(1).replace(/%(..)/g, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
}

export const UTF8_DECLARATION = '<meta charset="utf-8">';
const DECLARATIONS = 'meta[charset], meta[http-equiv="content-type" i][content*="charset" i]';

export function isDeclared(file: Document): boolean {
  return file.querySelector(DECLARATIONS) !== null;
}

export function declareUtf8(file: Document): void {
  const declarations = file.querySelectorAll(DECLARATIONS);
  for (const meta of declarations) {
    const name = meta.hasAttribute('charset') ? 'charset' : 'content';
    if (/utf-8/i.test(meta.getAttribute(name) ?? '')) continue;
    meta.setAttribute(name, name === 'charset' ? 'utf-8' : 'text/html; charset=utf-8');
  }
  if (declarations.length > 0) return;
  file.head.insertAdjacentHTML('afterbegin', UTF8_DECLARATION);
}
