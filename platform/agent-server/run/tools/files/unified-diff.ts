/** The changes to one file. A missing path means that the file is new, or is to be deleted. */
export interface FilePatch {
  from?: string;
  to?: string;
  hunks: Hunk[];
}

interface Hunk {
  /** Where the header says that it begins, counted from 1. Models miscount, so this only chooses among equal places. */
  line?: number;
  /** With their first character: " ", "-", "+", or "\" for the note that the line before has no line end. */
  lines: string[];
}

const GIT_HEADER = /^(diff |index |(new|deleted) file mode |similarity index |rename (from|to) )/;

/** @throws when it is no unified diff */
export function parseUnifiedDiff(patch: string): FilePatch[] {
  const lines = patch.replace(/(\r?\n)+$/, '').split(/\r?\n/);
  const files: FilePatch[] = [];
  for (let index = 0; index < lines.length; index += 1) {
    const [line = '', next = '', third = ''] = lines.slice(index, index + 3);
    const file = files.at(-1);
    const hunk = file?.hunks.at(-1);
    // A removed line may itself begin with two dashes.
    if (line.startsWith('--- ') && next.startsWith('+++ ') && third.startsWith('@@')) {
      files.push({ ...pathsOf(line, next), hunks: [] });
      index += 1;
    } else if (file && line.startsWith('@@')) {
      const start = /^@@ -(\d+)/.exec(line)?.[1];
      file.hunks.push({ line: start === undefined ? undefined : Number(start), lines: [] });
    } else if (hunk && /^([ +\\-]|$)/.test(line)) hunk.lines.push(line || ' ');
    else if (!GIT_HEADER.test(line))
      throw new Error(`Line ${index + 1} of the patch is no part of a unified diff: ${line}`);
  }
  if (files.length === 0) throw new Error('The patch changes no file');
  return files;
}

/** Works on a text with plain line feeds. @throws when a hunk fits nowhere, or in several places */
export function applyHunks(text: string, { from, to, hunks }: FilePatch): string {
  const lines = text === '' ? [] : text.replace(/\n$/, '').split('\n');
  let endsOpen = text !== '' && !text.endsWith('\n');
  let result: string[] = [];
  let position = 0;
  for (const [index, hunk] of hunks.entries()) {
    const old = sideOf(hunk, '-');
    const start = startOf(lines, old, position, hunk.line);
    if (typeof start === 'string') throw new Error(`Hunk ${index + 1} for ${to ?? from} ${start}; nothing was changed`);
    result = result.concat(lines.slice(position, start), sideOf(hunk, '+'));
    position = start + old.length;
    const note = hunk.lines.findLastIndex((line) => line.startsWith('\\'));
    if (note > 0) endsOpen = !hunk.lines[note - 1]?.startsWith('-');
  }
  result = result.concat(lines.slice(position));
  return result.join('\n') + (endsOpen || result.length === 0 ? '' : '\n');
}

function pathsOf(oldHeader: string, newHeader: string): Pick<FilePatch, 'from' | 'to'> {
  const [from, to] = [oldHeader, newHeader].map((header) => {
    const path = header.slice('--- '.length).replace(/\t.*/, '').trim();
    return path === '/dev/null' ? undefined : path;
  });
  const hasPrefixes = (from?.startsWith('a/') ?? true) && (to?.startsWith('b/') ?? true);
  return hasPrefixes ? { from: from?.slice(2), to: to?.slice(2) } : { from, to };
}

function sideOf({ lines }: Hunk, sign: '-' | '+'): string[] {
  return lines.filter((line) => line[0] === ' ' || line[0] === sign).map((line) => line.slice(1));
}

/** The index at which `old` stands, or why there is none. */
function startOf(lines: string[], old: string[], first: number, line: number | undefined): number | string {
  if (old.length === 0) return Math.max(first, Math.min(line ?? lines.length, lines.length));
  const places: number[] = [];
  for (let start = first; start + old.length <= lines.length; start += 1) {
    if (old.every((wanted, offset) => lines[start + offset] === wanted)) places.push(start);
  }
  const chosen = places.length === 1 ? places[0] : places.find((start) => start + 1 === line);
  return chosen ?? (places.length === 0 ? 'does not match the file' : 'matches several places and needs more context');
}
