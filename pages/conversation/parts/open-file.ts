/*
 * Decides what a click on a file chip or an image tile does. The possible actions are tried in a
 * fixed order and the first that applies ends the call, with the host's preview window as the last
 * resort. Errors thrown by the preview call are logged here, because the components do not wait
 * for the result.
 */
import { DIRECTORY_MIME } from '@velmor/shared/attachment-marker';
import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { callHost } from '../../shell/host/page-bridge.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { isBoardFile } from '../model/file-addresses.ts';
import { revealFolder } from '../model/reveal-folder.ts';

export type FileClickHandler = (url: string, filename?: string, mime?: string) => void;

interface ShownFile {
  url: string;
  filename?: string;
  mime?: string;
  /** The name on the chip. */
  name: string;
}

/** The action for a click on a file chip. */
export async function openFile({ url, filename, mime, name }: ShownFile, onFileClick?: FileClickHandler) {
  // Tested before the caller's handler, so `onFileClick` is not called for a folder.
  if (mime === DIRECTORY_MIME) return revealFolder(localPathOfAddress(url) || url);
  // A handler replaces both the board tab and the preview.
  if (onFileClick) return onFileClick(url, filename, mime);
  if (isBoardFile({ url, filename, mime })) {
    return dispatchWindowEvent('browser:open-url-in-tab', { url, filename, mime, kind: 'board' });
  }
  try {
    const reply = await callHost('filePreview:open', { url, name, type: mime });
    // The host can report a failure in its reply without throwing, so a code other than 0 is
    // logged here and an exception below.
    if (reply.code !== 0) rendererLogger.warn('[FileChip] filePreview:open returned non-success:', reply);
  } catch (error) {
    rendererLogger.error('[FileChip] Failed to open preview window:', error);
  }
}

/** The action for a click on a tile of an image grid. */
export async function openImage({ url, filename, mime, name }: ShownFile, onFileClick?: FileClickHandler) {
  if (onFileClick) return onFileClick(url, filename, mime);
  try {
    await callHost('filePreview:open', { url, name, type: mime });
  } catch (error) {
    rendererLogger.error('[MessageImageGrid] Failed to open image preview:', error);
  }
}
