import { OfficePackage } from './office-package.ts';
import { withSigns } from './run-signs.ts';
import { completeChart } from './slide-chart.ts';
import { childOf, chooseVersions, createLike, elementFrom, rename } from './xml-elements.ts';

const PRESENTATION = 'ppt/presentation.xml';
const CHARTS = /^ppt\/charts\/chart[^/]*\.xml$/;
const LAYOUTS = /^ppt\/slideLayouts\/[^/]+\.xml$/;
const DRAWN_PARTS = /^ppt\/slide(?:s|Layouts|Masters)\/[^/]+\.xml$/;
/** The relationships of a slide and of a layout. */
const LAYOUT = '[Type$="/slideLayout"]';
const MASTER = '[Type$="/slideMaster"]';
const PICTURE = `<p:pic><p:nvPicPr><p:cNvPr id="0" name=""/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill/><p:spPr/></p:pic>`;

/** In EMU. Both a whole number of points, and far above the 20,000 at which the library begins to take lengths for EMU. */
const GROUP_ORIGIN = 127_000_000;
const GROUP_SIZE = 127_000_000;

/** Bullets for which the library draws a large square. */
const SMALL_BULLET = /^[-–—·»*]$/;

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

/**
 * Rewrites a PowerPoint file so that the library draws all of it. A slide takes much from its layout, and a layout from its
 * master. Where the library does not look there, it is written into the layout or the slide itself.
 */
export async function prepareDeck(file: Uint8Array<ArrayBuffer>): Promise<SlideDeck> {
  const deck = await OfficePackage.open(file);
  completePackage(deck);
  for (const chart of deck.editAll(CHARTS)) completeChart(chart);
  for (const tableStyles of deck.editAll(/^ppt\/tableStyles\.xml$/)) fillCells(tableStyles);
  for (const name of deck.names(LAYOUTS)) completeLayout(deck, name);
  const slidePaths = [...deck.edit(PRESENTATION).querySelectorAll('presentation > sldIdLst > sldId')].map((slide) =>
    deck.targetOf(PRESENTATION, `[Id="${slide.getAttribute('r:id')}"]`),
  );
  for (const path of slidePaths) if (deck.has(path)) completeSlide(deck, path);
  for (const drawn of deck.editAll(DRAWN_PARTS)) {
    replaceUnknownShapes(drawn);
    removeMissingPictures(drawn);
    placeGroupedShapes(drawn);
  }
  return { bytes: deck.pack(), slidePaths };
}

function completePackage(deck: OfficePackage): void {
  // Some generators list parts that they never write, and the library fails at the first of them.
  for (const listed of deck.edit('[Content_Types].xml').querySelectorAll('Override')) {
    if (!deck.has(listed.getAttribute('PartName')?.slice(1) ?? '')) listed.remove();
  }
  // LibreOffice leaves this optional element out, and the library then drops the shapes of the master slide.
  const presentation = deck.edit(PRESENTATION).documentElement;
  if (!childOf(presentation, 'defaultTextStyle')) presentation.append(createLike(presentation, 'defaultTextStyle'));
}

/** The library knows no cells that are filled in a style of the theme, and white headers would stand on white. */
function fillCells(tableStyles: Document): void {
  for (const reference of tableStyles.querySelectorAll('fillRef:not([idx^="0"])')) {
    reference.replaceWith(
      createLike(reference, 'fill', {}, createLike(reference, 'solidFill', {}, ...reference.children)),
    );
  }
}

function completeLayout(deck: OfficePackage, name: string): void {
  const layout = deck.edit(name);
  const master = deck.read(deck.targetOf(name, MASTER));
  if (!master) return;
  const styles = master.querySelector('txStyles > bodyStyle');
  const properties = master.querySelector('sp:has(ph[type="body"]) > txBody > bodyPr');
  for (const body of layout.querySelectorAll('sp:has(ph:is(:not([type]), [type="body"])) > txBody')) {
    if (styles) writeTextStyle(body, styles, properties?.getAttribute('anchor') ?? 't');
  }
  // The library takes the theme's "Text 2" for white when it is the background of a layout.
  const color = layout.querySelector('bgPr > solidFill > schemeClr');
  const resolved = master.querySelector('clrMap')?.getAttribute(color?.getAttribute('val') ?? '');
  if (resolved) color?.setAttribute('val', resolved);
}

/**
 * Writes the master's sizes and vertical alignment of text into a placeholder of a layout that has none. The library
 * knows only the sizes of titles, and would align the text of most slides to the middle.
 */
function writeTextStyle(body: Element, styles: Element, anchor: string): void {
  const properties = childOf(body, 'bodyPr');
  if (!properties?.hasAttribute('anchor')) properties?.setAttribute('anchor', anchor);
  const own = childOf(body, 'lstStyle');
  for (const level of styles.children) {
    const size = childOf(level, 'defRPr')?.getAttribute('sz');
    if (!own || !size) continue;
    const child = (parent: Element, name: string) =>
      childOf(parent, name) ?? parent.appendChild(createLike(parent, name));
    const text = child(child(own, level.localName), 'defRPr');
    if (!text.hasAttribute('sz')) text.setAttribute('sz', size);
  }
}

