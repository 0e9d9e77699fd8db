import { writeFootnoteNumbers } from './word-footnotes.ts';
import { writeNumbers } from './word-numbering.ts';
import { writePageNumbers } from './word-page-numbers.ts';

const A4_WIDTH_POINTS = 595.3;

/** Word writes its bullets in private code points of symbol fonts, which most machines lack. */
const BULLETS: Record<string, string> = { '\uF0B7': '•', '\uF0A7': '▪', '\uF06C': '●', '\uF06E': '■', '\uF0D8': '➢' };

/**
 * The frequent symbols of the same fonts within texts, by the last byte of their code. Without the font, a ticked box
 * looks like an empty one.
 */
const SYMBOLS: Record<string, Record<number, string>> = {
  Wingdings: { 111: '□', 113: '□', 168: '□', 251: '✗', 252: '✓', 253: '☒', 254: '☑', 223: '←', 224: '→' },
  'Wingdings 2': { 42: '□', 163: '□', 79: '✗', 80: '✓', 82: '☑', 83: '☒', 84: '☒' },
  Symbol: { 163: '≤', 176: '°', 177: '±', 179: '≥', 180: '×', 184: '÷', 185: '≠', 109: 'μ', 87: 'Ω' },
};

/** Corrects what the library has drawn, and writes the numbers that depend on it. */
export function completePages(content: Element): HTMLElement[] {
  const pages = [...content.querySelectorAll<HTMLElement>('section.docx')];
  for (const style of content.querySelectorAll('style')) {
    const text = style.textContent.replace(/[\uF000-\uF0FF]/g, (symbol) => BULLETS[symbol] ?? '•');
    style.textContent = withLeastLineHeight(text);
  }
  for (const text of content.querySelectorAll<HTMLElement>('[style*="line-height: calc"]')) {
    text.style.cssText = withLeastLineHeight(text.style.cssText);
  }
  for (const text of content.querySelectorAll<HTMLElement>('[style*="font-family"]')) replaceSymbols(text);
  for (const box of content.querySelectorAll('foreignObject')) liftTextBox(box);
  writeNumbers(content);
  writePageNumbers(pages);
  writeFootnoteNumbers(pages);
  for (const page of pages) {
    page.style.width ||= `${A4_WIDTH_POINTS}pt`;
    // Some programs leave the margins to Word.
    if (!page.style.paddingLeft) page.style.padding = '72pt';
    for (const shape of page.querySelectorAll('svg')) placeShape(shape, page.style.paddingLeft);
  }
  return pages;
}

/** The library adds a spacing of "at least" so many points to the height of the text. */
function withLeastLineHeight(css: string): string {
  return css.replace(/(line-height: ?)calc\(100% \+ ([\d.]+p[tx])\)/g, '$1max(1.2em, $2)');
}

function replaceSymbols(element: HTMLElement): void {
  const symbols = SYMBOLS[element.style.fontFamily.replace(/["']|,.*/g, '')];
  if (!symbols || element.childElementCount > 0) return;
  element.textContent = element.textContent.replace(/./gu, (symbol) => symbols[symbol.charCodeAt(0) & 0xff] ?? symbol);
}

/** The library puts a text box inside its shape, where SVG draws nothing, and leaves a shape without a colour black. */
function liftTextBox(box: SVGForeignObjectElement): void {
  const shape = box.parentElement;
  if (!shape?.matches('rect, ellipse')) return;
  if (!shape.hasAttribute('fill')) shape.setAttribute('fill', 'none');
  shape.after(box);
}

/** Word counts a shape's place from the edge of the text or of the paper, and the library always from the other one. */
function placeShape(shape: SVGElement, margin: string): void {
  const place = shape.getAttribute('style') ?? '';
  if (!/position: ?absolute/.test(place) || shape.closest('td')) return;
  if (place.includes('mso-position-horizontal-relative:page')) shape.style.left = '0';
  else if (/\bleft: ?0/.test(place)) shape.style.left = margin;
}
