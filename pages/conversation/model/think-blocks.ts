/* Some models write their reasoning into the answer's text, between "<think>" tags. */

const CLOSED_BLOCKS = /<think>[\s\S]*?<\/think>/gi;
const UNCLOSED_BLOCK = /<think>[\s\S]*$/i;
const FIRST_BLOCK = /<think>([\s\S]*?)(?:<\/think>|$)/i;
const LEADING_BLOCK = /^\s*<think>([\s\S]*?)(?:<\/think>|$)/i;

export function stripClosedThinkBlocks(text: string): string {
  return text.replace(CLOSED_BLOCKS, '');
}

export function stripThinkBlocks(text: string): string {
  return stripClosedThinkBlocks(text).replace(UNCLOSED_BLOCK, '').trim();
}

export function firstThinkBlock(text: string): string {
  return FIRST_BLOCK.exec(text)?.[1]?.trim() ?? '';
}

/** Takes the blocks at the start of a text. Those further on stay in the body. */
export function splitThinkPrefix(text: string): { thinking: string; body: string } {
  const blocks: string[] = [];
  let body = text;
  for (let block = LEADING_BLOCK.exec(body); block; block = LEADING_BLOCK.exec(body)) {
    blocks.push(block[1]?.trim() ?? '');
    body = body.slice(block[0].length);
  }
  return { thinking: blocks.filter(Boolean).join('\n'), body: body.trim() };
}
