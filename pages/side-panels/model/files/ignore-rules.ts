/**
 * Turns the text of an ignore file into a test for paths. Each usable line becomes one regular
 * expression, and a path is tested from its first segment downwards, so that whatever lies below
 * an ignored directory is ignored too. Rules for directories skip only the last segment of a
 * file's path.
 */
export interface IgnoreMatcher {
  /** Whether a path relative to the workspace, or a directory above it, is ignored. */
  match(path: string, isDir: boolean): boolean;
}

interface IgnoreRule {
  regex: RegExp;
  dirOnly: boolean;
}

const WILDCARDS: Record<string, string> = { '**/': '(?:.*/)?', '**': '.*', '*': '[^/]*', '?': '[^/]' };

export const IGNORE_FILE = '.gitignore';

export const EMPTY_MATCHER: IgnoreMatcher = { match: () => false };

/** For the text of a ".gitignore". Negations are not supported. */
export function ignoreMatcherOf(text: string): IgnoreMatcher {
  const rules = text.split('\n').flatMap((line) => rulesOf(line.trim()));
  return {
    match(path, isDir) {
      let prefix = '';
      for (const segment of path.split('/').filter(Boolean)) {
        prefix += prefix ? `/${segment}` : segment;
        const isFile = !isDir && prefix === path;
        if (rules.some(({ regex, dirOnly }) => !(dirOnly && isFile) && regex.test(prefix))) return true;
      }
      return false;
    },
  };
}

function rulesOf(line: string): IgnoreRule[] {
  if (line === '' || /^[#!]/.test(line)) return [];
  const pattern = line.replace(/\/$/, '');
  // Without a slash inside, a pattern applies at any depth; otherwise it is tied to the workspace
  // folder.
  const glob = pattern.includes('/') ? pattern.replace(/^\//, '') : `**/${pattern}`;
  return [{ regex: globToRegExp(glob), dirOnly: line.endsWith('/') }];
}

function globToRegExp(glob: string): RegExp {
  const source = glob.replace(/\*\*\/?|[*?.+()|^${}[\]\\]/g, (token) => WILDCARDS[token] ?? `\\${token}`);
  return new RegExp(`^${source}$`, 's');
}
