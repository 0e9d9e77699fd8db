/*
 * Applies single operations to a board in memory. The operation's type selects a function from a
 * table, and that function edits the drawn elements, the records in the board's extensions, or
 * both. Pages and webpages exist on both sides and are joined by element ids, which the functions
 * here must keep in step. BoardService.apply runs a batch in order on one board, so an operation
 * sees the results of those before it, and an error in one leaves the stored file unchanged.
 * Whether an agent acts matters for text, whose size is then measured here.
 */
import type { BoardOperation } from '@velmor/shared/actions/board';
import type { BoardActor, BoardDocument, BoardPage, BoardWebpage, CanvasElement } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, trimmedText } from '../../core/base/json-texts.ts';
import { createBoardElement, newId } from './board-document.ts';
import {
  bindLabel,
  createText,
  DEFAULT_FONT_SIZE,
  fitShapeToLabel,
  measureAgentText,
  wrapText,
} from './text-layout.ts';
import { assertWorkspaceHtml, createWebpageCard, parseWebpageTarget } from './webpage-cards.ts';

type Operation = (board: BoardDocument, operation: BoardOperation, byAgent: boolean) => void;

/**
 * A function that ignores who acts simply leaves out the third parameter. `set_app_state` merges
 * at the top level only: settings absent from the patch stay, while a nested object is replaced as
 * a whole.
 */
const OPERATIONS = new Map<string, Operation>([
  ['add_page', addPage],
  ['add_text', addText],
  ['add_shape', addShape],
  ['attach_prototype', attachPrototype],
  ['detach_prototype', detachPrototype],
  ['add_webpage', addWebpage],
  ['remove_webpage', removeWebpage],
  ['connect', connect],
  ['update_element', updateElement],
  ['delete_element', deleteElement],
  ['set_title', setTitle],
  ['set_app_state', (board, { patch }) => Object.assign(board.canvas.document.appState, fieldsOf(patch))],
]);

/** Changes the board in place. After a failure the board must be thrown away. */
export function applyOperation(board: BoardDocument, operation: BoardOperation, actor?: BoardActor): void {
  // The optional access lets a null entry in the list fail as an unsupported operation too.
  const run = OPERATIONS.get(operation?.type);
  if (!run) throw new Error(`unsupported operation: ${operation?.type}`);
  // Without an actor the change counts as one by the user.
  run(board, operation, actor?.type === 'agent');
}

/**
 * Converts nothing: '12', NaN and Infinity all give the fallback, while 0 and negative numbers
 * pass.
 */
export function finiteOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback;
}

/** Finds deleted elements too. */
export function findElement(board: BoardDocument, id: unknown): CanvasElement | undefined {
  return board.canvas.document.elements.find((element) => element.id === id);
}

/** Sets fields as a new version of the element. */
export function patchElement(element: CanvasElement, patch: object): void {
  // The version comes last, so one inside the patch has no effect: version 3 becomes 4 whatever
  // the patch says, and an element without a version gets 2. The search for recovery snapshots
  // compares these numbers.
  Object.assign(element, patch, { version: finiteOr(element.version, 1) + 1 });
}

function addPage(board: BoardDocument, operation: BoardOperation): void {
  const id = requiredText(operation, 'pageId');
  // The frame's element id is derived from the page id, 'home' giving 'frame_home', so a second
  // page of that id would also double the element.
  if (findPage(board, id)) throw new Error(`page already exists: ${id}`);
  const [name, device] = [firstText(operation.name), firstText(operation.device)];
  const frame = {
    ...createBoardElement(`frame_${id}`, 'frame', finiteOr(operation.x, 80), finiteOr(operation.y, 80)),
    width: finiteOr(operation.width, device === 'mobile' ? 390 : 960),
    height: finiteOr(operation.height, device === 'mobile' ? 844 : 720),
    name,
    frameRole: 'prototype-page',
  };
  board.canvas.document.elements.push(frame);
  // The record's `frameElementId` is the link by which findFrame gets from a page to its frame.
  board.extensions.pages.push({ id, name, frameElementId: frame.id, ...(device && { device }) });
}

