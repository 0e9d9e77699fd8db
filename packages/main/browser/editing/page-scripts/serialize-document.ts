/* The page's side of a save. */
import { cleanClone, endInlineEditing, page } from './edit-marks.ts';

/** When the document began to load, and what it was last saved as. Waits until it is parsed to its end. */
export async function describeDocument(): Promise<{ loadedAt: number; savedHash?: string }> {
  if (document.readyState === 'loading') {
    await new Promise((resolve) => document.addEventListener('readystatechange', resolve, { once: true }));
  }
  return { loadedAt: performance.timeOrigin, savedHash: page.__velmorBrowserEditSavedHash };
}

export function isDirty(): boolean {
  return page.__velmorBrowserEditDirty === true;
}

/** Clears the dirty flag in the same step, so that whatever is typed while the text is written sets it again. */
export function serializeDocument(): string {
  const clone = cleanClone(document.documentElement);
  endInlineEditing(clone);
  declareUtf8(clone);
  const doctype = document.doctype ? `<!DOCTYPE ${document.doctype.name}>` : '<!doctype html>';
  const text = `${doctype}\n${clone.outerHTML}`;
  page.__velmorBrowserEditDirty = false;
  return text;
}

export function noteFailedSave(): void {
  page.__velmorBrowserEditDirty = true;
}

export function noteSave(hash: string, manual: boolean): void {
  page.__velmorBrowserEditSavedHash = hash;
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
  const meta = document.createElement('meta');
  meta.setAttribute('charset', 'utf-8');
  (root.querySelector('head') ?? root).prepend(meta);
}
