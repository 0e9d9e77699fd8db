import type { FileDialogFilter } from '@velmor/shared/actions/file-ops';
import { i18n } from '../../../shell/base/translation.ts';
import { fileOpsClient } from '../../../shell/host/file-ops-client.ts';
import { boardClient, optionalDataOf } from './board-client.ts';
import { withoutBoardEnding } from './board-rename.ts';
import { boardScene, type CanvasContent } from './board-scene.ts';
import type { BoardSession } from './board-session.ts';

// Both exports save first, and end when that fails or the user cancels the dialog. Other failures are thrown.

const SCENE_ENDING = '.sketch.json';
/** A call takes only so many arguments. */
const BASE64_SLICE_BYTES = 32_768;

export async function exportSceneFile(session: BoardSession): Promise<void> {
  if (!(await session.saveAll())) return;
  const outputPath = await chooseTarget(
    {
      title: i18n.t('halden.board.exportExcalidraw'),
      defaultPath: withoutBoardEnding(session.path) + SCENE_ENDING,
      filters: [{ name: i18n.t('halden.board.fileType'), extensions: ['json'] }],
    },
    (chosen) =>
      chosen.toLowerCase().endsWith(SCENE_ENDING)
        ? chosen
        : chosen.replace(/\.(?:excalidraw|json)$/i, '') + SCENE_ENDING,
  );
  if (outputPath) await boardClient.exportScene(session.path, outputPath);
}

export async function exportBoardPng(
  session: BoardSession,
  renderPng: (scene: CanvasContent) => Promise<Blob>,
): Promise<void> {
  const board = await session.saveAll();
  if (!board) return;
  const outputPath = await chooseTarget(
    {
      title: i18n.t('halden.board.exportPng'),
      defaultPath: `${withoutBoardEnding(session.path)}.png`,
      filters: [{ name: i18n.t('halden.board.pngFileType'), extensions: ['png'] }],
    },
    (chosen) => (/\.png$/i.test(chosen) ? chosen : `${chosen}.png`),
  );
  if (!outputPath) return;
  const bytes = new Uint8Array(await (await renderPng(boardScene(board))).arrayBuffer());
  optionalDataOf(await fileOpsClient.writeBuffer(outputPath, toBase64(bytes)));
}

/**
 * The dialog asks before a file is replaced, but only for the name as it was typed. When another file has the completed
 * name, the dialog opens again with that. Null when the user cancels.
 */
async function chooseTarget(
  options: { title: string; defaultPath: string; filters: FileDialogFilter[] },
  complete: (chosen: string) => string,
): Promise<string | null> {
  const chosen = optionalDataOf(await fileOpsClient.saveDialog(options));
  if (!chosen) return null;
  const target = complete(chosen);
  if (target === chosen || !optionalDataOf(await fileOpsClient.exists(target))) return target;
  return chooseTarget({ ...options, defaultPath: target }, complete);
}

function toBase64(bytes: Uint8Array): string {
  let binary = '';
  for (let start = 0; start < bytes.length; start += BASE64_SLICE_BYTES) {
    binary += String.fromCharCode(...bytes.subarray(start, start + BASE64_SLICE_BYTES));
  }
  return btoa(binary);
}
