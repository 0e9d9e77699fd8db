import { ApiError } from '../../shell/agent-server/api-error.ts';
import { i18n } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { toast } from '../../shell/kit/toast.ts';
import type { HaldenStore } from '../../shell/state/halden-context.ts';

/** Shows the session of a run in the work area, or says why it cannot. Resolves to whether it is shown. */
export async function openRunSession(halden: HaldenStore, workspaceId: string, sessionId: string): Promise<boolean> {
  const { client, setSelectedWsId, setSelectedSessionId, refreshWorkspaceSessions } = halden.getState();
  if (!client) return false;
  const failure = await client.getSession(workspaceId, sessionId).then(
    ({ item }) => (item?.id === sessionId ? null : 'historySessionUnavailable'),
    (error) => (error instanceof ApiError && error.status === 404 ? 'historySessionUnavailable' : 'openSessionFailed'),
  );
  if (failure) {
    toast.warning(i18n.t(`halden.automations.${failure}`));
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
