/*
 * Connects the "board:" messages of the dispatcher to the board service and the record of unsaved
 * editors. Handlers that reach the service run inside one wrapper, which turns a result or a
 * thrown error into the same reply shape, so the caller reads `code` to tell them apart. Recovery
 * snapshots have two possible homes, beside the board or in the spare folder, and writing and
 * finding derive the spare path in the same way.
 */
import { basename, join } from 'node:path';
import type { ActionResult } from '@velmor/shared/action-message';
import type { BoardErrorPayload } from '@velmor/shared/actions/board';
import { withoutKnownData } from '@velmor/shared/board-pictures';
import type { AwayFolderOf } from '../../agent-server/workspaces/away-folder.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { BoardServiceError } from './board-errors.ts';
import type { BoardService } from './board-service.ts';
import type { UnsavedBoards } from './unsaved-boards.ts';

export interface BoardActionNeeds {
  boards: BoardService;
  unsavedBoards: UnsavedBoards;
  awayFolderOf: AwayFolderOf;
  /** Holds the recovery copies of boards whose own folder is away or cannot be written. */
  spareFolder: string;
  log: Logger;
}

/** The actions that begin with "board:". */
export function registerBoardActions(
  actions: ActionDispatcher,
  { boards, unsavedBoards, awayFolderOf, spareFolder, log }: BoardActionNeeds,
): void {
  // Takes a function, not a promise, so that an error thrown before the first await is caught as
  // well. The returned promise resolves even when `run` fails.
  async function answer<Data>(run: () => Promise<Data>): Promise<ActionResult<Data | BoardErrorPayload>> {
    try {
      return boardSuccess(await run());
    } catch (error) {
      const failure = boardFailure(error);
      log.error('[BoardBridge]', failure.data);
      return failure;
    }
  }

  actions.on('board:create', (params) =>
    answer(async () => {
      // Checked before the service is called, so no board is created under a missing project
      // folder. The plain Error reaches the caller as INTERNAL_ERROR with this text.
      const away = await awayFolderOf(params.path);
      if (away) throw new Error(`项目文件夹不存在：${away}`);
      return boards.create(params);
    }),
  );
  actions.on('board:read', ({ path, knownFiles = [] }) =>
    answer(async () => {
      const board = await boards.read(path);
      const scene = board.canvas.document;
      scene.files = withoutKnownData(scene.files, knownFiles);
      return board;
    }),
  );
  actions.on('board:write', (params) => answer(() => boards.write(params)));
  actions.on('board:apply', (params) => answer(() => boards.apply(params)));
  actions.on('board:importImage', (params) => answer(() => boards.importImage(params)));
  actions.on('board:importExcalidraw', (params) =>
    answer(() => boards.importExcalidraw(params.inputPath, params.outputPath, params.title, params.actor)),
  );
  actions.on('board:export', (params) => answer(() => boards.export(params)));
  actions.on('board:createRecoveryCopy', (params) =>
    answer(async () => ({ path: await boards.createRecoveryCopy(params.path) })),
  );
  actions.on('board:writeRecoverySnapshot', ({ path, board, earlier }) =>
    answer(async () => {
      const keepBeside = (file: string) => boards.writeRecoverySnapshot(file, board, earlier);
      // Keeps the file name of the board, because `board:findRecoverySnapshot` builds the same
      // path to look there.
      const elsewhere = join(spareFolder, basename(path));
      // With the folder away, writing beside the board is not tried at all.
      if (await awayFolderOf(path)) return { path: await keepBeside(elsewhere) };
      // The folder may be read-only, or its disk full. When both places fail, the first failure is the one to report.
      const copy = keepBeside(path).catch((error) => keepBeside(elsewhere).catch(() => Promise.reject(error)));
      return { path: await copy };
    }),
  );
  actions.on('board:findRecoverySnapshot', ({ path }) =>
    answer(async () => ({ path: await boards.findRecoverySnapshot(path, [path, join(spareFolder, basename(path))]) })),
  );
  // Not wrapped in `answer`: an error thrown here goes to the dispatcher, and no `code` is added.
  actions.on('board:setUnsaved', ({ params }) => unsavedBoards.setUnsaved(params.editorId, params.unsaved));
}

function boardSuccess<Data>(data: Data): ActionResult<Data> {
  return { code: 0, data, msg: 'ok' };
}

/**
 * A BoardServiceError keeps its own payload; anything else thrown becomes INTERNAL_ERROR with its
 * message. Both kinds carry 409, so the payload is what tells them apart.
 */
function boardFailure(error: unknown): ActionResult<BoardErrorPayload> {
  const { payload } =
    error instanceof BoardServiceError ? error : new BoardServiceError('INTERNAL_ERROR', messageOf(error));
  return { code: 409, data: payload, msg: payload.message, noError: true };
}