function addText(board: BoardDocument, operation: BoardOperation, byAgent: boolean): void {
  const text = requiredText(operation, 'text');
  const isHeading = operation.role === 'heading';
  const frame = findFrame(board, operation.pageId);
  // Text without a position goes 32 inside the frame's corner: a frame at x 80 puts it at 112. An
  // unknown page is no error here and gives the fixed position.
  const x = finiteOr(operation.x, frame ? frame.x + 32 : 80);
  const y = finiteOr(operation.y, frame ? frame.y + 32 : 80);
  const fontSize = finiteOr(operation.fontSize, isHeading ? 28 : DEFAULT_FONT_SIZE);
  const element = createText(firstText(operation.id) || newId('text'), text, x, y, fontSize);
  // For anyone but an agent, an estimate of 10 per character replaces the size from createText: 11
  // characters give 110, and 2 give the minimum of 40.
  if (!byAgent) Object.assign(element, { width: Math.max(40, 10 * text.length), height: isHeading ? 42 : 24 });
  if (operation.color) element.strokeColor = operation.color;
  board.canvas.document.elements.push(element);
}

function addShape(board: BoardDocument, operation: BoardOperation, byAgent: boolean): void {
  // Any other value, even a missing one, gives a diamond.
  const type = operation.shape === 'rectangle' || operation.shape === 'ellipse' ? operation.shape : 'diamond';
  const frame = findFrame(board, operation.pageId);
  const x = finiteOr(operation.x, frame ? frame.x + 32 : 80);
  const y = finiteOr(operation.y, frame ? frame.y + 100 : 120);
  const shape = createBoardElement(firstText(operation.id) || newId('shape'), type, x, y);
  shape.width = finiteOr(operation.width, 180);
  shape.height = finiteOr(operation.height, 80);
  if (operation.strokeColor) shape.strokeColor = operation.strokeColor;
  if (operation.backgroundColor) shape.backgroundColor = operation.backgroundColor;
  board.canvas.document.elements.push(shape);

  const label = firstText(operation.label);
  if (!label) return;
  // A user's label stays a field of the shape. An agent's becomes a text element of its own, bound
  // to the shape.
  if (!byAgent) {
    shape.label = label;
    return;
  }
  // The shape only grows: with a width of 180, a label that needs 240 widens it, and one that
  // needs 120 changes nothing. This comes before bindLabel, which thus gets the final size.
  const needed = fitShapeToLabel(type, measureAgentText(label, DEFAULT_FONT_SIZE));
  shape.width = Math.max(shape.width, needed.width);
  shape.height = Math.max(shape.height, needed.height);
  board.canvas.document.elements.push(bindLabel(shape, label));
}

function attachPrototype(board: BoardDocument, operation: BoardOperation): void {
  const pageId = requirePage(board, operation.pageId).id;
  const [path, title] = [trimmedText(operation.path), trimmedText(operation.title)];
  if (!path) throw new Error('prototype path cannot be empty');
  assertWorkspaceHtml('prototype', path);
  const id = firstText(operation.id) || newId('prototype');
  // A page has one prototype at most, so attaching another drops the earlier record.
  const others = board.extensions.prototypes.filter((each) => each.pageId !== pageId);
  board.extensions.prototypes = [...others, { id, pageId, type: 'html', path, ...(title && { title }) }];
  const frame = findFrame(board, pageId);
  // The frame repeats the record's values. Null, unlike a field left out, also clears the title of
  // an earlier prototype.
  if (frame) Object.assign(frame, { prototypeId: id, prototypePath: path, prototypeTitle: title || null });
}

function detachPrototype(board: BoardDocument, operation: BoardOperation): void {
  const pageId = requirePage(board, operation.pageId).id;
  const others = board.extensions.prototypes.filter((each) => each.pageId !== pageId);
  // Detaching from a page without a prototype succeeds and changes nothing; an unknown page has
  // already thrown.
  if (others.length === board.extensions.prototypes.length) return;
  board.extensions.prototypes = others;
  const frame = findFrame(board, pageId);
  if (frame) Object.assign(frame, { prototypeId: null, prototypePath: null, prototypeTitle: null });
}

function addWebpage(board: BoardDocument, operation: BoardOperation): void {
  const target = parseWebpageTarget(operation);
  const id = trimmedText(operation.id) || newId('webpage');
  const title = trimmedText(operation.title);
  if (board.extensions.webpages.some((each) => each.id === id)) throw new Error(`webpage already exists: ${id}`);
  // Sizes have a lower limit: a width of 100 becomes 220, while a missing one becomes 360.
  const [card, label] = createWebpageCard(id, target, title, {
    x: finiteOr(operation.x, 80),
    y: finiteOr(operation.y, 80),
    width: Math.max(220, finiteOr(operation.width, 360)),
    height: Math.max(100, finiteOr(operation.height, 180)),
  });
  // Record and card share one id, so both lists are checked before anything is added. Deleted
  // elements count as well: while a removed card is still among the elements, its id stays taken.
  if (findElement(board, id) || findElement(board, label.id)) throw new Error(`webpage element already exists: ${id}`);
  board.canvas.document.elements.push(card, label);
  board.extensions.webpages.push({ id, elementId: id, labelElementId: label.id, ...target, ...(title && { title }) });
}

