/* The changes that the host makes to a picked element, and their undoing. Each answers true, or why it failed. */
import type { EditableStyleProperty } from '@velmor/shared/page-editing';
import {
  captureText,
  type EditUndoRecord,
  noteChange,
  page,
  restoreStyle,
  setOrRemove,
  undoRecordOf,
  unmarkInlineEdit,
} from './edit-marks.ts';
import { storeContent, storedElement, storeReplacement, whyNotStored } from './edited-document.ts';
import { noteStyle } from './style-undo.ts';

type Outcome = true | string;

const ELEMENT_GONE = 'Selected element is no longer available';

/**
 * Both lookups come before any change, so a refusal leaves the page, the file's document and the
 * undo steps as they were.
 */
export function applyStyle(selector: string, property: EditableStyleProperty, value: string): Outcome {
  const element = document.querySelector<HTMLElement>(selector);
  if (!element?.style) return ELEMENT_GONE;
  const stored = storedElement(element);
  if (!(stored && 'style' in stored)) return whyNotStored(element);
  const record = undoRecordOf(element);
  // The flag, not the value, tells whether the style was captured, because null is a valid
  // original: the element had no "style" attribute. Later changes keep the first value.
  if (!record.styleCaptured) record.originalStyle = element.getAttribute('style');
  record.styleCaptured = true;
  // Read before the property is set, so that the undo step holds the former attributes of both
  // documents.
  const before = { shown: element.getAttribute('style'), stored: stored.getAttribute('style') };
  noteStyle({ element, property, ...before });
  // For example, "backgroundColor" becomes "background-color".
  const name = property.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  const priority = isOverridden(element, name, value) ? 'important' : '';
  element.style.setProperty(name, value, priority);
  const declaration = `${name}: ${element.style.getPropertyValue(name)}${priority && ' !important'};`;
  // Builds on the file's own attribute, not on the shown one, which may also hold styles that the
  // page's scripts have set.
  stored.setAttribute('style', withDeclaration(before.stored ?? '', name, declaration));
  noteChange();
  return true;
}

/**
 * Whether a rule of the page's style sheets beats this inline style. The utility classes of some CSS frameworks, such as
 * "text-white", are marked as important.
 */
function isOverridden(element: HTMLElement, name: string, value: string): boolean {
  const ownStyle = element.style.cssText;
  // During a transition, the computed style is still the old one.
  element.style.setProperty('transition', 'none', 'important');
  // Tries the value with and without priority. If a class sets white as important and the value is
  // red, the first try computes to red and the second to white, so the rule wins and the style
  // needs "!important" as well.
  const [wanted, actual] = ['important', ''].map((priority) => {
    element.style.setProperty(name, value, priority);
    return getComputedStyle(element).getPropertyValue(name);
  });
  // Takes back the trial value and the "transition" override together.
  element.style.cssText = ownStyle;
  return actual !== wanted;
}

/** The author's declarations stay as they are written. Some may be for other programs, or have values from a template. */
function withDeclaration(style: string, name: string, declaration: string): string {
  // Takes out earlier declarations of this property, then the separators left at the ends. With
  // the name "color", "color: red; margin: 0" leaves "margin: 0", and the result is "margin: 0;
  // color: blue;". A "background-color" stays, since the name has to follow the start or a
  // semicolon.
  const others = style.replace(new RegExp(`(^|;)\\s*${name}\\s*:[^;]*`, 'gi'), '').replace(/^[;\s]+|[;\s]+$/g, '');
  return others ? `${others}; ${declaration}` : declaration;
}

/**
 * The counterpart has to be found while the text is still unchanged, since it is looked up by
 * equal content. It is remembered then, and storeContent gets the same one after the change.
 */
export function applyText(selector: string, text: string): Outcome {
  const element = document.querySelector(selector);
  if (!element) return ELEMENT_GONE;
  if (!storedElement(element)) return whyNotStored(element);
  captureText(element);
  element.textContent = text;
  storeContent(element);
  return true;
}

export function applyLink(selector: string, text: string, href: string): Outcome {
  const link = document.querySelector(selector);
  if (link?.localName !== 'a') return 'Selected link is no longer available';
  const stored = storedElement(link);
  if (!stored) return whyNotStored(link);
  captureText(link);
  captureAttributes(link, 'href');
  // Without child elements, the whole content can be replaced. Otherwise the markup stays, and a
  // changed text is written only where exactly one text node is not blank, as in a link around a
  // single bold word.
  if (link.childElementCount === 0) link.textContent = text;
  else if (link.textContent?.trim() !== text.trim()) {
    const [only, ...others] = textNodesOf(link);
    if (!only || others.length > 0) return 'This link contains nested markup. Edit its HTML instead.';
    only.nodeValue = text;
  }
  storeContent(link);
  // storeContent copies only the child nodes, so the attribute is set in both documents here.
  for (const each of [link, stored]) each.setAttribute('href', href);
  return true;
}

