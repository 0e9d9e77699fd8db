import type { MarkdownIt, StateBlock, StateInline } from 'markdown-it';
import { leavesContainer, lineText, pushParagraph } from './block-line.ts';

const TERM = /^[-+] +\S/;
const RESULT = /^[=＝] *[^=＝\s]/;
/** "* p < 0.05, ** p < 0.01" below a table */
const LEGEND = /^\* [^*]+[\s,，;；]\*\*\*? [^*]/;
/** A sign that the text is about, as in 'not "_" or "\"' and '\/:*?"<>|', the signs that no file name has. */
const QUOTED_SIGN = /(?<=["“'‘])[_\\](?=["”'’](?![\w"]))|\\\/(?= ?: ?\* ?\? ?["“])/y;

/** The standard takes these signs for those of a list and shows the same bullet for each, also for "+ 5,000" and "- 3,000". */
export function signs(parser: MarkdownIt): void {
  parser.block.ruler.before('list', 'signs', signLines, { alt: ['paragraph', 'reference', 'blockquote'] });
  parser.inline.ruler.before('escape', 'quoted_sign', quotedSign);
}

function signLines(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  const first = lineText(state, startLine);
  const lines = LEGEND.test(first) ? [first] : calculationAt(state, startLine, endLine);
  if (lines.length === 0) return false;
  if (!silent) pushParagraph(state, startLine, lines);
  return true;
}

/** The lines from here on that begin with different signs. Empty if they are an ordinary list. */
function calculationAt(state: StateBlock, startLine: number, endLine: number): string[] {
  const lines: string[] = [];
  if (!TERM.test(lineText(state, startLine))) return lines;
  for (let line = startLine; line < endLine && !leavesContainer(state, line); line += 1) {
    const text = lineText(state, line);
    if (!(TERM.test(text) || RESULT.test(text))) break;
    // An item with a list of its own
    if (state.sCount[line] !== state.sCount[startLine]) return [];
    lines.push(text);
  }
  return new Set(lines.map((text) => text.charAt(0))).size > 1 ? lines : [];
}

function quotedSign(state: StateInline, silent: boolean): boolean {
  QUOTED_SIGN.lastIndex = state.pos;
  const sign = QUOTED_SIGN.exec(state.src)?.[0];
  if (!sign) return false;
  if (!silent) state.pending += sign;
  state.pos += sign.length;
  return true;
}
