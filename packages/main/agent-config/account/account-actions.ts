import type { ActionResult } from '@velmor/shared/action-message';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { success } from '../../core/channel/action-results.ts';
import type { CloudApi } from '../cloud/cloud-api.ts';
import type { GlobalManager } from '../cloud/global-manager.ts';
import { deletePastedFile, writePastedFile } from './pasted-files.ts';
import type { UserManager } from './user-manager.ts';

/** The functions of the agent server that a sign-out and a pasted file need. */
export interface AgentActivity {
  /** Whether some session runs or waits for an approval. */
  isBusy(): boolean;
  /** Whether a workspace's folder is missing or lacks its drive. */
  isAway(folder: string): boolean;
  stop(): Promise<void>;
}

/** The pages' account, their cloud files and the account's cloud keys. */
export function registerAccountActions(
  actions: ActionDispatcher,
  users: UserManager,
  services: GlobalManager,
  cloudApi: CloudApi,
  agent: AgentActivity,
): void {
  const logout = async (): Promise<ActionResult<null>> => {
    const result = await users.logout();
    // The user is signed out either way; a server that would not stop is ended with the program.
    await agent.stop().catch(() => {});
    return result;
  };

  actions.on('getVerifyCode', (params) => users.getVerifyCode(params));
  actions.on('verifyCode', (params) => users.verifyCode(params));
  actions.on('getUserInfo', () => users.getCurrentUser());
  actions.on('editUserInfo', (params) => users.editUserInfo(params));
  actions.on('uploadAvatar', () => services.uploadAvatar());
  actions.on('logout', logout);
  actions.on('logout:force', logout);
  actions.on('logout:check-running', () => success({ running: isBusy(agent) }));

  actions.on('getModelList', () => services.getModelList());
  actions.on('openBrowser', (params) => services.openBrowser(params));
  actions.on('fetchFileMeta', (params) => services.fetchFileMeta(params));
  actions.on('cfileDownload', (params) => services.cfileDownload(params));
  actions.on('clipboardUpload', () => services.clipboardUpload());
  actions.on('writePastedFile', (file) => writePastedFile(file, agent.isAway));
  actions.on('deletePastedFile', ({ filePath }) => deletePastedFile(filePath));

  actions.on('getApiKeyList', (params) => cloudApi.get('/api/v1/apikey/list', { params }));
  actions.on('createApiKey', (params) => cloudApi.post('/api/v1/apikey/add', params));
  actions.on('deleteApiKey', (params) => cloudApi.post('/api/v1/apikey/delete', params));
  actions.on('updateApiKey', (params) => cloudApi.post('/api/v1/apikey/update', params));
}

/** A failed check must not prevent the sign-out. */
function isBusy(agent: AgentActivity): boolean {
  try {
    return agent.isBusy();
  } catch {
    return false;
  }
}
