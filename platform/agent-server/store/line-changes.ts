/** With more different lines than this, the exact count would take too long. */
const MAX_EXACT_CHANGES = 2000;

/** How many lines were added and removed between two texts, as a line diff counts them. */
export function countLineChanges(before: string, after: string): { additions: number; deletions: number } {
  let old = linesOf(before);
  let now = linesOf(after);
  let start = 0;
  while (start < old.length && start < now.length && old[start] === now[start]) start += 1;
  let end = 0;
  while (end < old.length - start && end < now.length - start && old.at(-1 - end) === now.at(-1 - end)) end += 1;
  old = old.slice(start, old.length - end);
  now = now.slice(start, now.length - end);
  if (old.length === 0 || now.length === 0) return { additions: now.length, deletions: old.length };

  const edits = shortestEdit(old, now) ?? old.length + now.length;
  // Every edit is an addition or a deletion, and their difference is that of the lengths.
  const additions = (edits + now.length - old.length) / 2;
  return { additions, deletions: edits - additions };
}

function linesOf(text: string): string[] {
  if (text === '') return [];
  return (text.endsWith('\n') ? text.slice(0, -1) : text).split('\n');
}

/**
 * The least number of single-line additions and deletions that turn one list into the other (Myers' greedy search),
 * undefined when it takes too many.
 */
function shortestEdit(old: string[], now: string[]): number | undefined {
  const most = Math.min(old.length + now.length, MAX_EXACT_CHANGES);
  // furthest[k]: how far in `old` the best path on diagonal k (position in `old` minus position in `now`) has come.
  const furthest = new Int32Array(2 * most + 3);
  const middle = most + 1;
  for (let edits = 0; edits <= most; edits += 1) {
    for (let diagonal = -edits; diagonal <= edits; diagonal += 2) {
      const below = furthest[middle + diagonal + 1] ?? 0;
      const left = furthest[middle + diagonal - 1] ?? 0;
      let position = diagonal === -edits || (diagonal !== edits && left < below) ? below : left + 1;
      while (position < old.length && position - diagonal < now.length && old[position] === now[position - diagonal]) {
        position += 1;
      }
      furthest[middle + diagonal] = position;
      if (position >= old.length && position - diagonal >= now.length) return edits;
    }
  }
  return undefined;
}
