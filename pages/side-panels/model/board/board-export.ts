/*
 * Exports a board to another format at a path that the user picks in a dialog. The scene export
 * passes only paths and a format to the host, while the picture export renders in the page and
 * sends the bytes as Base64. Both put the missing ending on the chosen name and check a name that
 * this has altered before they write.
 */
import { i18n } from '../../../shell/base/translation.ts';
import { fileOpsClient } from '../../../shell/host/file-ops-client.ts';
import { boardClient, optionalDataOf } from './board-client.ts';
import { boardFileNameOf, withoutBoardEnding } from './board-rename.ts';
import { boardScene, type CanvasContent } from './board-scene.ts';
import type { BoardSession } from './board-session.ts';

// Both exports save first, and end when that fails or the user cancels the dialog. Other failures are thrown.

const SCENE_ENDING = '.sketch.json';
/** A call takes only so many arguments. */
const BASE64_SLICE_BYTES = 32_768;

export async function exportSceneFile(session: BoardSession): Promise<void> {
  if (!(await session.saveAll())) return;
  const chosen = optionalDataOf(
    await fileOpsClient.saveDialog({
      title: i18n.t('halden.board.exportExcalidraw'),
      defaultPath: withoutBoardEnding(session.path) + SCENE_ENDING,
      filters: [{ name: i18n.t('halden.board.fileType'), extensions: ['json'] }],
    }),
  );
  if (!chosen) return;
  const isComplete = chosen.toLowerCase().endsWith(SCENE_ENDING);
  // "/a.excalidraw" and "/a.json" both become "/a.sketch.json". An ending that is not in the
  // pattern stays, so "/a.PNG" becomes "/a.PNG.sketch.json".
  const outputPath = isComplete ? chosen : chosen.replace(/\.(?:excalidraw|json)$/i, '') + SCENE_ENDING;
  await refuseUnasked(outputPath, chosen);
  await boardClient.exportScene(session.path, outputPath);
}

export async function exportBoardPng(
  session: BoardSession,
  renderPng: (scene: CanvasContent) => Promise<Blob>,
): Promise<void> {
  const board = await session.saveAll();
  if (!board) return;
  const chosen = optionalDataOf(
    await fileOpsClient.saveDialog({
      title: i18n.t('halden.board.exportPng'),
      defaultPath: `${withoutBoardEnding(session.path)}.png`,
      filters: [{ name: i18n.t('halden.board.pngFileType'), extensions: ['png'] }],
    }),
  );
  if (!chosen) return;
  const outputPath = /\.png$/i.test(chosen) ? chosen : `${chosen}.png`;
  await refuseUnasked(outputPath, chosen);
  // The picture shows the board that `saveAll` answered, not what the session may hold once the
  // dialog is closed.
  const bytes = new Uint8Array(await (await renderPng(boardScene(board))).arrayBuffer());
  optionalDataOf(await fileOpsClient.writeBuffer(outputPath, toBase64(bytes)));
}

/** The dialog has asked about the file that the user named, but not about one whose name has got another ending since. */
async function refuseUnasked(outputPath: string, chosen: string): Promise<void> {
  if (outputPath === chosen || !optionalDataOf(await fileOpsClient.exists(outputPath))) return;
  throw new Error(`${i18n.t('halden.board.fileNameExists')}: ${boardFileNameOf(outputPath)}`);
}

function toBase64(bytes: Uint8Array): string {
  let binary = '';
  for (let start = 0; start < bytes.length; start += BASE64_SLICE_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(start, start + BASE64_SLICE_BYTES));
  }
  // Encoded in one go, after the slices are joined: 32,768 is no multiple of 3, so slices encoded
  // one by one would leave padding in the middle.
  return btoa(binary);
}
