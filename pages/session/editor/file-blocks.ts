import { DIRECTORY_MIME } from '@velmor/shared/attachment-marker';
import { pathBaseName, toAppFileUrlOfPath } from '../../shell/base/local-paths.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { guessAttachmentMime } from '../model/prompt/attachment-mime.ts';
import type { FileBlock } from './chips.ts';

/** The bytes of a copy cross the page channel as one message, during which page and host do nothing else. */
export const MAX_COPY_MEGABYTES = 50;

/** "" for a file that exists only in memory, such as a screenshot on the clipboard. */
export async function localPathOf(file: File): Promise<string> {
  return (await window.hostBridge?.getFilePath(file)) ?? '';
}

export function blockOfPath(filePath: string, kind: 'file' | 'directory'): FileBlock {
  const name = pathBaseName(filePath);
  const mime = kind === 'directory' ? DIRECTORY_MIME : guessAttachmentMime(name);
  return { name, mime, filePath, url: toAppFileUrlOfPath(filePath) };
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
  if (dataset.mentionTemp !== '1' || !dataset.mentionFilePath) return;
  callHost('deletePastedFile', { filePath: dataset.mentionFilePath }, SILENT).catch(() => {});
}

async function store(file: File, sourcePath: string, workspacePath: string) {
  const params = { filename: file.name, workspacePath, sourcePath };
  let { code, data } = await callHost('writePastedFile', params);
  if (code === 0 && data && 'needsCopy' in data) {
    if (file.size > MAX_COPY_MEGABYTES * 1024 * 1024) return 'too-large';
    const buffer = new Uint8Array(await file.arrayBuffer());
    ({ code, data } = await callHost('writePastedFile', { ...params, buffer }));
  }
  return code === 0 && data && 'filePath' in data ? data : 'failed';
}
