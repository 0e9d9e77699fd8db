import {
  isAbsolutePath,
  normalizeSlashes,
  relativeToRoot,
  resolveAgainstBase,
} from '../../../shell/base/local-paths.ts';

/** The form in which paths are stored and compared. A leading "//" stays: it names a Windows network share. */
export function normalizeArtifactPath(path: string): string {
  if (hasBackslashInName(path.trim())) return path.trim();
  const text = withForwardSlashes(path.trim());
  const share = /^\/\/[^/]/.test(text) ? '/' : '';
  return share + text.replace(/\/+/g, '/').replace(/\/$/, '');
}

/** The path relative to the root, "" for the root itself. A path outside is returned unchanged. */
export function workspaceRelativePath(path: string, root: string): string {
  return hasBackslashInName(path) ? path : (relativeToRoot(path, root) ?? path);
}

/** Equal for two spellings of one file below this root. */
export function artifactDedupeKey(path: string, root: string): string {
  const key = normalizeSlashes(withForwardSlashes(path.trim()));
  return /^(?:[a-z]:[\\/]|\\\\)/i.test(root) ? key.toLowerCase() : key;
}

/** Equal for two spellings of one absolute path. */
export function pathCompareKey(path: string): string {
  const key = normalizeSlashes(path);
  return /^(?:[a-z]:\/|\/\/)/i.test(key) ? key.toLowerCase() : key;
}

export function fileExtensionOf(path: string): string {
  const dot = path.lastIndexOf('.');
  return dot < 0 ? '' : path.slice(dot + 1).toLowerCase();
}

/** The absolute path of an artifact, or null when it is no plain file path strictly inside the root. */
export function resolveArtifactPath(path: string, root: string, allowAbsolute = false): string | null {
  const text = path.trim();
  if (text === '' || text.includes('\0') || /^(?:https?|data|file):/i.test(text)) return null;
  if (allowAbsolute && isAbsolutePath(text)) return text;
  if (root === '') return null;
  const relative = hasBackslashInName(text) ? text : withForwardSlashes(text);
  if (relative.split('/').includes('..')) return null;
  const resolved = resolveAgainstBase(relative, root);
  return isAbsolutePath(resolved) && pathCompareKey(resolved).startsWith(`${pathCompareKey(root)}/`) ? resolved : null;
}

/**
 * Whether this is a file of Linux or macOS whose name has a backslash. It keeps its absolute path, because in a relative
 * one the backslash is taken for the separator of Windows.
 */
function hasBackslashInName(path: string): boolean {
  return /^\/[^/].*\\/.test(path);
}

/** Also removes a leading "./". */
function withForwardSlashes(path: string): string {
  return path.replaceAll('\\', '/').replace(/^\.\//, '');
}
