export const BOARD_MIME = 'application/vnd.velmor.board+json';

/**
 * Begins the link of a card for an HTML file. The canvas shows its link button only on an element with a link. The editor
 * opens the card by its `customData`.
 */
export const HTML_CARD_LINK = 'https://board.velmor.invalid/webpage/';

/** The content of a ".vboard" file: the canvas's scene, what the canvas knows nothing of, and the commit record. */
export interface BoardDocument {
  type: 'velmor-board';
  schemaVersion: 1;
  boardId: string;
  /** 1 at creation; every stored change adds 1. */
  revision: number;
  metadata: BoardMetadata;
  canvas: { engine: 'excalidraw'; engineVersion: string; document: CanvasScene };
  extensions: BoardExtensions;
  commit: BoardCommit;
}

/** Other fields are stored unchanged. */
export interface BoardActor {
  type: 'user' | 'agent';
  [field: string]: unknown;
}

export interface BoardMetadata {
  title: string;
  description?: string;
  /** ISO 8601 */
  createdAt: string;
  updatedAt: string;
  createdBy: BoardActor;
  lastModifiedBy?: BoardActor;
  context?: Record<string, unknown>;
}

export interface CanvasScene {
  type: 'excalidraw';
  version: number;
  source: string;
  /** A deleted element stays in the list, with `isDeleted`. */
  elements: CanvasElement[];
  appState: Record<string, unknown>;
  files: Record<string, CanvasFile>;
}

/** The fields that we read. All others belong to the canvas and are carried through. */
export interface CanvasElement {
  id: string;
  type: string;
  x: number;
  y: number;
  width: number;
  height: number;
  isDeleted?: boolean;
  /** On a text that is the label of another element. */
  containerId?: string | null;
  boundElements?: readonly { id: string; type: string }[] | null;
  [field: string]: unknown;
}

export interface CanvasFile {
  mimeType: string;
  id: string;
  dataURL: string;
  created: number;
  lastRetrieved?: number;
}

export interface BoardExtensions {
  pages: BoardPage[];
  interactions: BoardInteraction[];
  sources: BoardSource[];
  prototypes: BoardPrototype[];
  /** May be missing in a stored file; readers supply an empty list. */
  webpages: BoardWebpage[];
}

export interface BoardPage {
  id: string;
  name: string;
  frameElementId: string;
  device?: string;
}

export interface BoardInteraction {
  id: string;
  sourcePageId: string;
  targetPageId: string;
  trigger: string;
  label?: string;
}

/** The origin of an embedded image. The importer may add more fields. */
export interface BoardSource {
  id: string;
  operationId: string;
  fileId: string;
  path: string;
  [field: string]: unknown;
}

export interface BoardPrototype {
  id: string;
  pageId: string;
  type: 'html';
  /** Relative to the workspace. */
  path: string;
  title?: string;
}

/** `path` is relative to the workspace. */
export type WebpageTarget = { type: 'url'; url: string } | { type: 'html'; path: string };

export type BoardWebpage = WebpageTarget & { id: string; elementId: string; labelElementId: string; title?: string };

export interface BoardCommit {
  id: string;
  /** Newest first. A change whose id is here has been stored already. */
  recentOperationIds: string[];
}
