import { stripVTControlCharacters } from 'node:util';

const MAX_LINES = 2000;
const MAX_LINE_CHARACTERS = 500;

/** The lines of an output without colour codes and without blanks around them. Empty ones are left out. */
export function linesOf(output: string): string[] {
  return stripVTControlCharacters(output)
    .split(/[\r\n]+/)
    .map((line) => line.trim())
    .filter(Boolean);
}

/** The log never grows beyond its limit: every step of a run sends it to the pages. */
export function withLogLines(log: string[], lines: string[]): string[] {
  return [...log, ...lines.map((line) => line.slice(0, MAX_LINE_CHARACTERS))].slice(-MAX_LINES);
}
