/*
 * Builds, checks, copies and serializes the board document. Unknown input passes through the
 * assertions first and is copied only afterwards, since the copy relies on the canvas being there.
 * A commit never alters the board it is given: it returns a copy with a new revision, commit id
 * and authorship. Copies share their picture records with the source, so code that works on a copy
 * must replace such a record, not edit it.
 */
import { randomUUID } from 'node:crypto';
import type { BoardActor, BoardDocument, BoardMetadata, CanvasElement } from '@velmor/shared/board-document';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { VboardFormatError } from './board-errors.ts';

/**
 * Written into new boards only. Validation accepts any string as the engine version.
 */
const ENGINE_VERSION = '0.18.1';
const UNTITLED = '未命名画板';
/** How many commits back a retried operation is still recognised. */
const RECENT_OPERATIONS = 50;
const SEED_LIMIT = 2_147_483_647;

/** A deep copy of a valid board. The content of elements, app state, files and extension entries is not checked. */
export function validateBoard(value: unknown): BoardDocument {
  assertBoard(value);
  const board = copyOf(value);
  // Validation lets a board without `webpages` pass, so the list is filled in here and later code
  // can count on an array. The caller's object stays as it was.
  board.extensions.webpages ??= [];
  return board;
}

/**
 * Throws VboardFormatError instead of returning text for a board that does not pass validation.
 */
export function serializeBoard(board: unknown): string {
  return toFileText(validateBoard(board));
}

