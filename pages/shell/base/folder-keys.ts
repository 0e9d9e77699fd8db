interface WorkspaceFacts {
  name?: string | null;
  path?: string | null;
  directory?: string | null;
}

const DEFAULT_NAMES = ['default', 'defaulttask'];

export function normalizeWorkspacePath(path: string | null | undefined): string {
  const text = (path ?? '').trim().replaceAll('\\', '/');
  return text.length > 1 ? text.replace(/\/+$/, '') : text;
}

/** The normalised path for comparing folders: on Windows, "C:/Work" and "c:/work" are the same. */
export function normalizeDirKey(path: string | null | undefined): string {
  const key = normalizeWorkspacePath(path);
  return /^[a-z]:\//i.test(key) ? key.toLowerCase() : key;
}

/** The workspace that the program creates itself. In older records only its folder identifies it. */
export function isDefaultNamedWorkspace({ name, path, directory }: WorkspaceFacts): boolean {
  if (DEFAULT_NAMES.includes((name ?? '').trim().toLowerCase())) return true;
  const folder = normalizeWorkspacePath(path || directory);
  return DEFAULT_NAMES.includes(folder.slice(folder.lastIndexOf('/') + 1).toLowerCase());
}
