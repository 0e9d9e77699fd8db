import { type EditorPart, trimEditorParts } from './editor-parts.ts';

/** Chinese is written without spaces, so each of its characters counts as a word. */
const WORD = /\w+|\S/gu;
/** More would keep the user waiting. */
const MAX_COMPARISONS = 4_000_000;
const NO_TEXT: EditorPart = { type: 'text', text: '' };

/**
 * Puts an edited text into a prompt whose texts were edited as one, without the chips between them. Each chip stays
 * between the words between which it was. With a single text, or when none of the words is left, only the order stays.
 */
export function withEditedTexts(parts: readonly EditorPart[], edited: string): EditorPart[] {
  const texts = parts.flatMap((part) => (part.type === 'text' ? part.text : []));
  const words = [...edited.matchAll(WORD)];
  const kept = findKept(texts.flatMap(wordsOf), words.map(String));
  if (texts.length < 2 || !kept.some((place) => place !== undefined)) return withOneText(parts, edited);

  /** Where the text ends that had this many words before it and in it. */
  function endOf(wordCount: number): number {
    const last = words[kept[wordCount - 1] ?? -1];
    if (last) return last.index + last[0].length;
    const next = kept.slice(wordCount).find((place) => place !== undefined);
    return words[next ?? -1]?.index ?? edited.length;
  }

  const slots = withTextsAtEnds(parts);
  const lastText = slots.findLastIndex(({ type }) => type === 'text');
  let wordCount = 0;
  let start = 0;
  const changed = slots.flatMap((part, index): EditorPart[] => {
    if (part.type !== 'text') return [part];
    wordCount += wordsOf(part.text).length;
    const end = index === lastText ? edited.length : endOf(wordCount);
    const text = edited.slice(start, end);
    start = end;
    const spaced = part.text === '' ? text : withSpacesOf(part.text, text.trim());
    return spaced === '' ? [] : [{ type: 'text', text: spaced }];
  });
  return trimEditorParts(changed);
}

const wordsOf = (text: string): string[] => text.match(WORD) ?? [];

/** The new text replaces the first one, and the others are removed. */
function withOneText(parts: readonly EditorPart[], text: string): EditorPart[] {
  const position = Math.max(
    0,
    parts.findIndex(({ type }) => type === 'text'),
  );
  const others = parts.filter(({ type }) => type !== 'text');
  return text === '' ? others : others.toSpliced(position, 0, { type: 'text', text });
}

/** So that words can be added before the first chip and after the last. The MCP server stays the last part. */
function withTextsAtEnds(parts: readonly EditorPart[]): EditorPart[] {
  const end = parts.findLastIndex(({ type }) => type !== 'mcp') + 1;
  const before = parts[0]?.type === 'text' ? [] : [NO_TEXT];
  const after = parts[end - 1]?.type === 'text' ? [] : [NO_TEXT];
  return [...before, ...parts.slice(0, end), ...after, ...parts.slice(end)];
}

/** The edited text shows more than one space where a chip is, and the user may have removed them. */
function withSpacesOf(original: string, text: string): string {
  const [before = ''] = /^\s*/.exec(original) ?? [];
  const [after = ''] = /\s*$/.exec(original) ?? [];
  return text === '' ? before : before + text + after;
}

/** For each word of `before`, its place in `after`. Undefined for one that was removed. */
function findKept(before: readonly string[], after: readonly string[]): (number | undefined)[] {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start += 1;
  let end = 0;
  const shorter = Math.min(before.length, after.length) - start;
  while (end < shorter && before.at(-1 - end) === after.at(-1 - end)) end += 1;
  const moved = after.length - before.length;
  const kept = before.map((_, place) =>
    place < start ? place : place >= before.length - end ? place + moved : undefined,
  );

  // The longest list of words that both middles have in the same order.
  const [rows, columns] = [before.length - end - start, after.length - end - start];
  if (rows * columns > MAX_COMPARISONS) return kept;
  const longest = Array.from({ length: rows + 1 }, () => new Uint16Array(columns + 1));
  const at = (row: number, column: number) => longest[row]?.[column] ?? 0;
  const same = (row: number, column: number) => before[start + row] === after[start + column];
  for (let row = rows - 1; row >= 0; row -= 1) {
    for (let column = columns - 1; column >= 0; column -= 1) {
      const length = same(row, column)
        ? at(row + 1, column + 1) + 1
        : Math.max(at(row + 1, column), at(row, column + 1));
      (longest[row] as Uint16Array)[column] = length;
    }
  }
  for (let row = 0, column = 0; row < rows && column < columns; ) {
    if (same(row, column)) {
      kept[start + row] = start + column;
      row += 1;
      column += 1;
    } else if (at(row + 1, column) >= at(row, column + 1)) row += 1;
    else column += 1;
  }
  return kept;
}
