import type { BoardActor, BoardDocument } from '../board-document.ts';
import type { Request, Send } from './action.ts';

export type BoardErrorCode =
  | 'INVALID_VBOARD'
  | 'UNSUPPORTED_SCHEMA'
  | 'UNSUPPORTED_ENGINE'
  | 'BOARD_NOT_FOUND'
  | 'BOARD_EXISTS'
  | 'BOARD_BUSY'
  | 'REVISION_CONFLICT'
  | 'INVALID_OPERATION'
  | 'UNSUPPORTED_IMAGE'
  | 'IMAGE_TOO_LARGE'
  | 'INTERNAL_ERROR';

export interface BoardErrorPayload {
  type: 'vboard_error';
  code: BoardErrorCode;
  message: string;
  retryable: boolean;
  retryAfterMs?: number;
  /** Of a revision conflict: the stored revision and the caller's. */
  expected?: number;
  received?: number;
}

export interface BoardWriteResult {
  board: BoardDocument;
  /** `duplicate`: the operation id was stored before, and nothing was written now. */
  result: { path: string; boardId: string; revision: number; commitId: string; duplicate?: true };
  /** The file id of an imported image. */
  fileId?: string;
}

/** The fields depend on `type`; the host checks them. */
export interface BoardOperation {
  type: string;
  [field: string]: unknown;
}

/** What every change of a stored board names. A retry uses the same `operationId`. */
export interface BoardChange {
  path: string;
  operationId: string;
  baseRevision: number;
  actor?: BoardActor;
}

/** A failure answers code 409 with `noError`, and a `BoardErrorPayload` in place of the data. */
type BoardRequest<Params, Data> = Request<Params, Data | BoardErrorPayload>;

export interface BoardActions {
  'board:create': BoardRequest<
    {
      path: string;
      title: string;
      overwrite?: boolean;
      description?: string;
      actor?: BoardActor;
      context?: Record<string, unknown>;
    },
    BoardWriteResult
  >;
  /** The answer has no data of the `knownFiles`, which are ids of pictures. */
  'board:read': BoardRequest<{ path: string; knownFiles?: string[] }, BoardDocument>;
  /** A picture with an empty `dataURL` stays as it is stored. The answer has no data of it either. */
  'board:write': BoardRequest<BoardChange & { board: BoardDocument }, BoardWriteResult>;
  'board:apply': BoardRequest<BoardChange & { operations: BoardOperation[] }, BoardWriteResult>;
  'board:importImage': BoardRequest<
    BoardChange & { imagePath: string; x?: number; y?: number; source?: Record<string, unknown> },
    BoardWriteResult
  >;
  'board:importExcalidraw': BoardRequest<
    { inputPath: string; outputPath: string; title: string; actor?: BoardActor },
    BoardWriteResult
  >;
  /** The format "excalidraw" writes the scene; any other a summary. */
  'board:export': BoardRequest<{ path: string; outputPath: string; format?: string }, { outputPath: string }>;
  'board:createRecoveryCopy': BoardRequest<{ path: string }, { path: string }>;
  /** Replaces an earlier snapshot of the same board, if one is given. */
  'board:writeRecoverySnapshot': BoardRequest<
    { path: string; board: BoardDocument; earlier?: string },
    { path: string }
  >;
  /** Answers the newest snapshot with edits that the board lacks. */
  'board:findRecoverySnapshot': BoardRequest<{ path: string }, { path: string | null }>;
  /** Sent when an editor gets its first unsaved edit, and when all edits are saved. */
  'board:setUnsaved': Send<{ editorId: string; unsaved: boolean }>;
}

export interface BoardMessages {
  /** The program is about to end. Editors with unsaved edits save them, and report that by "board:setUnsaved". */
  'board:saveNow': undefined;
}
