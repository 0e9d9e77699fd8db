import type { StateBlock } from 'markdown-it';

/** A line without its indentation and quote marks. */
export function lineText(state: StateBlock, line: number): string {
  return state.src.slice((state.bMarks[line] ?? 0) + (state.tShift[line] ?? 0), state.eMarks[line]);
}

/** Whether the line is outside the list item or blockquote that is being parsed. */
export function leavesContainer(state: StateBlock, line: number): boolean {
  return !state.isEmpty(line) && (state.sCount[line] ?? 0) < state.blkIndent;
}

/** Takes the lines from here on for a paragraph, which is what the parser's last rule does with all that is left. */
export function readParagraph(state: StateBlock, startLine: number, endLine: number): boolean {
  return state.md.block.ruler.getRules('').at(-1)?.(state, startLine, endLine, false) === true;
}
