/*
 * Wires the MCP features into the app at startup. One set of credential stores feeds both the
 * environment of the agent server and the actions that change the stored values, so the two work
 * on the same data. Actions for entries, pending entries, inputs, the market, Feishu and OAuth all
 * go to the same dispatcher. Sign-ins still under way are cancelled when the services stop.
 */
import { MCP_INPUT_SERVERS } from '@velmor/shared/mcp-variables';
import { resolveZarnCliPath } from '../agent-config/programs/zarn-cli-path.ts';
import type { AgentConfigServices } from '../agent-config/register.ts';
import type { AgentServerServices } from '../agent-server/register.ts';
import { serviceOrigins } from '../core/base/service-origins.ts';
import type { CoreServices } from '../core/register.ts';
import { FeishuConnection } from './connectors/feishu-connection.ts';
import type { OstrelClient } from './hub/hub-client.ts';
import { registerMcpActions } from './mcp/actions/mcp-actions.ts';
import { registerMcpInputActions } from './mcp/actions/mcp-input-actions.ts';
import { registerMcpMarketActions } from './mcp/actions/mcp-market.ts';
import { registerMcpPendingActions } from './mcp/actions/mcp-pending-actions.ts';
import { FeishuCliCredentials } from './mcp/feishu-credentials.ts';
import { McpCredentialInputs } from './mcp/mcp-credential-inputs.ts';
import { McpEnvironment, sessionBusVariable } from './mcp/mcp-environment.ts';
import { McpAuthorizations } from './mcp/oauth/mcp-authorizations.ts';

/** Builds the MCP actions, and hands the stored credentials to every start of the agent server. */
export function registerMcp(
  { shell, actions, cleanup, log }: CoreServices,
  { secrets, pendingEntries }: AgentConfigServices,
  { service, environment: serverEnvironment }: AgentServerServices,
  hub: OstrelClient,
): void {
  const layout = serverEnvironment.getEngineLayout();
  const { configDir } = layout;
  const inputs = new McpCredentialInputs(secrets, configDir);
  const feishuCredentials = new FeishuCliCredentials(secrets, configDir);
  // Asks the service at each call, instead of keeping the values from the time of registration.
  const getOrchestratorEnv = () => service.getOrchestratorEnv();
  const environment = new McpEnvironment({ layout, getOrchestratorEnv, feishuCredentials, inputs });
  // The source is a function, so the credentials are read when it is called and not once here. On
  // equal names the later spread wins, so the session bus variable comes before a stored
  // credential.
  serverEnvironment.addSource(() => ({
    ...environment.storedCredentials(),
    [MCP_INPUT_SERVERS]: JSON.stringify(inputs.mcpInputServers()),
    ...sessionBusVariable(),
  }));

  const feishu = new FeishuConnection({ configDir, credentials: feishuCredentials, environment, service, log });
  // The repair needs both variables. If one is missing or empty, `metadataRepair` stays undefined
  // and metadata is used as the provider sends it.
  const { VELMOR_OAUTH_REPAIR_ENDPOINT: endpoint, VELMOR_OAUTH_REPAIR_METADATA: metadataUrl } = process.env;
  const authorizations = new McpAuthorizations({
    configDir,
    environment,
    // The program is looked up when it is needed, not at registration.
    zarnCli: () => resolveZarnCliPath(shell, log),
    openBrowser: (url) => shell.system.openExternal(url),
    metadataRepair: endpoint && metadataUrl ? { endpoint, metadataUrl } : undefined,
    log,
  });

  // The same Feishu connection serves these actions, registers its own below, and is cancelled at
  // the stop.
  registerMcpActions(actions, { configDir, environment, cli: feishu, log });
  registerMcpPendingActions(actions, { configDir, pendingEntries, log });
  registerMcpInputActions(actions, { configDir, inputs, service, log });
  registerMcpMarketActions(actions, { configDir, hub, marketplaceOrigin: serviceOrigins().mcpMarket, log });
  feishu.registerActions(actions);
  authorizations.registerActions(actions);
  // Both kinds of sign-in can wait for the user for a long time, so they are ended explicitly.
  cleanup.addServiceStop('mcp.cancel', () => {
    feishu.cancel();
    authorizations.cancel();
  });
}
