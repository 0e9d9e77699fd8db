import { isChip } from './chips.ts';
import { CARET_STOP, CHIP_CHARACTER, offsetAt, outlineOf, type Span } from './field-content.ts';

/*
 * The browser takes a chip for the edge of a paragraph. It has no sound caret position before a chip that starts a
 * line or touches another one, adds a break between two chips, and deletes a chip and the line break beside it
 * together. This file works around that.
 */

/** Call after every edit, but never during a composition, which a change of its text would end. */
export function repairAroundChips(root: HTMLElement): void {
  root.normalize();
  for (const element of root.querySelectorAll('br')) if (isChip(element.nextSibling)) element.remove();
  for (const node of [...root.childNodes]) if (node instanceof Text) repairCaretStops(node);
  for (const node of [...root.children]) {
    if (isChip(node) && (!node.previousSibling || isChip(node.previousSibling))) node.before(CARET_STOP);
  }
  // What the browser leaves in an emptied field would hide the placeholder.
  if (/^\n?$/.test(outlineOf(root))) root.replaceChildren();
}

/** The replacement for an edit that the browser would do wrongly; null for any other input. */
export function editBesideChip(
  { inputType, data }: InputEvent,
  outline: string,
  selection: Span,
): { span: Span; text: string } | null {
  // Inserted as a character, so that every break element is one that the browser has added.
  if (inputType === 'insertLineBreak' || inputType === 'insertParagraph') return { span: selection, text: '\n' };
  // From an input method, such as its list of copied texts. The browser would make an element of each further line.
  if (inputType === 'insertText' && data?.includes('\n')) return { span: selection, text: data };
  const deletes = isDeletion(inputType);
  let { start, end } = selection;
  if (deletes && start === end) {
    if (inputType.endsWith('Backward')) start = Math.max(0, start - (outline[start - 1] === CARET_STOP ? 2 : 1));
    else end += outline[end] === CARET_STOP ? 2 : 1;
  }
  const removed = outline.slice(start, end);
  const risky = removed.includes(CHIP_CHARACTER) || (removed.includes('\n') && outline.includes(CHIP_CHARACTER));
  return risky && (deletes || inputType === 'insertText') ? { span: { start, end }, text: data ?? '' } : null;
}

/** Moving text by drag and drop is left to the browser. */
export function isDeletion(inputType: string): boolean {
  return inputType.startsWith('delete') && inputType !== 'deleteByDrag';
}

/** Call before the browser moves the caret by an arrow key, which would else spend one press on a caret stop. */
export function skipCaretStop(root: HTMLElement, direction: 'backward' | 'forward', extending: boolean): void {
  const selection = getSelection();
  if (!selection?.focusNode || !(extending || selection.isCollapsed)) return;
  const caret = offsetAt(root, selection.focusNode, selection.focusOffset);
  const next = outlineOf(root)[caret - (direction === 'backward' ? 1 : 0)];
  if (next === CARET_STOP) selection.modify(extending ? 'extend' : 'move', direction, 'character');
}

/** Leaves one stop at the end of a text if the chip behind it starts a line or touches another, and no other stop. */
function repairCaretStops(node: Text): void {
  const text = node.data.replaceAll(CARET_STOP, '');
  const needed = isChip(node.nextSibling) && (text.endsWith('\n') || text === '');
  if (needed && !node.data.endsWith(CARET_STOP)) node.appendData(CARET_STOP);
  const wantedLength = text.length + (needed ? 1 : 0);
  // One by one, so that the caret keeps its place.
  while (node.length > wantedLength) node.deleteData(node.data.indexOf(CARET_STOP), 1);
}
