import { decodeText } from '@velmor/shared/text-encoding';
import { elementFrom, type PackageParts, packageOf, partsOf } from './office-package.ts';
import { withSigns } from './run-signs.ts';
import { preparedChart } from './slide-chart.ts';

const CONTENT_TYPES = '[Content_Types].xml';
const PRESENTATION = 'ppt/presentation.xml';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main';
const PICTURE = `<p:pic xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"><p:nvPicPr><p:cNvPr id="0" name=""/>
  <p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill/><p:spPr/></p:pic>`;
const DRAWN_PARTS = /^ppt\/slide(?:s|Layouts|Masters)\/[^/]+\.xml$/;
const RELATIONSHIPS = 'ppt/_rels/presentation.xml.rels';
/** In EMU. Both a whole number of points, and far above the 20,000 at which the library begins to take lengths for EMU. */
const GROUP_ORIGIN = 127_000_000;
const GROUP_SIZE = 127_000_000;

/**
 * The library draws nothing for these shapes. Their texts would stand alone, and white ones could not be seen. So each
 * gets a similar shape.
 */
const SIMILAR_SHAPES: [RegExp, string][] = [
  [/^(flowChart(AlternateProcess|Terminator)|wedgeRoundRectCallout)$/, 'roundRect'],
  [/^flowChartDecision$/, 'diamond'],
  [/^flowChartInputOutput$/, 'parallelogram'],
  [/^flowChartPreparation$/, 'hexagon'],
  [/^flowChartMagneticDisk$/, 'can'],
  [/^flowChartExtract$/, 'triangle'],
  [
    /^(flowChart(Connector|Or|SummingJunction)|wedgeEllipseCallout|cloud.*|star\d+|irregularSeal\d|sun|heart|smileyFace)$/,
    'ellipse',
  ],
  [
    /^(flowChart(?!Process$).+|wedgeRectCallout|(accent|border|accentBorder|)Callout\d|.*ribbon\d?|.*wave|.+Scroll)$/i,
    'rect',
  ],
  [/^bentConnector[245]$/, 'bentConnector3'],
  [/^curvedConnector[245]$/, 'curvedConnector3'],
];

/** The types of placeholders on a title slide, and what masters and some layouts, such as Keynote's, have for them. */
const GENERAL_TYPES: Record<string, string> = { ctrTitle: 'title', subTitle: 'body' };

export interface SlideDeck {
  bytes: Uint8Array;
  /** In the order of the show. The library would go by the numbers in these names. */
  slidePaths: string[];
}

/** Rewrites a PowerPoint file so that the library reads all of it. */
export async function prepareDeck(file: Uint8Array<ArrayBuffer>): Promise<SlideDeck> {
  const deck = new DeckParts(await partsOf(file));
  completePackage(deck);
  for (const name of deck.names(/^ppt\/charts\/chart[^/]*\.xml$/)) {
    deck.rewrite(name, preparedChart);
  }
  for (const name of deck.names(DRAWN_PARTS)) {
    deck.rewrite(name, (slide) => withKnownBullets(withKnownShapes(slide)));
  }
  for (const name of deck.names(/^ppt\/tableStyles\.xml$/)) deck.rewrite(name, withPlainFills);
  for (const name of deck.names(/^ppt\/slideLayouts\/[^/]+\.xml$/)) {
    completeLayout(deck, name);
    resolveBackground(deck, name);
  }

  const slidePaths = slidePathsOf(deck);
  const templates = new Map<string, Element[][]>();
  for (const path of slidePaths.filter((each) => deck.has(each))) completeSlide(deck, path, templates);
  for (const name of deck.names(DRAWN_PARTS)) {
    deck.rewrite(name, withoutLinkedPictures);
    placeGroupedShapes(deck, name);
  }
  return { bytes: deck.pack(), slidePaths };
}

/** The files within a PowerPoint file, by their names. */
class DeckParts {
  constructor(private readonly parts: PackageParts) {}

  has(name: string): boolean {
    return this.parts[name] !== undefined;
  }

  names(pattern: RegExp): string[] {
    return Object.keys(this.parts).filter((name) => pattern.test(name));
  }

  documentOf(name: string): Document {
    return new DOMParser().parseFromString(this.textOf(name), 'application/xml');
  }

  elementsOf(name: string, selector: string): Element[] {
    return [...this.documentOf(name).querySelectorAll(selector)];
  }

