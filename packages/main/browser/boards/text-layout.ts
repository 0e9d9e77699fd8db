import type { CanvasElement } from '@velmor/shared/board-document';
import { createBoardElement } from './board-document.ts';

export interface Size {
  width: number;
  height: number;
}

export const DEFAULT_FONT_SIZE = 16;
const LINE_HEIGHT = 1.25;
const MIN_TEXT_WIDTH = 40;
/** Chinese, Japanese and Korean letters, their punctuation, and emoji: each is as wide as the font is high. */
const FULL_WIDTH = /[\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff00-\uff60\u{1f300}-\u{3ffff}]/gu;

/** The canvas keeps closing signs on the line of the character before them, and opening ones on that of the next. */
const LINE_BREAKS = new RegExp(
  `(?:(?<=[\\s-]|${FULL_WIDTH.source})|(?=${FULL_WIDTH.source}))` +
    '(?![\\s,.:;!?)\\]}、。，．：；！？）】》〉」』”’…\\u200d\\ufe0f])(?<![(\\[{（【《〈「『“‘\\u200d])',
  'u',
);

/** The canvas's distance between a shape and its label. */
const LABEL_PADDING = 5;
/** The share of a shape's width and height in which the canvas keeps its label. */
const LABEL_SHARES: Record<string, number> = { ellipse: Math.SQRT1_2, diamond: 0.5 };
/** An arrow's label takes this share of the arrow's width, or more if it would have fewer than about 20 letters then. */
const ARROW_LABEL_SHARE = 0.7;
const MIN_ARROW_LABEL_EMS = 11;

/** An estimate without fonts. The canvas cuts off a text that is wider than its element. */
export function measureAgentText(text: string, fontSize: number): Size {
  const lines = text.split(/\r?\n/);
  const widths = lines.map((line) => {
    const wide = line.match(FULL_WIDTH)?.length ?? 0;
    return ([...line].length - wide) * fontSize * 0.6 + wide * fontSize;
  });
  return { width: Math.max(MIN_TEXT_WIDTH, ...widths), height: lines.length * fontSize * 1.4 };
}

/** The text with line breaks where the canvas adds them in an element of this width, and its height. An estimate too. */
export function wrapText(text: string, maxWidth: number, element: CanvasElement): { text: string; height: number } {
  const fontSize = Number(element.fontSize) || DEFAULT_FONT_SIZE;
  const lines = text.split(/\r?\n/).flatMap((line) => wrapLine(line, maxWidth / fontSize));
  return { text: lines.join('\n'), height: lines.length * fontSize * (Number(element.lineHeight) || LINE_HEIGHT) };
}

function wrapLine(line: string, maxWidth: number): string[] {
  const fits = (part: string) => estimateWidth(part.trimEnd()) <= maxWidth;
  if (fits(line)) return [line];
  const lines: string[] = [];
  let current = '';
  const add = (piece: string) => {
    if (current && !fits(current + piece)) {
      lines.push(current.trimEnd());
      current = '';
    }
    current += piece;
  };
  for (const piece of line.split(LINE_BREAKS)) {
    add(piece);
    if (fits(current)) continue;
    // A word that is wider than a line is broken anywhere.
    current = '';
    for (const character of piece) add(character);
  }
  return [...lines, current.trimEnd()];
}

/** In font sizes. Closer than `measureAgentText`, because words are broken when a line seems too narrow for them. */
function estimateWidth(line: string): number {
  let width = 0;
  for (const character of line) {
    if (character.match(FULL_WIDTH)) width += 1;
    else if (/[\p{Lu}\dmw]/u.test(character)) width += 0.7;
    else width += /[\sijlr.,:;'!|()-]/.test(character) ? 0.4 : 0.55;
  }
  return width;
}

/** The smallest shape that holds a label of this size. */
export function fitShapeToLabel(shape: string, box: Size): Size {
  const factor = shape === 'rectangle' ? 1 : 2;
  return { width: (box.width + 20) * factor, height: (box.height + 10) * factor };
}

/** The space that the canvas has for the label of a shape or an arrow. */
export function labelRoom({ type, width, height }: CanvasElement, fontSize = DEFAULT_FONT_SIZE): Size {
  if (type === 'arrow') return { width: Math.max(width * ARROW_LABEL_SHARE, fontSize * MIN_ARROW_LABEL_EMS), height };
  const share = LABEL_SHARES[type] ?? 1;
  return { width: Math.max(width * share - 2 * LABEL_PADDING, fontSize), height: height * share - 2 * LABEL_PADDING };
}

/** Where the canvas draws the label of a shape. */
export function labelPlaceIn(shape: CanvasElement, label: CanvasElement): { x: number; y: number } {
  const { x, y } = centredIn(shape, label);
  const room = labelRoom(shape);
  return {
    x: x + shiftOf(label.textAlign) * (room.width - label.width),
    y: y + shiftOf(label.verticalAlign) * (room.height - label.height),
  };
}

function shiftOf(align: unknown): number {
  if (align === 'left' || align === 'top') return -0.5;
  return align === 'right' || align === 'bottom' ? 0.5 : 0;
}

/** The height of a shape whose label is this high. */
export function heightAroundLabel(shape: string, labelHeight: number): number {
  return Math.round((labelHeight + 2 * LABEL_PADDING) / (LABEL_SHARES[shape] ?? 1));
}

export function createText(id: string, text: string, x: number, y: number, fontSize: number): CanvasElement {
  return {
    ...createBoardElement(id, 'text', x, y),
    ...measureAgentText(text, fontSize),
    text,
    rawText: text,
    originalText: text,
    fontSize,
    fontFamily: 1,
    textAlign: 'left',
    verticalAlign: 'top',
    containerId: null,
    autoResize: true,
    lineHeight: LINE_HEIGHT,
  };
}

/** Binds a new text into the middle of its owner, and returns the text. */
export function bindLabel(owner: CanvasElement, text: string, fontSize = DEFAULT_FONT_SIZE): CanvasElement {
  const label = createText(`${owner.id}_label`, text, 0, 0, fontSize);
  owner.boundElements = [...(owner.boundElements ?? []), { id: label.id, type: 'text' }];
  return { ...label, ...centredIn(owner, label), textAlign: 'center', verticalAlign: 'middle', containerId: owner.id };
}

function centredIn(owner: CanvasElement, { width, height }: Size): { x: number; y: number } {
  return { x: owner.x + (owner.width - width) / 2, y: owner.y + (owner.height - height) / 2 };
}
