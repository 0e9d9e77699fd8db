import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { canShowSession } from '../../shell/kit/can-show-session.ts';
import type { HaldenStore } from '../../shell/state/halden-context.ts';

/** Shows the session of a run in the work area, or says why it cannot. Resolves to whether it is shown. */
export async function openRunSession(halden: HaldenStore, workspaceId: string, sessionId: string): Promise<boolean> {
  const { client, setSelectedWsId, setSelectedSessionId, refreshWorkspaceSessions } = halden.getState();
  if (!client) return false;
  if (!(await canShowSession(client, workspaceId, sessionId))) {
    await refreshWorkspaceSessions(workspaceId);
    return false;
  }

  if (halden.getState().selectedWsId !== workspaceId) {
    setSelectedSessionId(null);
    setSelectedWsId(workspaceId);
  }
  await refreshWorkspaceSessions(workspaceId);
  setSelectedSessionId(sessionId);
  dispatchWindowEvent('halden:gotoSession', { workspaceId, sessionId });
  return true;
}