export function applyImage(selector: string, src: string, alt: string): Outcome {
  const image = document.querySelector(selector);
  if (image?.localName !== 'img') return 'Selected image is no longer available';
  const stored = storedElement(image);
  if (!stored) return whyNotStored(image);
  // Keeps the first values, or null for a missing "alt", which a revert then removes again.
  captureAttributes(image, 'src', 'alt');
  for (const each of [image, stored]) {
    each.setAttribute('src', src);
    each.setAttribute('alt', alt);
  }
  return true;
}

export function applyOuterHtml(selector: string, html: string): Outcome {
  const element = document.querySelector(selector);
  if (!element?.parentElement) return ELEMENT_GONE;
  const template = document.createElement('template');
  template.innerHTML = html.trim();
  // Counts elements only: text or comments beside the root element are neither refused nor
  // inserted.
  const [replacement, ...others] = template.content.children;
  if (!replacement || others.length > 0) return 'Replacement HTML must contain exactly one root element';
  if (!storedElement(element)) return whyNotStored(element);
  storeReplacement(element, replacement);
  // The place has to be captured while the element still has its parent and next sibling, so
  // before the replacement below.
  Object.assign(capturePlace(element), { replacementCaptured: true, replacementElement: replacement });
  element.replaceWith(replacement);
  return true;
}

export function removeElement(selector: string): Outcome {
  const element = document.querySelector(selector);
  if (!element?.parentElement) return ELEMENT_GONE;
  const stored = storedElement(element);
  if (!stored) return whyNotStored(element);
  stored.remove();
  capturePlace(element).removalCaptured = true;
  element.remove();
  return true;
}

/** Takes back every unsaved change. */
export function revert(): void {
  // Goes from the newest record to the oldest. If a text was edited and then a section around it
  // removed, the section is put back first, and the text is connected again when its own record's
  // turn comes.
  for (const record of (page.__velmorBrowserEditUndo ?? []).toReversed()) {
    if (!record.element.isConnected) putBack(record);
    if (record.element.isConnected) restore(record);
  }
  page.__velmorBrowserEditUndo = [];
  // A count that was never set stays undefined, because noteChange adds its "beforeunload"
  // listener only in that case. Zero means that the listener exists.
  if (page.__velmorBrowserEditDirty) page.__velmorBrowserEditDirty = 0;
  // The next pick reads the file again, which has none of these changes.
  page.__velmorBrowserEditFile = undefined;
}

/**
 * A replacement that is still shown marks the exact place. Otherwise the element goes before its
 * former next sibling or, if that one has left the parent, to the parent's end. If the parent is
 * gone too, nothing happens and the caller skips the record.
 */
function putBack({ element, replacementElement, originalParent, originalNextSibling }: EditUndoRecord): void {
  if (replacementElement?.isConnected) replacementElement.replaceWith(element);
  else if (originalParent?.isConnected) {
    originalParent.insertBefore(
      element,
      originalNextSibling?.parentNode === originalParent ? originalNextSibling : null,
    );
  }
}

function restore(record: EditUndoRecord): void {
  const { element } = record;
  if (record.textCaptured) {
    element.innerHTML = record.originalInnerHTML ?? '';
    unmarkInlineEdit(element);
  }
  for (const [name, value] of record.originalAttributes ?? []) setOrRemove(element, name, value);
  if (record.styleCaptured) restoreStyle(element, record.originalStyle ?? null);
}

function captureAttributes(element: Element, ...names: string[]): void {
  const record = undoRecordOf(element);
  record.attributesCaptured = true;
  record.originalAttributes ??= new Map();
  for (const name of names) {
    // Asks for the key, not the value, since null stands for an absent attribute. After changes of
    // "href" from a to b to c, the map still holds a.
    if (!record.originalAttributes.has(name)) record.originalAttributes.set(name, element.getAttribute(name));
  }
}

/**
 * Callers set their flag on the returned record afterwards. Once either flag is set, the first
 * place is kept.
 */
function capturePlace(element: Element): EditUndoRecord {
  const record = undoRecordOf(element);
  if (!record.replacementCaptured && !record.removalCaptured) {
    record.originalParent = element.parentNode;
    record.originalNextSibling = element.nextSibling;
  }
  return record;
}

/** Those that are not blank. */
function textNodesOf(node: Node): Node[] {
  if (node instanceof Text) return node.data.trim() ? [node] : [];
  return [...node.childNodes].flatMap(textNodesOf);
}
