import type { BoardActor, BoardDocument, CanvasElement } from '@velmor/shared/board-document';
import { messageOf } from '../../../core/base/error-message.ts';
import { firstText } from '../../../core/base/json-texts.ts';
import { createBoardElement, newId } from '../board-document.ts';
import { applyOperation, findElement, finiteOr, patchElement } from '../board-operations.ts';
import {
  bindLabel,
  DEFAULT_FONT_SIZE,
  fitShapeToLabel,
  heightAroundLabel,
  labelPlaceIn,
  labelRoom,
  measureAgentText,
  wrapText,
} from '../text-layout.ts';
import { bindingTo, centreOf, endsOf, labelPlaceOn, pathOf, routeArrow } from './arrows.ts';
import { type Box, boxAround, boxOf, intersects } from './boxes.ts';
import type { DrawingStep, StepOf } from './drawing-steps.ts';

export const AGENT: BoardActor = { type: 'agent' };

const LABELLED_TYPES = ['rectangle', 'ellipse', 'diamond', 'arrow'];
/** The random ids that the canvas gives to the user's elements. */
const CANVAS_ID = /^[\w-]{21}$/;

/**
 * Carries out the model's steps on the board, in place. A board operation changes exactly one element, so this adds
 * what the canvas does for a person: arrows, labels and arrows that follow their element, and pages that hold what lies
 * inside them.
 */
export function drawSteps(board: BoardDocument, steps: DrawingStep[]): void {
  for (const [index, step] of steps.entries()) {
    try {
      drawStep(board, step);
    } catch (error) {
      throw new Error(`Nothing was drawn. Step ${index + 1} (${step.type}) failed: ${messageOf(error)}`);
    }
  }
  assignToPages(board);
}

export function liveElements(board: BoardDocument): CanvasElement[] {
  return board.canvas.document.elements.filter((element) => !element.isDeleted);
}

function drawStep(board: BoardDocument, step: DrawingStep): void {
  if (step.type === 'update_element') {
    update(board, step);
  } else if (step.type === 'delete_element') {
    remove(board, requireLive(board, step.id));
  } else {
    if ('id' in step && step.id) claimId(board, step.id);
    if (step.type === 'add_page') reclaimPage(board, step.pageId);
    if (step.type === 'add_arrow') addArrow(board, step);
    else applyOperation(board, step, AGENT);
  }
}

/** A model that redraws a part uses its ids again, so a deleted element gives its id up. */
function claimId(board: BoardDocument, id: string): void {
  for (const holder of [findElement(board, id), findElement(board, `${id}_label`)]) {
    if (holder?.isDeleted) holder.id = newId('deleted');
    else if (holder) throw new Error(`the id "${holder.id}" is taken. Choose another, or use update_element`);
  }
}

/** The record of a page outlives its frame. */
function reclaimPage(board: BoardDocument, pageId: string): void {
  claimId(board, `frame_${pageId}`);
  board.extensions.pages = board.extensions.pages.filter((page) => page.id !== pageId);
}

function addArrow(board: BoardDocument, step: StepOf<'add_arrow'>): void {
  const { id = newId('arrow'), via = [], heads = 'end', label, strokeColor, strokeStyle } = step;
  const [from, to] = [requireLive(board, step.from), requireLive(board, step.to)];
  if (from === to && via.length < 2) throw new Error('an arrow back to its own element needs two corners in "via"');
  const arrow: CanvasElement = {
    ...createBoardElement(id, 'arrow', 0, 0),
    ...(strokeColor && { strokeColor }),
    ...(strokeStyle && { strokeStyle }),
    startBinding: bindingTo(from),
    endBinding: bindingTo(to),
    startArrowhead: heads === 'both' ? 'arrow' : null,
    endArrowhead: heads === 'none' ? null : 'arrow',
  };
  Object.assign(arrow, routeArrow(board, arrow, [centreOf(from), ...via, centreOf(to)]));
  for (const end of new Set([from, to])) {
    patchElement(end, { boundElements: [...(end.boundElements ?? []), { id, type: 'arrow' }] });
  }
  board.canvas.document.elements.push(arrow);
  if (label) setLabel(board, arrow, { text: label });
}

function update(board: BoardDocument, { id, patch }: StepOf<'update_element'>): void {
  const element = requireLive(board, id);
  if (element.type === 'frame') movePageContent(board, element, patch);
  if (element.type === 'text') {
    applyOperation(board, { type: 'update_element', id, patch }, AGENT);
  } else {
    const { text, fontSize, ...own } = patch;
    if (element.points && (own.width || own.height)) throw new Error('lines and arrows cannot be resized');
    patchElement(element, own);
    const label = labelOf(board, element);
    const isRewrapped = own.width && label && isWrapped(element, label);
    if (text || fontSize || isRewrapped) setLabel(board, element, { text, fontSize });
    else placeLabel(board, element);
  }
  if (![patch.x, patch.y, patch.width, patch.height, patch.text, patch.fontSize].some((each) => each !== undefined)) {
    return;
  }
  for (const arrow of arrowsAt(board, element)) reattach(board, arrow);
}

function reattach(board: BoardDocument, arrow: CanvasElement): void {
  patchElement(arrow, routeArrow(board, arrow, pathOf(arrow)));
  placeLabel(board, arrow);
}

/**
 * The canvas moves a frame together with the elements that name it, and cuts these off at its border. An element that
 * the user has drawn across the border stays with its frame, but an arrow that leads out of a page must be seen whole.
 * The user's groups stay together.
 */
