import { fieldsOf } from '@velmor/shared/is-record';

/** The canvas copies a selection as JSON, which begins like this. */
export const COPIED_DRAWING = '{"type":"excalidraw/clipboard"';
/** Editors of web pages drop this element from what is pasted. */
const CARRIER = 'velmor-drawing';

/**
 * The canvas would copy the JSON as plain text, from its context menu too. Text fields and other programs get the texts
 * of the selection instead, and boards find the JSON in the HTML. Calling this again changes nothing.
 */
export function copyDrawingsWithText(): void {
  const { clipboard } = navigator;
  clipboard.writeText = (text) =>
    text.startsWith(COPIED_DRAWING)
      ? clipboard.write([clipboardItemOf(text)])
      : Clipboard.prototype.writeText.call(clipboard, text);
}

/** The JSON of a selection that was copied on a board, else "". */
export function copiedDrawing(copied: DataTransfer): string {
  const html = copied.getData('text/html');
  if (!html.includes(CARRIER)) return '';
  const carrier = new DOMParser().parseFromString(html, 'text/html').querySelector(`meta[name="${CARRIER}"]`);
  return carrier?.getAttribute('content') ?? '';
}

function clipboardItemOf(drawing: string): ClipboardItem {
  const text = textOf(JSON.parse(drawing));
  const carrier = document.createElement('meta');
  carrier.name = CARRIER;
  // A "<img" in a text would look like a picture of a web page.
  carrier.content = drawing.replaceAll('<', '\\u003c');
  const shown = document.createElement('div');
  shown.textContent = text;
  const formats = { 'text/plain': text, 'text/html': carrier.outerHTML + shown.innerHTML.replaceAll('\n', '<br>') };
  return new ClipboardItem(
    Object.fromEntries(Object.entries(formats).map(([type, content]) => [type, new Blob([content], { type })])),
  );
}

function textOf(drawing: unknown): string {
  const { elements } = fieldsOf(drawing);
  const texts = Array.isArray(elements) ? elements.map(fieldsOf).filter(({ type }) => type === 'text') : [];
  // The original has no line breaks where the canvas has wrapped a label.
  return texts.map(({ text, originalText = text }) => String(originalText)).join('\n\n');
}
