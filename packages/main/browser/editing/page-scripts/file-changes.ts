/* The page's side of a save: the user's changes by the numbers of elements, whose places in the file the host finds. */
import type { FileChange, FileChanges } from '@velmor/shared/page-editing';
import { type EditedFile, endInlineEditing, page } from './edit-marks.ts';

export { readFile } from './edited-document.ts';

/** A text counts by its words and spaces, so that the others of a changed text stay as they are written. */
type Piece = ChildNode | string;

interface DocumentState {
  /** When the document began to load. */
  loadedAt: number;
  /** The hash of the file that the page has read for editing or was last saved to. */
  fileHash?: string;
}

/** Waits until the document is parsed to its end. */
export async function describeDocument(): Promise<DocumentState> {
  if (document.readyState === 'loading') {
    await new Promise((resolve) => document.addEventListener('readystatechange', resolve, { once: true }));
  }
  return { loadedAt: performance.timeOrigin, fileHash: page.__velmorBrowserEditFile?.hash };
}

/** Null when there is nothing to save. `always`: also a file without changes is saved. */
export function fileChanges(always: boolean): FileChanges | null {
  const file = page.__velmorBrowserEditFile;
  const unsaved = page.__velmorBrowserEditDirty ?? 0;
  if (!file || !(unsaved || always)) return null;
  // A removed element leaves two texts where a saved file has one.
  file.content.normalize();
  // Without a declared encoding, the browser guesses that of a file in ASCII.
  const isGuessed = document.characterSet !== 'UTF-8' && !/[^\0-\x7F]/.test(atob(file.source));
  const changes = [...changesIn(file)].map((change) => ({ ...change, html: encode(change.html, isGuessed) }));
  // The host reads bytes.
  const names = [...file.copies.keys()].map(({ localName }) => localName.replace(/[^\0-\x7F]/g, '')).join(' ');
  return { source: file.source, names, changes, unsaved };
}

/** What was typed while the file was written stays unsaved. */
export function noteSave(hash: string, savedChanges: number, manual: boolean): void {
  if (page.__velmorBrowserEditFile) page.__velmorBrowserEditFile.hash = hash;
  if (page.__velmorBrowserEditDirty) page.__velmorBrowserEditDirty -= savedChanges;
  page.__velmorBrowserEditUndo = [];
  if (manual) endInlineEditing();
}

/** Edits that could not be saved stay in the page, and are saved if the user comes back to edit mode. */
export function finishInlineEditScript(): true {
  endInlineEditing();
  page.__velmorBrowserEditUndo = [];
  return true;
}

function* changesIn({ copies, blocks }: EditedFile): Generator<FileChange> {
  const isSame = (one: Piece | undefined, other: Piece | undefined) =>
    one instanceof Node && other instanceof Node
      ? (one instanceof Element && copies.get(one) === other) || one.isEqualNode(other)
      : one === other;
  let element = -1;
  for (const [before, after] of copies) {
    element += 1;
    // Its change is one of the element around it.
    if (!after.isConnected) continue;
    for (const { name, value } of after.attributes) {
      const html = value.replaceAll('&', '&amp;').replaceAll('"', '&quot;');
      if (value !== before.getAttribute(name)) yield { element, attribute: name, html };
    }

    const [old, now] = [piecesOf(before), piecesOf(after)];
    if (blocks.has(after)) {
      const [first, last] = [old[0], old.at(-1)];
      if (isSpace(first) && !isSpace(now[0])) now.unshift(first);
      if (isSpace(last) && !isSpace(now.at(-1))) now.push(last);
    }
    for (const { from, to, replacement } of differences(old, now, isSame))
      yield { element, count: old.length, from, to, html: htmlOf(after, replacement) };
  }
}

/** What stays between two changes may be an instruction for the server, which would not survive being written anew. */
function* differences(old: Piece[], now: Piece[], isSame: (one?: Piece, other?: Piece) => boolean) {
  /** The nearest place where both have the same word or element, or their ends. */
  const nextCommon = (from: number, start: number): [number, number] => {
    const rest = old.length - from + now.length - start;
    for (let distance = 0; distance < rest; distance += 1) {
      // Neither goes beyond its end: with a long text, most of these steps would be for nothing.
      const last = Math.min(old.length - 1, from + distance);
      for (let to = Math.max(from, from + distance - (now.length - 1 - start)); to <= last; to += 1) {
        const end = start + distance - (to - from);
        if (isSame(old[to], now[end]) && !isSpace(old[to])) return [to, end];
      }
    }
    return [old.length, now.length];
  };
  for (let [from, start] = [0, 0]; from < old.length || start < now.length; ) {
    const common = nextCommon(from, start);
    let [to, end] = common;
    // The same spaces at both ends of a change stay as well.
    while (from < to && start < end && isSame(old[from], now[start])) [from, start] = [from + 1, start + 1];
    while (to > from && end > start && isSame(old[to - 1], now[end - 1])) [to, end] = [to - 1, end - 1];
    if (to > from || end > start) yield { from, to, replacement: now.slice(start, end) };
    [from, start] = [common[0] + 1, common[1] + 1];
  }
}

function piecesOf(element: Element): Piece[] {
  return [...element.childNodes].flatMap((node): Piece[] =>
    node instanceof Text ? (node.data.match(/[\t\n\f\r ]+|[^\t\n\f\r ]+/g) ?? []) : [node],
  );
}

function isSpace(piece: Piece | undefined): piece is string {
  return typeof piece === 'string' && /^[\t\n\f\r ]/.test(piece);
}

/** What has to be written for a "<" depends on the element around it. */
function htmlOf(parent: Element, pieces: Piece[]): string {
  // A copy is an element, too.
  const copy = parent.cloneNode() as Element;
  copy.append(...pieces.map((piece) => (typeof piece === 'string' ? piece : piece.cloneNode(true))));
  return copy.innerHTML;
}

/** Gives a character for each byte, except in UTF-16. What is not in the page's encoding becomes a reference. */
function encode(html: string, onlyAscii: boolean): string {
  if (document.characterSet.startsWith('UTF-16')) return html;
  const link = document.createElement('a');
  return html.replace(/[^\0-\x7F]/gu, (character) => {
    if (onlyAscii) return `&#${character.codePointAt(0)};`;
    // Only the query of an address is ever written in the page's encoding.
    link.href = `http://localhost/?${character}`;
    return link.search.slice(1).replace(/%(..)/g, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
  });
}
