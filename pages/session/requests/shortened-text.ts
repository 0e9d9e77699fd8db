/** Some words of the text, or a note of how much is left out in their place. */
export type TextPiece = string | { leftOut: 'emptyLines' | 'lines' | 'characters'; count: number };

/** The size at which the most is shown. */
export const LARGEST_SIZE = 9;
/** The first line, a note and the last line. */
const FEWEST_LINES = 3;
/** A note in a line takes about as much space. */
const NOTE_CHARACTERS = 20;
/** What the page shows as a new line. */
const LINE_BREAK = /\r\n|[\n\v\f\r\u0085\u2028\u2029]/;
const EMPTY = /^[\s\p{Cc}\p{Default_Ignorable_Code_Point}\u2800]*$/u;

interface Line {
  piece: TextPiece;
  /** How many lines of the text it stands for. */
  count: number;
}

/**
 * A text with its beginning and its end, however long it is. Several empty lines become their number, because
 * what follows them would otherwise be out of sight. A smaller size keeps fewer lines, and less of each.
 */
export function shortenText(text: string, size: number): TextPiece[] {
  const lines = withoutMiddle(foldEmptyLines(text.split(LINE_BREAK)), Math.max(size, FEWEST_LINES));
  return lines.flatMap(({ piece }, index) => [
    ...(index > 0 ? ['\n'] : []),
    ...(typeof piece === 'string' ? shortenLine(piece, size * size * 10) : [piece]),
  ]);
}

function foldEmptyLines(texts: string[]): Line[] {
  const lines: Line[] = [];
  let empty = 0;
  for (const [index, text] of texts.entries()) {
    const isEmpty = EMPTY.test(text);
    if (isEmpty) empty += 1;
    if (isEmpty && index < texts.length - 1) continue;
    if (empty > 1) lines.push({ piece: { leftOut: 'emptyLines', count: empty }, count: empty });
    else if (empty === 1) lines.push({ piece: '', count: 1 });
    if (!isEmpty) lines.push({ piece: text, count: 1 });
    empty = 0;
  }
  return lines;
}

function withoutMiddle(lines: Line[], most: number): Line[] {
  if (lines.length <= most) return lines;
  const first = Math.ceil((most - 1) / 2);
  const last = most - 1 - first;
  const count = lines.slice(first, -last).reduce((sum, line) => sum + line.count, 0);
  return [...lines.slice(0, first), { piece: { leftOut: 'lines', count }, count }, ...lines.slice(-last)];
}

function shortenLine(line: string, most: number): TextPiece[] {
  if (line.length <= most + NOTE_CHARACTERS) return [line];
  const half = Math.ceil(most / 2);
  // By whole characters: half of an emoji would be shown as an error.
  const start = [...line.slice(0, 2 * half)].slice(0, half).join('');
  const end = [...line.slice(-2 * half)].slice(-half).join('');
  const count = line.length - start.length - end.length;
  return count > 0 ? [start, { leftOut: 'characters', count }, end] : [line];
}
