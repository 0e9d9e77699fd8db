import { isAway } from '@velmor/shared/away-folder';

/** Call it before something is written into a workspace: a folder made anew would be in the way of the one that comes back. */
export function requireWorkspaceFolder(folder: string): void {
  if (isAway(folder)) throw new Error(`项目文件夹不存在：${folder}`);
}
