import type { BoardDocument, BoardWebpage, CanvasElement, CanvasFile } from '@velmor/shared/board-document';
import { filesToStore } from '@velmor/shared/board-pictures';
import { drawingSettings } from '@velmor/shared/board-settings';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';

/** The content of the canvas, current or wanted. */
export interface CanvasContent {
  elements: readonly CanvasElement[];
  appState: object;
  files: Readonly<Record<string, CanvasFile>>;
}

const transientAppStateKeys = new Set([
  'collaborators',
  'cursorButton',
  'draggingElement',
  'editingElement',
  'editingGroupId',
  'editingLinearElement',
  'isResizing',
  'isRotating',
  'lastPointerDownWith',
  'openMenu',
  'openPopup',
  'pendingImageElementId',
  'selectedElementIds',
  'selectedGroupIds',
  'selectionElement',
  'suggestedBindings',
]);

/** Differs exactly when the drawing does. Scrolling, zoom, selection and tool are no part of it. */
export function boardFingerprint(elements: CanvasContent['elements'], files: CanvasContent['files']): string {
  const parts = elements.map((element) => {
    const { id, version, versionNonce = '', isDeleted } = element;
    if (typeof version !== 'number') return JSON.stringify(element);
    return `${typeof id === 'string' ? id : ''}:${version}:${versionNonce}:${isDeleted === true ? 1 : 0}`;
  });
  return `${parts.join('|')}#${Object.keys(files).sort().join('|')}`;
}

/** The board as the canvas gets it. A board may come from anywhere, so it must run no script and fetch nothing. */
export function boardScene(board: BoardDocument): CanvasContent {
  const { elements, appState, files } = board.canvas.document;
  return {
    elements: elements.filter(isRecord).map(inertElement),
    appState: drawingSettings(appState),
    files: pick(files, (_id, file) => String(fieldsOf(file).dataURL).startsWith('data:')),
  };
}

/**
 * The grey placeholder of a picture that is being added. The canvas needs seconds for a large one, and never finishes it
 * once the board is closed.
 */
export function isUnfinishedPicture(element: CanvasElement): boolean {
  return element.type === 'image' && !element.fileId && !element.isDeleted;
}

/** The canvas runs the HTML of an "iframe" element. It draws an "embeddable" as a box with a link. */
export function inertElement<Element extends { type: string }>(element: Element): Element {
  return element.type === 'iframe' ? { ...element, type: 'embeddable' } : element;
}

/**
 * The scene of a newer revision, with only those settings that it has changed, so that the user's view and pen stay.
 */
export function sceneUpdate(shown: BoardDocument, newer: BoardDocument): CanvasContent {
  const scene = boardScene(newer);
  const before = shown.canvas.document.appState;
  const appState = pick(
    fieldsOf(scene.appState),
    (key, value) => JSON.stringify(value) !== JSON.stringify(before[key]),
  );
  return { ...scene, appState };
}

/**
 * The base with the canvas's content. A webpage card whose rectangle is gone loses its record and its label. `known` has
 * the records of earlier cards too, because a card can come back: by undo, or by a paste after it was cut.
 */
export function buildPendingBoard(
  base: BoardDocument,
  { elements, appState, files }: CanvasContent,
  known: readonly BoardWebpage[] = base.extensions.webpages,
): BoardDocument {
  const live = elements.filter(({ isDeleted }) => !isDeleted);
  const ids = new Set(live.map(({ id }) => id));
  const { webpages } = base.extensions;
  const kept = new Set(webpages.filter((card) => ids.has(card.elementId)));
  const orphans = new Set(webpages.filter((card) => !kept.has(card)).map((card) => card.labelElementId));
  const document = {
    ...base.canvas.document,
    elements: elements.map((element) => ({ ...element, ...(orphans.has(element.id) && { isDeleted: true }) })),
    appState: stripTransientAppState(appState),
    files: { ...filesToStore({ elements, files }) },
  };
  return {
    ...base,
    canvas: { ...base.canvas, document },
    extensions: {
      ...base.extensions,
      webpages: known.flatMap((card) => (kept.has(card) ? card : (movedCard(card, live) ?? []))),
    },
  };
}

/** The record for the rectangle that carries its id now. A pasted one is another element than the one that was cut. */
function movedCard(card: BoardWebpage, live: readonly CanvasElement[]): BoardWebpage | undefined {
  const element = live.find(
    ({ type, customData }) => type !== 'text' && fieldsOf(customData).velmorWebpageId === card.id,
  );
  if (!element) return undefined;
  const label = live.find(({ containerId }) => containerId === element.id);
  return { ...card, elementId: element.id, labelElementId: label?.id ?? card.labelElementId };
}

function stripTransientAppState(appState: object): Record<string, unknown> {
  return pick(fieldsOf(appState), (key, value) => !transientAppStateKeys.has(key) && typeof value !== 'function');
}

function pick<Value>(record: Record<string, Value>, keep: (key: string, value: Value) => boolean) {
  return Object.fromEntries(Object.entries(record).filter(([key, value]) => keep(key, value)));
}
