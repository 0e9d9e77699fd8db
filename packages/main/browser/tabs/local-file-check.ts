import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { realPathOf } from '@velmor/shared/real-path';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { messageOf } from '../../core/base/error-message.ts';
import { pathInside } from '../../core/base/path-inside.ts';

/** Whether a tab can show this file. It may lie anywhere: only the agent is confined to its workspace. */
export function checkLocalFilePath(file: string): { path: string } | { error: string; reason?: RefusalReason } {
  const path = resolve(file);
  try {
    const status = statSync(path, { throwIfNoEntry: false });
    if (!status) return { error: `本地文件不存在: ${path}`, reason: { key: 'localFileMissing', values: { path } } };
    if (status.isFile()) return { path };
    return { error: `本地路径不是文件: ${path}`, reason: { key: 'localFileIsNoFile', values: { path } } };
  } catch (error) {
    return { error: `无法访问本地文件 ${path}: ${messageOf(error)}` };
  }
}

/** Why a "file:" address cannot be shown; null when it can, and for any other address. */
export function checkFileUrl(url: string): string | null {
  if (!isFileUrl(url)) return null;
  const path = pathOfFileUrl(url);
  if (path === null) return `本地文件 URL 无效: ${url}`;
  const checked = checkLocalFilePath(path);
  return 'error' in checked ? checked.error : null;
}

export function isFileUrl(url: string): boolean {
  return /^file:/i.test(url);
}

export function pathOfFileUrl(url: string): string | null {
  try {
    return fileURLToPath(url);
  } catch {
    return null;
  }
}

/** The local file that an address names outside the folder, links resolved; null for any other address. */
export function fileOutside(folder: string | undefined, url: string): string | null {
  if (!isFileUrl(url)) return null;
  const path = pathOfFileUrl(url);
  if (path === null) return url;
  const real = realPathOf(path);
  return folder !== undefined && pathInside(realPathOf(folder), real) !== null ? null : real;
}
