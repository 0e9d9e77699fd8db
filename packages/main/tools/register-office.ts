/*
 * Ties the office setup endpoint to the life of the agent server and tells that server where the
 * plugin for it lies. When a server with a workspace starts, the endpoint is opened first and the
 * plugin folder is then registered over HTTP. A setup request installs the office app if needed
 * and then connects it for the workspace that was found. The start and stop handlers share one
 * abort controller, which ends the endpoint.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { type OfficeApp, PLUGIN_FOLDER } from '../agent-config/office/office-apps.ts';
import { connectOfficeAppMcp } from '../agent-config/office/office-connection.ts';
import { ensureOfficeAppInstalled, knownProgramPaths } from '../agent-config/office/office-installer.ts';
import { thisMachine } from '../agent-config/office/office-machine.ts';
import { type SetupServerNeeds, startOfficeSetupServer } from '../agent-config/office/office-setup-server.ts';
import { findOfficeWorkspace } from '../agent-config/office/office-workspace.ts';
import type { AgentServerServices } from '../agent-server/register.ts';
import { requestServer, route } from '../agent-server/service/server-request.ts';
import { resolveResourcesDir, resolveSidecarExecutable } from '../core/base/resource-folders.ts';
import { serviceOrigins } from '../core/base/service-origins.ts';
import type { CoreServices } from '../core/register.ts';
import { readMcpEntry, upsertMcpEntry, workspaceAgentDir } from './mcp/agent-config-file.ts';

const REGISTRATION_LIMIT_MS = 10_000;

/** Runs the office setup endpoint for as long as an agent server runs. It needs the MCP files, so it is wired here. */
export function registerOffice(core: CoreServices, { service, environment }: AgentServerServices): void {
  let running = new AbortController();
  service.addLifecycleListener({
    async onStart(server) {
      // The plugin is registered under a workspace id, so a server without one gets neither
      // endpoint nor plugin.
      if (!server.workspaceId) return;
      // An aborted controller stays aborted, so each start needs a new one. The local `signal`
      // stays with this start even if a later one replaces `running`.
      running = new AbortController();
      const { signal } = running;
      try {
        const { configDir } = environment.getEngineLayout();
        await startOfficeSetupServer(setupNeeds(core, server, configDir), signal);
        await registerPlugin(server, configDir);
      } catch (error) {
        // The error ends here, so a failed office setup does not make the start handler fail.
        // After a stop the error is expected and is not logged.
        if (!signal.aborted) core.log.warn('[HaldenService] Office setup is unavailable:', error);
      }
    },
    onStop: () => running.abort(),
  });
}

function setupNeeds({ shell, log }: CoreServices, server: ServiceInfo, configDir: string): SetupServerNeeds {
  const origins = serviceOrigins();
  // The `||` makes an empty page variable fall back to the web origin too.
  const installer = {
    machine: thisMachine(shell.paths.home),
    updateOrigin: origins.update,
    downloadPage: process.env.VELMOR_OFFICE_PAGE || origins.web,
    appleTeamId: process.env.VELMOR_APPLE_TEAM_ID,
    log,
  };
  const connection = {
    configDir,
    platform: process.platform,
    scriptRuntime: resolveSidecarExecutable(shell),
    knownPrograms: (app: OfficeApp) => knownProgramPaths(installer.machine, app),
    entries: { workspaceAgentDir, readMcpEntry, upsertMcpEntry },
  };
  return {
    configDir,
    resourcesDir: resolveResourcesDir(shell),
    findWorkspace: (directory, signal) => findOfficeWorkspace(server, directory, signal),
    async setUp(setup, workspace) {
      try {
        // The installer runs first because its result is an argument: if it fails, nothing is
        // connected. Without `await` a rejected connection would skip the `catch` and its log
        // line.
        return await connectOfficeAppMcp(
          connection,
          setup,
          workspace,
          await ensureOfficeAppInstalled(installer, setup),
        );
      } catch (error) {
        // The agent gets only the first line. An installer's own message follows it.
        log.warn(`[OfficeSetup] ${setup.app} failed:`, error);
        throw error;
      }
    },
  };
}

/** Makes the agent server offer the tool "setup_office". */
async function registerPlugin(server: ServiceInfo, configDir: string): Promise<void> {
  const { ok, status } = await requestServer(server, route`/workspace/${server.workspaceId}/plugins`, {
    body: { spec: pathToFileURL(join(configDir, PLUGIN_FOLDER)).href },
    signal: AbortSignal.timeout(REGISTRATION_LIMIT_MS),
  });
  if (!ok) throw new Error(`Office plugin registration failed (HTTP ${status})`);
}
