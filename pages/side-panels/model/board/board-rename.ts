import { workspaceRelativePath } from '../../../session/model/artifacts/artifact-paths.ts';
import { artifactStore } from '../../../session/model/artifacts/artifact-store.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { fileOpsClient } from '../../../shell/host/file-ops-client.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { dataOf, optionalDataOf } from './board-client.ts';
import { moveMemory } from './board-memory.ts';
import type { BoardSession } from './board-session.ts';

/** What one of the three systems refuses in a file name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: control characters are what it looks for.
const INVALID_NAME = /[\u0000-\u001f<>:"/\\|?*]|[. ]$|^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i;

const MAX_NAME_BYTES = 255;

export function boardFileNameOf(path: string): string {
  return path.split(/[\\/]/).at(-1) || 'board.vboard';
}

export function withoutBoardEnding(name: string): string {
  return name.replace(/\.vboard$/i, '');
}

/**
 * Saves the board and renames its file. Answers the path that it has afterwards, or null when the save failed, which
 * the session reports itself. A name that cannot be used is thrown, with the message for the user.
 */
export async function renameBoard(session: BoardSession, typed: string): Promise<string | null> {
  const stem = withoutBoardEnding(typed.trim());
  if (stem.trim() === '') throw new Error(i18n.t('halden.board.fileNameRequired'));
  if (INVALID_NAME.test(stem.trim())) throw new Error(i18n.t('halden.board.fileNameInvalid'));
  const filePath = session.path;
  const newName = `${stem}.vboard`;
  if (newName.toLocaleLowerCase() === boardFileNameOf(filePath).toLocaleLowerCase()) return filePath;
  if (new TextEncoder().encode(newName).length > MAX_NAME_BYTES)
    throw new Error(i18n.t('halden.board.fileNameTooLong'));

  if (!(await session.saveAll())) return null;
  const target = filePath.replace(/[^\\/]*$/, '') + newName;
  if (optionalDataOf(await fileOpsClient.exists(target), 'Failed to inspect target file')) {
    throw new Error(i18n.t('halden.board.fileNameExists'));
  }
  session.path = dataOf(await callHost('fileOps:rename', { filePath, newName }, SILENT)).newPath;
  if (session.baseBoard) moveMemory(filePath, session.path, session.baseBoard.boardId);
  return session.path;
}

/** Has the board's card and its entry in the list of artifacts open it under its new name. */
export function moveBoardArtifact(sessionId: string, root: string, oldPath: string, newPath: string): void {
  artifactStore.rename(sessionId, workspaceRelativePath(oldPath, root), workspaceRelativePath(newPath, root));
}