  rewrite(name: string, change: (xml: string) => string): void {
    this.parts[name] = new TextEncoder().encode(change(this.textOf(name)));
  }

  replace(name: string, document: Document): void {
    this.rewrite(name, () => new XMLSerializer().serializeToString(document));
  }

  /** The layout of a slide, or the master of a layout. */
  parentOf(name: string, kind: 'slideLayout' | 'slideMaster'): string | undefined {
    const relationships = name.replace(/[^/]+$/, '_rels/$&.rels');
    if (!this.has(relationships)) return undefined;
    const target = this.elementsOf(relationships, `[Type$="/${kind}"]`)[0]?.getAttribute('Target');
    const path = target && new URL(target, `file:///${name}`).pathname.slice(1);
    return path && this.has(path) ? path : undefined;
  }

  pack(): Uint8Array {
    return packageOf(this.parts);
  }

  private textOf(name: string): string {
    const part = this.parts[name];
    if (!part) throw new Error(`The deck lacks "${name}"`);
    return decodeText(part);
  }
}

function completePackage(deck: DeckParts): void {
  // Some generators list parts that they never write, and the library fails at the first of them.
  deck.rewrite(CONTENT_TYPES, (xml) =>
    xml.replace(/<Override [^>]*?PartName="\/([^"]+)"[^>]*\/>/g, (listed, name: string) =>
      deck.has(name) ? listed : '',
    ),
  );
  // LibreOffice leaves this optional element out, and the library then drops the shapes of the master slide.
  deck.rewrite(PRESENTATION, (xml) =>
    xml.includes('<p:defaultTextStyle') ? xml : xml.replace('</p:presentation>', '<p:defaultTextStyle/>$&'),
  );
}

function slidePathsOf(deck: DeckParts): string[] {
  const targets = new Map(
    deck
      .elementsOf(RELATIONSHIPS, 'Relationship')
      .map((each) => [each.getAttribute('Id'), each.getAttribute('Target')]),
  );
  return deck
    .elementsOf(PRESENTATION, 'presentation > sldIdLst > sldId')
    .map((slide) => `ppt/${targets.get(slide.getAttribute('r:id'))?.replace(/^\/ppt\//, '')}`);
}

/** Writes the text styles of a layout's master into the layout. */
function completeLayout(deck: DeckParts, name: string): void {
  const master = deck.parentOf(name, 'slideMaster');
  const [styles] = master ? deck.elementsOf(master, 'txStyles > bodyStyle') : [];
  if (!master || !styles) return;
  const [inherited] = deck.elementsOf(master, 'sp:has(ph[type="body"]) > txBody > bodyPr');
  const anchor = inherited?.getAttribute('anchor') ?? 't';
  const layout = deck.documentOf(name);
  for (const body of layout.querySelectorAll('sp:has(ph:is(:not([type]), [type="body"])) > txBody')) {
    writeTextStyle(body, styles, anchor);
  }
  deck.replace(name, layout);
}

/** Writes the theme's name of a colour into the background of a layout. The library takes "Text 2" there for white. */
function resolveBackground(deck: DeckParts, name: string): void {
  const layout = deck.documentOf(name);
  const color = layout.querySelector('bgPr > solidFill > schemeClr');
  const master = deck.parentOf(name, 'slideMaster');
  if (!color || !master) return;
  const [colorMap] = deck.elementsOf(master, 'clrMap');
  const resolved = colorMap?.getAttribute(color.getAttribute('val') ?? '');
  if (resolved) color.setAttribute('val', resolved);
  deck.replace(name, layout);
}