export function toFileText(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

interface NewBoard {
  title: string;
  description?: string;
  createdBy?: BoardActor;
  context?: Record<string, unknown>;
}

export function createEmptyBoard({
  title,
  description,
  createdBy = { type: 'user' },
  context,
}: NewBoard): BoardDocument {
  // Taken once, so that `createdAt` and `updatedAt` are equal on a new board. A title of only
  // spaces is trimmed to nothing and replaced by the default, because validation refuses an empty
  // title.
  const now = new Date().toISOString();
  return {
    type: 'velmor-board',
    schemaVersion: 1,
    boardId: newId('board'),
    revision: 1,
    metadata: {
      title: title.trim() || UNTITLED,
      ...(description && { description }),
      createdAt: now,
      updatedAt: now,
      createdBy,
      lastModifiedBy: createdBy,
      ...(context && { context }),
    },
    canvas: {
      engine: 'excalidraw',
      engineVersion: ENGINE_VERSION,
      document: {
        type: 'excalidraw',
        version: 2,
        source: 'velmor',
        elements: [],
        appState: { viewBackgroundColor: '#ffffff' },
        files: {},
      },
    },
    extensions: { pages: [], interactions: [], sources: [], prototypes: [], webpages: [] },
    commit: { id: newId('commit'), recentOperationIds: [] },
  };
}

/**
 * Fills in only general fields. What a type needs beyond them, such as the text of a text element,
 * is for the caller to add, as is any size other than 1 by 1.
 */
export function createBoardElement(id: string, type: string, x: number, y: number): CanvasElement {
  const now = Date.now();
  // Keeps the seed between 0 and 2147483646: a clock of 1700000000000 gives 1340435223. Elements
  // made in the same millisecond get the same seed.
  const seed = now % SEED_LIMIT;
  return {
    id,
    type,
    x,
    y,
    width: 1,
    height: 1,
    angle: 0,
    strokeColor: '#1e1e1e',
    backgroundColor: 'transparent',
    fillStyle: 'solid',
    strokeWidth: 1,
    strokeStyle: 'solid',
    roughness: 1,
    opacity: 100,
    seed,
    version: 1,
    versionNonce: seed,
    isDeleted: false,
    groupIds: [],
    frameId: null,
    roundness: null,
    boundElements: null,
    updated: now,
  };
}

interface StoredMetadata extends BoardMetadata {
  /** Only while the last change is the agent's. Otherwise `updatedAt` tells it. */
  userUpdatedAt?: string;
}

/** When the user last changed the board. Undefined when only the agent is known to have done so. */
export function lastUserChange(board: BoardDocument): string | undefined {
  const metadata: StoredMetadata = board.metadata;
  // A board with no recorded modifier counts as changed by the user.
  return metadata.lastModifiedBy?.type === 'agent' ? metadata.userUpdatedAt : metadata.updatedAt;
}

/** A deep copy of the board as its next revision. */
export function commitBoard(
  board: BoardDocument,
  actor: BoardActor | undefined,
  revision: number,
  commitId: string,
  operationId?: string,
): BoardDocument {
  const next = copyOf(board);
  // Drops the id if it is already listed, so a repeated operation moves to the front and does not
  // take two places: [a, b, c] with b becomes [b, a, c]. Once the list is full, a new id pushes
  // out the oldest.
  const earlier = next.commit.recentOperationIds.filter((id) => id !== operationId);
  const metadata: StoredMetadata = next.metadata;
  // Stored as given. The caller has to pass the number that follows the current one.
  next.revision = revision;
  // Carries the user's time across a run of agent commits: after a user change at 10:00 and agent
  // commits at 10:05 and 10:10, it still says 10:00. A user commit clears it, as `updatedAt` then
  // holds that time.
  metadata.userUpdatedAt = actor?.type === 'agent' ? lastUserChange(board) : undefined;
  metadata.updatedAt = new Date().toISOString();
  metadata.lastModifiedBy = actor;
  next.commit = {
    id: commitId,
    recentOperationIds: (operationId ? [operationId, ...earlier] : earlier).slice(0, RECENT_OPERATIONS),
  };
  return next;
}

/** A deep copy that shares the records of the pictures. Nothing changes these, and copying many would take long. */
function copyOf(board: BoardDocument): BoardDocument {
  const { document } = board.canvas;
  // The files are swapped for an empty object before cloning, so structuredClone never walks the
  // picture data.
  const copy = structuredClone({ ...board, canvas: { ...board.canvas, document: { ...document, files: {} } } });
  // The map itself is new, so adding or removing a picture in the copy leaves the source alone.
  copy.canvas.document.files = { ...document.files };
  return copy;
}

export function newId(prefix: string): string {
  return `${prefix}_${randomUUID()}`;
}

function assertBoard(value: unknown): asserts value is BoardDocument {
  const { type, schemaVersion, boardId, revision, metadata, canvas, extensions, commit } = fieldsOf(value);
  demand(type === 'velmor-board', 'file type must be velmor-board');
  // Tested before the remaining fields, so a board with another schema is reported as unsupported
  // and not as malformed.
  if (schemaVersion !== 1) {
    throw new VboardFormatError('UNSUPPORTED_SCHEMA', `unsupported vboard schema: ${String(schemaVersion)}`);
  }
  // `Number.isInteger` already refuses strings such as "3"; the `Number()` call converts nothing
  // and only satisfies the type checker.
  demand(
    isFilled(boardId) && Number.isInteger(revision) && Number(revision) >= 1,
    'boardId and positive integer revision are required',
  );
  demand(isFilled(fieldsOf(metadata).title), 'metadata.title is required');

  const { engine, engineVersion, document } = fieldsOf(canvas);
  demand(typeof engine === 'string' && typeof engineVersion === 'string', 'canvas engine metadata is required');
  if (engine !== 'excalidraw') throw new VboardFormatError('UNSUPPORTED_ENGINE', `unsupported board engine: ${engine}`);
  const scene = fieldsOf(document);
  demand(
    scene.type === 'excalidraw' && typeof scene.version === 'number',
    'canvas.document is not a valid Excalidraw document',
  );
  demand(
    Array.isArray(scene.elements) && isRecord(scene.appState) && isRecord(scene.files),
    'canvas.document must contain elements, appState and files',
  );

  // The default covers a missing `webpages` only; null is still refused.
  const { pages, interactions, sources, prototypes, webpages = [] } = fieldsOf(extensions);
  demand(
    [pages, interactions, sources, prototypes, webpages].every(Array.isArray),
    'extensions.pages/interactions/sources/prototypes are required arrays',
  );
  const { id, recentOperationIds } = fieldsOf(commit);
  demand(typeof id === 'string' && Array.isArray(recentOperationIds), 'commit metadata is invalid');
}

function demand(condition: boolean, message: string): void {
  if (!condition) throw new VboardFormatError('INVALID_VBOARD', message);
}

/**
 * A string of spaces counts as filled.
 */
function isFilled(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}
