/* The numbers of a Word file's footnotes. The library begins again on every page. */

import { textLike } from './xml-elements.ts';

/** Stands before each reference until the pages are drawn. Unicode reserves this character for use inside a program. */
const MARK = '\uFDD2';

export function markFootnotes(body: Document): void {
  for (const reference of body.querySelectorAll('footnoteReference, endnoteReference')) {
    // The library draws a superscript text twice, and would count its notes twice.
    reference.parentElement?.querySelector(':scope > rPr > vertAlign')?.remove();
    if (reference.localName === 'endnoteReference') continue;
    reference.before(textLike(reference, MARK));
  }
}

/** Writes the numbers into the pages that the library has drawn. */
export function writeFootnoteNumbers(pages: Element[]): void {
  let number = 0;
  for (const page of pages) {
    const list = page.querySelector<HTMLOListElement>(':scope > ol');
    if (list) list.start = number + 1;
    const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT);
    const marks: Text[] = [];
    while (texts.nextNode()) if (texts.currentNode.textContent === MARK) marks.push(texts.currentNode as Text);
    for (const mark of marks) {
      number += 1;
      if (mark.nextSibling) mark.nextSibling.textContent = String(number);
      mark.remove();
    }
  }
}
