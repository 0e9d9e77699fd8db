import { OfficePackage } from './office-package.ts';
import { markFootnotes } from './word-footnotes.ts';
import { rewriteFormulas } from './word-formulas.ts';
import { markNumbers } from './word-numbering.ts';
import { markPageNumbers, markSectionPages } from './word-page-numbers.ts';
import {
  attributeOf,
  childOf,
  childrenOf,
  chooseVersions,
  createLike,
  elementFrom,
  rename,
  settingOf,
  textLike,
} from './xml-elements.ts';

const EMU_PER_POINT = 12_700;
const BORDERS = ['top', 'left', 'bottom', 'right'].map((side) => `<w:${side} w:val="single" w:sz="4" w:color="auto"/>`);
const TEXT_BOX = `<w:tbl><w:tr><w:tc><w:tcPr><w:tcBorders>${BORDERS.join('')}</w:tcBorders>
  <w:tcMar><w:left w:w="108"/><w:right w:w="108"/></w:tcMar></w:tcPr></w:tc></w:tr></w:tbl>`;

const BODY = 'word/document.xml';
const NUMBERING = 'word/numbering.xml';
const TEXTS = /^word\/(?:document|(?:header|footer|footnotes|endnotes)\d*)\.xml$/;
const OMITTED_PARTS = /^word\/(?:charts|diagrams)\/[^/]+$/;

export interface WordDocument {
  bytes: Uint8Array;
  /** Whether charts, diagrams or grouped shapes are missing. The texts of the shapes are there. */
  lacksDrawings: boolean;
}

/**
 * Rewrites a Word file so that the library draws all of it. The numbers of paragraphs, pages and footnotes depend on what
 * the library draws, so the steps here only mark their places, and `completePages` writes them afterwards.
 */
export async function prepareDocument(file: Uint8Array<ArrayBuffer>): Promise<WordDocument> {
  const office = await OfficePackage.open(file);
  let lacksDrawings = office.names(OMITTED_PARTS).length > 0;
  for (const text of office.editAll(TEXTS)) {
    chooseVersions(text);
    removeMissingPictures(text);
    nameMovesAsChanges(text);
    lacksDrawings = writeShapeTexts(text) || lacksDrawings;
    markPageNumbers(text);
    unwrapTexts(text);
    writeLeftOutTexts(text);
  }
  if (office.has(BODY)) {
    const body = office.edit(BODY);
    drawObjects(body);
    rewriteFormulas(body);
    markFootnotes(body);
    if (office.has(NUMBERING)) markNumbers(body, office.edit(NUMBERING), office.read('word/styles.xml'));
    completeSections(body);
  }
  return { bytes: office.pack(), lacksDrawings };
}

/** The library fails at a picture whose file it does not find. */
function removeMissingPictures(text: Document): void {
  for (const picture of text.querySelectorAll('pic:not(:has(> blipFill > blip))')) picture.remove();
}

/** The library knows only texts that were inserted or deleted while changes were tracked, not moved ones. */
function nameMovesAsChanges(text: Document): void {
  for (const moved of text.querySelectorAll('moveTo')) rename(moved, 'ins');
  for (const moved of text.querySelectorAll('moveFrom')) rename(moved, 'del');
}

/**
 * Writes the texts of shapes that the library leaves out: those of a group in boxes above its paragraph, and those of a
 * shape with another outline in a rectangle. Returns whether there are groups, because the rest of them is not drawn.
 */
function writeShapeTexts(text: Document): boolean {
  // The library draws none of these in the colour that makes a white text visible. The colours of a theme end in "[3204]".
  const uncoloured = ':is(group, drawing, shape, [fillcolor*=" "])';
  const white = 'rPr:not(:has(> highlight, > shd)) > color[*|val="ffffff" i]';
  for (const colour of text.querySelectorAll(`${uncoloured} txbxContent ${white}`)) colour.remove();
  const groups = text.querySelectorAll('pict group, drawing:has(txbxContent)');
  for (const group of groups) {
    for (const content of group.querySelectorAll('txbxContent')) {
      if (!content.textContent.trim() && !content.querySelector('blip, imagedata')) continue;
      const box = elementFrom(TEXT_BOX);
      box.querySelector('tc')?.append(...content.children);
      group.closest('p')?.before(box);
    }
    group.remove();
  }
  for (const shape of text.querySelectorAll(':is(roundrect, polyline, arc, curve):has(txbxContent)')) {
    rename(shape, 'rect');
  }
  return groups.length > 0;
}

/**
 * Takes away the elements around texts, table rows and cells inside which the library shows nothing, such as those of
 * content controls, and writes links inside tracked changes, because it shows no changes inside links.
 */
