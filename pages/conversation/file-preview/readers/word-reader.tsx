import { renderAsync } from 'docx-preview';
import { colorOf } from '../../../shell/base/theme-tokens.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { hasOmittedDrawings } from '../formats/office-package.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { prepareDocument } from '../formats/word-document.ts';
import { writeFootnoteNumbers } from '../formats/word-footnotes.ts';
import { writeNumbers } from '../formats/word-numbering.ts';
import { writePageNumbers } from '../formats/word-page-numbers.ts';
import { DocumentFrame, PAGED_STYLES } from '../parts/document-frame.tsx';
import { PreviewNotice } from '../parts/preview-notice.tsx';
import { ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

const PX_PER_POINT = 96 / 72;
const A4_WIDTH_POINTS = 595.3;
const STYLES = `${PAGED_STYLES}
  section.docx { margin: 0 auto 16px; background: ${colorOf('paper', false)}; }
  section.docx > article:not(:last-of-type) { margin-bottom: 0; }
  /* Text boxes have the size in which their text fits in Word. Here, it may need more. */
  section.docx { overflow: clip visible; }
  section.docx svg, section.docx foreignObject { overflow: visible; }
  section.docx p.continued-paragraph::before { content: none; }
  ins { color: ${colorOf('ok', false)}; }
  del { color: ${colorOf('bad', false)}; }`;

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

export async function read(source: PreviewSource) {
  const content = document.createElement('div');
  // With the option's default, the library begins a page with every section.
  const options = {
    inWrapper: false,
    useBase64URL: true,
    renderAltChunks: false,
    ignoreLastRenderedPageBreak: false,
    renderChanges: true,
    renderComments: true,
  };
  const bytes = await source.bytes();
  const prepared = await prepareDocument(bytes);
  await renderAsync(prepared.bytes, content, content, options);

  const pages = [...content.querySelectorAll<HTMLElement>('section.docx')];
  if (!pages.some((page) => page.textContent.trim() || page.querySelector('img, svg, table'))) {
    throw new PreviewFailure('blank');
  }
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
  const width = Math.max(...pages.map((page) => Number.parseFloat(page.style.width))) * PX_PER_POINT;
  return (
    <DocumentView
      key="document"
      name={source.name}
      content={content}
      width={width}
      lacksDrawings={prepared.lacksShapes || hasOmittedDrawings(bytes)}
    />
  );
}

interface DocumentViewProps {
  name: string;
  content: Element;
  width: number;
  lacksDrawings: boolean;
}

function DocumentView({ name, content, width, lacksDrawings }: DocumentViewProps) {
  const { t } = useTranslation();
  return (
    <div className="flex h-full flex-col">
      <div className="min-h-0 flex-1">
        <ZoomArea width={width}>
          {(scale) => <DocumentFrame title={name} content={content} styles={STYLES} scale={scale} keepsPlace />}
        </ZoomArea>
      </div>
      {lacksDrawings && <PreviewNotice>{t('filePreview.drawingsMissing')}</PreviewNotice>}
    </div>
  );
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
