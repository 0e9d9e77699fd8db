import { decodeText } from '@velmor/shared/text-encoding';
import { elementFrom, packageOf, partsOf } from './office-package.ts';
import { markFootnotes } from './word-footnotes.ts';
import { markNumbers } from './word-numbering.ts';
import { markPageNumbers, markSectionPages } from './word-page-numbers.ts';

const EMU_PER_POINT = 12_700;

const TEXT_BOX = `<w:tbl xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:tr><w:tc><w:tcPr><w:tcBorders>
  ${['top', 'left', 'bottom', 'right'].map((side) => `<w:${side} w:val="single" w:sz="4" w:color="auto"/>`).join('')}
  </w:tcBorders><w:tcMar><w:left w:w="108"/><w:right w:w="108"/></w:tcMar></w:tcPr></w:tc></w:tr></w:tbl>`;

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

/** Parts with texts of their own, besides the document. */
const FURTHER_TEXT = /^word\/(?:header|footer|footnotes|endnotes)\d*\.xml$/;

export interface WordDocument {
  bytes: Uint8Array;
  /** Whether shapes are missing that were grouped. Their texts are there. */
  lacksShapes: boolean;
}

/** Rewrites a Word file so that the library draws all of it. */
export async function prepareDocument(file: Uint8Array<ArrayBuffer>): Promise<WordDocument> {
  const parts = await partsOf(file);
  let lacksShapes = false;
  const read = (name: string, change = (xml: string) => xml) => {
    const part = parts[name];
    return part && new DOMParser().parseFromString(change(decodeText(part)), 'application/xml');
  };
  const write = (name: string, content: Document) => {
    parts[name] = new TextEncoder().encode(new XMLSerializer().serializeToString(content));
  };
  const body = read('word/document.xml', (xml) => withObjects(withMovedTexts(xml)));
  if (body) {
    chooseVersions(body);
    lacksShapes = writeShapeTexts(body);
    writeLeftOutTexts(body);
    rewriteFormulas(body);
    markFootnotes(body);
    const numbering = read('word/numbering.xml');
    if (numbering) {
      markNumbers(body, numbering, read('word/styles.xml'));
      write('word/numbering.xml', numbering);
    }
    completeSections(body);
    write('word/document.xml', body);
  }
  for (const name of Object.keys(parts).filter((each) => FURTHER_TEXT.test(each))) {
    const text = read(name, withMovedTexts);
    if (!text) continue;
    chooseVersions(text);
    lacksShapes = writeShapeTexts(text) || lacksShapes;
    writeLeftOutTexts(text);
    write(name, text);
  }
  return { bytes: packageOf(parts), lacksShapes };
}

/**
 * Keeps one version of what Word writes in two, the second one for other programs. The library knows such pairs only
 * directly in a text. It fails at a picture whose file it does not find, so a picture without one is removed.
 */
function chooseVersions(body: Document): void {
  for (const versions of body.querySelectorAll('AlternateContent')) {
    const chosen = [...versions.children].findLast(({ childElementCount }) => childElementCount > 0);
    versions.replaceWith(...(chosen?.children ?? []));
  }
  for (const picture of body.querySelectorAll('pic:not(:has(> blipFill > blip))')) picture.remove();
}

/**
 * Writes the texts of shapes that the library leaves out: those of a group in boxes above its paragraph, and those of a
 * shape with another outline in a rectangle. Returns whether there are groups, because the rest of them is not drawn.
 */
function writeShapeTexts(body: Document): boolean {
  // The library draws none of these in the colour that makes a white text visible. The colours of a theme end in "[3204]".
  const uncoloured = ':is(group, drawing, shape, [fillcolor*=" "])';
  const white = 'rPr:not(:has(> highlight, > shd)) > color[*|val="ffffff" i]';
  for (const colour of body.querySelectorAll(`${uncoloured} txbxContent ${white}`)) colour.remove();
  const groups = body.querySelectorAll('pict group, drawing:has(txbxContent)');
  for (const group of groups) {
    for (const text of group.querySelectorAll('txbxContent')) {
      if (!text.textContent.trim() && !text.querySelector('blip, imagedata')) continue;
      const box = body.importNode(elementFrom(TEXT_BOX), true);
      box.querySelector('tc')?.append(...text.children);
      group.closest('p')?.before(box);
    }
    group.remove();
  }
  for (const shape of body.querySelectorAll(':is(roundrect, polyline, arc, curve):has(txbxContent)')) {
    const rectangle = body.createElementNS(shape.namespaceURI, 'v:rect');
    for (const { name, value } of shape.attributes) rectangle.setAttribute(name, value);
    rectangle.append(...shape.children);
    shape.replaceWith(rectangle);
  }
  return groups.length > 0;
}

/** The library knows only texts that were inserted or deleted while changes were tracked, not moved ones. */
function withMovedTexts(xml: string): string {
  return xml.replace(/(<\/?w:)move(To|From)(?=[\s>/])/g, (_, start, end) => start + (end === 'To' ? 'ins' : 'del'));
}

/**
 * Takes away the elements around texts, table rows and cells inside which the library shows nothing, such as those of
 * content controls, and writes links inside tracked changes, because it shows no changes inside links.
 */
