import type { SessionDiffEntry } from '../../session/model/runtime/message-model.ts';

export interface DiffLine {
  type: 'add' | 'del' | 'ctx';
  line: string;
}

/** How far the comparison of two texts looks for the line at which they agree again. */
const LOOKAHEAD_LINES = 8;

export function diffLinesOf({ patch, truncated, before, after }: SessionDiffEntry): DiffLine[] {
  if (patch) return readPatch(patch);
  return truncated ? [] : compareLines(linesOf(before), linesOf(after));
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

function compareLines(before: string[], after: string[]): DiffLine[] {
  const lines: DiffLine[] = [];
  let [oldAt, newAt] = [0, 0];
  const take = (type: DiffLine['type'], count: number) => {
    const taken = type === 'add' ? after.slice(newAt, newAt + count) : before.slice(oldAt, oldAt + count);
    for (const line of taken) lines.push({ type, line });
    if (type !== 'add') oldAt += count;
    if (type !== 'del') newAt += count;
  };

  while (oldAt < before.length && newAt < after.length) {
    const [oldLine = '', newLine = ''] = [before[oldAt], after[newAt]];
    if (oldLine === newLine) {
      take('ctx', 1);
      continue;
    }
    const added = distanceTo(oldLine, after, newAt);
    const removed = distanceTo(newLine, before, oldAt);
    if (removed > 0 && (added === 0 || removed <= added)) take('del', removed);
    else if (added > 0) take('add', added);
    else {
      take('del', 1);
      take('add', 1);
    }
  }
  take('del', before.length - oldAt);
  take('add', after.length - newAt);
  return lines;
}

/** 0 when the line is not among the next few. */
function distanceTo(line: string, lines: string[], from: number): number {
  return lines.slice(from + 1, from + 1 + LOOKAHEAD_LINES).indexOf(line) + 1;
}

/** An empty text has no line, and a final line break starts none. */
function linesOf(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n');
}