function removeWebpage(board: BoardDocument, { id }: BoardOperation): void {
  const webpage = board.extensions.webpages.find((each) => each.id === id);
  if (!webpage) throw new Error(`webpage not found: ${id}`);
  deleteCard(board, webpage);
}

/**
 * Adds a record only and draws no element. Both pages must exist, and they may be the same one.
 */
function connect(board: BoardDocument, operation: BoardOperation): void {
  const [source, target] = [findPage(board, operation.fromPageId), findPage(board, operation.toPageId)];
  if (!source || !target) throw new Error('connect references an unknown page');
  const label = firstText(operation.label);
  board.extensions.interactions.push({
    id: firstText(operation.id) || newId('interaction'),
    sourcePageId: source.id,
    targetPageId: target.id,
    trigger: firstText(operation.trigger, 'click'),
    ...(label && { label }),
  });
}

function updateElement(board: BoardDocument, operation: BoardOperation, byAgent: boolean): void {
  const element = requireElement(board, operation.id);
  const patch = fieldsOf(operation.patch);
  patchElement(element, patch);
  // The patch has been applied as it came. Only an agent's change to free-standing text is
  // measured afterwards; text with a container is left alone.
  if (!byAgent || element.type !== 'text' || element.containerId) return;

  const hasText = typeof patch.text === 'string';
  // A patch that, say, only changes the colour must not cause a new layout.
  if (!hasText && ![patch.fontSize, patch.width, patch.height].some((value) => typeof value === 'number')) return;
  // Both copies follow the new text, because the wrapping below starts from `originalText` and
  // would otherwise bring back the old words.
  if (hasText) Object.assign(element, { rawText: patch.text, originalText: patch.text });
  if (element.autoResize === false) {
    // The user has given it a width.
    Object.assign(element, wrapText(firstText(element.originalText, element.text), element.width, element));
  } else {
    Object.assign(element, measureAgentText(firstText(element.text), finiteOr(element.fontSize, DEFAULT_FONT_SIZE)));
  }
}

/**
 * Elements are only marked as deleted and stay in the list, so deleting one twice is no error.
 * Either half of a webpage card, the card or its label, takes the other half and the record with
 * it.
 */
function deleteElement(board: BoardDocument, { id }: BoardOperation): void {
  const element = requireElement(board, id);
  const webpage = board.extensions.webpages.find((each) => each.elementId === id || each.labelElementId === id);
  if (webpage) deleteCard(board, webpage);
  else element.isDeleted = true;
}

function setTitle(board: BoardDocument, operation: BoardOperation): void {
  const title = trimmedText(operation.title);
  if (!title) throw new Error('title cannot be empty');
  board.metadata.title = title;
}

/**
 * The record is removed by identity, so `webpage` must be the object from this board's own list,
 * not a copy. An element that is already missing is passed over.
 */
function deleteCard(board: BoardDocument, webpage: BoardWebpage): void {
  for (const id of [webpage.elementId, webpage.labelElementId]) {
    const element = findElement(board, id);
    if (element) element.isDeleted = true;
  }
  board.extensions.webpages = board.extensions.webpages.filter((each) => each !== webpage);
}

function findPage(board: BoardDocument, id: unknown): BoardPage | undefined {
  return board.extensions.pages.find((page) => page.id === id);
}

/**
 * Undefined means an unknown page or a frame that is not among the elements. Callers then use
 * fixed positions or skip the frame.
 */
function findFrame(board: BoardDocument, pageId: unknown): CanvasElement | undefined {
  const page = findPage(board, pageId);
  return page && findElement(board, page.frameElementId);
}

function requirePage(board: BoardDocument, id: unknown): BoardPage {
  const page = findPage(board, id);
  if (!page) throw new Error(`page not found: ${id}`);
  return page;
}

function requireElement(board: BoardDocument, id: unknown): CanvasElement {
  const element = findElement(board, id);
  if (!element) throw new Error(`element not found: ${id}`);
  return element;
}

/**
 * Other types are refused, not converted: a `pageId` of 7 throws.
 */
function requiredText(operation: BoardOperation, field: string): string {
  const value = operation[field];
  if (typeof value !== 'string') throw new Error(`${operation.type} requires ${field}`);
  return value;
}
