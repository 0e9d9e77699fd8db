/*
 * Describes an element as plain data for the edit panel: its text, box, computed styles and the
 * fields that its kind allows. The kind is decided first, from the tag, the text and the child
 * elements, and it determines which attributes are read and whether the HTML is included. The
 * selector is what the edit functions later use to find the same element in the page, so it
 * depends on the element's position unless an identifying attribute or id fixes it.
 */
import { EDIT_LIMITS, type EditElementSelection, editStyleOf } from '@velmor/shared/page-editing';
import { cleanClone, HOVER_CLASS } from './edit-marks.ts';

/** By which a page can give an element a fixed identity. */
const ID_ATTRIBUTES = ['data-od-id', 'data-velmor-id'];

export function snapshotOf(element: Element): EditElementSelection {
  const tagName = element.tagName.toLowerCase();
  // The picker's own class is dropped before the cut, so it takes neither of the two places.
  const classNames = [...element.classList].filter((name) => name !== HOVER_CLASS).slice(0, 2);
  const text = (element.textContent ?? '').replace(/\s+/g, ' ').trim().slice(0, EDIT_LIMITS.text);
  const kind = kindOf(element, text);
  const attribute = (of: typeof kind, name: string, limit: number) =>
    kind === of ? (element.getAttribute(name) ?? '').slice(0, limit) : '';
  const { x, y, width, height } = element.getBoundingClientRect();
  const computed = getComputedStyle(element);
  return {
    selector: selectorOf(element),
    kind,
    tagName,
    label: [tagName, ...classNames].join('.').slice(0, EDIT_LIMITS.label),
    text,
    fields: {
      text,
      href: attribute('link', 'href', EDIT_LIMITS.address),
      src: attribute('image', 'src', EDIT_LIMITS.address),
      alt: attribute('image', 'alt', EDIT_LIMITS.text),
    },
    outerHtml: kind === 'container' ? cleanClone(element).outerHTML.slice(0, EDIT_LIMITS.html) : '',
    position: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
    style: editStyleOf((property) => computed[property]),
  };
}

function kindOf(element: Element, text: string): EditElementSelection['kind'] {
  if (element.localName === 'a') return 'link';
  if (element.localName === 'img') return 'image';
  // An element with child elements counts as a container even if it has text, and so does an empty
  // one.
  return text !== '' && element.childElementCount === 0 ? 'text' : 'container';
}

function selectorOf(element: Element): string {
  for (const name of ID_ATTRIBUTES) {
    const value = element.getAttribute(name);
    // Quotes and backslashes are escaped so that they can't end the quoted value early.
    if (value) return `[${name}="${value.replace(/[\\"]/g, '\\$&')}"]`;
  }
  const steps: string[] = [];
  for (let step = element; step.parentElement; step = step.parentElement) {
    // Not the lower-cased tag name: "foreignObject" is matched by its exact spelling.
    const { localName, id } = step;
    const tag = CSS.escape(localName);
    // An id ends the climb, giving for example "ul#menu > li:nth-of-type(2)".
    if (id) return [`${tag}#${CSS.escape(id)}`, ...steps].join(' > ');
    const siblings = [...step.parentElement.children].filter((sibling) => sibling.localName === localName);
    // Counts siblings of the same name only, from 1: the second "p" after an "h2" is
    // "p:nth-of-type(2)".
    steps.unshift(`${tag}:nth-of-type(${siblings.indexOf(step) + 1})`);
  }
  return steps.join(' > ') || 'body';
}
