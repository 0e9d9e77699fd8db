/*
 * Builds a complete set of MCP actions for a test, on real files in a temporary home. The
 * credential stores, the environment and the Feishu connection share one secure storage and one
 * config folder, so what one action saves the others can find. Only the agent server's service is
 * a stub. Tests act through `call` and look at the result through `globalEntries` or the returned
 * objects.
 */
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { vi } from 'vitest';
import { PendingEntryFiles } from '../../../agent-config/repair/pending-config-entries.ts';
import { readJson, testLog, writeFiles } from '../../../agent-config/testing/test-host.ts';
import { ServerEnvironment } from '../../../agent-server/service/server-environment.ts';
import { ActionDispatcher } from '../../../core/channel/action-dispatcher.ts';
import { openSecureStorage } from '../../../core/storage/secure-storage.ts';
import { actionCaller } from '../../../core/testing/action-caller.ts';
import { testFolder } from '../../../core/testing/test-folder.ts';
import { FeishuConnection } from '../../connectors/feishu-connection.ts';
import { registerMcpActions } from '../actions/mcp-actions.ts';
import { registerMcpInputActions } from '../actions/mcp-input-actions.ts';
import { registerMcpPendingActions } from '../actions/mcp-pending-actions.ts';
import { FeishuCliCredentials } from '../feishu-credentials.ts';
import { McpCredentialInputs } from '../mcp-credential-inputs.ts';
import { McpEnvironment } from '../mcp-environment.ts';

export const ZARN = fileURLToPath(new URL('../../../../../platform/zarn/bin/zarn', import.meta.url));

/** The MCP actions, all real, in a home that goes with the test. No agent server runs. */
export function mcpTestHost(serverVariables: Record<string, string> = {}) {
  const home = testFolder();
  // The project lies inside the home and starts with an empty config of its own, apart from the
  // global one in `configDir`.
  const workspacePath = writeFiles(join(home, 'project'), { '.zarn/zarn.jsonc': {} });
  const layout = new ServerEnvironment({ userData: home, home }).getEngineLayout();
  const { configDir } = layout;
  const log = testLog();
  const actions = new ActionDispatcher();
  const secrets = openSecureStorage(home, log);
  const inputs = new McpCredentialInputs(secrets, configDir);
  const credentials = new FeishuCliCredentials(secrets, configDir);
  // Hands out the caller's own object, not a copy.
  const getOrchestratorEnv = () => serverVariables;
  const environment = new McpEnvironment({ layout, getOrchestratorEnv, feishuCredentials: credentials, inputs });
  // Reports a stopped server. The two mocks return undefined and record their calls, so the
  // actions get no real restart.
  const service = { isRunning: () => false, waitForReady: vi.fn(), restartZarnForEnvRefresh: vi.fn() };
  const cli = new FeishuConnection({ configDir, credentials, environment, service, log });
  cli.registerActions(actions);
  registerMcpActions(actions, { configDir, environment, cli, log });
  registerMcpInputActions(actions, { configDir, inputs, service, log });
  registerMcpPendingActions(actions, { configDir, pendingEntries: new PendingEntryFiles(log), log });

  const call = actionCaller(actions);
  // Reads the file anew at each call, so a test sees what an action has just written.
  const globalEntries = () => readJson(configDir, 'zarn.jsonc').mcp;
  return { home, workspacePath, configDir, actions, environment, inputs, log, call, globalEntries };
}
