/* How the previews of Word and PowerPoint files read and change XML. Names of elements come without their prefixes. */

const PREFIXES = Object.entries({
  a: 'http://schemas.openxmlformats.org/drawingml/2006/main',
  c: 'http://schemas.openxmlformats.org/drawingml/2006/chart',
  p: 'http://schemas.openxmlformats.org/presentationml/2006/main',
  w: 'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
}).map(([prefix, namespace]) => `xmlns:${prefix}="${namespace}"`);

export function childrenOf(parent: Element | null | undefined, name: string): Element[] {
  return [...(parent?.children ?? [])].filter(({ localName }) => localName === name);
}

export function childOf(parent: Element | null | undefined, name: string): Element | undefined {
  return childrenOf(parent, name)[0];
}

/** An attribute as Word writes it, in the namespace of its element. */
export function attributeOf(element: Element | null | undefined, name: string): string | undefined {
  return element?.getAttributeNS(element.namespaceURI, name) ?? undefined;
}

/** A setting of Word is a child with one value. */
export function settingOf(element: Element | undefined, name: string): string | undefined {
  return attributeOf(childOf(element, name), 'val');
}

/** A new element in the namespace of another one, as are its attributes. */
export function createLike(
  like: Element,
  name: string,
  attributes: Record<string, string> = {},
  ...content: (Node | string | undefined)[]
): Element {
  const prefix = like.prefix ? `${like.prefix}:` : '';
  const element = like.ownerDocument.createElementNS(like.namespaceURI, prefix + name);
  for (const [attribute, value] of Object.entries(attributes)) {
    element.setAttributeNS(like.namespaceURI, prefix + attribute, value);
  }
  element.append(...content.filter((each) => each !== undefined));
  return element;
}

/** A text in the namespace of another element. */
export function textLike(like: Element, text: string): Element {
  return createLike(like, 't', {}, text);
}

/** An element from its source, with the usual prefixes. */
export function elementFrom(xml: string): Element {
  const source = new DOMParser().parseFromString(`<source ${PREFIXES.join(' ')}>${xml}</source>`, 'application/xml');
  return source.documentElement.firstElementChild as Element;
}

export function rename(element: Element, name: string): void {
  const renamed = createLike(element, name);
  for (const { namespaceURI, name, value } of element.attributes) renamed.setAttributeNS(namespaceURI, name, value);
  renamed.append(...element.childNodes);
  element.replaceWith(renamed);
}

/** Keeps one version of what Office writes in two, the second one for other programs. */
export function chooseVersions(part: Document): void {
  for (const versions of part.querySelectorAll('AlternateContent')) {
    const chosen = [...versions.children].findLast(({ childElementCount }) => childElementCount > 0);
    versions.replaceWith(...(chosen?.children ?? []));
  }
}
