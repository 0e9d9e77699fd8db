const BLOCK_ELEMENTS = new Set(['P', 'LI', 'PRE', 'BLOCKQUOTE']);

/** Resolves true when the text was written. During a copy event, hand in the event's own data. */
export async function copyTextToClipboard(text: string, clipboardData?: DataTransfer | null): Promise<boolean> {
  if (text === '') return false;
  if (clipboardData) {
    try {
      clipboardData.setData('text/plain', text);
      return true;
    } catch {
      // The system clipboard may still take it.
    }
  }
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return false;
  }
}

/** The plain text of a piece of the document, with one line break between its blocks. */
export function domToCopyText(node: Node): string {
  if (node instanceof Text) return node.data;
  if (!(node instanceof Element || node instanceof DocumentFragment)) return '';
  if (node.nodeName === 'BR') return '\n';

  let output = '';
  let previousIsBlock = false;
  for (const child of node.childNodes) {
    const text = domToCopyText(child);
    const isBlock = BLOCK_ELEMENTS.has(child.nodeName);
    if (text !== '' && output !== '' && !output.endsWith('\n') && (previousIsBlock || isBlock)) output += '\n';
    if (text !== '\n' || !output.endsWith('\n')) output += text;
    previousIsBlock = isBlock;
  }
  return output;
}
