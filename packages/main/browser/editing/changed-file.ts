/* Puts the user's changes into the bytes of a page's file. All others stay as they are. */
import { EDIT_FAILURES, type FileChange, type FileChanges } from '@velmor/shared/page-editing';
import { type DefaultTreeAdapterTypes, defaultTreeAdapter, parse } from 'parse5';

type Element = DefaultTreeAdapterTypes.Element;

interface Place {
  start: number;
  end: number;
}

interface Replacement extends Place {
  html: string;
}

/** Gives each word and each space a node of its own, because the parser knows the place of a node only. */
const treeAdapter: typeof defaultTreeAdapter = {
  ...defaultTreeAdapter,
  insertText: (parent, text) => defaultTreeAdapter.appendChild(parent, defaultTreeAdapter.createTextNode(text)),
  insertTextBefore: (parent, text, next) =>
    defaultTreeAdapter.insertBefore(parent, defaultTreeAdapter.createTextNode(text), next),
};

/** A line break directly after their tags does not belong to their text. */
const LISTINGS = new Set(['pre', 'listing']);
const LONGEST_REFERENCE = 33;

export function changedFile({ source, names, changes }: FileChanges): Buffer {
  const bytes = Buffer.from(source, 'base64');
  const mark = bytes.toString('latin1', 0, 2);
  const isBigEndian = mark === '\xFE\xFF';
  // In all other encodings, tags have the same bytes as in ASCII, and no character contains "<", "&" or a space.
  const encoding = isBigEndian || mark === '\xFF\xFE' ? 'utf16le' : 'latin1';
  const text = (isBigEndian ? bytes.swap16() : bytes).toString(encoding);
  const changed = Buffer.from(changedText(text, names, changes), encoding);
  return isBigEndian ? changed.swap16() : changed;
}

function changedText(text: string, names: string, changes: FileChange[]): string {
  // The user has taken back a change that could not be saved.
  if (changes.length === 0) return text;
  // Spaces at the start mean nothing.
  const source = text.replace(/^(?:\uFEFF|\xEF\xBB\xBF)/, (mark) => ' '.repeat(mark.length));
  const elements = elementsIn(parse(source, { treeAdapter, sourceCodeLocationInfo: true }));
  const parsedNames = elements.map(({ tagName }) => tagName).join(' ');
  // After the last tag, the parser may repeat an element that is not closed, which the browser does not.
  expectSame(parsedNames.replace(/[^\0-\x7F]/g, '').slice(0, names.length), names);

  const replacements = changes.flatMap((change) => {
    const element = elements[change.element];
    if (!element) throw new Error(EDIT_FAILURES.cannotSerialize);
    if (!('attribute' in change)) return contentReplacements(source, element, change);
    // The parser adds elements without a tag, and repeats some that are not closed with the same tag.
    const tag = startTagOf(element);
    const owners = elements.filter((each) => startTagOf(each)?.startOffset === tag?.startOffset);
    expectSame(tag && owners.length, 1);
    return attributeReplacement(source, element, change);
  });
  let changed = '';
  let end = 0;
  for (const replacement of replacements.sort((one, other) => one.start - other.start)) {
    changed += text.slice(end, replacement.start) + replacement.html;
    end = replacement.end;
  }
  return changed + text.slice(end);
}

/** Otherwise the browser has read the file in another way, and no place is certain. */
function expectSame(parsed: unknown, inPage: unknown): void {
  if (parsed !== inPage) throw new Error(EDIT_FAILURES.cannotSerialize);
}

function elementsIn({ childNodes }: DefaultTreeAdapterTypes.ParentNode, found: Element[] = []): Element[] {
  for (const child of childNodes) {
    if (!('tagName' in child)) continue;
    found.push(child);
    elementsIn(child, found);
  }
  return found;
}

function startTagOf(element: Element) {
  return element.sourceCodeLocation?.startTag;
}

function attributeReplacement(
  source: string,
  element: Element,
  { attribute, html }: Extract<FileChange, { attribute: string }>,
): Replacement {
  const written = element.sourceCodeLocation?.attrs?.[attribute];
  if (written) {
    const quote = source[written.endOffset - 1] === "'" && !html.includes("'") ? "'" : '"';
    const start = written.startOffset + attribute.length;
    return { start, end: written.endOffset, html: `=${quote}${html}${quote}` };
  }
  const others = Object.values(element.sourceCodeLocation?.attrs ?? {});
  const nameEnd = (startTagOf(element)?.startOffset ?? 0) + 1 + element.tagName.length;
  const end = Math.max(nameEnd, ...others.map(({ endOffset }) => endOffset));
  return { start: end, end, html: ` ${attribute}="${html}"` };
}

function contentReplacements(
  source: string,
  element: Element,
  { count, from, to, html }: Extract<FileChange, { count: number }>,
): Replacement[] {
  const pieces = piecesOf(source, element);
  expectSame(pieces.length, count);
  const places = pieces.slice(from, to).flat();
  if (places.length === 0) {
    const start = pieces[from - 1]?.at(-1)?.end ?? pieces[from]?.[0]?.start ?? contentStart(source, element);
    places.push({ start, end: start });
  }
  const isFirst = LISTINGS.has(element.tagName) && places[0]?.start === startTagOf(element)?.endOffset;
  const losesLine = isFirst && /^\r?\n/.test(html + source.slice(places.at(-1)?.end));
  // What stands between two words, such as a stray tag, stays.
  return places.map((place, index) => ({ ...place, html: index > 0 ? '' : losesLine ? `\n${html}` : html }));
}

/** Each child, each word and each space. A stray tag divides a word into two places. */
function piecesOf(source: string, element: Element): Place[][] {
  const least = contentStart(source, element);
  const pieces: Place[][] = [];
  let lastKind: string | null = null;
  for (const child of element.childNodes) {
    const kind = 'value' in child ? (/[^\t\n\f\r ]/.test(child.value) ? 'word' : 'space') : null;
    const { sourceCodeLocation: location } = child;
    let places: Place[] = [];
    if (location) {
      const [start, end] = [borderAt(source, location.startOffset), borderAt(source, location.endOffset)];
      // A repeated element begins where the first does.
      places = [{ start: Math.max(least, start), end }];
    } else if ('tagName' in child) places = piecesOf(source, child).flat();
    if (kind && kind === lastKind) pieces.at(-1)?.push(...places);
    else pieces.push(places);
    lastKind = kind;
  }
  return pieces;
}

function contentStart(source: string, element: Element): number {
  const tagEnd = startTagOf(element)?.endOffset ?? 0;
  const firstLine = LISTINGS.has(element.tagName) && /^\r?\n/.exec(source.slice(tagEnd, tagEnd + 2));
  return tagEnd + (firstLine ? firstLine[0].length : 0);
}

/** Between a space and a character reference, the parser gives the place of the reference's last character. */
function borderAt(source: string, offset: number): number {
  if (!/[;\w]/.test(source.charAt(offset))) return offset;
  const reference = /&#?\w+$/.exec(source.slice(Math.max(0, offset - LONGEST_REFERENCE), offset));
  return offset - (reference?.[0].length ?? 0);
}
