/* The page's side of a save. */
import { endInlineEditing, page } from './edit-marks.ts';
import { fileText } from './edited-document.ts';

export { readFile } from './edited-document.ts';

interface DocumentState {
  /** When the document began to load. */
  loadedAt: number;
  characterSet: string;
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
    characterSet: document.characterSet,
    savedHash: page.__velmorBrowserEditSavedHash,
    readHash: page.__velmorBrowserEditFile?.hash,
  };
}

export function isDirty(): boolean {
  return page.__velmorBrowserEditDirty === true;
}

/** Clears the dirty flag in the same step, so that whatever is typed while the text is written sets it again. */
export function serializeDocument(): string | null {
  const root = page.__velmorBrowserEditFile?.content.documentElement;
  if (root) declareUtf8(root);
  const text = fileText();
  page.__velmorBrowserEditDirty = false;
  return text;
}

export function noteFailedSave(): void {
  page.__velmorBrowserEditDirty = true;
}

export function noteSave(hash: string, manual: boolean): void {
  page.__velmorBrowserEditSavedHash = hash;
  if (page.__velmorBrowserEditFile) page.__velmorBrowserEditFile.hash = hash;
  page.__velmorBrowserEditUndo = [];
  if (manual) endInlineEditing();
}

export function finishInlineEditScript(): true {
  endInlineEditing();
  page.__velmorBrowserEditUndo = [];
  page.__velmorBrowserEditDirty = false;
  return true;
}

/** The file is always written as UTF-8. */
function declareUtf8(root: Element): void {
  const declarations = root.querySelectorAll('meta[charset], meta[http-equiv="content-type" i][content*="charset" i]');
  for (const meta of declarations) {
    const name = meta.hasAttribute('charset') ? 'charset' : 'content';
    if (/utf-8/i.test(meta.getAttribute(name) ?? '')) continue;
    meta.setAttribute(name, name === 'charset' ? 'utf-8' : 'text/html; charset=utf-8');
  }
  if (declarations.length > 0 || document.characterSet === 'UTF-8') return;
  const meta = root.ownerDocument.createElement('meta');
  meta.setAttribute('charset', 'utf-8');
  (root.querySelector('head') ?? root).prepend(meta);
}