function unwrapTexts(text: Document): void {
  for (const field of text.querySelectorAll('fldSimple')) field.replaceWith(...field.children);
  for (const wrapper of text.querySelectorAll('sdt, customXml, smartTag, dir, bdo')) {
    const content = childOf(wrapper, 'sdtContent') ?? wrapper;
    wrapper.replaceWith(...[...content.children].filter(({ localName }) => !localName.endsWith('Pr')));
  }
  const linked = (link: Element, part: Element): Element => {
    const isChange = part.localName === 'ins' || part.localName === 'del';
    const outer = isChange ? part : (link.cloneNode() as Element);
    outer.replaceChildren(...(isChange ? [...part.children].map((each) => linked(link, each)) : [part]));
    return outer;
  };
  for (const link of text.querySelectorAll('hyperlink:has(> ins, > del)')) {
    link.replaceWith(...[...link.children].map((part) => linked(link, part)));
  }
}

/**
 * Writes as ordinary text what the library leaves out: hyphens that do not end a line, characters with their
 * pronunciation, WordArt, and the tick boxes of forms.
 */
function writeLeftOutTexts(text: Document): void {
  for (const hyphen of text.querySelectorAll('noBreakHyphen')) hyphen.replaceWith(textLike(hyphen, '\u2011'));
  for (const ruby of text.querySelectorAll('ruby')) {
    const [characters, pronunciation] = ['rubyBase', 'rt'].map((name) => ruby.querySelector(name)?.textContent.trim());
    ruby.replaceWith(textLike(ruby, `${characters}(${pronunciation})`));
  }
  // A watermark is WordArt, too, and would look like a part of the page's header.
  for (const art of text.querySelectorAll('pict > shape:not([id^="PowerPlusWaterMark"]) > textpath[string]')) {
    const picture = art.closest('pict');
    picture?.replaceWith(textLike(picture, art.getAttribute('string') ?? ''));
  }
  for (const box of text.querySelectorAll('ffData > checkBox')) {
    const isTicked = isOn(box, 'checked') ?? isOn(box, 'default');
    box.closest('r')?.after(createLike(box, 'r', {}, textLike(box, isTicked ? '☒' : '☐')));
  }
  for (const properties of text.querySelectorAll('rPr:has(> dstrike)')) {
    if (isOn(properties, 'dstrike')) properties.append(createLike(properties, 'strike'));
  }
}

/** Undefined if the setting is missing. One without a value is on. */
function isOn(element: Element, setting: string): boolean | undefined {
  return childOf(element, setting) && !/^(0|false|off)$/.test(settingOf(element, setting) ?? '');
}

/**
 * Writes the picture of an embedded object, such as a formula or a table of another program, as an ordinary one. The
 * library leaves objects out. It reads names without their namespaces.
 */
function drawObjects(body: Document): void {
  for (const object of body.querySelectorAll('object')) {
    const picture = object.querySelector('imagedata');
    const file = picture?.getAttribute('r:id');
    if (!file) continue;
    const style = picture?.parentElement?.getAttribute('style');
    const [width, height] = ['width', 'height'].map((side) => {
      const points = new RegExp(`(?:^|;)\\s*${side}:([\\d.]+)pt`).exec(style ?? '')?.[1];
      return Math.round(Number(points ?? 0) * EMU_PER_POINT);
    });
    const size = width && height ? `<w:xfrm><w:ext cx="${width}" cy="${height}"/></w:xfrm>` : '';
    const drawing =
      elementFrom(`<w:drawing><w:inline><w:graphic><w:graphicData><w:pic><w:blipFill><w:blip/></w:blipFill>
      <w:spPr>${size}</w:spPr></w:pic></w:graphicData></w:graphic></w:inline></w:drawing>`);
    drawing.querySelector('blip')?.setAttribute('embed', file);
    object.replaceWith(drawing);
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
    const own = [...childrenOf(section, 'headerReference'), ...childrenOf(section, 'footerReference')];
    for (const reference of own) references.set(`${reference.localName} ${attributeOf(reference, 'type')}`, reference);
    const inherited = [...references.values()].filter((reference) => !own.includes(reference));
    section.prepend(...inherited.map((reference) => reference.cloneNode()));

    const next = sections[index + 1];
    if (!next || isContinuous(next)) continue;
    const pageBreak = createLike(section, 'br', { type: 'page' });
    section.closest('p')?.append(createLike(section, 'r', {}, pageBreak));
  }
}

function isContinuous(section: Element): boolean {
  return settingOf(section, 'type') === 'continuous';
}
