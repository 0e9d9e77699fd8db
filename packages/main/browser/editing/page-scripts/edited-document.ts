/*
The file of the edited page as a document of its own, in which no script runs. It receives every change that the user
makes in the shown page, and only this document is saved: the shown one also holds what the page's scripts have drawn.
*/
import { cleanClone, endInlineEditing, FOREIGN_NODES, page } from './edit-marks.ts';

export const NOT_IN_FILE = "This content is drawn by the page's script and is not in the HTML file";
export const NOT_CERTAIN = 'It is not certain which place in the HTML file this content belongs to';

/** What stands beside a text identifies it in a row, but hardly in a long list or article. */
const MAX_ROW_LENGTH = 30;

/** Also finds comments and the elements that only contain text, in which the word is no tag. */
const NOSCRIPT =
  /<!--[\s\S]*?-->|<(script|style|textarea|title)\b[\s\S]*?<\/\1\s*>|(<noscript\b[^>]*>)[\s\S]*?(<\/noscript\s*>)/gi;

/** `hash` is that of the file, by which the host knows whether the page has its newest version. */
export function readFile(source: string, hash: string): void {
  const bytes = Uint8Array.from(atob(source), (character) => character.charCodeAt(0));
  const text = new TextDecoder(document.characterSet).decode(bytes);
  // Without scripts, the parser reads this content as elements, and would move some of it from the head to the body.
  const shown = text.replace(NOSCRIPT, (whole, _textElement, start, end) => (start ? start + end : whole));
  const original = new DOMParser().parseFromString(shown, 'text/html');
  // The parser divides long texts.
  original.normalize();
  // A copy is a document, too.
  const content = original.cloneNode(true) as Document;
  const elements = content.querySelectorAll('*');
  const copies = new Map([...original.querySelectorAll('*')].map((each, at) => [each, elements[at] ?? each]));
  page.__velmorBrowserEditFile = { source, content, copies, hash, stored: new WeakMap(), blocks: new WeakSet() };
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
  const stored = storedElement(element);
  const { display, whiteSpace } = getComputedStyle(element);
  if (stored && display !== 'inline' && /^(normal|nowrap)$/.test(whiteSpace))
    page.__velmorBrowserEditFile?.blocks.add(stored);
  stored?.replaceChildren(...clone.childNodes);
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
