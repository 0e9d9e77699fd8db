import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { extname, join } from 'node:path';
import { realPathOf } from '@velmor/shared/real-path';
import { UPLOADS_FOLDER, UPLOADS_GITIGNORE } from '@velmor/shared/uploads-folder';
import { replaceFile, rewriteFile } from '../../files/replace-file.ts';
import type { RunScope } from '../run-scope.ts';
import { imageMimeOf } from '../tools/files/file-content.ts';

const PLAIN_EXTENSION = /^\.\w{1,10}$/;

/**
 * Stores an attachment that came without a file, as those from a phone do. The same bytes always get the same path.
 * Gives nothing when the workspace cannot take it, or when a link would lead the file elsewhere.
 */
export function storeUpload(scope: RunScope, bytes: Buffer, filename: string): string | undefined {
  const { workspace } = scope.folder;
  const folder = join(workspace, UPLOADS_FOLDER);
  const name = createHash('sha256').update(bytes).digest('hex').slice(0, 32) + extensionOf(bytes, filename);
  const path = join(folder, name);
  try {
    if (realPathOf(path) !== join(realPathOf(workspace), UPLOADS_FOLDER, name)) return undefined;
    if (existsSync(path)) return path;
    scope.workspaces.requireFolder(scope.workspace.id);
    const ignoreFile = join(folder, UPLOADS_GITIGNORE.name);
    if (!existsSync(ignoreFile)) rewriteFile(ignoreFile, UPLOADS_GITIGNORE.text);
    replaceFile(path, bytes);
    return path;
  } catch {
    return undefined;
  }
}

/** A phone names its pictures as it likes, whatever their format. */
function extensionOf(bytes: Buffer, filename: string): string {
  const mime = imageMimeOf(bytes);
  if (mime) return `.${mime.slice('image/'.length).replace('jpeg', 'jpg')}`;
  const extension = extname(filename).toLowerCase();
  return PLAIN_EXTENSION.test(extension) ? extension : '';
}
