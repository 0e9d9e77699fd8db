import { realpath, stat } from 'node:fs/promises';
import type { EditEligibility } from '@velmor/shared/page-editing';
import { pathInside } from '../../core/base/path-inside.ts';
import { isFileUrl, pathOfFileUrl } from '../tabs/local-file-check.ts';

/** Only a local HTML file whose real path lies in the workspace can be edited. Never rejects. */
export async function checkEditEligibility(url: string, workspacePath?: string | null): Promise<EditEligibility> {
  const path = isFileUrl(url) ? pathOfFileUrl(url) : null;
  if (!workspacePath || path === null || !/\.html?$/i.test(path)) return { editable: false, reason: 'not-local-html' };
  try {
    const [filePath, folder] = await Promise.all([realpath(path), realpath(workspacePath)]);
    if (!(await stat(filePath)).isFile()) return { editable: false, reason: 'not-local-html' };
    // On Windows this ignores the letter case.
    if (pathInside(folder, filePath) === null) return { editable: false, reason: 'outside-workspace' };
    return { editable: true, filePath };
  } catch {
    return { editable: false, reason: 'unavailable' };
  }
}
