import { statSync } from 'node:fs';
import { copyFile, readdir, readFile, realpath } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { BoardActions, BoardChange, BoardWriteResult } from '@velmor/shared/actions/board';
import type { BoardActor, BoardDocument, CanvasScene } from '@velmor/shared/board-document';
import { filesWithoutData, usedFiles, withKnownData, withoutKnownData } from '@velmor/shared/board-pictures';
import { drawingSettings } from '@velmor/shared/board-settings';
import { isRecord } from '@velmor/shared/is-record';
import { makeFolder } from '@velmor/shared/make-folder';
import { messageOf } from '../../core/base/error-message.ts';
import { requireRegularFile } from '../../core/local-files/regular-file.ts';
import {
  commitBoard,
  createEmptyBoard,
  lastUserChange,
  newId,
  serializeBoard,
  toFileText,
  validateBoard,
} from './board-document.ts';
import { BoardServiceError, boardFull } from './board-errors.ts';
import {
  assertBoardPath,
  isRecoveryPathOf,
  MAX_BOARD_BYTES,
  readBoardFile,
  recoveryPathOf,
  writeFileAtomic,
} from './board-file.ts';
import { embedImage, readImage } from './board-images.ts';
import { withBoardLock } from './board-lock.ts';
import { applyOperation } from './board-operations.ts';

type ParamsFor<Name extends keyof BoardActions> = BoardActions[Name]['params'];

export const MAX_OPERATIONS = 200;
const MAX_OPERATION_ID_LENGTH = 200;
/** A save that is running when a snapshot is written may end later, without the snapshot's edits. */
const LONGEST_SAVE_MS = 60_000;

/**
 * Reads and changes board files. It keeps no state and needs none of the host's services, so the agent's tool server
 * runs it in a process of its own; the lock file keeps the two apart.
 */
export class BoardService {
  async create({ path, overwrite, actor, ...described }: ParamsFor<'board:create'>): Promise<BoardWriteResult> {
    const board = createEmptyBoard({ ...described, createdBy: actor });
    if (overwrite !== true) return this.createFromDocument(path, board);
    await prepareFolder(path);
    return withBoardLock(path, () => store(path, board));
  }

  async createFromDocument(path: string, board: BoardDocument): Promise<BoardWriteResult> {
    await prepareFolder(path);
    return withBoardLock(path, () => {
      const exists = statSync(path, { throwIfNoEntry: false });
      if (exists) throw new BoardServiceError('BOARD_EXISTS', `board already exists: ${path}`);
      return store(path, board);
    });
  }

  async read(path: string): Promise<BoardDocument> {
    try {
      return await readBoardFile(path);
    } catch (error) {
      if (!(error instanceof BoardServiceError && error.payload.code === 'INVALID_VBOARD')) throw error;
      // A writer that may not replace the file may have written only a part of it yet.
      return withBoardLock(path, () => readBoardFile(path)).catch(() => Promise.reject(error));
    }
  }

  /** Replaces the whole document. */
  async write(change: ParamsFor<'board:write'>): Promise<BoardWriteResult> {
    assertOperationId(change.operationId);
    let keptFiles: string[] = [];
    const written = await commitChange(change, (stored) => {
      const board = validateBoard(change.board);
      if (board.boardId !== stored.boardId) {
        throw new BoardServiceError('INVALID_VBOARD', 'boardId cannot change during save');
      }
      const [scene, { files }] = [board.canvas.document, stored.canvas.document];
      keptFiles = filesWithoutData(scene.files);
      scene.files = withKnownData(scene.files, files);
      if (board.commit.id === stored.commit.id && keptFiles.every((id) => id in files)) return board;
      // Another git branch may have another drawing with the same revision number.
      const message = `revision ${stored.revision} is not the one that the save builds on`;
      throw new BoardServiceError('REVISION_CONFLICT', message, { retryable: true });
    });
    const scene = written.board.canvas.document;
    scene.files = withoutKnownData(scene.files, keptFiles);
    return written;
  }

