import { renderAsync } from 'docx-preview';
import { colorOf } from '../../../shell/base/theme-tokens.ts';
import { uncompressedPackage } from '../formats/office-package.ts';
import { PreviewFailure } from '../formats/preview-failure.ts';
import { DocumentFrame, PAGED_STYLES } from '../parts/document-frame.tsx';
import { ZoomArea } from '../parts/zoom-area.tsx';
import type { PreviewSource } from '../preview-source.ts';

const PX_PER_POINT = 96 / 72;
const A4_WIDTH_POINTS = 595.3;
const EMU_PER_POINT = 12_700;
const STYLES = `${PAGED_STYLES}
  section.docx { margin: 0 auto 16px; background: ${colorOf('paper', false)}; }
  section.docx > article:not(:last-of-type) { margin-bottom: 0; }`;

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

/** The accents of formulas as characters that stand alone. */
const ACCENTS: Record<string, string> = {
  '\u0302': '^',
  '\u0303': '~',
  '\u0304': '¯',
  '\u0305': '¯',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u030C': 'ˇ',
  '\u20D7': '→',
};

export async function read(source: PreviewSource) {
  const content = document.createElement('div');
  // With the option's default, the library begins a page with every section.
  const options = {
    inWrapper: false,
    useBase64URL: true,
    renderAltChunks: false,
    ignoreLastRenderedPageBreak: false,
  };
  const rewrite = (xml: string) => withWholeSections(withKnownFormulas(withObjects(withAllTexts(xml))));
  const file = await uncompressedPackage(await source.bytes(), {
    'word/document.xml': rewrite,
    'word/footnotes.xml': withAllTexts,
  });
  await renderAsync(file, content, content, options);

  const pages = [...content.querySelectorAll<HTMLElement>('section.docx')];
  if (!pages.some((page) => page.textContent.trim() || page.querySelector('img, svg, table'))) {
    throw new PreviewFailure('blank');
  }
  for (const style of content.querySelectorAll('style')) {
    style.textContent = style.textContent.replace(/[\uF000-\uF0FF]/g, (symbol) => BULLETS[symbol] ?? '•');
  }
  for (const text of content.querySelectorAll<HTMLElement>('[style*="font-family"]')) replaceSymbols(text);
  for (const box of content.querySelectorAll('foreignObject')) liftTextBox(box);
  for (const page of pages) {
    page.style.width ||= `${A4_WIDTH_POINTS}pt`;
    // Some programs leave the margins to Word.
    if (!page.style.paddingLeft) page.style.padding = '72pt';
  }
  const width = Math.max(...pages.map((page) => Number.parseFloat(page.style.width))) * PX_PER_POINT;
  return (
    <ZoomArea width={width}>
      {(scale) => <DocumentFrame title={source.name} content={content} styles={STYLES} scale={scale} />}
    </ZoomArea>
  );
}

/**
 * Writes as ordinary text what the library leaves out: text that was moved while changes were tracked, simple fields
 * such as the number of a caption, hyphens that do not end a line, characters with their pronunciation, and tick boxes.
 */
function withAllTexts(xml: string): string {
  return xml
    .replace(/(<\/?w:)moveTo(?=[\s>/])/g, '$1ins')
    .replace(/<w:fldSimple(?:\s+[\w:]+="[^"]*")*\s*\/?>|<\/w:fldSimple>/g, '')
    .replace(/<w:noBreakHyphen\s*\/>/g, '<w:t>\u2011</w:t>')
    .replace(/<w:ruby>.*?<\/w:ruby>/gs, (ruby) => {
      const [pronunciation, characters] = ruby.split('<w:rubyBase>').map((part) => part.replace(/<[^>]*>/g, '').trim());
      return `<w:t>${characters}(${pronunciation})</w:t>`;
    })
    .replace(/<w:checkBox>(.*?)<\/w:checkBox>.*?<\/w:r>/gs, (run, state: string) => {
      const [, value = '1'] = /<w:checked(?: w:val="(\w+)")?/.exec(state) ??
        /<w:default w:val="(\w+)"/.exec(state) ?? ['', '0'];
      return `${run}<w:r><w:t>${/^(1|true|on)$/.test(value) ? '☒' : '☐'}</w:t></w:r>`;
    });
}

/**
 * Writes the picture of an embedded object, such as a formula or a table of another program, as an ordinary one. The
 * library leaves objects out. It reads names without their namespaces.
 */
function withObjects(xml: string): string {
  return xml.replace(/<w:object[\s>].*?<\/w:object>/gs, (object) => {
    const picture = /<v:imagedata[^>]*\sr:id="([^"]+)"/.exec(object)?.[1];
    if (!picture) return object;
    const [width, height] = ['width', 'height'].map((side) => {
      const points = new RegExp(`[";]\\s*${side}:([\\d.]+)pt`).exec(object)?.[1];
      return Math.round(Number(points ?? 0) * EMU_PER_POINT);
    });
    const size = width && height ? `<w:xfrm><w:ext cx="${width}" cy="${height}"/></w:xfrm>` : '';
    const drawn = `<w:pic><w:blipFill><w:blip w:embed="${picture}"/></w:blipFill><w:spPr>${size}</w:spPr></w:pic>`;
    return `<w:drawing><w:inline><w:graphic><w:graphicData>${drawn}</w:graphicData></w:graphic></w:inline></w:drawing>`;
  });
}

