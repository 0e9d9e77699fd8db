import { diagnoseWorkspace } from '../host/workspace-host-client.ts';
import { ApiError } from './api-error.ts';

/** Sends a second time what was refused for a broken agent configuration, if the host could repair that. */
export async function sendRepaired<Reply>(workspacePath: string, send: () => Promise<Reply>): Promise<Reply> {
  try {
    return await send();
  } catch (error) {
    const refused = error instanceof ApiError && error.code === 'engine_config_invalid';
    if (!refused || !workspacePath || !(await diagnoseWorkspace(workspacePath, true))) throw error;
    return send();
  }
}
