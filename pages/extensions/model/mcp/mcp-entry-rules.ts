import type { McpConfigNames, McpServerListing, StoredMcpEntry } from '@velmor/shared/actions/mcp';
import { isAppMcpName } from '@velmor/shared/mcp-entry';
import type { McpServerInfo } from '../../../shell/agent-server/server-replies.ts';

/** The app's own server sends the session token this way. There is nothing for the user to type. */
const SESSION_TOKEN_REFERENCE = '{env:BRANTLE_SSO_TOKEN}';

export function refersToCredentials(config: StoredMcpEntry): boolean {
  return JSON.stringify(config).replaceAll(SESSION_TOKEN_REFERENCE, '').includes('{env:');
}

/** The Feishu CLI's entry is off until it is connected, which is no choice of the user's. */
export function installedStateOf({ config, cli, authorization }: McpServerListing) {
  const authorized = authorization === 'authorized';
  const expired = authorization === 'expired';
  return {
    disabled: config.enabled === false && !cli,
    authorized,
    expired,
    needsAuth: authorization === 'needs-auth' || expired || (cli && !authorized),
  };
}

/** Where an entry that a workspace has loaded comes from. Only one in the workspace's own file can be removed there. */
export function originOf({ name, source }: McpServerInfo, names: McpConfigNames) {
  // An entry of the workspace under one of the app's names is not loaded.
  const own = names.workspace.includes(name) && !isAppMcpName(name);
  const inherited = source === 'config.global' || (source !== 'config.project' && names.global.includes(name) && !own);
  return { own, inherited, project: own || source === 'config.project' };
}
