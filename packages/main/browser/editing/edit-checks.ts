import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import {
  EDIT_LIMITS,
  type EditableStyleProperty,
  type EditElementSelection,
  editableStyleProperties,
  editStyleOf,
} from '@velmor/shared/page-editing';
import { trimmedText } from '../../core/base/json-texts.ts';

/**
 * Also bounds the decimals of a line height, whose pattern sets no limit to them.
 */
const MAX_STYLE_VALUE_LENGTH = 64;
/**
 * The minus sign passes here, and the range given to pixels decides whether a negative value is
 * allowed.
 */
const WHOLE_PIXELS = /^-?\d{1,3}px$/;

interface StyleRule {
  accepts(value: string): boolean;
  refusal: string;
}

const COLOUR: StyleRule = { accepts: (value) => /^#[\da-f]{6}$/i.test(value), refusal: 'Invalid color value' };

/**
 * The Record type makes a new editable property a compile error until it has a rule. The calls to
 * pixels work this early because function declarations are hoisted.
 */
const STYLE_RULES: Record<EditableStyleProperty, StyleRule> = {
  color: COLOUR,
  backgroundColor: COLOUR,
  fontFamily: { accepts: (value) => /^[\w\s,"'-]+$/.test(value), refusal: 'Invalid font family' },
  fontSize: pixels(WHOLE_PIXELS, 8, 96),
  fontWeight: { accepts: (value) => /^[3-8]00$/.test(value), refusal: 'Invalid font weight' },
  lineHeight: {
    // Either pixels from 1 to 384 or a bare factor from 0.5 to 4. '24' fails both: it has no unit
    // and exceeds 4. A blank fails too, as Number(' ') is 0.
    accepts: (value) => pixels(/^-?\d{1,3}(\.\d+)?px$/, 1, 384).accepts(value) || isBetween(Number(value), 0.5, 4),
    refusal: 'Invalid line height',
  },
  letterSpacing: pixels(/^-?\d{1,3}(\.\d{1,2})?px$/, -20, 40),
  padding: pixels(WHOLE_PIXELS, 0, 80),
  borderRadius: pixels(WHOLE_PIXELS, 0, 80),
};

/**
 * Only the length is tested here, not whether the selector is valid or finds anything.
 */
export function checkEditSelector(selector: string): void {
  if (selector === '' || selector.length > EDIT_LIMITS.selector) throw new Error('Invalid element selector');
}

export function checkStyle(name: unknown, value: string): void {
  // The search turns an unknown name into a typed key, so names inherited from Object.prototype
  // can never reach STYLE_RULES.
  const property = editableStyleProperties.find((each) => each === name);
  if (!property) throw new Error('Unsupported style property');
  const maxLength = property === 'fontFamily' ? EDIT_LIMITS.fontFamily : MAX_STYLE_VALUE_LENGTH;
  if (value === '' || value.length > maxLength) throw new Error('Invalid style value');
  if (!STYLE_RULES[property].accepts(value)) throw new Error(STYLE_RULES[property].refusal);
}

/** The picker runs among the page's own scripts, so its answer may be anything. */
export function normalizePickedElement(value: unknown): EditElementSelection | null {
  if (!isRecord(value)) return null;
  if (value.kind === 'none') {
    // The empty tag name keeps selectionOf from writing 'element', and the size of 1 by 1 stands
    // in for an element that was not picked. If both flags below are true, notCertain wins.
    const none = { ...selectionOf({ tagName: '' }, { width: 1, height: 1 }), kind: 'none' as const };
    if (value.notCertain === true) return { ...none, notCertain: true };
    return value.notInFile === true ? { ...none, notInFile: true } : none;
  }
  const selector = trimmedText(value.selector);
  const position = fieldsOf(value.position);
  // Sizes are compared after rounding, so anything that is not a finite number counts as 0.
  const hasSize = rounded(position.width) > 0 && rounded(position.height) > 0;
  if (selector === '' || selector.length > EDIT_LIMITS.selector || !hasSize) return null;
  return selectionOf(value, position);
}

function selectionOf(value: Record<string, unknown>, position: Record<string, unknown>): EditElementSelection {
  const kind = value.kind === 'link' || value.kind === 'image' || value.kind === 'container' ? value.kind : 'text';
  const fields = fieldsOf(value.fields);
  const style = fieldsOf(value.style);
  // Null and undefined become an empty text, and other values are turned into strings before they
  // are cut.
  const cut = (text: unknown, limit: keyof typeof EDIT_LIMITS) => String(text ?? '').slice(0, EDIT_LIMITS[limit]);
  const { x, y, width, height } = position;
  return {
    selector: trimmedText(value.selector),
    kind,
    tagName: cut(value.tagName ?? 'element', 'tagName').toLowerCase(),
    label: cut(value.label, 'label'),
    text: cut(value.text, 'text'),
    fields: {
      text: cut(fields.text ?? value.text, 'text'),
      href: cut(fields.href, 'address'),
      src: cut(fields.src, 'address'),
      alt: cut(fields.alt, 'text'),
    },
    outerHtml: kind === 'container' ? cut(value.outerHtml, 'html') : '',
    position: { x: rounded(x), y: rounded(y), width: rounded(width), height: rounded(height) },
    style: editStyleOf((property) => String(style[property] ?? '')),
  };
}

function rounded(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : 0;
}

function pixels(form: RegExp, least: number, most: number): StyleRule {
  return {
    // The pattern has to come first: parseFloat reads '12abc' as 12.
    accepts: (value) => form.test(value) && isBetween(Number.parseFloat(value), least, most),
    refusal: 'Invalid pixel value',
  };
}

/**
 * Both ends belong to the range, and NaN lies in none.
 */
function isBetween(number: number, least: number, most: number): boolean {
  return number >= least && number <= most;
}
