/** A line that begins or ends a block of code, also in a list or a quotation. */
const FENCE_LINE = /^((?:[ \t>]|(?:[-*+]|\d{1,9}[.)])[ \t])*)(`{3,}|~{3,})(.*)$/gm;

/** The text with an end for the block of code in which it breaks off, so that what follows is not a part of the code. */
export function closeCodeBlock(text: string): string {
  const fence = openFence(text);
  return fence ? `${text}${text.endsWith('\n') ? '' : '\n'}${fence}` : text;
}

/** Whether what follows the text is code, in a block or in a line. */
export function endsInCode(text: string): boolean {
  const backticks = text.slice(text.lastIndexOf('\n') + 1).split('`').length - 1;
  return openFence(text) !== '' || backticks % 2 === 1;
}

/** The line that would end the last block of code; "" when it has ended. */
function openFence(text: string): string {
  let open = '';
  for (const [, margin = '', fence = '', rest = ''] of text.matchAll(FENCE_LINE)) {
    if (open === '') {
      // Text between backticks is code in a line.
      if (!rest.includes('`')) open = margin.replace(/[^\s>]/g, ' ') + fence;
    } else if (rest.trim() === '' && fence.startsWith(open.replace(/^[\s>]+/, ''))) open = '';
  }
  return open;
}
