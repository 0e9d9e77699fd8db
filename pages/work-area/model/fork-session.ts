import { copyAgentTeamSessionBinding } from '../../extensions/model/teams/team-client.ts';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { recordUserFork } from './fork-registry.ts';

/**
 * Copies a session, up to a message if one is given, and resolves to the copy's id. The copy goes on with the agent or
 * the team of the original, and with the model that was picked for it.
 */
export async function forkSession(
  client: Pick<AgentServerClient, 'forkZarnSession'>,
  { workspaceId, sessionId }: { workspaceId: string; sessionId: string },
  beforeMessageId?: string,
): Promise<string> {
  const fork = await client.forkZarnSession(workspaceId, sessionId, beforeMessageId);
  if (!fork?.id) throw new Error('Fork response did not include a session id');
  recordUserFork(workspaceId, fork.id);
  const { code, msg } = await copyAgentTeamSessionBinding(workspaceId, sessionId, fork.id);
  if (code !== 0) throw new Error(msg);
  dispatchWindowEvent('session:forked', { sessionId, forkId: fork.id });
  return fork.id;
}
