import type { CanvasElement } from '@velmor/shared/board-document';
import { createBoardElement } from './board-document.ts';

export interface Size {
  width: number;
  height: number;
}

export const DEFAULT_FONT_SIZE = 16;
const MIN_TEXT_WIDTH = 40;
/** Chinese, Japanese and Korean letters, their punctuation, and emoji: each is as wide as the font is high. */
const FULL_WIDTH = /[\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff00-\uff60\u{1f300}-\u{3ffff}]/gu;

/** An estimate without fonts. The canvas cuts off a text that is wider than its element. */
export function measureAgentText(text: string, fontSize: number): Size {
  const lines = text.split(/\r?\n/);
  const widths = lines.map((line) => {
    const wide = line.match(FULL_WIDTH)?.length ?? 0;
    return ([...line].length - wide) * fontSize * 0.6 + wide * fontSize;
  });
  return { width: Math.max(MIN_TEXT_WIDTH, ...widths), height: lines.length * fontSize * 1.4 };
}

/** The smallest shape that holds a label of this size. */
export function fitShapeToLabel(shape: string, box: Size): Size {
  const factor = shape === 'rectangle' ? 1 : 2;
  return { width: (box.width + 20) * factor, height: (box.height + 10) * factor };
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
    lineHeight: 1.25,
  };
}

/** Binds a new text into the middle of its owner, and returns the text. */
export function bindLabel(owner: CanvasElement, text: string, fontSize = DEFAULT_FONT_SIZE): CanvasElement {
  const label = createText(`${owner.id}_label`, text, 0, 0, fontSize);
  owner.boundElements = [...(owner.boundElements ?? []), { id: label.id, type: 'text' }];
  return { ...label, ...centredIn(owner, label), textAlign: 'center', verticalAlign: 'middle', containerId: owner.id };
}

export function centredIn(owner: CanvasElement, { width, height }: Size): { x: number; y: number } {
  return { x: owner.x + (owner.width - width) / 2, y: owner.y + (owner.height - height) / 2 };
}
