/* The page's side of a save. */
import { endInlineEditing, page } from './edit-marks.ts';
import { fileContent } from './edited-document.ts';
import type { FileContent } from './file-encoding.ts';

export { readFile } from './edited-document.ts';

interface DocumentState {
  /** When the document began to load. */
  loadedAt: number;
  /** The hash of the file that the document was last saved to. */
  savedHash?: string;
  /** The hash of the file that the page has read for editing. */
  readHash?: string;
}

/** Waits until the document is parsed to its end. */
export async function describeDocument(): Promise<DocumentState> {
  if (document.readyState === 'loading') {
    await new Promise((resolve) => document.addEventListener('readystatechange', resolve, { once: true }));
  }
  return {
    loadedAt: performance.timeOrigin,
    savedHash: page.__velmorBrowserEditSaved?.hash,
    readHash: page.__velmorBrowserEditFile?.hash,
  };
}

export function isDirty(): boolean {
  return page.__velmorBrowserEditDirty === true;
}

/** Clears the dirty flag in the same step, so that whatever is typed while the text is written sets it again. */
export function serializeDocument(): FileContent | null {
  const content = fileContent();
  page.__velmorBrowserEditDirty = false;
  return content;
}

export function noteFailedSave(): void {
  page.__velmorBrowserEditDirty = true;
}

export function noteSave(hash: string, manual: boolean): void {
  const file = page.__velmorBrowserEditFile;
  if (file) {
    file.hash = hash;
    page.__velmorBrowserEditSaved = { hash, encoding: file.encoding };
  }
  page.__velmorBrowserEditUndo = [];
  if (manual) endInlineEditing();
}

/** Edits that could not be saved stay in the page, and are saved if the user comes back to edit mode. */
export function finishInlineEditScript(): true {
  endInlineEditing();
  page.__velmorBrowserEditUndo = [];
  return true;
}
