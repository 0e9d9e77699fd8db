/*
 * The page numbers of a Word file. The library draws the results that their fields had when the file was saved: the same
 * one on every page, or none if the program that wrote the file left them to Word.
 */

import { attributeOf, childOf, createLike, textLike } from './xml-elements.ts';

/** Stand for the fields until the pages are drawn. Unicode reserves these characters for use inside a program. */
const PLACEHOLDERS: Record<string, string> = { PAGE: '\uFDD0', NUMPAGES: '\uFDD1' };
/** A field with another format keeps its stored result. */
const PAGE_FIELD = /^\s*(PAGE|NUMPAGES)(?:\s*\\\*\s*(?:Arabic|MERGEFORMAT|CHARFORMAT))*\s*$/i;
const SECTION_MARK = 'section-pages';
const ROMAN_DIGITS = { c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 };

interface Field {
  parts: Element[];
  instruction: string;
  hasResult: boolean;
}

/** Replaces the fields of page numbers by placeholders for `writePageNumbers`. */
export function markPageNumbers(text: Document): void {
  for (const field of text.querySelectorAll('fldSimple')) {
    const placeholder = placeholderOf(attributeOf(field, 'instr') ?? '', field);
    if (!placeholder) continue;
    const run = field.querySelector('r') ?? createLike(field, 'r');
    for (const result of run.querySelectorAll('t')) result.remove();
    run.append(placeholder);
    field.replaceWith(run);
  }
  const open: Field[] = [];
  for (const part of text.querySelectorAll('fldChar, instrText, t')) {
    const type = attributeOf(part, 'fldCharType');
    if (type === 'begin') open.push({ parts: [], instruction: '', hasResult: false });
    const field = open.at(-1);
    if (!field) continue;
    // What another field inserts into the instruction is not shown.
    if (part.localName === 't' && open.slice(0, -1).some(({ hasResult }) => !hasResult)) {
      part.remove();
      continue;
    }
    field.parts.push(part);
    if (part.localName === 'instrText') field.instruction += part.textContent;
    if (type === 'separate') field.hasResult = true;
    if (type !== 'end') continue;
    open.pop();
    const placeholder = placeholderOf(field.instruction, part);
    if (!placeholder) continue;
    // A number inside the instruction of another field, such as a calculation, is not shown.
    const result = field.parts.find(({ localName }) => localName === 't') ?? part;
    if (open.every(({ hasResult }) => hasResult)) result.before(placeholder);
    for (const each of field.parts) each.remove();
  }
}

/** States in the first paragraph of a section how its pages are numbered. A bookmark is the only mark that the library passes on. */
export function markSectionPages(section: Element, firstParagraph: Element | undefined): void {
  const numbers = childOf(section, 'pgNumType');
  const settings = ['start', 'fmt'].map((name) => attributeOf(numbers, name) ?? '');
  firstParagraph?.prepend(createLike(section, 'bookmarkStart', { name: [SECTION_MARK, ...settings].join(' ') }));
}

/** Writes the numbers into the pages that the library has drawn. */
export function writePageNumbers(pages: Element[]): void {
  let number = 0;
  let format = '';
  for (const page of pages) {
    number += 1;
    const section = page.querySelector(`span[id^="${SECTION_MARK}"]`);
    if (section) {
      const [, start, ownFormat = ''] = section.id.split(' ');
      if (start) number = Number(start);
      format = ownFormat;
      section.remove();
    }
    const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      if (text.data === PLACEHOLDERS.PAGE) text.data = formatted(number, format);
      if (text.data === PLACEHOLDERS.NUMPAGES) text.data = String(pages.length);
    }
  }
}

function placeholderOf(instruction: string, field: Element): Element | undefined {
  const name = PAGE_FIELD.exec(instruction)?.[1]?.toUpperCase();
  return name ? textLike(field, PLACEHOLDERS[name] ?? '') : undefined;
}

function formatted(number: number, format: string): string {
  if (format === 'numberInDash') return `- ${number} -`;
  if (!/^(?:lower|upper)Roman$/.test(format)) return String(number);
  let rest = number;
  let roman = '';
  for (const [digits, value] of Object.entries(ROMAN_DIGITS)) {
    roman += digits.repeat(rest / value);
    rest %= value;
  }
  return format === 'upperRoman' ? roman.toUpperCase() : roman;
}
