import { randomUUID } from 'node:crypto';
import { rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, extname, join, resolve, sep } from 'node:path';
import type { ActionResult } from '@velmor/shared/action-message';
import { messageOf } from '../../core/base/error-message.ts';
import { pathInside } from '../../core/base/path-inside.ts';
import { success } from '../../core/channel/action-results.ts';
import { AGENT_FOLDER, agentFile } from '../files/agent-folder.ts';
import { requireWorkspaceFolder } from '../workspaces/workspace-folder.ts';

/** The folder for pasted files inside a workspace's agent folder. */
const UPLOADS = ['.velmor', 'uploads'] as const;

export interface PastedFile {
  filename: string;
  workspacePath: string;
  sourcePath?: string;
  buffer?: Uint8Array;
}

/** Makes a pasted or dropped file one that the agent can read for as long as the conversation lasts. */
export function writePastedFile(
  file: PastedFile,
): ActionResult<{ filePath: string; isTemp: boolean } | { needsCopy: true }> {
  const { filename, workspacePath, sourcePath, buffer } = file;
  if (sourcePath && isLastingFile(sourcePath)) return success({ filePath: sourcePath, isTemp: false });
  if (!buffer) return success({ needsCopy: true });
  try {
    // On an unmounted drive, the file would be out of reach as soon as the drive is back.
    requireWorkspaceFolder(workspacePath);
    const filePath = agentFile(workspacePath, ...UPLOADS, `${randomUUID()}${extname(filename)}`);
    if (!filePath) throw new Error(`工作区的 ${AGENT_FOLDER} 文件夹是符号链接，无法保存附件`);
    // Other users of the machine may be able to read the project's folder.
    writeFileSync(filePath, buffer, { flag: 'wx', mode: 0o600 });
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

/** The system empties its temporary folder whenever it likes. */
function isTemporaryAttachmentPath(path: string): boolean {
  return pathInside(tmpdir(), path) !== null;
}

function isLastingFile(path: string): boolean {
  try {
    return statSync(path).isFile() && !isTemporaryAttachmentPath(path);
  } catch {
    return false;
  }
}

function isInUploadsFolder(path: string): boolean {
  return dirname(path).endsWith(`${sep}${join(AGENT_FOLDER, ...UPLOADS)}`);
}