function assignToPages(board: BoardDocument): void {
  const live = liveElements(board);
  const frames = live.filter(({ type }) => type === 'frame');
  const byId = new Map(live.map((element) => [element.id, element]));
  for (const element of live) {
    if (element.type === 'frame') continue;
    const owner = byId.get(element.containerId ?? '') ?? element;
    const group = groupOf(owner);
    const box = group ? boxAround(live.filter((each) => groupOf(each) === group).map(boxOf)) : boxOf(owner);
    const isAttached = Object.values(endsOf(owner)).some(Boolean);
    const current = isAttached ? undefined : frames.find(({ id }) => id === element.frameId);
    const frame = current && intersects(current, box) ? current : frames.findLast((each) => holds(each, box));
    const frameId = frame?.id ?? null;
    if (frameId !== (element.frameId ?? null)) patchElement(element, { frameId });
  }
}

/** The outermost one, which the canvas selects and moves as a whole. */
function groupOf({ groupIds }: CanvasElement): unknown {
  return Array.isArray(groupIds) ? groupIds.at(-1) : undefined;
}

/** Includes a bar as wide as the page. */
function holds(page: Box, { x, y, width, height }: Box): boolean {
  return x >= page.x && y >= page.y && x + width <= page.x + page.width && y + height <= page.y + page.height;
}

function movePageContent(board: BoardDocument, page: CanvasElement, to: { x?: number; y?: number }): void {
  const [dx, dy] = [(to.x ?? page.x) - page.x, (to.y ?? page.y) - page.y];
  if (dx === 0 && dy === 0) return;
  assignToPages(board);
  const live = liveElements(board);
  const content = live.filter(({ frameId }) => frameId === page.id);
  for (const element of content) patchElement(element, { x: element.x + dx, y: element.y + dy });
  const moved = new Set<unknown>(content.map(({ id }) => id));
  for (const arrow of live) {
    const ends = Object.values(endsOf(arrow)).filter(Boolean);
    const isCarried = moved.has(arrow.id) && ends.every((id) => moved.has(id));
    if (!isCarried && ends.some((id) => moved.has(id))) reattach(board, arrow);
  }
}

function setLabel(board: BoardDocument, owner: CanvasElement, change: { text?: string; fontSize?: number }): void {
  if (!LABELLED_TYPES.includes(owner.type)) throw new Error(`an element of the type ${owner.type} has no label`);
  let label = labelOf(board, owner);
  const text = firstText(change.text, label?.originalText, label?.text);
  if (!text) return;
  const wrapped = isWrapped(owner, label);
  if (!label) {
    claimId(board, `${owner.id}_label`);
    label = bindLabel(owner, text);
    // The canvas expects a label right after its owner.
    const { elements } = board.canvas.document;
    elements.splice(elements.indexOf(owner) + 1, 0, label);
  }
  const fontSize = change.fontSize ?? finiteOr(label.fontSize, DEFAULT_FONT_SIZE);
  Object.assign(label, measureAgentText(text, fontSize), { text, rawText: text, originalText: text, fontSize });
  if (wrapped) {
    wrapLabel(owner, label, fontSize);
  } else if (owner.type !== 'arrow') {
    const { width, height } = fitShapeToLabel(owner.type, label);
    Object.assign(owner, { width: Math.max(owner.width, width), height: Math.max(owner.height, height) });
  }
  placeLabel(board, owner);
}

/** Whether the label keeps to the width of its owner, as on everything that the user draws. */
function isWrapped(owner: CanvasElement, label?: CanvasElement): boolean {
  return CANVAS_ID.test(owner.id) || (label !== undefined && label.text !== (label.originalText ?? label.text));
}

/** As when the user types: the owner keeps its width, and grows in height if it must. */
function wrapLabel(owner: CanvasElement, label: CanvasElement, fontSize: number): void {
  const room = labelRoom(owner, fontSize);
  Object.assign(label, wrapText(firstText(label.originalText), room.width, label));
  if (owner.type === 'arrow') {
    // The canvas leaves out the arrow's line behind the whole label.
    label.width = Math.min(room.width, measureAgentText(firstText(label.text), fontSize).width);
  } else {
    label.width = room.width;
    owner.height = Math.max(owner.height, heightAroundLabel(owner.type, label.height));
  }
}

function placeLabel(board: BoardDocument, owner: CanvasElement): void {
  const label = labelOf(board, owner);
  if (label) patchElement(label, owner.type === 'arrow' ? labelPlaceOn(owner, label) : labelPlaceIn(owner, label));
}

function remove(board: BoardDocument, element: CanvasElement): void {
  const label = labelOf(board, element);
  for (const { id } of label ? [element, label] : [element]) applyOperation(board, { type: 'delete_element', id });
  for (const arrow of arrowsAt(board, element)) remove(board, arrow);
  for (const other of liveElements(board)) {
    const kept = other.boundElements?.filter(({ id }) => id !== element.id);
    if (kept?.length !== other.boundElements?.length) patchElement(other, { boundElements: kept });
  }
}

function labelOf(board: BoardDocument, owner: CanvasElement): CanvasElement | undefined {
  return liveElements(board).find(({ containerId }) => containerId === owner.id);
}

function arrowsAt(board: BoardDocument, element: CanvasElement): CanvasElement[] {
  return liveElements(board).filter((each) => Object.values(endsOf(each)).includes(element.id));
}

/** The id of a label is replaced by that of its owner, because the model never sees labels separately. */
function requireLive(board: BoardDocument, id: string): CanvasElement {
  const element = findElement(board, id);
  if (!element || element.isDeleted) throw new Error(`element not found: ${id}. Call read_board for the current ids`);
  return findElement(board, element.containerId) ?? element;
}
