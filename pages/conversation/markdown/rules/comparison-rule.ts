import type { MarkdownIt } from 'markdown-it';
import { lineText } from './block-line.ts';

/** The standard takes the sign of "- >28：肥胖" and ">=90：优秀" for a quotation, and does not show it. */
export function comparisons(parser: MarkdownIt): void {
  parser.block.ruler.before('blockquote', 'comparison', (state, startLine, endLine) => {
    // The last rule is that of the paragraph.
    const paragraph = parser.block.ruler.getRules('').at(-1);
    return /^>=?\d/.test(lineText(state, startLine)) && paragraph?.(state, startLine, endLine, false) === true;
  });
}
