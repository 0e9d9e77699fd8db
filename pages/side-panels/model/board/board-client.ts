import type { ActionResult } from '@velmor/shared/action-message';
import type { BoardErrorPayload } from '@velmor/shared/actions/board';
import type { BoardDocument, CanvasScene } from '@velmor/shared/board-document';
import { withKnownData, withoutKnownData } from '@velmor/shared/board-pictures';
import { fieldsOf } from '@velmor/shared/is-record';
import { i18n } from '../../../shell/base/translation.ts';
import { fileOpsClient } from '../../../shell/host/file-ops-client.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';

/** Some file systems store times in steps of two seconds, so a second write may not change a recent time. */
const SETTLED_AFTER_MS = 3000;

/** A request that the host refused. `payload` is the answer's data: for a board action, a `BoardErrorPayload`. */
export class BoardRequestError extends Error {
  constructor(
    message: string,
    readonly payload: unknown,
  ) {
    super(message || 'Board request failed');
  }
}

/** The board actions that the editor uses. A failure is thrown, and shows no toast. */
export const boardClient = {
  /** @param shown An earlier revision, whose pictures the host need not send again. */
  async read(path: string, shown: BoardDocument | null = null): Promise<BoardDocument> {
    const files = shown?.canvas.document.files ?? {};
    const board = dataOf(await callHost('board:read', { path, knownFiles: Object.keys(files) }, SILENT));
    if (!isBoardDocument(board)) throw new Error(i18n.t('halden.board.invalid'));
    const extensions = { ...board.extensions, webpages: board.extensions.webpages ?? [] };
    return { ...withFiles(board, withKnownData(board.canvas.document.files, files)), extensions };
  },

  /** A text that changes with every change of the file. Null when the file has changed too recently to be sure. */
  async fileStamp(path: string): Promise<string | null> {
    const { size, modified } = dataOf(await fileOpsClient.info(path, SILENT));
    return Date.now() - Date.parse(modified) > SETTLED_AFTER_MS ? `${size}:${modified}` : null;
  },

  /** Stores the board as the revision after `base`, and answers what was stored. */
  async write(path: string, board: BoardDocument, base: BoardDocument): Promise<BoardDocument> {
    const { files } = board.canvas.document;
    const change = {
      path,
      baseRevision: base.revision,
      operationId: `user-save_${crypto.randomUUID()}`,
      actor: { type: 'user' as const },
      board: withFiles(board, withoutKnownData(files, Object.keys(base.canvas.document.files))),
    };
    const stored = dataOf(await callHost('board:write', change, SILENT)).board;
    return withFiles(stored, withKnownData(stored.canvas.document.files, files));
  },

  async exportScene(path: string, outputPath: string): Promise<void> {
    dataOf(await callHost('board:export', { path, outputPath, format: 'excalidraw' }, SILENT));
  },

  /** Answers the snapshot's path. An earlier snapshot is replaced. */
  async writeRecoverySnapshot(path: string, board: BoardDocument, earlier?: string): Promise<string> {
    return dataOf(await callHost('board:writeRecoverySnapshot', { path, board, earlier }, SILENT)).path;
  },

  /** The path of the newest snapshot with edits that the board lacks, or null. */
  async findRecoverySnapshot(path: string): Promise<string | null> {
    return dataOf(await callHost('board:findRecoverySnapshot', { path }, SILENT)).path;
  },
};

function withFiles(board: BoardDocument, files: CanvasScene['files']): BoardDocument {
  return { ...board, canvas: { ...board.canvas, document: { ...board.canvas.document, files } } };
}

/** The data of an answer, which may have none. */
export function optionalDataOf<Data>({ code, data, msg }: ActionResult<Data>, fallback = ''): Data | null {
  if (code !== 0) throw new BoardRequestError(msg || fallback, data);
  return data;
}

export function dataOf<Data>(result: ActionResult<Data | null>): Exclude<Data, BoardErrorPayload> {
  const data = optionalDataOf(result);
  if (data === null || data === undefined) throw new BoardRequestError(result.msg, data);
  // Only a failure has an error payload.
  return data as Exclude<Data, BoardErrorPayload>;
}

function isBoardDocument(value: unknown): boolean {
  const { type, schemaVersion, boardId, revision, metadata, canvas, extensions } = fieldsOf(value);
  const { engine, document } = fieldsOf(canvas);
  const scene = fieldsOf(document);
  const { pages, interactions, sources, prototypes, webpages = [] } = fieldsOf(extensions);
  return (
    type === 'velmor-board' &&
    schemaVersion === 1 &&
    typeof boardId === 'string' &&
    Number.isInteger(revision) &&
    Number(revision) > 0 &&
    typeof fieldsOf(metadata).title === 'string' &&
    engine === 'excalidraw' &&
    scene.type === 'excalidraw' &&
    Boolean(scene.appState && scene.files) &&
    [scene.elements, pages, interactions, sources, prototypes, webpages].every(Array.isArray)
  );
}
