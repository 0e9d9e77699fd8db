import { accessSync, constants, existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';

const NO_PERMISSION = '当前用户没有写入权限';
/** What keeps a program from writing, by the system's code. */
const REFUSALS: Partial<Record<string, string>> = {
  EROFS: '该位置是只读的',
  EACCES: NO_PERMISSION,
  EPERM: NO_PERMISSION,
  ENOSPC: '磁盘已满',
  EDQUOT: '磁盘配额已用完',
};

/** Says why the program cannot start. Most often, it may not write to the folder of its data. */
export function startFailureText(error: unknown, userDataFolder: string): string {
  const reason = REFUSALS[codeOf(error)] ?? REFUSALS[refusalOf(userDataFolder)];
  return reason ? `无法写入数据文件夹 ${userDataFolder}：${reason}。请修复后重新启动。` : messageOf(error);
}

/** Creating a folder in a read-only one is reported as if that did not exist, so ask the system itself. */
function refusalOf(folder: string): string {
  let present = folder;
  while (!existsSync(present)) present = dirname(present);
  try {
    accessSync(present, constants.W_OK);
    return '';
  } catch (error) {
    return codeOf(error);
  }
}

function codeOf(error: unknown): string {
  return String(fieldsOf(error).code);
}
