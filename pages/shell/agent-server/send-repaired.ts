import { diagnoseWorkspace } from '../host/workspace-host-client.ts';
import { ApiError } from './api-error.ts';

/**
 * Sends a prompt, and again when no answer came, or when it was refused for a broken agent configuration that the host
 * could repair.
 */
export async function sendRepaired<Reply>(workspacePath: string, send: () => Promise<Reply>): Promise<Reply> {
  const attempt = () =>
    send().catch((error) => {
      if (error instanceof ApiError) throw error;
      // Perhaps only the answer was lost. The agent server takes a message once, so another request is safe.
      return send();
    });
  try {
    return await attempt();
  } catch (error) {
    const refused = error instanceof ApiError && error.code === 'engine_config_invalid';
    if (!refused || !workspacePath || !(await diagnoseWorkspace(workspacePath, true))) throw error;
    return attempt();
  }
}
