import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, extname, join, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { ActionResult } from '@velmor/shared/action-message';
import { isAway } from '@velmor/shared/away-folder';
import { UPLOADS_FOLDER, UPLOADS_GITIGNORE } from '@velmor/shared/uploads-folder';
import { messageOf } from '../../core/base/error-message.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { success } from '../../core/channel/action-results.ts';
import { AGENT_FOLDER, agentFile, isTaken } from '../files/agent-folder.ts';

const PRIVATE_MODE = 0o600;

export interface PastedFile {
  filename: string;
  workspacePath: string;
  sourcePath?: string;
  buffer?: Uint8Array;
  /** The copy to which the bytes are added. */
  appendTo?: string;
}

/** Makes a pasted or dropped file one that the agent can read for as long as the conversation lasts. */
export async function writePastedFile(
  file: PastedFile,
  isFolderAway: (folder: string) => boolean = isAway,
): Promise<ActionResult<{ filePath: string; isTemp: boolean } | { needsCopy: true }>> {
  const { filename, workspacePath, sourcePath, buffer, appendTo } = file;
  const hasSource = sourcePath !== undefined && isFile(sourcePath);
  if (hasSource && !isTemporaryAttachmentPath(sourcePath)) return success({ filePath: sourcePath, isTemp: false });
  if (!buffer && !hasSource) return success({ needsCopy: true });
  try {
    // On an unmounted drive, the file would be out of reach as soon as the drive is back.
    if (isFolderAway(workspacePath)) throw new Error(`项目文件夹不存在：${workspacePath}`);
    const filePath = uploadPath(workspacePath, appendTo ? basename(appendTo) : `${randomUUID()}${extname(filename)}`);
    // Fails for a copy that was deleted meanwhile, which must not come back without its beginning.
    if (appendTo) statSync(filePath);
    // Other users of the machine may be able to read the project's folder.
    if (buffer) writeFileSync(filePath, buffer, { flag: appendTo ? 'a' : 'wx', mode: PRIVATE_MODE });
    else await copyPrivately(sourcePath ?? '', filePath);
    return success({ filePath, isTemp: true });
  } catch (error) {
    return { code: -1, data: null, msg: messageOf(error) };
  }
}

/** Deletes only what `writePastedFile` can have written. */
export function deletePastedFile(filePath: string): ActionResult<null> {
  const path = resolve(filePath);
  if (!isInUploadsFolder(path)) return { code: -1, data: null, msg: '删除失败' };
  try {
    rmSync(path, { force: true });
    return success(null);
  } catch (error) {
    return { code: -1, data: null, msg: messageOf(error) || '删除失败' };
  }
}

/** Not with `copyFile`: it also copies the mode, and fails on a drive without modes, such as a FAT stick. */
async function copyPrivately(from: string, to: string): Promise<void> {
  const copy = createWriteStream(to, { flags: 'wx', mode: PRIVATE_MODE });
  try {
    await pipeline(createReadStream(from), copy);
  } catch (error) {
    rmSync(to, { force: true });
    throw error;
  }
}

function uploadPath(workspacePath: string, name: string): string {
  const folder = UPLOADS_FOLDER.split('/').slice(1);
  const [path, ignoreFile] = [name, UPLOADS_GITIGNORE.name].map((each) => agentFile(workspacePath, ...folder, each));
  if (!path || !ignoreFile) throw new Error(`工作区的 ${AGENT_FOLDER} 文件夹是符号链接，无法保存附件`);
  if (!isTaken(ignoreFile)) writeFileSync(ignoreFile, UPLOADS_GITIGNORE.text, { flag: 'wx' });
  return path;
}

/** The system empties its temporary folder whenever it likes. */
function isTemporaryAttachmentPath(path: string): boolean {
  return pathInside(tmpdir(), path) !== null;
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function isInUploadsFolder(path: string): boolean {
  return dirname(path).endsWith(`${sep}${join(UPLOADS_FOLDER)}`);
}