/** @param templates The placeholders of the layouts that were read for earlier slides. */
function completeSlide(deck: DeckParts, path: string, templates: Map<string, Element[][]>): void {
  const slide = deck.documentOf(path);
  // Some programs repeat these before each run. The library takes the last, which may lack the bullet.
  for (const repeated of slide.querySelectorAll('p > pPr ~ pPr')) repeated.remove();
  // The library draws no fields, such as the number of the slide and the date.
  for (const field of slide.querySelectorAll('p > fld')) {
    const run = slide.createElementNS(field.namespaceURI, 'a:r');
    run.append(...field.children);
    field.replaceWith(run);
  }
  // The library draws neither of the two versions of such a shape. A text with formulas is one.
  for (const shape of [...slide.querySelectorAll('spTree AlternateContent')]) {
    const drawn = [...shape.children].findLast(({ childElementCount }) => childElementCount > 0);
    shape.replaceWith(...(drawn?.children ?? []));
  }
  for (const properties of slide.querySelectorAll('r > rPr:is([baseline], [strike])')) writeSigns(properties);
  const placeholders = placeholdersFor(deck, path, templates);
  for (const placeholder of slide.querySelectorAll('ph[type]')) takeTypeOfLayout(placeholder, placeholders[0]);
  // What fills a placeholder has the placeholder's place. Without its own, the library leaves pictures out, puts footers
  // and page numbers into the corner, and fails at a placeholder that the layout lacks.
  for (const shape of slide.querySelectorAll(':is(pic, sp):has(ph) > spPr:not(:has(xfrm))')) {
    const place = placeOf(shape.parentElement?.querySelector('ph'), placeholders) ?? wholeSlide(deck);
    shape.prepend(slide.importNode(place, true));
  }
  for (const properties of [...slide.querySelectorAll('sp > spPr:has(> blipFill)')]) {
    properties.parentElement?.before(slide.importNode(pictureIn(properties), true));
  }
  // The library ignores the width of a table's only column.
  for (const column of slide.querySelectorAll('tblGrid > gridCol:only-of-type')) {
    const second = slide.createElementNS(column.namespaceURI, 'a:gridCol');
    second.setAttribute('w', '0');
    column.after(second);
  }
  deck.replace(path, slide);
}

/**
 * Gives every group the same units of its own. The library takes a shape at the left edge of a group for one in smaller
 * units than EMU, and would draw it over the whole slide.
 */
function placeGroupedShapes(deck: DeckParts, name: string): void {
  const drawn = deck.documentOf(name);
  const groups = drawn.querySelectorAll('grpSp');
  if (groups.length === 0) return;
  for (const group of groups) {
    const origin = group.querySelector(':scope > grpSpPr > xfrm > chOff');
    const size = group.querySelector(':scope > grpSpPr > xfrm > chExt');
    if (!origin || !size) continue;
    const frames = group.querySelectorAll(':scope > * > :is(spPr, grpSpPr) > xfrm, :scope > graphicFrame > xfrm');
    for (const [start, length] of [
      ['x', 'cx'],
      ['y', 'cy'],
    ] as const) {
      const scale = GROUP_SIZE / (Number(size.getAttribute(length)) || Number.POSITIVE_INFINITY);
      const first = Number(origin.getAttribute(start));
      for (const frame of frames) {
        change(frame.querySelector(':scope > off'), start, (value) => GROUP_ORIGIN + (value - first) * scale);
        change(frame.querySelector(':scope > ext'), length, (value) => value * scale);
      }
      origin.setAttribute(start, String(GROUP_ORIGIN));
      size.setAttribute(length, String(GROUP_SIZE));
    }
  }
  deck.replace(name, drawn);
}

function change(element: Element | null, attribute: string, convert: (value: number) => number): void {
  element?.setAttribute(attribute, String(Math.round(convert(Number(element.getAttribute(attribute))))));
}

/** The placeholders of a slide's layout, and those of the layout's master. */
function placeholdersFor(deck: DeckParts, slide: string, templates: Map<string, Element[][]>): Element[][] {
  const layout = deck.parentOf(slide, 'slideLayout');
  if (!layout) return [];
  let found = templates.get(layout);
  if (!found) {
    const master = deck.parentOf(layout, 'slideMaster');
    found = [layout, master].map((name) => (name ? deck.elementsOf(name, 'sp:has(ph)') : []));
    templates.set(layout, found);
  }
  return found;
}

/**
 * Writes the master's sizes and vertical alignment of text into a placeholder of a layout that has none. The library
 * knows only the sizes of titles, and would align the text of most slides to the middle.
 */
function writeTextStyle(body: Element, styles: Element, anchor: string): void {
  const properties = body.querySelector(':scope > bodyPr');
  if (!properties?.hasAttribute('anchor')) properties?.setAttribute('anchor', anchor);
  const own = body.querySelector(':scope > lstStyle');
  for (const level of styles.children) {
    const size = level.querySelector(':scope > defRPr')?.getAttribute('sz');
    if (!own || !size) continue;
    const create = (name: string) => own.ownerDocument.createElementNS(own.namespaceURI, `a:${name}`);
    const childOf = (parent: Element, name: string) => {
      const child = [...parent.children].find(({ localName }) => localName === name) ?? create(name);
      parent.append(child);
      return child;
    };
    const text = childOf(childOf(own, level.localName), 'defRPr');
    if (!text.hasAttribute('sz')) text.setAttribute('sz', size);
  }
}

