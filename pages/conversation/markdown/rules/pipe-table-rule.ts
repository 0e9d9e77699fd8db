import type { MarkdownIt, StateBlock, Token } from 'markdown-it';
import { leavesContainer, lineText } from './block-line.ts';
import { settingsOf } from './render-settings.ts';

/** One very wide row above many short ones would turn a few kilobytes into millions of cells. */
const MAX_PADDING_CELLS = 10_000;

const DELIMITER_CELL = /^:?-+:?$/;
/** As much of the second line as a streaming text has. Its first line is taken for the head of a table until then. */
const GROWING_DELIMITERS = /^\|[\s|:-]*$/;
const UNESCAPED_PIPE = /(?<!\\)\|/;
/** Without one of these, a row holds nothing that could enclose a pipe. */
const INLINE_MARKUP = /[`$[*_~<]|\\\(/;
/** A private-use character, which encloses the number of a pipe while a row is parsed. */
const MARK = '\uE000';
const NUMBERED_PIPE = new RegExp(`${MARK}(\\d+)${MARK}`, 'g');

/** Tables as models write them: at any indentation, with ragged rows, and with pipes inside code and formulas. */
export function pipeTables(parser: MarkdownIt): void {
  parser.block.ruler.at('table', markdownPipeTableRule, { alt: ['paragraph', 'reference', 'blockquote'] });
  parser.renderer.rules.table_open = () => '<div class="markdown-table-scroll"><table class="custom-table">\n';
  parser.renderer.rules.table_close = () => '</table></div>\n';
}

function markdownPipeTableRule(state: StateBlock, startLine: number, endLine: number, silent: boolean): boolean {
  const isRow = (line: number) => line < endLine && lineText(state, line).startsWith('|');
  if (!isRow(startLine)) return false;
  const second = startLine + 1 < endLine ? lineText(state, startLine + 1) : '|';
  const isGrowing =
    settingsOf(state.env).streaming && isLastText(state, startLine + 1) && GROWING_DELIMITERS.test(second);
  const delimiters = piecesOf(second).map((cell) => cell.trim());
  const isTable = isRow(startLine + 1) && delimiters.every((cell) => DELIMITER_CELL.test(cell));
  if (!isTable && !isGrowing) return false;
  if (silent) return true;

  const lines = [lineText(state, startLine)];
  let next = startLine + 2;
  while (isRow(next) && !leavesContainer(state, next)) lines.push(lineText(state, next++));
  const rows = lines.map((line) => splitTableRow(state, line, delimiters.length));
  const columnCount = rows.reduce((widest, row) => Math.max(widest, row.length), delimiters.length);
  const writtenCells = rows.reduce((sum, row) => sum + row.length, 0);
  if (columnCount * rows.length - writtenCells > MAX_PADDING_CELLS) return false;

  state.push('table_open', 'table', 1).map = [startLine, next];
  for (const [index, cells] of rows.entries()) {
    const tag = index === 0 ? 'th' : 'td';
    state.push('tr_open', 'tr', 1);
    for (let column = 0; column < columnCount; column += 1) {
      state.push(`${tag}_open`, tag, 1).attrSet('style', `text-align:${alignmentOf(delimiters[column])}`);
      const inline = state.push('inline', '', 0);
      inline.content = (cells[column] ?? '').replaceAll('\\|', '|').trim();
      inline.children = [];
      state.push(`${tag}_close`, tag, -1);
    }
    state.push('tr_close', 'tr', -1);
  }
  state.push('table_close', 'table', -1);
  state.line = next;
  return true;
}

function isLastText(state: StateBlock, line: number): boolean {
  return state.src.slice(state.eMarks[line]).trim() === '';
}

function alignmentOf(delimiter = ''): string {
  if (!delimiter.endsWith(':')) return 'left';
  return delimiter.startsWith(':') ? 'center' : 'right';
}

/** The source of each cell. A pipe inside code, a formula, a link, a picture or emphasis does not end a cell. */
function splitTableRow(state: StateBlock, row: string, columnCount: number): string[] {
  const pieces = piecesOf(row);
  // A row with the right number of cells is not changed: "| $5 | $10 |" contains two prices and no formula.
  const fits = pieces.length === columnCount && pieces.every((piece) => piece.split('`').length % 2 === 1);
  if (fits || !INLINE_MARKUP.test(row)) return pieces;

  const borders = cellBorders(state, pieces);
  const cells: string[] = [];
  for (const [index, piece] of pieces.entries()) {
    cells.push(index === 0 || borders.has(index) ? piece : `${cells.pop()}|${piece}`);
  }
  return cells;
}

function piecesOf(row: string): string[] {
  const inner = row.trim().replace(/^\||(?<!\\)\|$/g, '');
  return inner.split(UNESCAPED_PIPE);
}

/** The indexes of the pieces before which the inline parser finds a pipe in plain text. */
function cellBorders({ md: parser, env }: StateBlock, pieces: string[]): Set<number> {
  const numbered = pieces.map((piece, index) => (index === 0 ? piece : `|${MARK}${index}${MARK}|${piece}`)).join('');
  const tokens: Token[] = [];
  // A bare address would otherwise run on into the next cell.
  parser.inline.parse(numbered.replaceAll('://', ':'), parser, { settings: settingsOf(env) }, tokens);
  const plainText = tokens.filter(({ type, level }) => type === 'text' && level === 0).map(({ content }) => content);
  return new Set(Array.from(plainText.join('').matchAll(NUMBERED_PIPE), ([, index]) => Number(index)));
}
