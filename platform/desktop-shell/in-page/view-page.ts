/* What the shell runs inside the foreign page of a view. */
import { styleSheet } from './draw.ts';

/** The list of a drop-down is a window of its own, which no picture of the page shows. This draws it in the page. */
export function drawListsInPage(): void {
  const rule = 'select:not([multiple], [size]), ::picker(select) { appearance: base-select !important; }';
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, styleSheet(rule)];
}

export function cursorAt(x: number, y: number): string {
  const element = document.elementFromPoint(x, y);
  if (!element) return 'default';
  // Only the keyword at the end: a cursor's own picture would be loaded by the app's page.
  const cursor = /[a-z-]+$/.exec(getComputedStyle(element).cursor)?.[0] ?? 'auto';
  if (cursor !== 'auto') return cursor;
  return element.matches(':read-write') ? 'text' : 'default';
}

export function selectedText(): string {
  const field = document.activeElement;
  return field instanceof HTMLInputElement && field.type === 'password' ? '' : String(getSelection());
}

/** Waits until the document's title is another than `known`. */
export function nextTitle(known: string): Promise<string> {
  return new Promise((resolve) => {
    const look = () => {
      if (document.title === known) return;
      changes.disconnect();
      resolve(document.title);
    };
    const changes = new MutationObserver(look);
    changes.observe(document.head ?? document, { subtree: true, childList: true, characterData: true });
    look();
  });
}
