import type { AgentServerClient } from '../agent-server/agent-server-client.ts';
import { ApiError } from '../agent-server/api-error.ts';
import { i18n } from '../base/translation.ts';
import { toast } from './toast.ts';

/**
 * For links from a record that outlives its session. If the user has deleted the session, or it cannot be read now, a
 * notice says so.
 */
export async function canShowSession(
  client: Pick<AgentServerClient, 'getSession'>,
  workspaceId: string,
  sessionId: string,
): Promise<boolean> {
  const failure = await client.getSession(workspaceId, sessionId).then(
    ({ item }) => (item?.id === sessionId ? null : 'historySessionUnavailable'),
    (error) => (error instanceof ApiError && error.status === 404 ? 'historySessionUnavailable' : 'openSessionFailed'),
  );
  if (failure) toast.warning(i18n.t(`halden.automations.${failure}`));
  return !failure;
}
