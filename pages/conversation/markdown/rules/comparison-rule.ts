import type { MarkdownIt } from 'markdown-it';
import { readParagraph } from './block-line.ts';

/** A blank may stand between them only behind the sign of a list, where a quotation is rare. */
const COMPARISON = /(?:>|(?<=[-+*.)] +)> )=?[¥￥$€]?(?!\d+[.)]\s)\d/y;

/** The standard takes the sign of "- > 28：肥胖" and ">=90：优秀" for a quotation, and does not show it. */
export function comparisons(parser: MarkdownIt): void {
  parser.block.ruler.before('blockquote', 'comparison', (state, startLine, endLine) => {
    COMPARISON.lastIndex = (state.bMarks[startLine] ?? 0) + (state.tShift[startLine] ?? 0);
    return COMPARISON.test(state.src) && readParagraph(state, startLine, endLine);
  });
}