function unwrapTexts(body: Document): void {
  for (const wrapper of body.querySelectorAll('sdt, customXml, smartTag, dir, bdo')) {
    const content = [...wrapper.children].find(({ localName }) => localName === 'sdtContent') ?? wrapper;
    wrapper.replaceWith(...[...content.children].filter(({ localName }) => !localName.endsWith('Pr')));
  }
  const linked = (link: Element, part: Element): Element => {
    const isChange = part.localName === 'ins' || part.localName === 'del';
    const outer = isChange ? part : (link.cloneNode() as Element);
    outer.replaceChildren(...(isChange ? [...part.children].map((each) => linked(link, each)) : [part]));
    return outer;
  };
  for (const link of body.querySelectorAll('hyperlink:has(> ins, > del)')) {
    link.replaceWith(...[...link.children].map((part) => linked(link, part)));
  }
}

/**
 * Writes as ordinary text what the library leaves out: simple fields such as the number of a caption, hyphens that do not
 * end a line, characters with their pronunciation, WordArt, and the tick boxes of forms.
 */
function writeLeftOutTexts(body: Document): void {
  const textLike = (element: Element, text: string) => {
    const written = body.createElementNS(element.namespaceURI, 'w:t');
    written.textContent = text;
    return written;
  };
  markPageNumbers(body);
  for (const field of body.querySelectorAll('fldSimple')) field.replaceWith(...field.children);
  unwrapTexts(body);
  for (const hyphen of body.querySelectorAll('noBreakHyphen')) hyphen.replaceWith(textLike(hyphen, '\u2011'));
  for (const ruby of body.querySelectorAll('ruby')) {
    const [characters, pronunciation] = ['rubyBase', 'rt'].map((name) => ruby.querySelector(name)?.textContent.trim());
    ruby.replaceWith(textLike(ruby, `${characters}(${pronunciation})`));
  }
  // A watermark is WordArt, too, and would look like a part of the page's header.
  for (const art of body.querySelectorAll('pict > shape:not([id^="PowerPlusWaterMark"]) > textpath[string]')) {
    const picture = art.closest('pict');
    picture?.replaceWith(textLike(picture, art.getAttribute('string') ?? ''));
  }
  for (const box of body.querySelectorAll('ffData > checkBox')) {
    const state = box.querySelector('checked') ?? box.querySelector('default');
    const run = body.createElementNS(box.namespaceURI, 'w:r');
    run.append(textLike(box, state && isOn(state) ? '☒' : '☐'));
    box.closest('r')?.after(run);
  }
  for (const doubleLine of body.querySelectorAll('dstrike')) {
    if (!isOn(doubleLine)) continue;
    doubleLine.parentElement?.append(body.createElementNS(doubleLine.namespaceURI, 'w:strike'));
  }
}

function isOn(setting: Element): boolean {
  return !/^(0|false|off)$/.test(setting.getAttribute('w:val') ?? '');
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
function rewriteFormulas(body: Document): void {
  const create = (like: Element, name: string, children: (Element | undefined)[], value?: string) => {
    const element = body.createElementNS(like.namespaceURI, `m:${name}`);
    if (value !== undefined) element.setAttributeNS(like.namespaceURI, 'm:val', value);
    element.append(...children.filter((child) => child !== undefined));
    return element;
  };
  // These may stand without properties, but the library fails then.
  for (const part of body.querySelectorAll('oMath :is(d, bar, groupChr)')) {
    const name = `${part.localName}Pr`;
    if (part.firstElementChild?.localName !== name) part.prepend(create(part, name, []));
  }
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
}

/**
 * Writes into each section what the library does not work out: the headers and footers of the section before it, and a
 * page break if the next one begins a page. Removes the page breaks of the last layout, which would count as well.
 */
function completeSections(body: Document): void {
  for (const earlier of body.querySelectorAll('lastRenderedPageBreak')) earlier.remove();
  const sections = [...body.querySelectorAll('p > pPr > sectPr, body > sectPr')];
  const paragraphs = [...body.querySelectorAll('p:not(txbxContent p)')];
  const references = new Map<string, Element>();
  for (const [index, section] of sections.entries()) {
    const previousEnd = sections[index - 1]?.closest('p');
    if (!previousEnd || !isContinuous(section)) {
      markSectionPages(section, paragraphs[previousEnd ? paragraphs.indexOf(previousEnd) + 1 : 0]);
    }
    const kindOf = (reference: Element) => `${reference.localName} ${reference.getAttribute('w:type')}`;
    const own = [...section.children].filter(({ localName }) => /^(header|footer)Reference$/.test(localName));
    for (const reference of own) references.set(kindOf(reference), reference);
    const inherited = [...references.values()].filter((reference) => !own.includes(reference));
    section.prepend(...inherited.map((reference) => reference.cloneNode()));

    const next = sections[index + 1];
    if (!next || isContinuous(next)) continue;
    const run = body.createElementNS(section.namespaceURI, 'w:r');
    const pageBreak = body.createElementNS(section.namespaceURI, 'w:br');
    pageBreak.setAttributeNS(section.namespaceURI, 'w:type', 'page');
    run.append(pageBreak);
    section.parentElement?.parentElement?.append(run);
  }
}

function isContinuous(section: Element): boolean {
  return section.querySelector(':scope > type')?.getAttribute('w:val') === 'continuous';
}