/** Writes the parts of formulas that the library leaves out, such as a letter with an index and a power or an accent. */
function withKnownFormulas(xml: string): string {
  if (!xml.includes(':oMath')) return xml;
  const body = new DOMParser().parseFromString(xml, 'application/xml');
  const create = (like: Element, name: string, children: (Element | undefined)[], value?: string) => {
    const element = body.createElementNS(like.namespaceURI, `m:${name}`);
    if (value !== undefined) element.setAttributeNS(like.namespaceURI, 'm:val', value);
    element.append(...children.filter((child) => child !== undefined));
    return element;
  };
  // The innermost come first, so that each is complete when the one around it is written.
  for (const part of [...body.querySelectorAll('sSubSup, acc, limUpp, borderBox')].reverse()) {
    const child = (name: string) => [...part.children].find(({ localName }) => localName === name);
    const base = child('e');
    const above = (...symbol: Element[]) => create(part, 'groupChrPr', [create(part, 'vertJc', [], 'bot'), ...symbol]);
    if (part.localName === 'sSubSup') {
      const withIndex = create(part, 'e', [create(part, 'sSub', [base, child('sub')])]);
      part.replaceWith(create(part, 'sSup', [withIndex, child('sup')]));
    } else if (part.localName === 'acc') {
      const symbol = child('accPr')?.querySelector(':scope > chr')?.getAttribute('m:val') ?? '\u0302';
      const accent = create(part, 'chr', [], ACCENTS[symbol] ?? symbol);
      part.replaceWith(create(part, 'groupChr', [above(accent), base]));
    } else if (part.localName === 'limUpp') part.replaceWith(create(part, 'groupChr', [above(), base, child('lim')]));
    else part.replaceWith(create(part, 'box', [base]));
  }
  // The library would write the parts of an index below each other.
  for (const small of body.querySelectorAll('oMath :is(sub, sup, deg)')) {
    if (small.childElementCount > 1) small.append(create(small, 'box', [...small.children]));
  }
  return new XMLSerializer().serializeToString(body);
}

/**
 * Writes into each section what the library does not work out: the headers and footers of the section before it, and a
 * page break if the next one begins a page. Removes the page breaks of the last layout, which would count as well.
 */
function withWholeSections(xml: string): string {
  const text = xml.replace(/<w:lastRenderedPageBreak\s*\/>/g, '');
  if (text.indexOf('</w:sectPr>') === text.lastIndexOf('</w:sectPr>')) return text;
  const body = new DOMParser().parseFromString(text, 'application/xml');
  const sections = [...body.querySelectorAll('p > pPr > sectPr, body > sectPr')];
  const references = new Map<string, Element>();
  for (const [index, section] of sections.entries()) {
    const kindOf = (reference: Element) => `${reference.localName} ${reference.getAttribute('w:type')}`;
    const own = [...section.children].filter(({ localName }) => /^(header|footer)Reference$/.test(localName));
    for (const reference of own) references.set(kindOf(reference), reference);
    const inherited = [...references.values()].filter((reference) => !own.includes(reference));
    section.prepend(...inherited.map((reference) => reference.cloneNode()));

    const next = sections[index + 1];
    if (!next || next.querySelector(':scope > type')?.getAttribute('w:val') === 'continuous') continue;
    const run = body.createElementNS(section.namespaceURI, 'w:r');
    const pageBreak = body.createElementNS(section.namespaceURI, 'w:br');
    pageBreak.setAttributeNS(section.namespaceURI, 'w:type', 'page');
    run.append(pageBreak);
    section.parentElement?.parentElement?.append(run);
  }
  return new XMLSerializer().serializeToString(body);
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
