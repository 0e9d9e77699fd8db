import { packageOf, partsOf } from './office-package.ts';
import { decodeText } from './text-encoding.ts';

const CONTENT_TYPES = '[Content_Types].xml';
const PRESENTATION = 'ppt/presentation.xml';
const RELATIONSHIPS = 'ppt/_rels/presentation.xml.rels';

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
    if (/^ppt\/charts\/[^/]+\.xml$/.test(name) && textOf(name).includes('multiLvlStrRef')) {
      rewrite(name, () => withPlainCategories(documentOf(name)));
    }
  }

  const targets = new Map(
    elementsOf(RELATIONSHIPS, 'Relationship').map((each) => [each.getAttribute('Id'), each.getAttribute('Target')]),
  );
  const slidePaths = elementsOf(PRESENTATION, 'presentation > sldIdLst > sldId').map(
    (slide) => `ppt/${targets.get(slide.getAttribute('r:id'))?.replace(/^\/ppt\//, '')}`,
  );
  return { bytes: packageOf(parts), slidePaths };
}

/** The library numbers the categories that are stored in levels. Some generators store every list of categories so. */
function withPlainCategories(chart: XMLDocument): string {
  const create = (name: string) => chart.createElementNS(chart.documentElement.namespaceURI, `c:${name}`);
  for (const reference of chart.querySelectorAll('multiLvlStrRef')) {
    const plain = create('strRef');
    const labels = create('strCache');
    plain.append(labels);
    // The first level holds the label of each value, the others those of groups.
    labels.append(...(reference.querySelector('lvl')?.children ?? []));
    reference.replaceWith(plain);
  }
  return new XMLSerializer().serializeToString(chart);
}
