import { packageOf, partsOf } from './office-package.ts';
import { decodeText } from './text-encoding.ts';

const CONTENT_TYPES = '[Content_Types].xml';
const PRESENTATION = 'ppt/presentation.xml';
const RELATIONSHIPS = 'ppt/_rels/presentation.xml.rels';
const DAYS_FROM_1900_TO_1970 = 25_569;
const DAY_MS = 86_400_000;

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
  for (const name of Object.keys(parts)) {
    if (/^ppt\/charts\/chart[^/]*\.xml$/.test(name)) rewrite(name, () => withPlainCategories(documentOf(name)));
  }

  const targets = new Map(
    elementsOf(RELATIONSHIPS, 'Relationship').map((each) => [each.getAttribute('Id'), each.getAttribute('Target')]),
  );
  const slidePaths = elementsOf(PRESENTATION, 'presentation > sldIdLst > sldId').map(
    (slide) => `ppt/${targets.get(slide.getAttribute('r:id'))?.replace(/^\/ppt\//, '')}`,
  );
  return { bytes: packageOf(parts), slidePaths };
}

/**
 * The library reads only one plain list of categories, and as it is stored. Some generators store every list in levels,
 * and dates are stored as the number of days since 1900.
 */
function withPlainCategories(chart: XMLDocument): string {
  const create = (name: string) => chart.createElementNS(chart.documentElement.namespaceURI, `c:${name}`);
  for (const reference of chart.querySelectorAll('cat > multiLvlStrRef')) {
    const plain = create('strRef');
    const labels = create('strCache');
    plain.append(labels);
    // The first level holds the label of each value, the others those of groups.
    labels.append(...(reference.querySelector('lvl')?.children ?? []));
    reference.replaceWith(plain);
  }
  for (const numbers of chart.querySelectorAll('cat > numRef > numCache')) {
    const format = numbers.querySelector('formatCode')?.textContent.replace(/"[^"]*"|\\.|\[[^\]]*\]/g, '') ?? '';
    if (!/[yd]|mmm/i.test(format)) continue;
    const length = /d/i.test(format) ? 'YYYY-MM-DD'.length : 'YYYY-MM'.length;
    for (const value of numbers.querySelectorAll('pt > v')) {
      const date = new Date((Number(value.textContent) - DAYS_FROM_1900_TO_1970) * DAY_MS);
      if (!Number.isNaN(date.getTime())) value.textContent = date.toISOString().slice(0, length);
    }
  }
  return new XMLSerializer().serializeToString(chart);
}