  /** Stores all of the operations or none. */
  async apply(change: ParamsFor<'board:apply'>): Promise<BoardWriteResult> {
    const { operationId, operations, actor } = change;
    assertOperationId(operationId);
    if (!Array.isArray(operations) || operations.length < 1 || operations.length > MAX_OPERATIONS) {
      throw new BoardServiceError('INVALID_OPERATION', `operations must contain 1 to ${MAX_OPERATIONS} items`);
    }
    return commitChange(change, (board) => {
      try {
        for (const operation of operations) applyOperation(board, operation, actor);
      } catch (error) {
        throw new BoardServiceError('INVALID_OPERATION', messageOf(error));
      }
      return board;
    });
  }

  async importImage(change: ParamsFor<'board:importImage'>): Promise<BoardWriteResult> {
    const { operationId, path, imagePath } = change;
    assertOperationId(operationId);
    assertBoardPath(path);
    const image = await readImage(imagePath);
    const fileId = newId('file');
    const written = await commitChange(change, (board) => {
      embedImage(board, fileId, image, change);
      return board;
    });
    if (!written.result.duplicate) return { ...written, fileId };

    const first = written.board.extensions.sources.find((source) => source.operationId === operationId);
    if (first?.fileId) return { ...written, fileId: first.fileId };
    throw new BoardServiceError('INVALID_VBOARD', `image result is missing for operation ${operationId}`);
  }

  async importExcalidraw(
    inputPath: string,
    outputPath: string,
    title: string,
    actor?: BoardActor,
  ): Promise<BoardWriteResult> {
    await requireRegularFile(inputPath, MAX_BOARD_BYTES);
    const document: unknown = JSON.parse(await readFile(inputPath, 'utf8'));
    const empty = createEmptyBoard({ title, createdBy: actor });
    return this.createFromDocument(outputPath, validateBoard({ ...empty, canvas: { ...empty.canvas, document } }));
  }

  async export({ path, outputPath, format }: ParamsFor<'board:export'>): Promise<{ outputPath: string }> {
    const board = await this.read(path);
    await writeFileAtomic(outputPath, toFileText(format === 'excalidraw' ? visibleScene(board) : summaryOf(board)));
    return { outputPath };
  }

  /** Copies the file unchanged, valid or not, and returns the copy's path. */
  async createRecoveryCopy(path: string): Promise<string> {
    const copy = recoveryPathOf(path);
    await requireRegularFile(path);
    await copyFile(path, copy);
    return copy;
  }

  /** Keeps a document that could not be stored beside its board, and answers the snapshot's path. */
  async writeRecoverySnapshot(path: string, board: BoardDocument, earlier = ''): Promise<string> {
    const snapshot = isRecoveryPathOf(path, earlier) ? earlier : recoveryPathOf(path);
    await writeFileAtomic(snapshot, serializeBoard(board));
    return snapshot;
  }

  /**
   * The newest snapshot with edits that the board lacks, or null. Snapshots older than the user's last change are left
   * out, because the user has gone on without them. `places` are the paths for which snapshots were written.
   */
  async findRecoverySnapshot(path: string, places = [path]): Promise<string | null> {
    let board: BoardDocument | undefined;
    for (const place of places) {
      const names = await readdir(dirname(place)).catch(() => []);
      const snapshots = names.map((name) => join(dirname(place), name)).filter((each) => isRecoveryPathOf(place, each));
      for (const snapshot of snapshots.sort().reverse()) {
        board ??= await this.read(path);
        const earliest = new Date((Date.parse(lastUserChange(board) ?? '') || 0) - LONGEST_SAVE_MS);
        if (snapshot < recoveryPathOf(place, earliest)) break;
        const copy = await readBoardFile(snapshot).catch(() => null);
        // Another project's board may have the same name.
        if (copy?.boardId === board.boardId && hasNewerElements(copy, board)) return snapshot;
      }
    }
    return null;
  }
}

