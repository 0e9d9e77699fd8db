/* Runs among the scripts of a view's foreign documents. */
import { CLIPBOARD_EVENT, type ClipboardContent, FORM_EVENT } from '../../views/view-calls.ts';
import { toBase64 } from '../base64.ts';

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
    announce({ text: String(text), html: '' });
  };
  prototype.write = async function (items) {
    await write.call(this, items);
    // The browser accepts only one.
    const [item] = items;
    const read = async (type: string) => (item?.types.includes(type) ? item.getType(type) : new Blob());
    const picture = await (await read('image/png')).arrayBuffer();
    announce({
      text: await (await read('text/plain')).text(),
      html: await (await read('text/html')).text(),
      picture: toBase64(new Uint8Array(picture)),
    });
  };
}

/** A page can send a form without the event "submit". */
export function announceForms(): void {
  const { prototype } = HTMLFormElement;
  const { submit } = prototype;
  prototype.submit = function () {
    this.dispatchEvent(new Event(FORM_EVENT));
    submit.call(this);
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
    announce({ text: event.data.selectedText, html: '' });
  };
  pdf.addEventListener('message', hear, true);
  pdf.postMessage({ type: 'getSelectedText', messageId });
}

function announce(detail: ClipboardContent): void {
  dispatchEvent(new CustomEvent(CLIPBOARD_EVENT, { detail }));
}
