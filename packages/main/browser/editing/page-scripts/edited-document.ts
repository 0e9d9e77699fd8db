/*
The file of the edited page as a document of its own, in which no script runs. It receives every change that the user
makes in the shown page, and only this document is saved: the shown one also holds what the page's scripts have drawn.
*/
import { hasAuthorsOrder } from './browser-form.ts';
import { cleanClone, type EditedFile, endInlineEditing, FOREIGN_NODES, page } from './edit-marks.ts';
import {
  declareUtf8,
  decodeFile,
  encodeFile,
  type FileContent,
  isDeclared,
  isUtf16,
  UTF8_DECLARATION,
} from './file-encoding.ts';
import { textsWithChange } from './text-change.ts';

export const NOT_IN_FILE = "This content is drawn by the page's script and is not in the HTML file";
export const NOT_CERTAIN = 'It is not certain which place in the HTML file this content belongs to';

const TEXT_BEFORE_ROOT = /^(?:\s+|<!--[\s\S]*?-->|<[!?][^>]*>)*/;
const TEXT_BEFORE_HEAD = new RegExp(`${TEXT_BEFORE_ROOT.source}(?:<html\\b[^>]*>)?`, 'i');

/** What stands beside a text identifies it in a row, but hardly in a long list or article. */
const MAX_ROW_LENGTH = 30;

/** Also finds comments and the elements that only contain text, in which the word is no tag. */
const NOSCRIPT =
  /<!--[\s\S]*?-->|<(script|style|textarea|title)\b[\s\S]*?<\/\1\s*>|(<noscript\b[^>]*>)([\s\S]*?)(<\/noscript\s*>)/gi;
const NOSCRIPT_MARK = 'velmor-noscript-';
/** In the browser's form. The parser drops the first line break of these elements, and the browser writes no other for it. */
const EMPTY_FIRST_LINE =
  /<!--[\s\S]*?-->|<(script|style|title)\b[\s\S]*?<\/\1>|(<(?:pre|listing|textarea)\b(?:"[^"]*"|[^">])*>)(?=\n)/g;

/**
 * `hash` is that of the file, by which the host knows whether the page has its newest version. False when a save would
 * destroy some of the file's bytes.
 */
export function readFile(base64: string, hash: string): boolean {
  const saved = page.__velmorBrowserEditSaved;
  // A save may have changed the encoding, while the document keeps the one in which it was loaded.
  const encoding = saved?.hash === hash ? saved.encoding : document.characterSet;
  const text = decodeFile(base64, encoding);
  if (text === null) return false;
  const parsed = parse(text);
  page.__velmorBrowserEditFile = { ...parsed, text, html: htmlOf(parsed), hash, encoding, stored: new WeakMap() };
  return true;
}

/** What to save. Null without a file, and when a part of its text would be lost. */
export function fileContent(): FileContent | null {
  const file = page.__velmorBrowserEditFile;
  if (!file) return null;
  const hadEncoding = isUtf16(file.encoding) || !isAscii(file.text) || isDeclared(file.content);
  if (!takeChanges(file)) return null;
  if (file.encoding !== 'UTF-8') {
    const content = (hadEncoding || isAscii(file.text)) && encodeFile(file.text, file.encoding);
    if (content) return content;
    // After the user's change, because only one place at a time is found in the text.
    declareUtf8(file.content);
    takeChanges(file);
    file.encoding = 'UTF-8';
  }
  return { content: file.text, encoding: 'utf8' };
}

/** False when a part of the text would be lost. */
function takeChanges(file: EditedFile): boolean {
  const html = htmlOf(file);
  const text = html.includes(NOSCRIPT_MARK) ? null : changedText(file, html);
  if (text === null) return false;
  Object.assign(file, { text, html });
  return true;
}

function changedText({ text, html: before }: EditedFile, html: string): string | null {
  for (const changed of textsWithChange(text, before, html)) if (htmlOf(parse(changed)) === html) return changed;
  // Without a tag for its head, a page has no text before which the declaration of its encoding could be found.
  const declared = text.replace(TEXT_BEFORE_HEAD, `$&${UTF8_DECLARATION}`);
  if (htmlOf(parse(declared)) === html) return declared;
  // In the browser's form, an instruction for a server ends at its first ">", and the rest of it is text.
  if (text.match(/<\?[\s\S]*?\?>/g)?.some((instruction) => instruction.indexOf('>') < instruction.length - 1))
    return null;
  if (!hasAuthorsOrder(text, before)) return null;
  // The browser's form has neither comments before the root nor the public name of the document's type.
  const start = TEXT_BEFORE_ROOT.exec(text)?.[0] ?? '';
  // The others are comments in it.
  const root = html.slice(html.indexOf('\n') + 1).replace(/<!--(\?[^>]*)-->/g, (comment, instruction) => {
    return text.includes(`<${instruction}>`) ? `<${instruction}>` : comment;
  });
  return start + root;
}

function isAscii(text: string): boolean {
  return !/[^\0-\x7F]/.test(text);
}

interface ParsedFile {
  content: Document;
  noscripts: string[];
}

function parse(text: string): ParsedFile {
  const noscripts: string[] = [];
  // Without scripts, the parser reads this content as elements, and would move some of it from the head to the body.
  const marked = text.replace(NOSCRIPT, (whole, _textElement, start, content, end) => {
    return start ? `${start}<!--${NOSCRIPT_MARK}${noscripts.push(content) - 1}-->${end}` : whole;
  });
  return { content: new DOMParser().parseFromString(marked, 'text/html'), noscripts };
}

