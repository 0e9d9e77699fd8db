/** The first cells of the rows, in answers and in previews of workbooks, whose own first cells are the row numbers. */
const FIRST_CELLS = '.custom-table tr > :first-child, th[scope="row"] + td';

/**
 * For the "copy" event: puts the sources of the selected elements into the page until the clipboard has been written. The
 * browser itself still copies the rest, so tables and links keep their formatting.
 * @param sourceOf Undefined for an element that is copied as it is shown.
 */
export function copyAsSource(elements: Iterable<Element>, sourceOf: (element: Element) => string | undefined): void {
  const selection = window.getSelection();
  if (!selection || selection.isCollapsed) return;
  // Asked for them one after the other, the browser would lay out the page again after each source.
  const selected = [...elements].filter((element) => selection.containsNode(element, true));
  for (const element of selected) {
    const source = sourceOf(element);
    if (source === undefined) continue;
    selectWhole(element, selection);
    const shown = [...element.childNodes];
    element.replaceChildren(source);
    // The next frame is drawn after this, so the sources never show.
    requestAnimationFrame(() => element.replaceChildren(...shown));
  }
}

/**
 * For the "copy" event: the addresses of local files would be copied as ones of this program's own page, which lead
 * nowhere elsewhere. So their links are copied as plain text.
 */
export function copyFileLinks(): void {
  const selection = window.getSelection();
  if (!selection || selection.isCollapsed) return;
  for (const link of document.querySelectorAll('.markdown-view a[href]')) {
    const address = link.getAttribute('href') ?? '';
    if (/^[a-z][a-z\d+.-]+:/i.test(address) || !selection.containsNode(link, true)) continue;
    link.removeAttribute('href');
    requestAnimationFrame(() => link.setAttribute('href', address));
  }
}

/** The browser leaves out an empty cell at the start of a selection or of a line of text, and the others move up. */
export function copyEmptyCells(): void {
  copyAsSource(document.querySelectorAll(`:is(${FIRST_CELLS}):empty`), () => '\u00a0');
}

/** A selection that ends inside an element would lose its end with the element's content. */
function selectWhole(element: Element, selection: Selection): void {
  const range = selection.getRangeAt(0);
  const [holdsStart, holdsEnd] = [range.startContainer, range.endContainer].map((node) => element.contains(node));
  if (!holdsStart && !holdsEnd) return;
  if (holdsStart) range.setStartBefore(element);
  if (holdsEnd) range.setEndAfter(element);
  selection.removeAllRanges();
  selection.addRange(range);
}
