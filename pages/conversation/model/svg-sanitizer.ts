import { DrawingStyles, holdsAddress } from './svg-styles.ts';

const SVG_NAMESPACE = 'http://www.w3.org/2000/svg';
const MAX_CHARACTERS = 240_000;
/** Deeper elements are dropped. No real drawing has them, and copying them would overflow the stack. */
const MAX_DEPTH = 100;
const ID_ATTRIBUTE = 'data-drawing-id';

const ELEMENTS = byLowerCase(`svg g defs marker clipPath linearGradient radialGradient stop rect circle ellipse line
  polyline polygon path text tspan title desc style`);

/** "xmlns" is not copied: the serialiser writes it. */
const ATTRIBUTES = byLowerCase(`viewBox preserveAspectRatio id role aria-label class style x y x1 y1 x2 y2 cx cy r rx ry
  width height d points pathLength transform transform-origin color display visibility overflow
  fill fill-opacity fill-rule stroke stroke-width stroke-linecap stroke-linejoin stroke-miterlimit stroke-dasharray
  stroke-dashoffset stroke-opacity opacity paint-order vector-effect
  font-family font-size font-weight font-style font-variant text-anchor text-decoration letter-spacing word-spacing
  dominant-baseline alignment-baseline baseline-shift writing-mode dx dy rotate textLength lengthAdjust xml:space
  marker-start marker-mid marker-end refX refY markerWidth markerHeight markerUnits orient
  gradientUnits gradientTransform spreadMethod fx fy fr offset stop-color stop-opacity
  clip-path clip-rule clipPathUnits`);

/** An unclosed section runs to the end, so that many openers do not each scan the whole text. */
const SECTION_OR_REFERENCE =
  /<!--[\s\S]*?(?:-->|$)|<!\[CDATA\[[\s\S]*?(?:\]\]>|$)|<\?[\s\S]*?(?:\?>|$)|&(?:#\d+;|#x[\da-fA-F]+;|[\w.:-]+;)?/g;
const XML_REFERENCE = /^&(?:#|(?:amp|lt|gt|quot|apos);)/;

/**
 * The allowed subset of a drawing as markup, or null when the text is no SVG with a view box.
 *
 * The result is read again by the HTML parser, which ends comments, CDATA sections and processing instructions earlier
 * than XML does. So it is written from a new tree that holds nothing but allowed SVG elements, attributes and text.
 * Show it through `drawingHtml`: its style rules apply only there.
 */
export function sanitizeSvg(text: string): string | null {
  const markup = text.trim();
  const source = parseXml(markup) ?? parseRepaired(markup);
  if (source?.localName.toLowerCase() !== 'svg' || !source.hasAttribute('viewBox')) return null;

  const id = `d${hashOf(markup)}`;
  const sheets = Array.from(source.getElementsByTagNameNS('*', 'style'), (style) => style.textContent);
  const root = source.ownerDocument.createElementNS(SVG_NAMESPACE, 'svg');
  root.setAttribute(ID_ATTRIBUTE, id);
  copyAllowed(source, root, new DrawingStyles(id, sheets), 0);
  root.setAttribute('width', '100%');
  root.removeAttribute('height');
  return new XMLSerializer().serializeToString(root);
}

/** The id to which the style rules of a sanitised drawing are scoped. */
export function drawingIdOf(sanitizedSvg: string): string {
  return new RegExp(`${ID_ATTRIBUTE}="(\\w+)"`).exec(sanitizedSvg)?.[1] ?? '';
}

function parseXml(markup: string): Element | null {
  if (markup === '' || markup.length > MAX_CHARACTERS) return null;
  const parsed = new DOMParser().parseFromString(markup, 'image/svg+xml');
  return parsed.querySelector('parsererror') ? null : parsed.documentElement;
}

/** Models often write a bare "&" or an HTML name such as "&nbsp;" in a label. XML knows only five names. */
function parseRepaired(markup: string): Element | null {
  if (markup.length > MAX_CHARACTERS || markup.includes('<!DOCTYPE')) return null;
  const repaired = markup.replace(SECTION_OR_REFERENCE, (match) =>
    match.startsWith('&') && !XML_REFERENCE.test(match) ? numericReferences(match) : match,
  );
  return repaired === markup ? null : parseXml(repaired);
}

/** The characters that the HTML parser reads, in a form that no parser takes for markup. */
function numericReferences(reference: string): string {
  const decoder = document.createElement('textarea');
  decoder.innerHTML = reference;
  return Array.from(decoder.value, (character) => `&#${character.codePointAt(0)};`).join('');
}

function copyAllowed(source: Element, target: Element, styles: DrawingStyles, depth: number): void {
  for (const { name, value } of source.attributes) {
    const allowed = ATTRIBUTES.get(name.toLowerCase());
    if (!allowed || holdsAddress(value)) continue;
    target.setAttribute(allowed, styles.attributeValue(allowed, value));
  }
  // The HTML parser reads the children of these two as HTML.
  const textOnly = target.localName === 'title' || target.localName === 'desc';
  for (const child of source.childNodes) {
    if (child instanceof Text) target.append(child.data);
    else if (child instanceof Element && !textOnly) appendAllowed(child, target, styles, depth + 1);
  }
}

function appendAllowed(source: Element, parent: Element, styles: DrawingStyles, depth: number): void {
  const name = ELEMENTS.get(source.localName.toLowerCase());
  if (!name || depth > MAX_DEPTH) return;
  const copy = parent.ownerDocument.createElementNS(SVG_NAMESPACE, name);
  if (name === 'style') {
    copy.textContent = styles.scoped(source.textContent);
    if (copy.textContent === '') return;
  } else {
    copyAllowed(source, copy, styles, depth);
  }
  parent.append(copy);
}

/** FNV-1a. The same markup must get the same id in every render. */
function hashOf(text: string): string {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index += 1) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return (hash >>> 0).toString(36);
}

function byLowerCase(names: string): ReadonlyMap<string, string> {
  return new Map(names.split(/\s+/).map((name) => [name.toLowerCase(), name]));
}
