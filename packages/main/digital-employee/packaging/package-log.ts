const MAX_LINES = 2000;
const MAX_LINE_CHARACTERS = 500;

/** The lines of an output as the log shows them: without blanks around them, and without empty ones. */
export function logLinesOf(output: string): string[] {
  return output
    .split(/[\r\n]+/)
    .map((line) => line.trim().slice(0, MAX_LINE_CHARACTERS))
    .filter(Boolean);
}

export function withLogLines(log: string[], lines: string[]): string[] {
  return [...log, ...lines].slice(-MAX_LINES);
}
