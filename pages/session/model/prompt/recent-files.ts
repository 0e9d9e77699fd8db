import { fieldsOf } from '@velmor/shared/is-record';
import { searchForm } from '@velmor/shared/search-form';
import { isInUploadsFolder } from '@velmor/shared/uploads-folder';

export const MAX_RECENT_FILES = 10;

const FILE_TOOLS = new Set(['read', 'edit', 'write', 'multiedit', 'glob']);
const PATH_FIELDS = ['file_path', 'filePath', 'path'];

/** What is read of a message: the names and inputs of its tool calls. */
export interface MessageWithTools {
  parts: readonly { type: string; tool?: string; state?: { input?: unknown } }[];
}

export const recentFilesKey = (workspaceId: string) => `halden:recent-files:${workspaceId}`;

/** The files that the agent's tools used last, the most recent first. */
export function filesUsedByTools(messages: readonly MessageWithTools[], root: string | null | undefined): string[] {
  const paths = new Map<string, string>();
  for (let index = messages.length - 1; index >= 0; index--) {
    const parts = messages[index]?.parts ?? [];
    for (let position = parts.length - 1; position >= 0; position--) {
      const part = parts[position];
      if (part?.type !== 'tool' || !FILE_TOOLS.has(part.tool?.toLowerCase() ?? '')) continue;
      const path = recentPath(pathOfInput(part.state?.input), root);
      if (path !== '' && !paths.has(searchForm(path))) paths.set(searchForm(path), path);
      if (paths.size === MAX_RECENT_FILES) return [...paths.values()];
    }
  }
  return [...paths.values()];
}

/**
 * Relative to the root for a path below it; any other path stays absolute. Gives "" for what is no file of the user's:
 * the root itself and the copies of attached files.
 */
export function recentPath(path: string, root: string | null | undefined): string {
  const target = withSingleSlashes(path);
  if (isInUploadsFolder(target)) return '';
  const base = withSingleSlashes(root ?? '').replace(/\/$/, '');
  if (base === '') return target;
  if (target === base) return '';
  return target.startsWith(`${base}/`) ? target.slice(base.length + 1) : target;
}

/** Of paths that differ only in letter case or Unicode form, the first stays. */
export function uniquePaths(paths: readonly string[]): string[] {
  const seen = new Set<string>();
  return paths.filter((path) => !seen.has(searchForm(path)) && seen.add(searchForm(path)));
}

function pathOfInput(input: unknown): string {
  const values = PATH_FIELDS.map((field) => fieldsOf(input)[field]);
  return values.map((value) => (typeof value === 'string' ? value.trim() : '')).find(Boolean) ?? '';
}

const withSingleSlashes = (path: string) => path.replace(/[\\/]+/g, '/').replace(/^\.\//, '');
