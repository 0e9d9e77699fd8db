import type { SessionDiffEntry } from '../../session/model/runtime/message-model.ts';

export interface DiffLine {
  type: 'add' | 'del' | 'ctx';
  line: string;
}

/** Unchanged lines to show before and after each change, as git does. */
const CONTEXT_LINES = 3;

export function diffLinesOf({ patch, truncated, before, after }: SessionDiffEntry): DiffLine[] {
  if (patch) return readPatch(patch);
  return truncated ? [] : compareLines(linesOf(before), linesOf(after));
}

/** The lines to show, with their positions. Two whole texts are compared, so what is far from any change is left out. */
export function shownLinesOf({ patch }: SessionDiffEntry, lines: DiffLine[]): (DiffLine & { position: number })[] {
  const isNearChange = (position: number) =>
    lines.slice(Math.max(0, position - CONTEXT_LINES), position + CONTEXT_LINES + 1).some(({ type }) => type !== 'ctx');
  return lines.flatMap((line, position) => (patch || isNearChange(position) ? [{ ...line, position }] : []));
}

function readPatch(patch: string): DiffLine[] {
  // After the first hunk header, "+++" and "---" are changed lines that begin with "++" or "--".
  let inHunks = false;
  return linesOf(patch).map((line): DiffLine => {
    inHunks ||= line.startsWith('@@');
    if (!inHunks && /^(?:\+\+\+|---)/.test(line)) return { type: 'ctx', line };
    if (line.startsWith('+')) return { type: 'add', line: line.slice(1) };
    if (line.startsWith('-')) return { type: 'del', line: line.slice(1) };
    return { type: 'ctx', line };
  });
}

/** Marks as few lines as possible as changed. Where several places are possible, a change is put at the last one. */
function compareLines(before: string[], after: string[]): DiffLine[] {
  const isRemovable = findRemovableLines(before, after);
  const lines: DiffLine[] = [];
  let [oldAt, newAt] = [0, 0];
  while (oldAt < before.length || newAt < after.length) {
    const [oldLine, newLine] = [before[oldAt], after[newAt]];
    const type = oldLine === newLine ? 'ctx' : isRemovable(oldAt, newAt) ? 'del' : 'add';
    lines.push({ type, line: (type === 'add' ? newLine : oldLine) ?? '' });
    if (type !== 'add') oldAt += 1;
    if (type !== 'del') newAt += 1;
  }
  return lines;
}

/**
 * Tells whether the texts from these lines on have as many lines in common without the old line.
 *
 * This is the table of the longest common subsequence with one bit for each pair of lines, worked out 32 bits at a time
 * (Hyyrö's bit-vector algorithm). The page waits for it, and it is quick however different the texts are.
 */
function findRemovableLines(before: string[], after: string[]): (oldAt: number, newAt: number) => boolean {
  // The last old line has the lowest bit, because the carry of the addition has to run towards the first one.
  const bitOf = (oldAt: number) => before.length - 1 - oldAt;
  const words = Math.ceil(before.length / 32);
  const places = new Map<string, Uint32Array>();
  for (const [oldAt, line] of before.entries()) {
    const bit = bitOf(oldAt);
    const mask = places.get(line) ?? new Uint32Array(words);
    mask[bit >>> 5] = (mask[bit >>> 5] ?? 0) | (1 << (bit & 31));
    places.set(line, mask);
  }

  let row = new Uint32Array(words).fill(0xffffffff);
  const rows = [row];
  for (const line of after.toReversed()) {
    const mask = places.get(line);
    if (mask) row = nextRow(row, mask);
    rows.push(row);
  }
  return (oldAt, newAt) => {
    if (oldAt === before.length) return false;
    const bit = bitOf(oldAt);
    const word = rows[after.length - newAt]?.[bit >>> 5] ?? 0;
    return (word & (1 << (bit & 31))) !== 0;
  };
}

/** `(row + (row & mask)) | (row & ~mask)`, as one long number. */
function nextRow(row: Uint32Array, mask: Uint32Array): Uint32Array<ArrayBuffer> {
  const next = new Uint32Array(row.length);
  let carry = 0;
  for (let index = 0; index < row.length; index += 1) {
    const bits = row[index] ?? 0;
    const equal = mask[index] ?? 0;
    const sum = bits + ((bits & equal) >>> 0) + carry;
    carry = sum > 0xffffffff ? 1 : 0;
    next[index] = sum | (bits & ~equal);
  }
  return next;
}

/** An empty text has no line, and a final line break starts none. */
function linesOf(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n');
}
