/* Some models write their reasoning into the answer's text, between "<think>" tags. */

const FIRST_BLOCK = /<think>([\s\S]*?)(?:<\/think>|$)/i;
const LEADING_BLOCK = /^\s*<think>([\s\S]*?)(?:<\/think>|$)/i;
/** All that a streaming text has when it begins with a block */
const UNFINISHED_TAG = /^<(?:t|th|thi|thin|think)?$/i;
/** A block further on has its opening tag on a line of its own. In a code block, the tag is only an example. */
const CODE_OR_LATER_BLOCK =
  /^[^\S\n]*(`{3,}|~{3,})[\s\S]*?(?:^[^\S\n]*\1|$(?![\s\S]))|^<think>[^\S\n]*$[\s\S]*?(?:<\/think>|$(?![\s\S]))/gim;

/** A text without the model's reasoning. A tag that the text only mentions stays. */
export function stripThinkBlocks(text: string): string {
  const { body } = splitThinkPrefix(text);
  // This runs with every token, and most texts have no tag.
  if (!/<think>/i.test(body)) return UNFINISHED_TAG.test(body) ? '' : body;
  return body.replace(CODE_OR_LATER_BLOCK, (block, fence?: string) => (fence ? block : '')).trim();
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
