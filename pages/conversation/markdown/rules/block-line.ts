import type { StateBlock } from 'markdown-it';

/** A line without its indentation and quote marks. */
export function lineText(state: StateBlock, line: number): string {
  return state.src.slice((state.bMarks[line] ?? 0) + (state.tShift[line] ?? 0), state.eMarks[line]);
}

/** Whether the line is outside the list item or blockquote that is being parsed. */
export function leavesContainer(state: StateBlock, line: number): boolean {
  return !state.isEmpty(line) && (state.sCount[line] ?? 0) < state.blkIndent;
}

export function pushParagraph(state: StateBlock, startLine: number, lines: readonly string[]): void {
  state.line = startLine + lines.length;
  state.push('paragraph_open', 'p', 1).map = [startLine, state.line];
  const text = state.push('inline', '', 0);
  text.content = lines.join('\n');
  text.children = [];
  state.push('paragraph_close', 'p', -1);
}
