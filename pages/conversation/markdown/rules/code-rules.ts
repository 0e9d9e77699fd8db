import type { MarkdownIt, StateBlock } from 'markdown-it';
import { leavesContainer, lineText } from './block-line.ts';
import { settingsOf } from './render-settings.ts';

const DOCUMENT_OPENER = /^(`{3,}) *(?:markdown|md) *$/i;
/** Columns have several blanks in a row. */
const SENTENCE = /^[*“《（]*\p{Script=Han}(?!.*\S {2,}\S).*[，。；：！？]/u;

/** Where models write something else than the standard takes for code. */
export function codeBlocks(parser: MarkdownIt): void {
  parser.block.ruler.before('code', 'indented_sentence', showSentence);
  parser.block.ruler.before('fence', 'document_source', documentSource);
}

/** The paragraphs of a Chinese letter are often indented. */
function showSentence(state: StateBlock, line: number): boolean {
  const indentation = state.sCount[line] ?? 0;
  if (indentation - state.blkIndent > 3 && SENTENCE.test(lineText(state, line))) state.sCount[line] = state.blkIndent;
  return false;
}

/**
 * The source of a document with code blocks of its own. By the standard, the end of the first one would end it. A block
 * without a language begins like the end of the document, but behind a blank line, with its own end still to come.
 */
function documentSource(state: StateBlock, startLine: number, endLine: number): boolean {
  const opener = lineText(state, startLine);
  const [, fence] = DOCUMENT_OPENER.exec(opener) ?? [];
  if (!fence) return false;
  let hasBlocks = false;
  let isInBlock = false;
  const isEnd = (line: number) => lineText(state, line).trimEnd() === fence;
  const beginsBlock = (line: number) => {
    if (!state.isEmpty(line - 1) || line + 1 >= endLine || state.isEmpty(line + 1)) return false;
    let ends = 0;
    for (let later = line + 1; later < endLine && ends < 2; later += 1) ends += Number(isEnd(later));
    return ends === 2;
  };
  let line = startLine + 1;
  for (; line < endLine && !leavesContainer(state, line); line += 1) {
    const text = lineText(state, line);
    if (!text.startsWith(fence)) continue;
    if (/[^`\s]/.test(text)) hasBlocks = isInBlock = true;
    else if (isInBlock) isInBlock = false;
    else if (beginsBlock(line)) hasBlocks = isInBlock = true;
    else break;
  }
  const isClosed = line < endLine && !leavesContainer(state, line);
  if (!hasBlocks || !(isClosed || settingsOf(state.env).streaming)) return false;

  const token = state.push('fence', 'code', 0);
  token.info = opener.slice(fence.length);
  token.markup = fence;
  token.content = state.getLines(startLine + 1, line, state.sCount[startLine] ?? 0, true);
  state.line = line + Number(isClosed);
  token.map = [startLine, state.line];
  return true;
}
