import { decodeText } from '@velmor/shared/text-encoding';
import { packageOf, partsOf } from './office-package.ts';

const CONTENT_TYPES = '[Content_Types].xml';
const PRESENTATION = 'ppt/presentation.xml';
const PICTURE = `<p:pic xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"><p:nvPicPr><p:cNvPr id="0" name=""/>
  <p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill/><p:spPr/></p:pic>`;
const RELATIONSHIPS = 'ppt/_rels/presentation.xml.rels';
const DAYS_FROM_1900_TO_1970 = 25_569;
const DAY_MS = 86_400_000;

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

export interface SlideDeck {
  bytes: Uint8Array;
  /** In the order of the show. The library would go by the numbers in these names. */
  slidePaths: string[];
}

/** Rewrites a PowerPoint file so that the library reads all of it. */
export async function prepareDeck(file: Uint8Array<ArrayBuffer>): Promise<SlideDeck> {
  const parts = await partsOf(file);
  const textOf = (name: string) => {
    if (!parts[name]) throw new Error(`The deck lacks "${name}"`);
    return decodeText(parts[name]);
  };
  const documentOf = (name: string) => new DOMParser().parseFromString(textOf(name), 'application/xml');
  const elementsOf = (name: string, selector: string) => [...documentOf(name).querySelectorAll(selector)];
  const rewrite = (name: string, change: (xml: string) => string) => {
    parts[name] = new TextEncoder().encode(change(textOf(name)));
  };

  // Some generators list parts that they never write, and the library fails at the first of them.
  rewrite(CONTENT_TYPES, (xml) =>
    xml.replace(/<Override [^>]*?PartName="\/([^"]+)"[^>]*\/>/g, (listed, name: string) => (parts[name] ? listed : '')),
  );
  // LibreOffice leaves this optional element out, and the library then drops the shapes of the master slide.
  rewrite(PRESENTATION, (xml) =>
    xml.includes('<p:defaultTextStyle') ? xml : xml.replace('</p:presentation>', '<p:defaultTextStyle/>$&'),
  );
  for (const name of Object.keys(parts))
    if (/^ppt\/charts\/chart[^/]*\.xml$/.test(name)) rewrite(name, (chart) => withDates(withPlainCategories(chart)));
    else if (/^ppt\/slide(?:s|Layouts|Masters)\/[^/]+\.xml$/.test(name))
      rewrite(name, (slide) => withKnownBullets(withKnownShapes(slide)));

  const targets = new Map(
    elementsOf(RELATIONSHIPS, 'Relationship').map((each) => [each.getAttribute('Id'), each.getAttribute('Target')]),
  );
  const slidePaths = elementsOf(PRESENTATION, 'presentation > sldIdLst > sldId').map(
    (slide) => `ppt/${targets.get(slide.getAttribute('r:id'))?.replace(/^\/ppt\//, '')}`,
  );

  /** The layout of a slide, or the master of a layout. */
  function parentOf(name: string, kind: 'slideLayout' | 'slideMaster'): string | undefined {
    const relationships = name.replace(/[^/]+$/, '_rels/$&.rels');
    const target = parts[relationships] && elementsOf(relationships, `[Type$="/${kind}"]`)[0]?.getAttribute('Target');
    const path = target && new URL(target, `file:///${name}`).pathname.slice(1);
    return path && parts[path] ? path : undefined;
  }
  for (const name of Object.keys(parts).filter((each) => /^ppt\/slideLayouts\/[^/]+\.xml$/.test(each))) {
    const master = parentOf(name, 'slideMaster');
    const [styles] = master ? elementsOf(master, 'txStyles > bodyStyle') : [];
    if (!master || !styles) continue;
    const [inherited] = elementsOf(master, 'sp:has(ph[type="body"]) > txBody > bodyPr');
    const anchor = inherited?.getAttribute('anchor') ?? 't';
    const layout = documentOf(name);
    for (const body of layout.querySelectorAll('sp:has(ph:is(:not([type]), [type="body"])) > txBody')) {
      writeTextStyle(body, styles, anchor);
    }
    rewrite(name, () => new XMLSerializer().serializeToString(layout));
  }
  const templates = new Map<string, Element[][]>();
  /** The placeholders of a slide's layout, and those of the layout's master. */
  function placeholdersFor(slide: string): Element[][] {
    const layout = parentOf(slide, 'slideLayout');
    if (!layout) return [];
    const master = parentOf(layout, 'slideMaster');
    const found = templates.get(layout) ?? [layout, master].map((name) => (name ? elementsOf(name, 'sp:has(ph)') : []));
    templates.set(layout, found);
    return found;
  }
  for (const path of slidePaths.filter((each) => parts[each])) {
    // The library draws no fields, such as the number of the slide and the date.
    rewrite(path, (xml) => xml.replace(/<a:fld(?:\s+\w+="[^"]*")*\s*>/g, '<a:r>').replaceAll('</a:fld>', '</a:r>'));
    const slide = documentOf(path);
    // The library draws neither of the two versions of such a shape. A text with formulas is one.
    const versions = [...slide.querySelectorAll('spTree AlternateContent')];
    for (const shape of versions) {
      const drawn = [...shape.children].findLast(({ childElementCount }) => childElementCount > 0);
      shape.replaceWith(...(drawn?.children ?? []));
    }
    // What fills a placeholder has the placeholder's place. Without its own, the library leaves pictures out, and puts
    // footers and page numbers into the corner.
    const unplaced = [...slide.querySelectorAll(':is(pic, sp):has(ph) > spPr')].filter(
      (shape) => !shape.querySelector('xfrm'),
    );
    for (const shape of unplaced) {
      const place = placeOf(shape.parentElement?.querySelector('ph'), placeholdersFor(path));
      if (place) shape.prepend(slide.importNode(place, true));
    }
    const filled = [...slide.querySelectorAll('sp > spPr:has(> blipFill)')];
    for (const properties of filled) properties.parentElement?.before(slide.importNode(pictureIn(properties), true));
    if (versions.length + unplaced.length + filled.length > 0)
      rewrite(path, () => new XMLSerializer().serializeToString(slide));
  }
  return { bytes: packageOf(parts), slidePaths };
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

/** The library numbers the categories of a chart when they could have several levels. The first level is the axis. */
function withPlainCategories(chart: string): string {
  return chart.replace(/<c:multiLvlStrRef>.*?<\/c:multiLvlStrRef>/gs, (categories) =>
    categories
      .replace(/<\/c:lvl>.*(?=<\/c:multiLvlStrCache>)/s, '')
      .replace('<c:lvl>', '')
      .replace(/(?<=<\/?c:)multiLvlStr/g, 'str'),
  );
}

/** The picture that fills a shape, as one of its own. The library draws no such filling. */
function pictureIn(shapeProperties: Element): Element {
  const picture = new DOMParser().parseFromString(PICTURE, 'application/xml').documentElement;
  for (const part of shapeProperties.children) {
    if (part.localName === 'blipFill') picture.querySelector('blipFill')?.append(...part.cloneNode(true).childNodes);
    else picture.querySelector('spPr')?.append(part.cloneNode(true));
  }
  return picture;
}

/** The library shows the categories of a chart as they are stored, and dates are stored as days since 1900. */
function withDates(chart: string): string {
  return chart.replace(/<c:cat>\s*<c:numRef>.*?<\/c:cat>/gs, (categories) => {
    const [, code = ''] = /<c:formatCode>([^<]*)/.exec(categories) ?? [];
    const format = code.replace(/"[^"]*"|&quot;.*?&quot;|\\.|\[[^\]]*\]/g, '');
    if (!/[yd]|mmm/i.test(format)) return categories;
    const length = /d/i.test(format) ? 'YYYY-MM-DD'.length : 'YYYY-MM'.length;
    const dateOf = (days: string) => new Date((Number(days) - DAYS_FROM_1900_TO_1970) * DAY_MS);
    return categories.replace(/(?<=<c:v>)\d{1,6}(?:\.\d+)?(?=<)/g, (days) =>
      dateOf(days).toISOString().slice(0, length),
    );
  });
}

function placeOf(placeholder: Element | null | undefined, [layout = [], master = []]: Element[][]) {
  const same = (attribute: 'idx' | 'type') => (each: Element) => {
    const value = placeholder?.getAttribute(attribute);
    return value && each.querySelector('ph')?.getAttribute(attribute) === value;
  };
  // A master counts its placeholders differently.
  const own = layout.find(same('idx')) ?? layout.find(same('type'));
  const inherited = master.find(same('type')) ?? master.find(same('idx'));
  return own?.querySelector('xfrm') ?? inherited?.querySelector('xfrm');
}