function completeSlide(deck: OfficePackage, path: string): void {
  const slide = deck.edit(path);
  // The library draws neither version of such a shape. A text with formulas is one.
  chooseVersions(slide);
  completeTexts(slide);
  completePlaceholders(deck, path);
  for (const properties of slide.querySelectorAll('sp > spPr:has(> blipFill)')) {
    properties.parentElement?.before(pictureIn(properties));
  }
  // The library ignores the width of a table's only column.
  for (const column of slide.querySelectorAll('tblGrid > gridCol:only-of-type')) {
    column.after(elementFrom('<a:gridCol w="0"/>'));
  }
}

function completeTexts(slide: Document): void {
  // Some programs repeat these before each run. The library takes the last, which may lack the bullet.
  for (const repeated of slide.querySelectorAll('p > pPr ~ pPr')) repeated.remove();
  // The library draws no fields, such as the number of the slide and the date.
  for (const field of slide.querySelectorAll('p > fld')) rename(field, 'r');
  for (const properties of slide.querySelectorAll('r > rPr:is([baseline], [strike])')) writeSigns(properties);
}

function writeSigns(properties: Element): void {
  const text = childOf(properties.parentElement, 't');
  if (!text) return;
  const baseline = Number(properties.getAttribute('baseline'));
  const position = baseline === 0 ? undefined : baseline > 0 ? 'above' : 'below';
  const struckOut = /^(?:sng|dbl)Strike$/.test(properties.getAttribute('strike') ?? '');
  text.textContent = withSigns(text.textContent, { position, struckOut });
}

/**
 * What fills a placeholder has the placeholder's place. Without its own, the library leaves pictures out, puts footers and
 * page numbers into the corner, and fails at a placeholder that the layout lacks.
 */
function completePlaceholders(deck: OfficePackage, path: string): void {
  const slide = deck.edit(path);
  const layout = deck.targetOf(path, LAYOUT);
  const master = deck.targetOf(layout, MASTER);
  const [own = [], inherited = []] = [layout, master].map((name) => [
    ...(deck.read(name)?.querySelectorAll('sp:has(ph)') ?? []),
  ]);
  for (const placeholder of slide.querySelectorAll('ph[type]')) takeTypeOfLayout(placeholder, own);
  for (const properties of slide.querySelectorAll(':is(pic, sp):has(ph) > spPr:not(:has(xfrm))')) {
    const place = placeOf(properties.parentElement?.querySelector('ph'), own, inherited) ?? wholeSlide(deck);
    properties.prepend(place.cloneNode(true));
  }
}

/** The library looks for the text style of a placeholder by its exact type. */
function takeTypeOfLayout(placeholder: Element, layout: Element[]): void {
  const type = placeholder.getAttribute('type');
  const isKnown = layout.some((each) => each.querySelector('ph')?.getAttribute('type') === type);
  if (!isKnown) placeholder.setAttribute('type', generalTypeOf(placeholder));
}

/** A placeholder without a type is for any content, and a master has one for all of these. */
function generalTypeOf(placeholder: Element | null | undefined): string {
  const type = placeholder?.getAttribute('type') ?? 'body';
  return GENERAL_TYPES[type] ?? type;
}

function placeOf(placeholder: Element | null | undefined, layout: Element[], master: Element[]) {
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

/** The place of a shape that has none anywhere, so that its content can still be seen. */
function wholeSlide(deck: OfficePackage): Element {
  const size = deck.read(PRESENTATION)?.querySelector('presentation > sldSz');
  const [width, height] = ['cx', 'cy'].map((length) => Number(size?.getAttribute(length)));
  return elementFrom(`<a:xfrm><a:off x="0" y="0"/><a:ext cx="${width}" cy="${height}"/></a:xfrm>`);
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

/** Replaces outlines and bullets that the library does not know. */
function replaceUnknownShapes(drawn: Document): void {
  for (const bullet of drawn.querySelectorAll('buChar')) {
    if (SMALL_BULLET.test(bullet.getAttribute('char') ?? '')) bullet.setAttribute('char', '•');
  }
  for (const outline of drawn.querySelectorAll('prstGeom')) {
    const similar = SIMILAR_SHAPES.find(([names]) => names.test(outline.getAttribute('prst') ?? ''))?.[1];
    if (similar) outline.setAttribute('prst', similar);
  }
}

/** The library fails at a picture that is not in the file, and then shows no slides from there on. */
function removeMissingPictures(drawn: Document): void {
  for (const picture of drawn.querySelectorAll('pic')) {
    if (!picture.querySelector('blip')?.getAttribute('r:embed')) picture.remove();
  }
}

/**
 * Gives every group the same units of its own. The library takes a shape at the left edge of a group for one in smaller
 * units than EMU, and would draw it over the whole slide.
 */
function placeGroupedShapes(drawn: Document): void {
  for (const group of drawn.querySelectorAll('grpSp')) {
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
        change(childOf(frame, 'off'), start, (value) => GROUP_ORIGIN + (value - first) * scale);
        change(childOf(frame, 'ext'), length, (value) => value * scale);
      }
      origin.setAttribute(start, String(GROUP_ORIGIN));
      size.setAttribute(length, String(GROUP_SIZE));
    }
  }
}

function change(element: Element | undefined, attribute: string, convert: (value: number) => number): void {
  element?.setAttribute(attribute, String(Math.round(convert(Number(element.getAttribute(attribute))))));
}
