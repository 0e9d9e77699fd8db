/* Runs among the scripts of a view's foreign documents. */
import { CLIPBOARD_EVENT } from '../../views/view-calls.ts';

/** The browser's own element for a PDF file. It answers messages as events, and only among the document's scripts. */
type PdfElement = HTMLEmbedElement & { postMessage(message: { type: string; messageId: string }): void };

const PDF_ELEMENT = 'embed[type="application/x-google-chrome-pdf"]';

/** The asynchronous clipboard sends no event, so the shell's script would not notice a page's "copy" button. */
export function announceClipboardWrites(): void {
  addEventListener('copy', copyFromPdf, true);
  if (!isSecureContext) return;
  const { prototype } = Clipboard;
  const { write, writeText } = prototype;
  prototype.writeText = async function (text) {
    await writeText.call(this, text);
    announce(String(text));
  };
  prototype.write = async function (items) {
    await write.call(this, items);
    const item = items.find(({ types }) => types.includes('text/plain'));
    if (item) announce(await (await item.getType('text/plain')).text());
  };
}

/** The text that is selected in a PDF file is not part of the document's selection. */
function copyFromPdf({ isTrusted }: Event): void {
  const pdf = isTrusted && document.querySelector<PdfElement>(PDF_ELEMENT);
  if (!pdf || !('postMessage' in pdf)) return;
  const messageId = 'copied';
  const hear = (event: Event) => {
    if (!(event instanceof MessageEvent) || event.data.messageId !== messageId) return;
    // The viewer does not know this answer.
    event.stopImmediatePropagation();
    pdf.removeEventListener('message', hear, true);
    announce(event.data.selectedText);
  };
  pdf.addEventListener('message', hear, true);
  pdf.postMessage({ type: 'getSelectedText', messageId });
}

function announce(text: string): void {
  dispatchEvent(new CustomEvent(CLIPBOARD_EVENT, { detail: text }));
}
