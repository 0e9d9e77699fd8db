import { isOauthCapableMcp } from '@velmor/shared/mcp-entry';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';
import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n } from '../../../shell/base/translation.ts';

export type McpConnectOutcome = 'connected' | 'disabled' | 'needs-auth';

type McpOperations = Pick<AgentServerClient, 'syncEngineConfig' | 'listMcp' | 'reconnectMcp'>;

/**
 * Makes a workspace load the current configuration files, and connects one entry. Throws errors with messages for the
 * user.
 * @param expectedSource The file that the caller has edited: a workspace's entry hides a global one of its name.
 * @param shown The entry as the user saw it, since connecting also allows it.
 */
export async function applyAndConnectMcp(
  client: McpOperations,
  workspaceId: string,
  name: string,
  expectedSource?: McpServerInfo['source'],
  shown?: McpServerInfo['config'],
): Promise<McpConnectOutcome> {
  const find = async () => (await client.listMcp(workspaceId)).items.find((each) => each.name === name);
  await client.syncEngineConfig(workspaceId);
  const item = await find();
  if (!item) throw new Error(i18n.t('halden.mcp.notLoaded'));
  if (expectedSource && item.source !== expectedSource) throw new Error(i18n.t('halden.mcp.shadowed'));
  if (item.config.enabled === false) return 'disabled';
  if (wasTurnedAway(item)) return outcomeOfRefusal(item);
  try {
    await client.reconnectMcp(workspaceId, name, shown);
    return 'connected';
  } catch (error) {
    if (error instanceof ApiError && error.code === 'mcp_changed') throw new Error(i18n.t('halden.mcp.changed'));
    // An entry that was never tried, or was disconnected, shows only now that it needs an authorisation.
    const after = await find();
    if (after && wasTurnedAway(after)) return outcomeOfRefusal(after);
    if (after?.statusCode === 'starting') throw new Error(startingNotice(after), { cause: error });
    // Only the wait for tools has failed. Another attempt would end in the same way.
    if (after?.status === 'connected') throw new Error(i18n.t('halden.mcp.noTools'), { cause: error });
    throw after?.statusError ? new Error(`${messageOf(error)}：${after.statusError}`, { cause: error }) : error;
  }
}

export function awaitsAuthorization(item: McpServerInfo): boolean {
  return wasTurnedAway(item) && isOauthCapableMcp(item.config);
}

/** With what the server has printed last, such as the address of a sign-in that it waits for. */
export function startingNotice({ statusError: output }: McpServerInfo): string {
  const notice = i18n.t('halden.mcp.stillStarting');
  return output ? `${notice}\n${i18n.t('halden.mcp.latestOutput', { output })}` : notice;
}

function wasTurnedAway({ status }: McpServerInfo): boolean {
  return status === 'needs_auth' || status === 'needs_client_registration';
}

function outcomeOfRefusal(item: McpServerInfo): McpConnectOutcome {
  if (awaitsAuthorization(item)) return 'needs-auth';
  throw new Error(i18n.t('halden.mcp.needsOwnKey'));
}
