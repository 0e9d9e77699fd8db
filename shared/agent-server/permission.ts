export type PermissionAction = 'allow' | 'ask' | 'deny';

/** One rule of a list in which the last match wins. */
export interface PermissionRule {
  permission: string;
  pattern: string;
  action: PermissionAction;
}

/** Something the agent wants to do and may not do unasked. */
export interface PermissionRequest {
  id: string;
  sessionID: string;
  permission: string;
  /**
   * What an answer "always" covers, in one text: the command line, the absolute path, the address, "*" for every call of a
   * tool, or the folder whose files may be edited. A folder outside the run's ends with a separator, and stands for all that
   * lies in it. A request in pieces would let one piece approve the others.
   */
  patterns: [string];
  /** Only in the worktree of an employee's task: the pattern that the same request has in the user's checkout. */
  checkoutPattern?: string;
  metadata: { command?: string; path?: string; pattern?: string; url?: string };
}

export type PermissionResponse = 'once' | 'always' | 'reject';

interface Coverable {
  permission: string;
  patterns: readonly string[];
  checkoutPattern?: string;
}

/** Both tools can put any text into a file, so they share their answers. */
const EDITS = ['edit', 'write'];

/**
 * Whether earlier answers "always" cover a request. An answer from the user's checkout also holds in the worktrees, where
 * the same is done to a copy. For a command it does not: "git push" would publish what the user has not reviewed.
 * @param isRemembered Whether a request with this permission and pattern was answered so.
 */
export function isAlwaysAllowed(
  { permission, patterns, checkoutPattern }: Coverable,
  isRemembered: (permission: string, pattern: string) => boolean,
): boolean {
  const permissions = EDITS.includes(permission) ? EDITS : [permission];
  const covers = (pattern: string) =>
    permissions.some((each) => isRemembered(each, pattern)) ||
    (permission === 'external_directory' && foldersAround(pattern).some((folder) => isRemembered(permission, folder)));
  // Every pattern counts. Otherwise an allowed "git status" would also allow an "rm -r" in the same request.
  return patterns.every(covers) || (permission !== 'bash' && checkoutPattern !== undefined && covers(checkoutPattern));
}

/** Whether the pattern of an access outside the run's folder stands for a folder. */
export function isFolderPattern(pattern: string): boolean {
  return foldersAround(pattern).includes(pattern);
}

/** Every part of an absolute path that ends with a separator, as the pattern of a folder does. */
function foldersAround(path: string): string[] {
  // Where "/" separates names, a name may contain a backslash.
  const separators = path.matchAll(path.startsWith('/') ? /\//g : /\\/g);
  return [...separators].map(({ index }) => path.slice(0, index + 1));
}
