const WILDCARDS: Record<string, string> = {
  '**/': '(?:[^/]+/)*',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
};

/** Matches paths relative to the workspace, with "/" separators. */
export function artifactPatternRegex(pattern: string): RegExp {
  const source = normalized(pattern).replace(
    /\*\*\/|\*\*|[*?]|[\\^$.+()[\]{}|/]/g,
    (part) => WILDCARDS[part] ?? `\\${part}`,
  );
  return new RegExp(`^${source}$`, process.platform === 'win32' ? 'isu' : 'su');
}

/** The text before the first wildcard; "." when there is none. */
export function literalPrefix(pattern: string): string {
  return /^[^*?]*/.exec(normalized(pattern))?.[0] || '.';
}

/** The folder below which all matches lie, relative to the workspace. */
export function artifactFolder(pattern: string): string {
  return /^(.*)\//s.exec(literalPrefix(pattern))?.[1] || '.';
}

function normalized(pattern: string): string {
  return pattern.replaceAll('\\', '/').replace(/^\.\//, '');
}
