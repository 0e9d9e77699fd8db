/*
 * Answers a page's request for a workspace folder with the system's folder dialog, and turns away
 * folders on drives that isRefused names. The handler wraps pickFolder, which alternates between
 * dialog and warning until a folder is accepted or the user gives up.
 */
import type { Dialogs } from '@velmor/desktop-shell';
import type { CloudSyncFolder } from '@velmor/shared/actions/workspace';
import { json, type LocalHandler, notFound } from '../channel/local-app-interface.ts';
import { CLOUD_SYNC_NAMES, detectCloudSyncFolder, isRefused } from './cloud-sync-folder.ts';

type FolderDialogs = Pick<Dialogs, 'openFolder' | 'showMessage'>;

const EXAMPLE_FOLDER =
  process.platform === 'win32' ? 'C:\\Users\\<你>\\Documents\\velmor-work\\' : '~/Documents/velmor-work/';

/** "app://dialog": lets the user choose the folder of a workspace. */
export function dialogHost(dialogs: FolderDialogs): LocalHandler {
  return async ({ path }) => {
    if (path !== '/pick-folder') return notFound();
    try {
      return json(200, await pickFolder(dialogs));
    } catch (error) {
      return json(500, { folder: null, error: String(error) });
    }
  };
}

async function pickFolder(dialogs: FolderDialogs) {
  for (;;) {
    const { canceled, filePaths } = await dialogs.openFolder({ title: 'Select workspace folder', canCreate: true });
    const [folder] = filePaths;
    if (canceled || !folder) break;
    const cloudWarning = detectCloudSyncFolder(folder);
    // A Dropbox folder passes, but its warning goes along with it for the page to show.
    if (!isRefused(cloudWarning)) return { folder, cloudWarning };
    if (!(await wantsAnother(dialogs, folder, cloudWarning))) break;
  }
  // Cancelling either dialog ends here, with status 200. Only a dialog that throws gives 500.
  return { folder: null, cloudWarning: null };
}

async function wantsAnother(dialogs: FolderDialogs, folder: string, { kind }: CloudSyncFolder): Promise<boolean> {
  const drive = CLOUD_SYNC_NAMES[kind];
  const answer = await dialogs.showMessage({
    kind: 'warning',
    title: '同步盘目录不支持',
    message: `${folder} 位于 ${drive} 同步盘下`,
    detail: `${drive}的云占位符会让 velmor 工作区写入失败（已知问题）。请选择本地目录，例如 ${EXAMPLE_FOLDER}`,
    buttons: ['重新选择', '取消'],
    defaultButton: 0,
    cancelButton: 1,
  });
  // Button 0 is 重新选择. Any other answer ends the picking.
  return answer === 0;
}
