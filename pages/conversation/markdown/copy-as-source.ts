/**
 * For the "copy" event: puts the sources of the selected elements into the page until the clipboard has been written. The
 * browser itself still copies the rest, so tables and links keep their formatting.
 * @param sourceOf Undefined for an element that is copied as it is shown.
 */
export function copyAsSource(elements: Iterable<Element>, sourceOf: (element: Element) => string | undefined): void {
  const selection = window.getSelection();
  if (!selection || selection.isCollapsed) return;
  for (const element of elements) {
    if (!selection.containsNode(element, true)) continue;
    const source = sourceOf(element);
    if (source === undefined) continue;
    selectWhole(element, selection);
    const shown = [...element.childNodes];
    element.replaceChildren(source);
    // The next frame is drawn after this, so the sources never show.
    requestAnimationFrame(() => element.replaceChildren(...shown));
  }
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
