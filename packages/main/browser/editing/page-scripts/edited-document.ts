/*
The file of the edited page as a document of its own, in which no script runs. It receives every change that the user
makes in the shown page, and only this document is saved: the shown one also holds what the page's scripts have drawn.
*/
import { cleanClone, endInlineEditing, page } from './edit-marks.ts';
import { textsWithChange } from './text-change.ts';

export const NOT_IN_FILE = "This content is drawn by the page's script and is not in the HTML file";

/** Also finds comments and the elements that only contain text, in which the word is no tag. */
const NOSCRIPT =
  /<!--[\s\S]*?-->|<(script|style|textarea|title)\b[\s\S]*?<\/\1\s*>|(<noscript\b[^>]*>)([\s\S]*?)(<\/noscript\s*>)/gi;
const NOSCRIPT_MARK = 'velmor-noscript-';

/** `hash` is that of the file, by which the host knows whether the page has its newest version. */
export function readFile(text: string, hash: string): void {
  const document = parse(text);
  page.__velmorBrowserEditFile = { ...document, text, html: htmlOf(document), hash, stored: new WeakMap() };
}

/** The text to save. Null without a file, and when a part of its text would be lost. */
export function fileText(): string | null {
  const file = page.__velmorBrowserEditFile;
  if (!file) return null;
  const html = htmlOf(file);
  if (html.includes(NOSCRIPT_MARK)) return null;
  const texts = [...textsWithChange(file.text, file.html, html)];
  file.text = texts.find((text) => htmlOf(parse(text)) === html) ?? html;
  file.html = html;
  return file.text;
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
  const html = `${doctype ? `<!DOCTYPE ${doctype.name}>` : '<!doctype html>'}\n${documentElement.outerHTML}`;
  return html.replace(new RegExp(`<!--${NOSCRIPT_MARK}(\\d+)-->`, 'g'), (_, at) => noscripts[at] ?? '');
}

/** The element's counterpart in the file, or null for one that a script has drawn or changed. */
export function storedElement(element: Element): Element | null {
  const file = page.__velmorBrowserEditFile;
  if (!file) return null;
  const known = file.stored.get(element);
  if (known) return known;
  const found = findIn(file.content, element);
  if (found) file.stored.set(element, found);
  return found;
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
 * Scripts add elements before and beside those of the file, so a place by numbers proves nothing. The counterpart has
 * the same content. Where the page shows this content more or less often than the file has it, the text around has to be
 * the same, too.
 */
function findIn(file: Document, element: Element): Element | null {
  let shown = sameIn(document, element);
  let stored = sameIn(file, element);
  for (let level = 1; shown.length !== stored.length && stored.length > 0; level += 1) {
    const surroundings = textAround(element, level);
    const isThere = (each: Element) => textAround(each, level) === surroundings;
    shown = shown.filter(isThere);
    stored = surroundings === undefined ? [] : stored.filter(isThere);
  }
  return stored[shown.indexOf(element)] ?? null;
}

function sameIn(root: Document, element: Element): Element[] {
  return [...root.getElementsByTagName(element.localName)].filter(
    (each) => each.childElementCount === element.childElementCount && each.innerHTML === element.innerHTML,
  );
}

function textAround(element: Element, level: number): string | null | undefined {
  let ancestor: Element | null = element;
  for (let step = 0; step < level; step += 1) ancestor = ancestor?.parentElement ?? null;
  return ancestor?.textContent;
}