function hasNewerElements(copy: BoardDocument, board: BoardDocument): boolean {
  const versions = new Map(board.canvas.document.elements.map(({ id, version }) => [id, Number(version)]));
  return copy.canvas.document.elements.some(
    ({ id, version, isDeleted }) => Number(version) > (versions.get(id) ?? (isDeleted ? Number.POSITIVE_INFINITY : 0)),
  );
}

async function prepareFolder(path: string): Promise<void> {
  assertBoardPath(path);
  makeFolder(dirname(path));
}

/** Under the lock: makes the next revision from the stored board, which `edit` may change in place, and stores it. */
async function commitChange(
  { path, operationId, baseRevision, actor }: BoardChange,
  edit: (stored: BoardDocument) => BoardDocument,
): Promise<BoardWriteResult> {
  assertBoardPath(path);
  // Replacing a link would leave the original without the change. A missing board is reported below.
  const file = await realpath(path).catch(() => path);
  return withBoardLock(file, async () => {
    const stored = await readBoardFile(path);
    // Before the revision check: the retry of a change whose reply was lost has a stale base revision.
    const duplicate = duplicateResult(path, stored, operationId);
    if (duplicate) return duplicate;
    assertBaseRevision(stored, baseRevision);
    const board = commitBoard(edit(stored), actor, baseRevision + 1, newId('commit'), operationId);
    return store(path, board, file);
  });
}

async function store(path: string, board: BoardDocument, file = path): Promise<BoardWriteResult> {
  let text = serializeBoard(board);
  if (isTooLong(text)) {
    board.canvas.document.files = usedFiles(board.canvas.document);
    text = serializeBoard(board);
  }
  // Nobody could open it again.
  if (isTooLong(text)) throw boardFull();
  await writeFileAtomic(file, text);
  return { board, result: resultOf(path, board) };
}

function isTooLong(text: string): boolean {
  return Buffer.byteLength(text) > MAX_BOARD_BYTES;
}

function resultOf(path: string, { boardId, revision, commit }: BoardDocument): BoardWriteResult['result'] {
  return { path, boardId, revision, commitId: commit.id };
}

function duplicateResult(path: string, stored: BoardDocument, operationId: string): BoardWriteResult | undefined {
  if (!stored.commit.recentOperationIds.includes(operationId)) return undefined;
  return { board: stored, result: { ...resultOf(path, stored), duplicate: true } };
}

function assertOperationId(operationId: unknown): void {
  if (typeof operationId === 'string' && operationId !== '' && operationId.length <= MAX_OPERATION_ID_LENGTH) return;
  throw new BoardServiceError('INVALID_OPERATION', 'a stable operationId is required');
}

function assertBaseRevision({ revision }: BoardDocument, baseRevision: number): void {
  if (revision === baseRevision) return;
  throw new BoardServiceError('REVISION_CONFLICT', `board revision is ${revision}, received ${baseRevision}`, {
    retryable: true,
    expected: revision,
    received: baseRevision,
  });
}

/** An export is passed on, so it holds nothing that the user has deleted. */
function visibleScene({ canvas: { document } }: BoardDocument): CanvasScene {
  const elements = document.elements.filter((element) => isRecord(element) && !element.isDeleted);
  const files = usedFiles({ elements, files: document.files });
  return { ...document, elements, appState: drawingSettings(document.appState), files };
}

function summaryOf({ boardId, revision, metadata, canvas, extensions }: BoardDocument) {
  const { pages, interactions, sources, prototypes, webpages } = extensions;
  return {
    boardId,
    revision,
    title: metadata.title,
    engine: canvas.engine,
    elementCount: canvas.document.elements.length,
    pages,
    interactions,
    sources,
    prototypes,
    webpages,
  };
}
