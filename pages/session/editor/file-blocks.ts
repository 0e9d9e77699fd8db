import { DIRECTORY_MIME, parseAttachmentMarkers } from '@velmor/shared/attachment-marker';
import { localPathOfAddress, pathBaseName, toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { guessAttachmentMime } from '../model/prompt/attachment-mime.ts';
import { AttachmentChips, type FileBlock } from './chips.ts';

/** For files that exist only in memory. */
export const MAX_COPY_MEGABYTES = 50;
/** The bytes cross the page channel in pieces, since page and host do nothing else during a message. */
const PIECE_BYTES = 256 * 1024;

/** "" for a file that exists only in memory, such as a screenshot on the clipboard. */
export async function localPathOf(file: File): Promise<string> {
  return (await window.hostBridge?.getFilePath(file)) ?? '';
}

export function blockOfPath(filePath: string, kind: 'file' | 'directory'): FileBlock {
  const name = pathBaseName(filePath);
  const mime = kind === 'directory' ? DIRECTORY_MIME : guessAttachmentMime(name);
  return { name, mime, filePath, url: toAppFileUrlOfPath(filePath) };
}

/** The text of an earlier prompt, with a chip in place of each attachment marker. */
export function withAttachmentChips(text: string): (string | Node)[] {
  return parseAttachmentMarkers(text).map((segment) => {
    if (segment.kind === 'text') return segment.text;
    const { path, filename, mime } = segment.info;
    const filePath = localPathOfAddress(path);
    return AttachmentChips({ name: filename, mime, filePath, url: toAppFileUrlOfPath(filePath) });
  });
}

/** Gives the file a path that the agent can read. A file without a lasting one is copied into the workspace. */
export async function blockOfFile(
  file: File,
  workspaceRoot: string | undefined,
): Promise<FileBlock | 'too-large' | 'failed'> {
  try {
    const sourcePath = await localPathOf(file);
    const stored = workspaceRoot ? await store(file, sourcePath, workspaceRoot) : { filePath: sourcePath };
    if (typeof stored === 'string') return stored;
    if (stored.filePath === '') return 'failed';
    const mime = guessAttachmentMime(file);
    const previewUrl = mime.startsWith('image/') ? URL.createObjectURL(file) : undefined;
    return { ...stored, name: file.name, mime, previewUrl, url: toAppFileUrlOfPath(stored.filePath) };
  } catch (error) {
    rendererLogger.warn('[MentionEditor] Could not attach a file:', error);
    return 'failed';
  }
}

/** Deletes the copy that the host wrote for a chip. A copy that stays behind does no harm. */
export function deleteTemporaryFile({ dataset }: HTMLElement): void {
  if (dataset.mentionTemp === '1' && dataset.mentionFilePath) deleteCopy(dataset.mentionFilePath);
}

async function store(file: File, sourcePath: string, workspacePath: string) {
  const params = { filename: file.name, workspacePath, sourcePath };
  const { code, data } = await callHost('writePastedFile', params);
  if (code !== 0 || !data) return 'failed';
  if ('filePath' in data) return data;
  if (file.size > MAX_COPY_MEGABYTES * 1024 * 1024) return 'too-large';
  return (await storeBytes(file, workspacePath)) ?? 'failed';
}

/** Stores bytes that have no path as a file of the workspace. */
export async function storeBytes(file: File, workspacePath: string) {
  const params = { filename: file.name, workspacePath };
  let stored: { filePath: string; isTemp: boolean } | undefined;
  for (let start = 0; start < file.size || !stored; start += PIECE_BYTES) {
    const buffer = new Uint8Array(await file.slice(start, start + PIECE_BYTES).arrayBuffer());
    const { code, data } = await callHost('writePastedFile', { ...params, buffer, appendTo: stored?.filePath });
    if (code !== 0 || !data || !('filePath' in data)) {
      if (stored) deleteCopy(stored.filePath);
      return null;
    }
    stored = data;
  }
  return stored;
}

function deleteCopy(filePath: string): void {
  callHost('deletePastedFile', { filePath }, SILENT).catch(() => {});
}