function writeSigns(properties: Element): void {
  const text = properties.parentElement?.querySelector(':scope > t');
  if (!text) return;
  const baseline = Number(properties.getAttribute('baseline'));
  const position = baseline === 0 ? undefined : baseline > 0 ? 'above' : 'below';
  const struckOut = /^(?:sng|dbl)Strike$/.test(properties.getAttribute('strike') ?? '');
  text.textContent = withSigns(text.textContent, { position, struckOut });
}

/** The library draws a large square for these, and does not know a bullet that is written as a number. */
function withKnownBullets(slide: string): string {
  return slide.replace(/(?<=<a:buChar char=")(?:&#x2022;|&#8226;|[-–—·»*])(?=")/gi, '•');
}

function withKnownShapes(slide: string): string {
  return slide.replace(
    /(?<=<a:prstGeom prst=")\w+/g,
    (shape) => SIMILAR_SHAPES.find(([names]) => names.test(shape))?.[1] ?? shape,
  );
}

/** The library knows no cells that are filled in a style of the theme, and white headers would stand on white. */
function withPlainFills(tableStyles: string): string {
  return tableStyles.replace(
    /<a:fillRef idx="[^"0][^"]*">(.*?)<\/a:fillRef>/gs,
    '<a:fill><a:solidFill>$1</a:solidFill></a:fill>',
  );
}

/** The library fails at a picture that is not in the file, and then shows no slides from there on. */
function withoutLinkedPictures(slide: string): string {
  return slide.replace(/<p:pic[\s>].*?<\/p:pic>/gs, (picture) =>
    /<a:blip\s[^>]*r:embed="[^"]/.test(picture) ? picture : '',
  );
}

/** The picture that fills a shape, as one of its own. The library draws no such filling. */
function pictureIn(shapeProperties: Element): Element {
  const picture = elementFrom(PICTURE);
  for (const part of shapeProperties.children) {
    if (part.localName === 'blipFill') picture.querySelector('blipFill')?.append(...part.cloneNode(true).childNodes);
    else picture.querySelector('spPr')?.append(part.cloneNode(true));
  }
  return picture;
}

/** The library looks for the text style of a placeholder by its exact type. */
function takeTypeOfLayout(placeholder: Element, layout: Element[] = []): void {
  const type = placeholder.getAttribute('type');
  const isKnown = layout.some((each) => each.querySelector('ph')?.getAttribute('type') === type);
  if (!isKnown) placeholder.setAttribute('type', generalTypeOf(placeholder));
}

/** A placeholder without a type is for any content, and a master has one for all of these. */
function generalTypeOf(placeholder: Element | null | undefined): string {
  const type = placeholder?.getAttribute('type') ?? 'body';
  return GENERAL_TYPES[type] ?? type;
}

/** The place of a shape that has none anywhere, so that its content can still be seen. */
function wholeSlide(deck: DeckParts): Element {
  const [size] = deck.elementsOf(PRESENTATION, 'presentation > sldSz');
  const [width, height] = ['cx', 'cy'].map((length) => Number(size?.getAttribute(length)));
  return elementFrom(`<a:xfrm xmlns:a="${DRAWING}"><a:off x="0" y="0"/><a:ext cx="${width}" cy="${height}"/></a:xfrm>`);
}

function placeOf(placeholder: Element | null | undefined, [layout = [], master = []]: Element[][]) {
  const same = (attribute: 'idx' | 'type') => (each: Element) => {
    const value = placeholder?.getAttribute(attribute);
    return value && each.querySelector('ph')?.getAttribute(attribute) === value;
  };
  const type = generalTypeOf(placeholder);
  const similar = (each: Element) => generalTypeOf(each.querySelector('ph')) === type;
  // A master counts its placeholders differently.
  const own = layout.find(same('idx')) ?? layout.find(same('type')) ?? layout.find(similar);
  const inherited = master.find(similar) ?? master.find(same('idx'));
  return own?.querySelector('xfrm') ?? inherited?.querySelector('xfrm');
}
