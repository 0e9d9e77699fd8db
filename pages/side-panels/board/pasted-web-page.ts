import { type RefObject, useEffect } from 'react';
import { takesPaste } from './canvas-focus.ts';

/**
 * From a copied part of a web page, the canvas takes only the pictures and drops the text. It would also request them
 * from their site in this page, which most sites refuse. So it gets the text alone.
 */
export function useTextOfPastedWebPages(board: RefObject<Element | null>): void {
  useEffect(() => {
    const listening = new AbortController();
    const handle = (event: ClipboardEvent) => {
      if (takesPaste(board.current) && event.clipboardData) pasteTextOnly(event, event.clipboardData);
    };
    // The canvas listens on the document, and the event's target may be outside of the board.
    window.addEventListener('paste', handle, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, [board]);
}

function pasteTextOnly(event: ClipboardEvent, copied: DataTransfer): void {
  const text = copied.getData('text/plain');
  if (text.trim() === '' || copied.files.length > 0 || !/<img\b/i.test(copied.getData('text/html'))) return;
  event.preventDefault();
  event.stopPropagation();
  pasteText(text);
}

/** Has the canvas paste this text alone, which can also be the JSON of a drawing. */
export function pasteText(text: string): void {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  document.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
}
