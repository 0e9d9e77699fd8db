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

/** The form under which two folders are compared: Windows does not tell "C:/Work" from "c:/work". */
export function normalizeDirKey(path: string | null | undefined): string {
  const key = normalizeWorkspacePath(path);
  return /^[a-z]:\//i.test(key) ? key.toLowerCase() : key;
}

/** The workspace that the program makes by itself. Older records know it only by its folder. */
export function isDefaultNamedWorkspace({ name, path, directory }: WorkspaceFacts): boolean {
  if (DEFAULT_NAMES.includes((name ?? '').trim().toLowerCase())) return true;
  const folder = normalizeWorkspacePath(path || directory);
  return DEFAULT_NAMES.includes(folder.slice(folder.lastIndexOf('/') + 1).toLowerCase());
}
