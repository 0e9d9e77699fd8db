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
  const elementsOf = (name: string, selector: string) => [
    ...new DOMParser().parseFromString(textOf(name), 'application/xml').querySelectorAll(selector),
  ];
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

  const targets = new Map(
    elementsOf(RELATIONSHIPS, 'Relationship').map((each) => [each.getAttribute('Id'), each.getAttribute('Target')]),
  );
  const slidePaths = elementsOf(PRESENTATION, 'presentation > sldIdLst > sldId').map(
    (slide) => `ppt/${targets.get(slide.getAttribute('r:id'))?.replace(/^\/ppt\//, '')}`,
  );
  return { bytes: packageOf(parts), slidePaths };
}
