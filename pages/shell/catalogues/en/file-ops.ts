/*
 * Supplies the English failure messages under `fileOps`, one for each kind of file operation. None
 * has a placeholder, so a path or a cause passed as a value would not appear; it has to be shown
 * beside the message.
 */
import type { Translated } from '../translated.ts';
import type { fileOps as zh } from '../zh/file-ops.ts';

export const fileOps: Translated<typeof zh> = {
  setWorkingDirFailed: 'Failed to set working directory',
  readFailed: 'Failed to read file',
  createFailed: 'Failed to create file',
  modifyFailed: 'Failed to modify file',
  deleteFailed: 'Failed to delete file',
  renameFailed: 'Failed to rename file',
  moveFailed: 'Failed to move file',
  copyFailed: 'Failed to copy file',
  listFailed: 'Failed to list directory',
  getInfoFailed: 'Failed to get file info',
  mkdirFailed: 'Failed to create directory',
  searchFailed: 'Failed to search files',
  uploadFailed: 'Failed to upload file',
  previewFailed: 'Failed to preview file',
};
