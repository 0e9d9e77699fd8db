/*
 * Gives the page one typed function for each file action of the host. The functions keep no state:
 * each names its action, packs its arguments into the params object that the action declares, and
 * returns the promise of callHost. Toasts, error texts and the answer for an unregistered action
 * therefore come from callHost alone.
 */
import type { FileOpsActions } from '@velmor/shared/actions/file-ops';
import { type CallOptions, callHost } from './page-bridge.ts';

/**
 * Takes the type of the options from the shared declaration, so that the page and the host cannot
 * drift apart.
 */
type ParamsFor<Name extends keyof FileOpsActions> = FileOpsActions[Name]['params'];

/** The files of this machine, through the host. A failure is an answer with its code, never an exception. */
export const fileOpsClient = {
  read: (filePath: string) => callHost('fileOps:read', { filePath }),
  readBuffer: (filePath: string) => callHost('fileOps:readBuffer', { filePath }),
  preview: (filePath: string, maxLength?: number) => callHost('fileOps:preview', { filePath, maxLength }),
  // These options steer callHost and do not reach the host. With SILENT, a refusal shows no toast,
  // which suits callers such as fileVersion that expect a file to be missing.
  info: (filePath: string, options?: CallOptions) => callHost('fileOps:info', { filePath }, options),
  infoBatch: (filePaths: string[], options?: CallOptions) => callHost('fileOps:infoBatch', { filePaths }, options),
  exists: (filePath: string) => callHost('fileOps:exists', { filePath }),
  list: (dirPath: string) => callHost('fileOps:list', { dirPath }),
  // Here the options are part of the params and travel to the host.
  search: (dirPath: string, pattern: string, options?: ParamsFor<'fileOps:search'>['options']) =>
    callHost('fileOps:search', { dirPath, pattern, options }),

  // The content is passed on as it is, so the caller has to encode it first.
  writeBuffer: (filePath: string, contentBase64: string) =>
    callHost('fileOps:writeBuffer', { filePath, contentBase64 }),
  create: (filePath: string, content: string) => callHost('fileOps:create', { filePath, content }),
  modify: (filePath: string, content: string) => callHost('fileOps:modify', { filePath, content }),
  overwrite: (filePath: string, content: string) => callHost('fileOps:overwrite', { filePath, content }),
  delete: (filePath: string) => callHost('fileOps:delete', { filePath }),
  rename: (filePath: string, newName: string) => callHost('fileOps:rename', { filePath, newName }),
  move: (filePath: string, targetPath: string) => callHost('fileOps:move', { filePath, targetPath }),
  copy: (filePath: string, targetPath: string) => callHost('fileOps:copy', { filePath, targetPath }),
  mkdir: (dirPath: string) => callHost('fileOps:mkdir', { dirPath }),

  setWorkingDir: (dirPath: string) => callHost('fileOps:setWorkingDir', { dirPath }),
  getWorkingDir: () => callHost('fileOps:getWorkingDir'),
  getHistory: () => callHost('fileOps:getHistory'),
  clearHistory: () => callHost('fileOps:clearHistory'),

  // For the dialogs, the options are the whole params object, and a call without them sends an
  // empty one.
  selectFile: (options: ParamsFor<'fileOps:selectFile'> = {}) => callHost('fileOps:selectFile', options),
  selectDirectory: (options: ParamsFor<'fileOps:selectDirectory'> = {}) => callHost('fileOps:selectDirectory', options),
  saveDialog: (options: ParamsFor<'fileOps:saveDialog'> = {}) => callHost('fileOps:saveDialog', options),
};
