/* Runs among the scripts of a view's foreign documents. */
import { CLIPBOARD_EVENT } from '../../views/view-calls.ts';

/** The asynchronous clipboard sends no event, so the shell's script would not notice a page's "copy" button. */
export function announceClipboardWrites(): void {
  if (!isSecureContext) return;
  const announce = (text: string) => dispatchEvent(new CustomEvent(CLIPBOARD_EVENT, { detail: text }));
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
