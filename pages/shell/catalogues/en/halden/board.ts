/*
 * Supplies the English texts under `halden.board`, covering the board file, its export, its save
 * state and conflicts between local edits and changes made elsewhere.
 */
import type { Translated } from '../../translated.ts';
import type { board as zh } from '../../zh/halden/board.ts';

/**
 * `status` is a table, so its labels are read one level deeper: `halden.board.status.dirty` gives
 * "Unsaved". Asking for `halden.board.status` itself gives no label, only the default text or the
 * key. `webpageNotFound` and `recoveryCreated` both take a `path`, which is inserted unescaped;
 * that suits React, but code that builds HTML must escape it first.
 */
export const board: Translated<typeof zh> = {
  create: 'Board',
  defaultName: 'New Board',
  untitled: 'Untitled board',
  cannotOpen: 'Cannot open this board',
  damagedElements:
    'This board has damaged elements that cannot be shown. The next save removes them. To keep them, copy the file first.',
  libraryFull: 'The storage is full. Changes to the library are not saved',
  libraryHint: 'Select a shape on the canvas to add it here, for use on all boards.',
  invalid: 'This is not a valid Velmor board',
  busy: 'The board is being updated; retry shortly',
  conflict: 'The board revision changed; local edits were not overwritten',
  externalConflict: 'The Agent or another program updated this board while local edits were pending',
  invalidWebpageUrl: 'Enter a valid http or https URL',
  invalidWebpagePath: 'The HTML path is invalid or outside this workspace',
  webpageNotFound: 'HTML file not found: {{path}}',
  fileType: 'Board',
  exportExcalidraw: 'Export',
  exportPng: 'PNG image',
  exportSketchFile: 'Board file',
  pngFileType: 'PNG image',
  rename: 'Rename board file',
  fileNameRequired: 'File name is required',
  fileNameInvalid: 'File name contains invalid characters',
  fileNameExists: 'A file with this name already exists',
  preserveAndReload: 'Keep copy and load latest',
  recoveryCreated: 'Local edits were saved to recovery copy: {{path}}',
  status: {
    loading: 'Loading',
    saved: 'Saved',
    dirty: 'Unsaved',
    saving: 'Saving',
    conflict: 'Conflict',
    error: 'Save failed',
  },
};
