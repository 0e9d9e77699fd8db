import { isRecord } from '@velmor/shared/is-record';
import type { EditorPart } from '../model/prompt/editor-parts.ts';
import { isChip, restoreChip } from './chips.ts';

/*
 * Reads the content of the editable field. Positions in it are offsets into its outline: its text, with one character
 * for each chip and each line break. An offset stays valid when the nodes are split, merged or cloned.
 */

export const CHIP_CHARACTER = '\ufffc';
export const NO_BREAK_SPACE = '\u00a0';

/**
 * An invisible character before a chip that starts a line or touches another chip. It gives the caret a place, and is
 * no part of the prompt.
 */
export const CARET_STOP = '\ufeff';

export interface Span {
  start: number;
  end: number;
}

export function replaceNoBreakSpaces(text: string): string {
  return text.replaceAll(NO_BREAK_SPACE, ' ');
}

export function readParts(root: Node): EditorPart[] {
  const parts: EditorPart[] = [];
  const addText = (text: string) => {
    const last = parts.at(-1);
    if (last?.type === 'text') last.text += text;
    else if (text !== '') parts.push({ type: 'text', text });
  };
  const read = (node: Node) => {
    if (node instanceof Text) addText(replaceNoBreakSpaces(node.data).replaceAll(CARET_STOP, ''));
    else if (node instanceof HTMLBRElement) addText('\n');
    else if (isChip(node)) {
      const part = partOfChip(node.dataset);
      if (part.type === 'text') addText(part.text);
      else parts.push(part);
    } else {
      if (parts.length > 0 && (node.nodeName === 'DIV' || node.nodeName === 'P')) addText('\n');
      node.childNodes.forEach(read);
    }
  };
  root.childNodes.forEach(read);
  return parts;
}

/** The content as JSON: texts, and the data of chips. */
export function storableContent(root: Node): (string | DOMStringMap)[] {
  return [...leavesOf(root)].map((leaf) =>
    isChip(leaf) ? { ...leaf.dataset } : leaf instanceof Text ? leaf.data : '\n',
  );
}

/** Makes content anew that was stored earlier. */
export function contentOf(stored: readonly unknown[]): (string | Node)[] {
  return stored.map((leaf) => (isRecord(leaf) ? restoreChip(leaf as DOMStringMap) : String(leaf)));
}

export function outlineOf(root: Node): string {
  let outline = '';
  for (const leaf of leavesOf(root)) {
    outline += leaf instanceof Text ? leaf.data : isChip(leaf) ? CHIP_CHARACTER : '\n';
  }
  return outline;
}

/** The offset of a DOM position. A position inside a chip counts as the one behind it. */
export function offsetAt(root: Node, container: Node, offset: number): number {
  const before = new Range();
  before.setStart(root, 0);
  before.setEnd(container, offset);
  let length = 0;
  for (const leaf of leavesOf(root)) {
    if (leaf === container && leaf instanceof Text) return length + offset;
    if (!before.intersectsNode(leaf)) break;
    length += lengthOf(leaf);
  }
  return length;
}

export function rangeBetween(root: Node, start: number, end: number): Range {
  const range = new Range();
  range.setStart(...positionAt(root, start));
  range.setEnd(...positionAt(root, end));
  return range;
}

function positionAt(root: Node, offset: number): [Node, number] {
  let rest = offset;
  for (const leaf of leavesOf(root)) {
    if (leaf instanceof Text && rest <= leaf.length) return [leaf, rest];
    const parent = leaf.parentNode ?? root;
    if (rest === 0) return [parent, [...parent.childNodes].indexOf(leaf)];
    rest -= lengthOf(leaf);
  }
  return [root, root.childNodes.length];
}

function* leavesOf(root: Node): Generator<ChildNode> {
  for (const node of root.childNodes) {
    if (node instanceof Text || node instanceof HTMLBRElement || isChip(node)) yield node;
    else yield* leavesOf(node);
  }
}

const lengthOf = (leaf: Node) => (leaf instanceof Text ? leaf.length : 1);

function partOfChip(chip: DOMStringMap): EditorPart {
  const value = chip.mentionValue ?? '';
  switch (chip.mentionKind) {
    case 'file':
      return { type: 'file', path: value, label: chip.mentionLabel, url: chip.mentionUrl, mime: chip.mentionMime };
    case 'directory':
      return { type: 'directory', path: value };
    case 'agent':
      return { type: 'agent', name: value };
    default:
      return { type: 'text', text: `/${value}` };
  }
}
