import { createHash } from 'node:crypto';
import { posix, win32 } from 'node:path';

/** The runtime of the requests that name no workspace. The agent cannot reach it. */
export const DEFAULT_RUNTIME_ID = 'default';

/** The key of a workspace folder, "" for a blank one. The file system is not asked, so links stay as written. */
export function normalizeRuntimeDirectory(directory: string, platform = process.platform): string {
  const trimmed = directory.trim();
  if (!trimmed) return '';
  const isWindows = platform === 'win32';
  const key = (isWindows ? win32 : posix).normalize(trimmed).replaceAll('\\', '/').replace(/\/+$/, '') || '/';
  return isWindows ? key.toLowerCase() : key;
}

/** The host and the tool server both derive the id from the folder, so they need not exchange it. */
export function browserRuntimeId(directory: string, platform = process.platform): string {
  const key = normalizeRuntimeDirectory(directory, platform);
  if (!key) throw new Error('Browser runtime directory is required');
  return `rt_${createHash('sha256').update(key).digest('hex').slice(0, 24)}`;
}