function htmlOf({ content, noscripts }: ParsedFile): string {
  const { doctype, documentElement } = content;
  const root = documentElement.outerHTML.replace(EMPTY_FIRST_LINE, (whole, _textElement, start) => {
    return start ? `${start}\n` : whole;
  });
  const html = `${doctype ? `<!DOCTYPE ${doctype.name}>` : '<!doctype html>'}\n${root}`;
  return html.replace(new RegExp(`<!--${NOSCRIPT_MARK}(\\d+)-->`, 'g'), (_, at) => noscripts[at] ?? '');
}

/** The element's counterpart in the file, or null where there is none or it is not certain. */
export function storedElement(element: Element): Element | null {
  const file = page.__velmorBrowserEditFile;
  if (!file) return null;
  const known = file.stored.get(element);
  // An edit of a button around it has replaced the former counterpart.
  if (known?.isConnected) return known;
  const found = findIn(file.content, element);
  if (found) file.stored.set(element, found);
  return found;
}

export function whyNotStored(element: Element): string {
  const file = page.__velmorBrowserEditFile;
  return file && sameIn(file.content, element).length > 0 ? NOT_CERTAIN : NOT_IN_FILE;
}

export function storeContent(element: Element): void {
  const clone = cleanClone(element);
  endInlineEditing(clone);
  storedElement(element)?.replaceChildren(...clone.childNodes);
}

export function storeReplacement(element: Element, replacement: Element): void {
  const file = page.__velmorBrowserEditFile;
  const copy = file?.content.importNode(replacement, true);
  if (!copy) return;
  storedElement(element)?.replaceWith(copy);
  file?.stored.set(replacement, copy);
}

/**
 * Scripts add elements before and beside those of the file and sort them, so a place by numbers proves nothing. The
 * counterpart has the same content. Where this content occurs more than once, the elements around it have to be the same,
 * too: its row, its table and so on, until only one place is left.
 */
function findIn(file: Document, element: Element): Element | null {
  const marksOf = markReader(file);
  const marksBeside = (place: Element | null) =>
    `${marksOf(place?.previousElementSibling)}\0${marksOf(place?.nextElementSibling)}`;
  let shown = sameIn(document, element);
  let stored = sameIn(file, element);
  /** Keeps the places that are like the element's own. False and without effect when the file has none. */
  function narrow(level: number, read: (place: Element | null) => string): boolean {
    const wanted = read(ancestorOf(element, level));
    const isAlike = (each: Element) => read(ancestorOf(each, level)) === wanted;
    if (!stored.some(isAlike)) return false;
    [shown, stored] = [shown.filter(isAlike), stored.filter(isAlike)];
    return true;
  }

  narrow(0, marksOf);
  for (let level = 0; ancestorOf(element, level); level += 1) {
    const places = [shown, stored].map((all) => new Set(all.map((each) => ancestorOf(each, level))).size);
    // Within one place that is the same in both, the order is the same, too.
    if (places.every((count) => count === 1) && shown.length === stored.length) {
      const found = stored[shown.indexOf(element)];
      return found && !isShownElsewhere(found, element) ? found : null;
    }
    if (narrow(level + 1, marksOf)) continue;
    // A script has changed something in the same row or table. What stands directly before and after may still tell.
    narrow(level, marksBeside);
    return (shown.length === 1 && stored.length === 1 && stored[0]) || null;
  }
  return null;
}

function sameIn(root: Document, element: Element): Element[] {
  return [...root.getElementsByTagName(element.localName)].filter(
    (each) => each.childElementCount === element.childElementCount && each.innerHTML === element.innerHTML,
  );
}

/**
 * A script may write a text that the file has in another place, and replace the one there. What stands beside the file's
 * text then still tells where it belongs.
 */
function isShownElsewhere(stored: Element, element: Element): boolean {
  if (stored.id && stored.id !== element.id) return true;
  let place: Element | null = element;
  for (let origin: Element | null = stored; origin?.parentElement; origin = origin.parentElement) {
    place = place?.parentElement ?? null;
    const beside = [...origin.parentElement.children].filter((each) => each !== origin && each.textContent?.trim());
    if (beside.length === 0) continue;
    if (beside.length > MAX_ROW_LENGTH) return false;
    const unique = beside.map((each) => sameIn(document, each)).filter(({ length }) => length === 1);
    return unique.length > 0 && !unique.some(([each]) => each && place?.contains(each));
  }
  return false;
}

function ancestorOf(element: Element, level: number): Element | null {
  let ancestor: Element | null = element;
  for (let step = 0; step < level; step += 1) ancestor = ancestor?.parentElement ?? null;
  return ancestor;
}

/** Reads the text and the attributes by which an element is known. Scripts add attributes that the file does not use. */
function markReader(file: Document): (element: Element | null | undefined) => string {
  const names = new Set([...file.querySelectorAll('*')].flatMap((each) => each.getAttributeNames()));
  for (const changing of ['class', 'style', 'contenteditable']) names.delete(changing);
  const known = new Map<Node, string>();
  const read = (node: Node): string => {
    if (node instanceof Text) return node.data;
    if (!(node instanceof Element) || node.matches(`script, noscript, style, ${FOREIGN_NODES}`)) return '';
    const attributes = [...node.attributes]
      .filter(({ name }) => names.has(name))
      .map(({ name, value }) => name + value);
    return [...attributes.sort(), ...[...node.childNodes].map(read)].join('\x01');
  };
  return (element) => {
    if (!element) return '';
    const marks = known.get(element) ?? read(element);
    known.set(element, marks);
    return marks;
  };
}
