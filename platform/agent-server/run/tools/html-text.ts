/**
 * Reduces HTML to readable plain text by a chain of replacements: invisible parts go first, then
 * tags become line breaks or marks, then entities are decoded. Entities come last so that
 * "&lt;b&gt;" ends as the visible text "<b>" and is not removed as a tag.
 */
const ENTITIES = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }));
const LAST_CODE_POINT = 0x10ffff;

const INVISIBLE = /<!--[\s\S]*?(?:-->|$)|<(script|style|svg|template|noscript)\b[\s\S]*?(?:<\/\1\s*>|$)/gi;
const TAG = /<(\/?)([a-z!][a-z\d]*)(?![a-z\d])([^<>]*)>/gi;
const BLOCK = /^(p|div|br|hr|tr|ul|ol|dt|dd|pre|table|title|section|article|header|footer|blockquote|h\d)$/;

/** What a reader sees of a page, with headings, list items and the targets of links. No pattern here backtracks far. */
export function textOfHtml(html: string): string {
  // Remembers the address from an opening link until its closing tag, so `<a href="/x">Home</a>`
  // gives "Home (/x)". Targets that begin with "#" are not kept.
  let target: string | undefined;
  const textOfTag = (_: string, closing: string, tag: string, attributes: string) => {
    const name = tag.toLowerCase();
    if (name === 'a') {
      const ended = target;
      target = closing ? undefined : /\bhref=["']([^"'#][^"']*)/i.exec(attributes)?.[1];
      return closing && ended ? ` (${ended})` : '';
    }
    if (!closing && /^h[1-6]$/.test(name)) return `\n\n${'#'.repeat(Number(name[1]))} `;
    if (!closing && name === 'li') return '\n- ';
    if (closing && (name === 'td' || name === 'th')) return '\t';
    return BLOCK.test(name) ? '\n' : '';
  };
  const text = html
    .replace(INVISIBLE, '')
    .replace(TAG, textOfTag)
    .replace(/&(#?\w{1,8});/g, characterOf);
  const lines = text.split('\n').map((line) => line.trimEnd());
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

function characterOf(entity: string, name: string): string {
  if (!name.startsWith('#')) return ENTITIES.get(name) ?? entity;
  // The leading zero makes both forms readable as numbers: "#65" becomes 065 and "#x41" becomes
  // 0x41, both 65. Anything else gives NaN, which fails the comparison, and the entity stays as
  // written.
  const code = Number(`0${name.slice(1)}`);
  return code <= LAST_CODE_POINT ? String.fromCodePoint(code) : entity;
}
